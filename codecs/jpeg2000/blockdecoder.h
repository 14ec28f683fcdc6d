// Decodes one code-block after the other (ISO/IEC 15444-1 Annex D).
#pragma once

#include "codecs/jpeg2000/blockcontexts.h"
#include "codecs/jpeg2000/tier1.h"

// Some 70 kB of working memory that every block reuses; one object serves a whole tile-component or more.
class JP2_Block_Decoder {
public:
    // The coefficients, row after row without gaps: the sign in bit 31, below it twice the magnitude. The
    // lowest bit is the half that puts a value in the middle of its interval; where coding stopped early the
    // middle lies higher. Data that ends early, or makes no sense, decodes as far as it goes. The result
    // lasts until the next call, and the caller may change it.
    uint32_t* Decode(const JP2_Codeblock_Data& data, uint32_t width, uint32_t height,
                     JP2_Orientation orientation, uint8_t style);

private:
    enum class Pass { Significance, Refinement, Cleanup };

    void Decode_Pass(Pass pass, bool raw, bool truncated);
    template <bool Raw, bool Truncated>
    void Significance_Pass();
    template <bool Raw, bool Truncated>
    void Refinement_Pass();
    template <bool Truncated>
    void Cleanup_Pass();

    uint32_t m_width = 0;
    uint32_t m_height = 0;
    JP2_Orientation m_orientation = JP2_Orientation::LL;
    uint8_t m_style = 0;
    uint32_t m_bitplane = 0; // one above the coded one, because of the half bit
    JP2_MQ_Decoder m_coder;

    std::array<uint32_t, JP2_T1_MAX_SAMPLES> m_coefficients;
    std::array<T1::Column, JP2_T1_MAX_COLUMNS> m_columns;
};
