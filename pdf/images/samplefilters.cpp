/*
 * Turns the rows of an image's sample stream into rows that later steps can use, one at each call
 * of ReadRow. Rows are either passed on as stored, mapped byte by byte through a table for each
 * component, or expanded from indexes to colours. The tables are complete after construction, so
 * reading only looks values up. A row that can't be read in full makes ReadRow return false.
 */
#include "pdf/images/samplefilters.h"

#include <algorithm>
#include <cmath>

namespace PDF {

CStoredRowsFilter::CStoredRowsFilter(BSE::CByteStreamPtr source, const CImageFormat& format, bool isInverted)
    : CPixelFilter(std::move(source), format, format.GetNComponents()), m_isInverted(isInverted) {
    m_rowSize = format.GetRowSize();
}

bool CStoredRowsFilter::ReadRow(unsigned char* to) {
    if (m_input->ReadAll(to, m_rowSize) != m_rowSize) return false;
    if (m_isInverted) BSE::InvertSamples(to, to, m_rowSize);
    return true;
}

CDecodeArrayFilter::CDecodeArrayFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                       const CObjectPtr& decode)
    : CPixelFilter(std::move(source), format, format.GetNComponents()),
      m_tables(static_cast<std::size_t>(format.GetNComponents())) {
    const bool isIndexed = format.colorSpace->GetFamily() == TColorSpaceFamily::Indexed;
    // Samples arrive scaled to bytes, but for indexes.
    const double highestSample = isIndexed ? std::ldexp(1, format.bitsPerComponent) - 1 : 255;
    for (std::size_t i = 0; i < m_tables.size(); ++i) {
        // Entries of the array count in pairs, the lowest and highest value of component i at 2i
        // and 2i + 1.
        const CInterval usual = format.colorSpace->GetDefaultDecode()[i];
        const int pair = 2 * static_cast<int>(i);
        const double first = decode[pair].GetReal(usual.lowest);
        const double last = decode[pair + 1].GetReal(isIndexed ? highestSample : usual.highest);
        // With a usual range of 0 to 1 and the pair 1 0, sample 51 gives 1 - 51 / 255 = 0.8,
        // stored as 204. Values outside the usual range end at 0 or 255.
        for (int sample = 0; sample < 256; ++sample) {
            const double value = first + (last - first) * sample / highestSample;
            const double part = (value - usual.lowest) / (usual.highest - usual.lowest);
            m_tables[i][static_cast<std::size_t>(sample)] =
                part > 0 ? static_cast<unsigned char>(std::min(part, 1.0) * 255 + 0.5) : 0;
        }
    }
}

bool CDecodeArrayFilter::ReadRow(unsigned char* to) {
    if (!ReadSamples(to)) return false;
    // The bound is tested once a pixel, so m_rowSize has to be a multiple of the number of tables.
    for (std::uint64_t i = 0; i < m_rowSize;)
        for (const auto& table : m_tables) {
            to[i] = table[to[i]];
            ++i;
        }
    return true;
}

CConvertToBaseCSFilter::CConvertToBaseCSFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                               std::vector<unsigned char> colors)
    : CPixelFilter(std::move(source), format, static_cast<int>(colors.size() / 256)),
      m_colors(std::move(colors)) {
    if (format.bitsPerComponent > 8) m_rowSize = 0;
}

bool CConvertToBaseCSFilter::ReadRow(unsigned char* to) {
    m_indexes.resize(static_cast<std::size_t>(m_format.width));
    if (!ReadSamples(m_indexes.data())) return false;
    const std::size_t size = m_colors.size() / 256;
    // With 3 bytes a colour, index 2 copies bytes 6 to 8; copy_n returns where the next pixel
    // starts.
    for (const unsigned char index : m_indexes) to = std::copy_n(&m_colors[index * size], size, to);
    return true;
}

} // namespace PDF
