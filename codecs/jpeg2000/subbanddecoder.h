// Hands out the rows of one subband, decoding a row of code-blocks whenever the one before it is used up.
#pragma once

#include "codecs/jpeg2000/blockdecoder.h"

// What all subbands of a tile-component share.
struct JP2_Block_Input {
    const JP2_Tile_Component& component;
    JP2_Codeblock_Source& source;
    std::pmr::memory_resource* memory;
    JP2_Owned<JP2_Block_Decoder> coder{}; // made for the first block: many components may have none
};

// T is the wavelet's sample type: int16_t, int32_t or float.
template <typename T>
class JP2_Subband_Decoder {
public:
    // `scale` is by how much the wavelet expects coefficients larger than the nominal ones; the first row to
    // be asked for is `row`.
    JP2_Subband_Decoder(std::pmr::memory_resource* memory, const JP2_Band& band, float scale, uint32_t row);

    // The next row, which the caller may change. Outside the band's window its samples mean nothing.
    T* Next_Row(JP2_Block_Input& input);

private:
    void Decode_Strip(JP2_Block_Input& input);
    void Dequantise(const uint32_t* coefficients, uint32_t count, const JP2_Component_Coding& coding,
                    T* row) const;

    const JP2_Band* m_band;
    float m_step;
    int32_t m_fixedStep;
    uint32_t m_row;            // the next one
    uint32_t m_stripBegin = 0; // rows of the current row of code-blocks
    uint32_t m_stripEnd;
    JP2_Vector<T> m_rows;
};
