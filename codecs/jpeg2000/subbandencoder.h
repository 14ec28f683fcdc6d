// Collects the rows of one subband until a row of code-blocks is complete, quantises and codes these, and
// begins again, so that no more than one row of code-blocks is ever held.
#pragma once

#include "codecs/jpeg2000/blockencoder.h"

// What all subbands of a tile-component share.
struct JP2_Block_Output {
    const JP2_Tile_Component& component;
    const JP2_T1_Distortion_Tables* distortion;
    JP2_Codeblock_Sink& sink;
    JP2_Block_Encoder& coder;
};

// T is the wavelet's sample type: int16_t, int32_t or float.
template <typename T>
class JP2_Subband_Encoder {
public:
    // `scale` is by how much the wavelet's output exceeds the nominal coefficients.
    JP2_Subband_Encoder(std::pmr::memory_resource* memory, const JP2_Band& band, float scale);

    // Where to put the next row of the band, top to bottom. Row_Written must follow.
    T* Next_Row() { return m_rows.data() + std::size_t{m_row - m_stripBegin} * m_band->bounds.Width(); }
    int32_t Row_Written(JP2_Block_Output& output);

private:
    void Begin_Strip();
    int32_t Code_Strip(JP2_Block_Output& output);
    void Quantise(const T* row, uint32_t count, bool reversible, uint32_t* coefficients) const;

    const JP2_Band* m_band;
    float m_step;
    uint32_t m_row;        // the next one
    uint32_t m_stripBegin; // rows of the current row of code-blocks
    uint32_t m_stripEnd;
    JP2_Vector<T> m_rows;
};
