// Quantisation steps (ISO/IEC 15444-1 Annex E).
#pragma once

#include "codecs/jpeg2000/structure.h"

// What the step sizes of a lossy tile follow from.
struct JP2_Rate_Settings {
    uint32_t mode = 0; // 0 none, 1 quality, 2 target size
    uint32_t quality = 100;
    uint32_t targetSize = 0;
    uint32_t visualWeighting = 0;
    uint32_t weightingMode = 0;
};

// Encoder: chooses exponents and mantissas for a built tile and fills each band's bits, step and weight.
void JP2_Quantise_Setup(JP2_Tile& tile, const JP2_Rate_Settings& settings, uint32_t colorSpace,
                        float baseStep);
// Decoder: fills each band's bits and steps from the exponents and mantissas that the headers gave.
void JP2_Dequantise_Setup(JP2_Tile_Component& component);
