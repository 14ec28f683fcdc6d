/*
 * Turns bytes into base-85 or hexadecimal text and back. The base-85 decoder gathers digits in
 * m_value and then hands the decoded bytes out of the same variable, so it reads a new group only
 * when no byte is pending. Its encoder keeps a full group back until more data or the end arrive.
 * The hexadecimal filters work byte by byte and carry no partial byte from call to call.
 */
#include "base/filters/ascii.h"

#include "base/errorcodes.h"
#include "common/characters.h"
#include "common/hexdigit.h"

namespace BSE {
namespace {

// Five digits reach 85^5 - 1 = 4437053124, more than 32 bits hold. m_value has 64 bits so that
// Complete can see the excess.
constexpr std::uint64_t kLargestGroup = 0xFFFFFFFF;

} // namespace

bool CASCII85DecodeFilter::Rewind() {
    m_value = 0;
    m_digits = m_pending = 0;
    return CBufferedDecodeFilter::Rewind();
}

std::uint64_t CASCII85DecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_input) return 0;
    std::uint64_t total = 0;
    while (total < count) {
        // Pending bytes go before the test for the end, since the last group is completed with
        // m_atEnd already set.
        if (m_pending > 0) {
            to[total++] = static_cast<unsigned char>(m_value >> 24);
            m_value = m_value << 8 & kLargestGroup;
            if (--m_pending == 0) m_value = 0;
        } else if (m_atEnd) {
            break;
        } else {
            ReadGroup();
        }
    }
    m_position += static_cast<std::int64_t>(total);
    return total;
}

// Reads until there are bytes to hand out or the data end.
void CASCII85DecodeFilter::ReadGroup() {
    while (m_pending == 0 && !m_atEnd) {
        const int byte = m_input->ReadByte();
        if (byte >= '!' && byte <= 'u') {
            TakeDigit(byte - '!');
        } else if (byte < 0) {
            m_atEnd = true;
            ReportError(m_context, BSE_ERROR_ASCII85_EOS);
            TakeLastGroup();
        } else if (byte == 'z') {
            // Stands for four zero bytes, but only between groups. Within a group it is reported
            // and skipped, and the digits so far stay.
            m_digits == 0 ? Complete(0, 4) : ReportError(m_context, BSE_ERROR_ASCII85_Z);
        } else if (byte == '~') {
            SkipMark();
            TakeLastGroup();
        } else if (byte > ' ') {
            ReportError(m_context, BSE_ERROR_ASCII85_CHAR);
        }
    }
}

// Up to the closing '>'. Writers of lines with a fixed width end one in front of it.
void CASCII85DecodeFilter::SkipMark() {
    while (common::IsWhiteSpace(m_input->ReadByte())) {
    }
    m_atEnd = true;
}

void CASCII85DecodeFilter::TakeDigit(int digit) {
    m_value = m_value * 85 + static_cast<std::uint64_t>(digit);
    if (++m_digits == 5) Complete(m_value, 4);
}

void CASCII85DecodeFilter::TakeLastGroup() {
    if (m_digits == 0) return;
    if (m_digits == 1) return ReportError(m_context, BSE_ERROR_ASCII85_INCOMPLETE);
    std::uint64_t value = m_value;
    // n digits give n - 1 bytes. Filling up with the highest digit makes up for what the encoder
    // cut off: "5l" is 20 and 75, so 1775, and grows to 1090685999 = 0x41028C2F, whose top byte is
    // the 0x41 that was encoded. Filled up with zeros it would come out as 0x40.
    for (int i = m_digits; i < 5; ++i) value = value * 85 + 84;
    Complete(value, m_digits - 1);
}

void CASCII85DecodeFilter::Complete(std::uint64_t value, int bytes) {
    if (value > kLargestGroup) {
        ReportError(m_context, BSE_ERROR_ASCII85_OVERFLOW);
        value = kLargestGroup;
    }
    m_value = value;
    m_pending = bytes;
    m_digits = 0;
}

// Looks only for the mark and decodes nothing, so bad characters on the way aren't reported.
bool CASCII85DecodeFilter::SkipToEnd() {
    while (!m_atEnd) {
        const int byte = m_input ? m_input->ReadByte() : -1;
        if (byte == '~') {
            SkipMark();
        } else if (byte < 0) {
            m_atEnd = true;
            ReportError(m_context, BSE_ERROR_ASCII85_EOS);
            return false;
        }
    }
    return true;
}

std::uint64_t CASCII85EncodeFilter::Encode(const unsigned char* from, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) {
        if (m_bytes == 4) { // written this late since the last group of the data is written differently
            if (!(m_value == 0 ? m_output->WriteByte('z') : WriteDigits(5))) return i;
            m_bytes = 0;
        }
        m_value = m_value << 8 | from[i];
        ++m_bytes;
    }
    return count;
}

bool CASCII85EncodeFilter::WriteDigits(int count) {
    unsigned char digits[5];
    // Runs from the last digit to the first and leaves m_value at 0 for the next group. All five
    // are computed though fewer may be written: 0x41 alone, shifted to 0x41000000, gives "5l".
    for (int i = 5; i-- > 0; m_value /= 85) digits[i] = static_cast<unsigned char>('!' + m_value % 85);
    return m_output->WriteAll(digits, static_cast<std::uint64_t>(count));
}

bool CASCII85EncodeFilter::OnFinish() {
    // A full last group gets here too, so four zero bytes at the end become "!!!!!" and not 'z'.
    if (m_bytes > 0) {
        for (int i = m_bytes; i < 4; ++i) m_value <<= 8;
        if (!WriteDigits(m_bytes + 1)) return false;
    }
    return m_output->WriteString("~>");
}

std::uint64_t CASCIIHexDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_input) return 0;
    std::uint64_t total = 0;
    while (total < count && !m_atEnd) {
        const int value = ReadPair();
        if (value >= 0) to[total++] = static_cast<unsigned char>(value);
    }
    m_position += static_cast<std::int64_t>(total);
    return total;
}

// -1 when the data end without another byte.
int CASCIIHexDecodeFilter::ReadPair() {
    // Survives white space between the digits: "4 1" gives 0x41. A single digit before '>' is the
    // upper half, so "7>" gives 0x70; without the '>' it is dropped.
    int high = -1;
    while (true) {
        const int byte = m_input->ReadByte();
        const int digit = common::GetHexValue(byte);
        if (digit >= 0) {
            if (high >= 0) return high << 4 | digit;
            high = digit;
        } else if (byte < 0 || byte > ' ') {
            m_atEnd = true;
            if (byte == '>' && high >= 0) return high << 4;
            if (byte >= 0 && byte != '>') ReportError(m_context, BSE_ERROR_ASCIIHEX_CHAR);
            return -1;
        }
    }
}

bool CASCIIHexDecodeFilter::SkipToEnd() {
    while (!m_atEnd) {
        const int byte = m_input ? m_input->ReadByte() : -1;
        m_atEnd = byte < 0 || byte == '>';
        if (byte < 0) return false;
    }
    return true;
}

std::uint64_t CASCIIHexEncodeFilter::Encode(const unsigned char* from, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) {
        if (!m_output->WriteByte(static_cast<unsigned char>(common::kHexDigits[from[i] >> 4])) ||
            !m_output->WriteByte(static_cast<unsigned char>(common::kHexDigits[from[i] & 15])))
            return i;
        if (++m_bytesInLine == 80) {
            if (!m_output->WriteByte('\n')) return i;
            m_bytesInLine = 0;
        }
    }
    return count;
}

} // namespace BSE
