/*
 * Decodes and encodes LZW data with codes of 9 to 12 bits. Read takes codes through ReadString and
 * ReadCode, AddString grows the table, and Expand writes a string out by following its prefixes.
 * The encoder looks up the longest known string in a hash table and writes its code when the next
 * byte doesn't continue it. Each direction keeps its code width and next free code in a CLZWCodes,
 * and both must call Widen at matching moments, or all later bits are misread.
 */
#include "base/filters/lzw.h"

#include "base/errorcodes.h"

#include <algorithm>

namespace BSE {

CLZWDecodeFilter::CLZWDecodeFilter(CByteStreamPtr source, CLZWParameters* parameters, IErrorContext* context)
    : CBufferedDecodeFilter(std::move(source), context), m_parameters(Detect(m_input.Get(), parameters)),
      m_codes(m_parameters) {
    if (parameters) *parameters = m_parameters;
    // Entries 256 and 257 stay unset, since ReadString consumes these codes itself. Those from 258
    // on are written by AddString before a code can refer to them.
    for (int i = 0; i < CLZWCodes::kClear; ++i) {
        const auto byte = static_cast<unsigned char>(i);
        m_table[static_cast<std::size_t>(i)] = {0, 1, byte, byte};
    }
}

// Low bit first, the 9-bit clear code that data begin with makes a byte 0 and the lowest bit of the next one.
// Its other bits are of the first string: data without a clear code may well begin with a 0 and an odd byte,
// and are taken for such only when these are 0 as well.
CLZWParameters CLZWDecodeFilter::Detect(CBufferedInputStream* input, const CLZWParameters* parameters) {
    CLZWParameters used = parameters ? *parameters : CLZWParameters();
    if (!input || used.IsLowBitFirst) return used;
    if (input->ReadByte() == 0 && input->PeekByte() == 1) {
        used.IsLowBitFirst = true;
        // Reaches m_codes because m_parameters is declared before it: codes grow to 10 bits when
        // 512 is the next free one, not already at 511.
        used.EarlyChange = 0;
    }
    input->Rewind();
    return used;
}

// Old strings may stay in the table: ReadString rejects codes above m_next, and AddString
// overwrites an entry before it's used again.
void CLZWDecodeFilter::Reset() {
    m_codes.Clear();
    m_previous = -1;
}

bool CLZWDecodeFilter::Rewind() {
    Reset();
    m_stringNext = m_stringEnd = 0;
    m_bits = 0;
    m_bitCount = 0;
    return CBufferedDecodeFilter::Rewind();
}

std::uint64_t CLZWDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_input) return 0;
    std::uint64_t total = 0;
    while (total < count) {
        if (m_stringNext < m_stringEnd) {
            const std::uint64_t size = std::min<std::uint64_t>(count - total, m_stringEnd - m_stringNext);
            std::copy_n(m_string.begin() + static_cast<std::ptrdiff_t>(m_stringNext), size, to + total);
            m_stringNext += size;
            total += size;
            continue;
        }
        const int code = m_atEnd ? -1 : ReadString();
        if (code < 0) break;
        const std::size_t length = m_table[static_cast<std::size_t>(code)].length;
        if (length <= count - total) {
            Expand(code, to + total);
            total += length;
        } else {
            // The string is kept and handed out by later turns or calls. It fits: a new string is
            // at most one byte longer than an earlier one, so codes 258 to 4095 reach 3839 bytes
            // at most.
            Expand(code, m_string.data());
            m_stringNext = 0;
            m_stringEnd = length;
        }
    }
    m_position += static_cast<std::int64_t>(total);
    return total;
}

// An entry holds its last byte and the code of the rest, so bytes are filled in from the end. For
// "ab", 'b' goes to to[1], then entry 97 gives to[0].
void CLZWDecodeFilter::Expand(int code, unsigned char* to) const {
    const String* string = &m_table[static_cast<std::size_t>(code)];
    for (std::size_t i = string->length; i-- > 0; string = &m_table[string->prefix]) to[i] = string->last;
}

void CLZWDecodeFilter::Fail(std::uint32_t error) {
    m_atEnd = true;
    if (error != BSE_ERROR_LZW_EOS) SetFailed(); // writers forget the end of complete data
    ReportError(m_context, error);
}

// The next code that stands for a string; -1 at the end of the data.
int CLZWDecodeFilter::ReadString() {
    while (true) {
        const int code = ReadCode();
        if (code < 0) {
            Fail(BSE_ERROR_LZW_EOS);
            return -1;
        }
        if (code == CLZWCodes::kEnd) {
            m_atEnd = true;
            return -1;
        }
        if (code == CLZWCodes::kClear) {
            Reset();
            continue;
        }
        // A code may equal m_next, as the encoder is one string ahead; AddString then makes that
        // string from the previous one. Right after a clear code there is no previous one.
        if (code > m_codes.m_next || (code == m_codes.m_next && m_previous < 0)) {
            Fail(BSE_ERROR_LZW_CODE);
            return -1;
        }
        AddString(code);
        m_previous = code;
        return code;
    }
}

