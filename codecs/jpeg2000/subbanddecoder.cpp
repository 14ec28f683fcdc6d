/*
 * Turns coded blocks back into wavelet samples and hands them out row by row from a buffer that
 * holds one row of code-blocks. Next_Row counts through the buffer and, at its end, calls
 * Decode_Strip, which overwrites it and moves the strip limits. There a block is either filled
 * with zeros or decoded and passed through Dequantise line by line. As the buffer is reused, a
 * returned row lasts only until a later call decodes the next strip.
 */
#include "codecs/jpeg2000/subbanddecoder.h"

#include "codecs/jpeg2000/lifting.h"

#include <algorithm>

template <typename T>
JP2_Subband_Decoder<T>::JP2_Subband_Decoder(std::pmr::memory_resource* memory, const JP2_Band& band,
                                            float scale, uint32_t row)
    : m_band(&band), m_step(band.dequantStep * scale * 0x1p31f),
      m_fixedStep(static_cast<int32_t>(std::min(band.dequantStepFixed * double{scale} + 0.5, 2147483647.0))),
      m_row(row), m_stripEnd(row), m_rows(memory) {}

template <typename T>
T* JP2_Subband_Decoder<T>::Next_Row(JP2_Block_Input& input) {
    if (m_band->bounds.Empty() || m_row >= m_band->bounds.y1) return nullptr;
    // The constructor sets m_stripEnd to the first row wanted, so the first call decodes. That row
    // may lie inside a block: for row 70 and blocks 64 high, m_stripBegin becomes 64 and the row
    // is found at offset 6.
    if (m_row == m_stripEnd) Decode_Strip(input);
    return m_rows.data() + std::size_t{m_row++ - m_stripBegin} * m_band->bounds.Width();
}

template <typename T>
void JP2_Subband_Decoder<T>::Decode_Strip(JP2_Block_Input& input) {
    const JP2_Rect& bounds = m_band->bounds;
    const std::size_t stride = bounds.Width();
    if (m_rows.empty()) m_rows.resize(stride * std::min(1u << m_band->ycb, bounds.Height()));
    const JP2_Rect blocks = m_band->Blocks();
    const JP2_Rect wanted = m_band->Blocks(m_band->window);
    const uint32_t blockRow = m_row >> m_band->ycb;
    const JP2_Component_Coding& coding = input.component.coding;
    for (uint32_t column = blocks.x0; column < blocks.x1; ++column) {
        const JP2_Rect block = m_band->Block_Bounds(column, blockRow);
        const uint32_t width = block.Width(), height = block.Height();
        T* row = m_rows.data() + (block.x0 - bounds.x0);
        m_stripBegin = block.y0;
        m_stripEnd = block.y1;
        JP2_Codeblock_Data data;
        // Blocks outside the window aren't asked for, but still need zeros, since the buffer holds
        // the strip before.
        if (column < wanted.x0 || column >= wanted.x1 ||
            !input.source.Read_Codeblock(*m_band, column, blockRow, data)) {
            for (uint32_t y = 0; y < height; ++y, row += stride) std::fill_n(row, width, T{0});
            continue;
        }
        if (!input.coder) input.coder = JP2_New<JP2_Block_Decoder>(input.memory);
        const uint32_t* coefficients =
            input.coder->Decode(data, width, height, m_band->orientation, coding.style);
        for (uint32_t y = 0; y < height; ++y, row += stride, coefficients += width)
            Dequantise(coefficients, width, coding, row);
    }
}

template <typename T>
void JP2_Subband_Decoder<T>::Dequantise(const uint32_t* coefficients, uint32_t count,
                                        const JP2_Component_Coding& coding, T* row) const {
    // The region of interest was coded above all bits of the background (Annex H).
    const uint32_t roiShift = std::min<uint32_t>(coding.roiShift, 31);
    // Magnitudes carry one extra low bit, so the region begins at twice 2^shift: with a shift of
    // 5, 64 becomes 2 and 63 stays. No 31-bit magnitude reaches 0x80000000, which turns the shift
    // off.
    const uint32_t roiBegin = roiShift == 0 || roiShift >= 30 ? 0x80000000 : 2u << roiShift;
    const bool reversible = coding.reversible;
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t magnitude = coefficients[i] & 0x7FFFFFFF;
        magnitude = magnitude >= roiBegin ? magnitude >> roiShift : magnitude;
        if (reversible) magnitude >>= 1;
        // All ones for a negative coefficient, so that XOR and subtraction negate: 0x80000007 has
        // magnitude 7, halved to 3 if reversible, and gives -3.
        const int32_t negative = static_cast<int32_t>(coefficients[i]) >> 31;
        const int32_t value = (static_cast<int32_t>(magnitude) ^ negative) - negative;
        if constexpr (std::is_same_v<T, float>)
            row[i] = static_cast<float>(value) * m_step;
        else if (reversible)
            row[i] = static_cast<T>(value);
        else
            row[i] = static_cast<T>(JP2_Wrapping_Multiply(m_fixedStep, value) >> 16);
    }
}

template class JP2_Subband_Decoder<int16_t>;
template class JP2_Subband_Decoder<int32_t>;
template class JP2_Subband_Decoder<float>;
