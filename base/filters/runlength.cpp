/*
 * Packs bytes into runs and unpacks them again; a run is a header byte followed by literal bytes
 * or by one byte to repeat. The decoder keeps an unfinished run between calls to Read, so a run
 * may span several of them. The encoder gathers up to 128 bytes and writes them as a run when
 * their kind changes, the buffer is full or the stream finishes.
 */
#include "base/filters/runlength.h"

#include <algorithm>

namespace BSE {
namespace {

constexpr int kEndOfData = 128;

} // namespace

bool CRunLengthDecodeFilter::Rewind() {
    m_left = 0;
    return CBufferedDecodeFilter::Rewind();
}

std::uint64_t CRunLengthDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_input) return 0;
    std::uint64_t total = 0;
    while (total < count && !m_atEnd) {
        // m_left is 0 only between runs. A run that count cut short goes on here without reading a
        // new header.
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

bool CRunLengthDecodeFilter::StartRun() {
    int length = m_input->ReadByte();
    while (length == kEndOfData && m_format == Format::PackBits) length = m_input->ReadByte();
    m_atEnd = length < 0 || length == kEndOfData;
    if (m_atEnd) return false;
    m_isRepeat = length > kEndOfData;
    // Header 2 announces 3 literal bytes; header 254 repeats the next byte 257 - 254 = 3 times.
    m_left = static_cast<std::uint64_t>(m_isRepeat ? 257 - length : length + 1);
    if (!m_isRepeat) return true;
    const int byte = m_input->ReadByte();
    m_atEnd = byte < 0;
    m_byte = static_cast<unsigned char>(byte);
    return !m_atEnd;
}

std::uint64_t CRunLengthEncodeFilter::Encode(const unsigned char* from, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i)
        if (!Take(from[i])) return i;
    return count;
}

bool CRunLengthEncodeFilter::Take(unsigned char byte) {
    const bool isEqual = m_count > 0 && m_pending[m_count - 1] == byte;
    if (m_isRepeat && !isEqual && !WriteRepeat(m_count)) return false;
    m_pending[m_count++] = byte;
    if (m_count == 2) m_isRepeat = isEqual;
    // With a and b pending, a second b writes the literal a and leaves b, b as the start of a
    // repeat.
    if (!m_isRepeat && isEqual && m_count > 2) {
        if (!WriteLiteral(m_count - 2)) return false;
        m_pending[0] = m_pending[1] = byte;
        m_count = 2;
        m_isRepeat = true;
    }
    if (m_count < m_pending.size()) return true;
    return m_isRepeat ? WriteRepeat(m_count) : WriteLiteral(m_count);
}

bool CRunLengthEncodeFilter::WriteLiteral(std::size_t count) {
    m_count = 0;
    return m_output->WriteByte(static_cast<unsigned char>(count - 1)) &&
           m_output->WriteAll(m_pending.data(), count);
}

bool CRunLengthEncodeFilter::WriteRepeat(std::size_t count) {
    // Clearing the count leaves the bytes in place, so m_pending[0] can still be written below.
    m_count = 0;
    m_isRepeat = false;
    return m_output->WriteByte(static_cast<unsigned char>(257 - count)) && m_output->WriteByte(m_pending[0]);
}

bool CRunLengthEncodeFilter::OnFinish() {
    if (m_count > 0 && !(m_isRepeat ? WriteRepeat(m_count) : WriteLiteral(m_count))) return false;
    return m_output->WriteByte(kEndOfData);
}

} // namespace BSE
