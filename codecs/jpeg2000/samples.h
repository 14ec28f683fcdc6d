// Between the caller's samples and the rows that the wavelet works on: level shift, scaling and colour
// transforms (ISO/IEC 15444-1 Annex G). "Row" is a row of the tile-component's own sample type, see
// wavelet.h.
#pragma once

#include "codecs/jpeg2000/structure.h"

// Bytes per sample in the callers' buffers.
constexpr uint32_t JP2_Sample_Bytes(uint32_t depth) {
    return depth <= 8 ? 1 : depth <= 16 ? 2 : 4;
}

// Caller's samples to a row. `swapBytes` says that they are not in the machine's byte order.
void JP2_Convert_Input(const JP2_Tile_Component& component, const void* samples, bool swapBytes, void* row,
                       uint32_t count);
// Rows of components 0 to 2, in place. All three have the sample type of `component`.
void JP2_Forward_Color_Transform(const JP2_Tile_Component& component, const std::array<void*, 3>& rows,
                                 uint32_t count);
void JP2_Inverse_Color_Transform(const JP2_Tile_Component& component, const std::array<void*, 3>& rows,
                                 uint32_t count);
// A row to sample values, shifted and clipped to the component's depth; 32-bit unsigned values keep their bit
// pattern. `bitonalAsGray` spreads a 1-bit component over 0 to 255.
void JP2_Convert_Output(const JP2_Tile_Component& component, const void* row, bool bitonalAsGray,
                        int32_t* values, uint32_t count);
// Values to the caller's samples of that depth.
void JP2_Pack_Samples(const int32_t* values, uint32_t depth, bool swapBytes, void* samples, uint32_t count);
