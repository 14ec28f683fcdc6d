/*
 * Gathers wavelet samples in a buffer one row of code-blocks high and passes them on as coded
 * blocks. The caller fills the row from Next_Row and reports it with Row_Written, which counts it
 * and, when a strip is full, runs Code_Strip and then Begin_Strip. For each block, Quantise puts
 * sign-magnitude numbers into the array that the coder lends, the coder encodes them, and the sink
 * gets the result.
 */
#include "codecs/jpeg2000/subbandencoder.h"

#include "codecs/jpeg2000/floatrows.h"

#include <algorithm>
#include <type_traits>

namespace {

// -5 becomes 0x80000005: XOR and subtraction with an all-ones sign give 5, then the top bit is
// set.
inline uint32_t SignMagnitude(int32_t value) {
    const uint32_t sign = static_cast<uint32_t>(value >> 31);
    return ((static_cast<uint32_t>(value) ^ sign) - sign) | (sign & 0x80000000);
}

} // namespace

template <typename T>
JP2_Subband_Encoder<T>::JP2_Subband_Encoder(std::pmr::memory_resource* memory, const JP2_Band& band,
                                            float scale)
    : m_band(&band), m_step(band.quantStep * scale), m_row(band.bounds.y0), m_rows(memory) {
    Begin_Strip();
    const uint32_t height = std::min(1u << band.ycb, band.bounds.Height());
    m_rows.resize(std::size_t{height} * band.bounds.Width());
}

template <typename T>
void JP2_Subband_Encoder<T>::Begin_Strip() {
    m_stripBegin = m_row;
    // Strips end at multiples of the block height, since a band may begin inside a block: from row
    // 70 with blocks 64 high, the first ends at 128. The multiple can reach 2^32 before it is cut
    // to the band, hence 64 bits.
    const uint64_t end = ((uint64_t{m_row} >> m_band->ycb) + 1) << m_band->ycb;
    m_stripEnd = static_cast<uint32_t>(std::min<uint64_t>(end, m_band->bounds.y1));
}

template <typename T>
int32_t JP2_Subband_Encoder<T>::Row_Written(JP2_Block_Output& output) {
    if (++m_row < m_stripEnd || m_band->bounds.Empty()) return JP2_Success;
    const int32_t result = Code_Strip(output);
    // Done after a failure too, so that the limits keep up with m_row.
    Begin_Strip();
    return result;
}

template <typename T>
int32_t JP2_Subband_Encoder<T>::Code_Strip(JP2_Block_Output& output) {
    const JP2_Component_Coding& coding = output.component.coding;
    const JP2_Rect& bounds = m_band->bounds;
    const JP2_Rect blocks = m_band->Blocks();
    const uint32_t blockRow = m_stripBegin >> m_band->ycb;
    for (uint32_t column = blocks.x0; column < blocks.x1; ++column) {
        const JP2_Rect block = m_band->Block_Bounds(column, blockRow);
        const uint32_t width = block.Width(), height = block.Height();
        const T* row = m_rows.data() + (block.x0 - bounds.x0);
        uint32_t* coefficients = output.coder.Coefficients();
        // Samples advance by the band's width but coefficients by the block's, so the coder gets
        // them packed.
        for (uint32_t y = 0; y < height; ++y, row += bounds.Width(), coefficients += width)
            Quantise(row, width, coding.reversible, coefficients);
        const JP2_Coded_Block coded =
            output.coder.Encode({width, height, m_band->orientation, coding.style, coding.reversible,
                                 m_band->distortionWeight, output.distortion});
        const int32_t result = output.sink.Write_Codeblock(*m_band, column, blockRow, coded);
        if (result != JP2_Success) return result;
    }
    return JP2_Success;
}

template <typename T>
void JP2_Subband_Encoder<T>::Quantise(const T* row, uint32_t count, bool reversible,
                                      uint32_t* coefficients) const {
    if constexpr (std::is_same_v<T, float>) {
        JP2_Quantise_Floats(row, count, m_step, coefficients);
        return;
    }
    if (reversible) {
        for (uint32_t i = 0; i < count; ++i) coefficients[i] = SignMagnitude(static_cast<int32_t>(row[i]));
        return;
    }
    // A 16-bit sample stands for the middle of what it was rounded down from, hence the half. The quotient of
    // two 32-bit numbers truncates right in a double too, and divides several at a time.
    const double divisor = static_cast<int32_t>(m_step * 0.03125f + 0.5f);
    // A step below 16 rounds to a divisor of 0, and the whole row becomes zero instead of being
    // divided.
    if (divisor == 0) {
        std::fill_n(coefficients, count, 0);
        return;
    }
    // With a step of 320 the divisor is 10, and a sample of -1 becomes -32768 / 10, cut to -3276.
    for (uint32_t i = 0; i < count; ++i)
        coefficients[i] =
            SignMagnitude(static_cast<int32_t>((static_cast<int32_t>(row[i]) * 65536 + 32768) / divisor));
}

template class JP2_Subband_Encoder<int16_t>;
template class JP2_Subband_Encoder<int32_t>;
template class JP2_Subband_Encoder<float>;
