/*
 * Codes bits, integers and symbol numbers into MQ bytes that JB2_MQ_Decoder can read back. The
 * value methods split into single decisions for Encode, which updates the interval m_a and the
 * code m_c; Byte_Out moves finished bits through the pending byte m_b into m_bytes. Finish comes
 * last, as it flushes the registers and stores the result.
 */
#include "codecs/jbig2/mqencoder.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace jbig2 {

namespace {

// T.88 Table A.1: magnitudes from `offset` on take the prefix and `bits` bits of the rest.
struct Range {
    std::uint32_t offset;
    std::uint8_t prefix;
    std::uint8_t prefixLength;
    std::uint8_t bits;
};
// Falls from high to low, so the first offset not above the magnitude is the right one: 100 takes
// offset 84, prefix 1110, then 16 in eight bits.
constexpr std::array<Range, 6> kRanges{
    {{4436, 31, 5, 32}, {340, 30, 5, 12}, {84, 14, 4, 8}, {20, 6, 3, 6}, {4, 2, 2, 4}, {0, 0, 1, 2}}};

} // namespace

void JB2_MQ_Encoder::Encode_Run(std::uint8_t& context, unsigned bit, std::uint32_t count) {
    while (count > 0) {
        // As long as the interval stays above 0x8000, the more probable symbol only takes its share off it.
        const std::uint32_t qe = JB2_MQ_States[context].qe;
        if (bit == (context & 1u)) {
            // With m_a 0x9000 and qe 0x500 this takes three steps, to 0x8100; a fourth would fall
            // below 0x8000, so Encode does it and renormalises.
            const std::uint32_t steps = std::min(count, (m_a - 0x8000) / qe);
            m_a -= steps * qe;
            m_c += steps * qe;
            count -= steps;
            if (count == 0) break;
        }
        Encode(context, bit);
        --count;
    }
}

void JB2_MQ_Encoder::Encode_Integer(JB2_Integer procedure, std::int64_t value) {
    Encode_Magnitude(m_contexts.Integer(procedure), static_cast<std::uint32_t>(std::abs(value)), value < 0);
}

void JB2_MQ_Encoder::Encode_Out_Of_Band(JB2_Integer procedure) {
    // Zero with a minus sign, which Encode_Integer never gives to a zero.
    Encode_Magnitude(m_contexts.Integer(procedure), 0, true);
}

void JB2_MQ_Encoder::Encode_Magnitude(std::uint8_t* contexts, std::uint32_t magnitude, bool negative) {
    std::uint32_t previous = 1;
    const auto encode = [&](std::uint32_t value, unsigned bits) {
        while (bits-- > 0) {
            const std::uint32_t bit = value >> bits & 1;
            Encode(contexts[previous], bit);
            previous = previous < 256 ? previous << 1 | bit : ((previous << 1 | bit) & 511) | 256;
        }
    };
    encode(negative, 1);
    for (const Range& range : kRanges) {
        if (magnitude < range.offset) continue;
        encode(range.prefix, range.prefixLength);
        encode(magnitude - range.offset, range.bits);
        break;
    }
}

void JB2_MQ_Encoder::Encode_Symbol_ID(std::uint32_t number) {
    std::uint8_t* contexts = m_contexts.Symbol_IDs();
    std::uint32_t previous = 1;
    for (unsigned bits = m_contexts.Code_Length(); bits-- > 0;) {
        const std::uint32_t bit = number >> bits & 1;
        Encode(contexts[previous], bit);
        previous = previous << 1 | bit;
    }
}

void JB2_MQ_Encoder::Byte_Out() {
    // m_b waits because a carry from bit 27 can still raise it. 0xFF can't take one, so the carry
    // then becomes the top bit of the next byte.
    const bool carry = m_b != 0xFF && m_c >= 0x8000000;
    if (carry) ++m_b;
    m_bytes.push_back(m_b);
    if (m_b == 0xFF) { // a bit is stuffed, so that no marker appears in the code
        if (carry) m_c &= 0x7FFFFFF;
        m_b = static_cast<std::uint8_t>(m_c >> 20);
        m_c &= 0xFFFFF;
        m_ct = 7;
    } else {
        m_b = static_cast<std::uint8_t>(m_c >> 19);
        m_c &= 0x7FFFF;
        m_ct = 8;
    }
}

void JB2_MQ_Encoder::Flush() {
    const std::uint32_t end = m_c + m_a;
    m_c |= 0xFFFF;
    if (m_c >= end) m_c -= 0x8000;
    for (int i = 0; i < 2; ++i) {
        m_c <<= m_ct;
        Byte_Out();
    }
    // A pending 0xFF is left out, because the first byte of the marker stands for it.
    if (m_b != 0xFF) m_bytes.push_back(m_b);
    m_bytes.push_back(0xFF);
    m_bytes.push_back(0xAC);
}

std::int32_t JB2_MQ_Encoder::Finish(JB2_Segment& segment, std::uint32_t offset) {
    const bool empty = m_bytes.empty() && m_ct == 12; // the first decision always shifts
    if (empty) return JB2_SUCCESS;
    Flush();
    // Skips the first byte, which came from the initial m_b.
    return segment.Put_Data(offset, static_cast<std::uint32_t>(m_bytes.size() - 1), m_bytes.data() + 1);
}

} // namespace jbig2
