// The wavelet transforms of one tile-component, row by row (ISO/IEC 15444-1 Annex F). Behind them stand the
// strip buffers and code-block coders, so that rows go in and coded blocks come out, or the other way round;
// only a few rows and one row of code-blocks per band are ever held. Components without decomposition levels
// pass straight through.
//
// Rows are int16_t, int32_t or float as the tile-component's coding and `wide` say.
#pragma once

#include "codecs/jpeg2000/tier1.h"

class JP2_Block_Encoder;

class JP2_Forward_Wavelet {
public:
    // Everything given must outlive this object; one coder may serve many of them by turns.
    // JP2_Quantise_Setup comes first. Without tables the coded passes carry no distortions, which saves time
    // where nobody needs them.
    JP2_Forward_Wavelet(std::pmr::memory_resource* memory, const JP2_Tile_Component& component,
                        const JP2_T1_Distortion_Tables* distortion, JP2_Block_Encoder& coder,
                        JP2_Codeblock_Sink& sink);
    ~JP2_Forward_Wavelet();

    // Where to put the next row of the tile-component, top to bottom. Line_Written must follow.
    void* Next_Line();
    // The last row delivers all that is left. Returns the sink's first failure.
    int32_t Line_Written();

private:
    struct State;
    JP2_Owned<State> m_state;
};

class JP2_Inverse_Wavelet {
public:
    // Delivers the rows of component.resolutions[resolution]. Tile-component and source must outlive this
    // object. JP2_Dequantise_Setup and JP2_Tile_Component::Set_Window come first.
    JP2_Inverse_Wavelet(std::pmr::memory_resource* memory, const JP2_Tile_Component& component,
                        uint32_t resolution, JP2_Codeblock_Source& source);
    ~JP2_Inverse_Wavelet();

    // The next row, top to bottom; the caller may change it, and it lasts until the next call. Null for rows
    // outside the window, and after the last one.
    int32_t Pull_Line(void*& row);

private:
    struct State;
    JP2_Owned<State> m_state;
};
