// The wavelet transforms of the 9/7 filter leave out its scaling by K; this is what is missing.
#pragma once

#include "codecs/jpeg2000/structure.h"

// How much larger than the standard's the coefficients of a band are in a transform whose highest resolution
// is `top`.
float JP2_Synthesis_Scale(const JP2_Tile_Component& component, uint32_t top, const JP2_Band& band);