int CLZWDecodeFilter::ReadCode() {
    const int width = m_codes.m_width;
    while (m_bitCount < width) {
        const int byte = m_input->ReadByte();
        if (byte < 0) return -1;
        // High bit first, new bytes enter below and the mask hides used bits; low bit first, they
        // enter above the waiting bits, and used ones must be shifted out.
        if (m_parameters.IsLowBitFirst)
            m_bits |= static_cast<std::uint32_t>(byte) << m_bitCount;
        else
            m_bits = m_bits << 8 | static_cast<std::uint32_t>(byte);
        m_bitCount += 8;
    }
    m_bitCount -= width;
    const std::uint32_t mask = (1u << width) - 1;
    const std::uint32_t code = (m_parameters.IsLowBitFirst ? m_bits : m_bits >> m_bitCount) & mask;
    if (m_parameters.IsLowBitFirst) m_bits >>= width;
    return static_cast<int>(code);
}

// The previous string with the first byte of the present one, which may be that very string.
void CLZWDecodeFilter::AddString(int code) {
    if (m_previous < 0 || m_codes.m_next == CLZWCodes::kLimit) return;
    const String& previous = m_table[static_cast<std::size_t>(m_previous)];
    const unsigned char last =
        code == m_codes.m_next ? previous.first : m_table[static_cast<std::size_t>(code)].first;
    m_table[static_cast<std::size_t>(m_codes.m_next)] = {static_cast<std::uint16_t>(m_previous),
                                                         static_cast<std::uint16_t>(previous.length + 1),
                                                         previous.first, last};
    ++m_codes.m_next;
    m_codes.Widen();
}

CLZWEncodeFilter::CLZWEncodeFilter(CByteStreamPtr target, const CLZWParameters& parameters)
    : CBufferedEncodeFilter(std::move(target), nullptr), m_codes(parameters) {}

bool CLZWEncodeFilter::WriteCode(int code) {
    m_bits = m_bits << m_codes.m_width | static_cast<std::uint32_t>(code);
    for (m_bitCount += m_codes.m_width; m_bitCount >= 8;) {
        m_bitCount -= 8;
        if (!m_output->WriteByte(static_cast<unsigned char>(m_bits >> m_bitCount))) return false;
    }
    return true;
}

bool CLZWEncodeFilter::Clear() {
    // Still written at the old width; only the codes after it have 9 bits again.
    const bool isWritten = WriteCode(CLZWCodes::kClear);
    m_table.fill({});
    m_codes.Clear();
    return isWritten;
}

std::uint64_t CLZWEncodeFilter::Encode(const unsigned char* from, std::uint64_t count) {
    std::uint64_t i = 0;
    if (m_matched < 0) {
        if (!Clear()) return 0;
        m_matched = from[i++];
    }
    for (; i < count; ++i) {
        const std::int32_t key = m_matched << 8 | from[i];
        // The top 13 bits of the 32-bit product give a slot from 0 to 8191. Fewer than half the
        // slots are ever filled, so the search ends.
        std::size_t slot = static_cast<std::size_t>(key * 0x9E3779B1u >> 19);
        while (m_table[slot].key >= 0 && m_table[slot].key != key) slot = (slot + 1) % m_table.size();
        if (m_table[slot].key == key) {
            m_matched = m_table[slot].code;
            continue;
        }
        if (!WriteCode(m_matched)) return i;
        // Must come before the new string is counted: the decoder adds that string only when it
        // reads the next code.
        m_codes.Widen();
        if (m_codes.m_next < CLZWCodes::kLimit - 1)
            m_table[slot] = {key, m_codes.m_next++};
        else if (!Clear())
            return i;
        m_matched = from[i];
    }
    return count;
}

bool CLZWEncodeFilter::OnFinish() {
    if (m_matched < 0) {
        if (!Clear()) return false;
    } else {
        if (!WriteCode(m_matched)) return false;
        m_codes.Widen();
    }
    if (!WriteCode(CLZWCodes::kEnd)) return false;
    // Pads with zero bits. Empty data give codes 256 and 257, written as 0x80, 0x40, 0x40.
    return m_bitCount == 0 || m_output->WriteByte(static_cast<unsigned char>(m_bits << (8 - m_bitCount)));
}

} // namespace BSE
