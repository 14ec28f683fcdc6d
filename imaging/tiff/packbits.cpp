#include "imaging/tiff/packbits.h"

#include <algorithm>

namespace TIFF {
namespace {

constexpr int kNothing = 128; // a header without a run
constexpr std::ptrdiff_t kLongestRun = 128;

} // namespace

bool CPackBitsDecodeFilter::Rewind() {
    m_left = 0;
    return CBufferedDecodeFilter::Rewind();
}

std::uint64_t CPackBitsDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_input) return 0;
    std::uint64_t total = 0;
    while (total < count && !m_atEnd) {
        if (m_left == 0 && !StartRun()) break;
        const std::uint64_t wanted = std::min(m_left, count - total);
        std::uint64_t got = wanted;
        if (m_isRepeat)
            std::fill_n(to + total, wanted, m_byte);
        else
            got = m_input->Read(to + total, wanted);
        total += got;
        m_left -= got;
        m_atEnd = got == 0;
    }
    m_position += static_cast<std::int64_t>(total);
    return total;
}

bool CPackBitsDecodeFilter::StartRun() {
    int header = kNothing;
    while (header == kNothing) header = m_input->ReadByte();
    m_isRepeat = header > kNothing;
    const int byte = m_isRepeat ? m_input->ReadByte() : 0;
    m_atEnd = header < 0 || byte < 0;
    if (m_atEnd) return false;
    m_left = static_cast<std::uint64_t>(m_isRepeat ? 257 - header : header + 1);
    m_byte = static_cast<unsigned char>(byte);
    return true;
}

bool CPackBitsEncodeFilter::EncodeRow(const unsigned char* row) {
    const unsigned char* const end = row + m_rowSize;
    while (row < end) {
        const unsigned char* const limit = row + std::min(end - row, kLongestRun);
        const unsigned char* const runEnd =
            std::find_if(row, limit, [row](unsigned char byte) { return byte != *row; });
        if (runEnd - row > 1) {
            if (!m_output->WriteByte(static_cast<unsigned char>(257 - (runEnd - row))) ||
                !m_output->WriteByte(*row))
                return false;
            row = runEnd;
        } else {
            const unsigned char* const literalEnd = std::adjacent_find(row, limit);
            const auto count = static_cast<std::uint64_t>(literalEnd - row);
            if (!m_output->WriteByte(static_cast<unsigned char>(count - 1)) ||
                !m_output->WriteAll(row, count))
                return false;
            row = literalEnd;
        }
    }
    return true;
}

} // namespace TIFF
