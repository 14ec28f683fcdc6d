// The MQ arithmetic decoder (T.88 Annex E.3) with the integer procedures of Annex A.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "codecs/jbig2/mqcontexts.h"

namespace jbig2 {

// Reads bytes that somebody else keeps. The contexts live apart from it, since they may outlast the bytes.
// Small on purpose: a hot loop works on a copy of its own, which the compiler keeps in registers.
class JB2_MQ_Decoder {
public:
    JB2_MQ_Decoder(const std::uint8_t* data, std::size_t size) : m_next(data), m_end(data + size) {
        // The code register is kept as its distance to the top of the interval. That changes only when a less
        // probable symbol comes, so most decisions cost a subtraction and a comparison.
        m_last = m_next < m_end ? *m_next++ : 0xFF;
        m_code = m_interval - (std::uint32_t{m_last} << 16);
        m_count = 0;
        ByteIn();
        m_code = m_interval - ((m_interval - m_code) << 7);
        m_count -= 7;
    }

    // One decision; `context` adapts.
    [[gnu::always_inline]] unsigned Decode(std::uint8_t& context) {
        const JB2_MQ_State state = JB2_MQ_States[context];
        const std::uint32_t qe = std::uint32_t{state.qe} << 16;
        m_interval -= qe;
        if (m_code <= m_interval && (m_interval & 0x80000000)) [[likely]]
            return context & 1;

        unsigned bit = context & 1;
        const bool smaller = m_interval < qe; // then the two symbols change places
        if (m_code <= m_interval) {
            bit ^= smaller;
            context = smaller ? state.afterLps : state.afterMps;
        } else {
            m_code -= m_interval;
            m_interval = qe;
            bit ^= !smaller;
            context = smaller ? state.afterMps : state.afterLps;
        }
        Renormalise();
        return bit;
    }

    // How many decisions of `context` are sure to give the more probable symbol without changing the context.
    [[nodiscard]] std::uint32_t Sure_Decisions(std::uint8_t context) const {
        const std::uint32_t lowest = std::max(m_code, 0x80000000);
        return m_interval < lowest ? 0
                                   : (m_interval - lowest) / (std::uint32_t{JB2_MQ_States[context].qe} << 16);
    }
    void Take_Sure_Decisions(std::uint8_t context, std::uint32_t count) {
        m_interval -= count * (std::uint32_t{JB2_MQ_States[context].qe} << 16);
    }

    // Nothing for the out-of-band value.
    std::optional<std::int64_t> Decode_Integer(JB2_MQ_Contexts& contexts, JB2_Integer procedure);
    // A symbol number of the length that the contexts were made for.
    std::uint32_t Decode_IAID(JB2_MQ_Contexts& contexts);

private:
    [[gnu::always_inline]] void Renormalise() {
        int shift = std::countl_zero(m_interval);
        while (true) {
            if (m_count == 0) ByteIn();
            const int step = std::min(shift, m_count);
            m_interval <<= step;
            m_code <<= step;
            m_count -= step;
            shift -= step;
            if (shift == 0) return;
        }
    }

    // At a marker, and past the end of the data, the code goes on with 1-bits.
    [[gnu::always_inline]] void ByteIn() {
        if (m_next == m_end || (m_last == 0xFF && *m_next > 0x8F)) {
            m_code -= 0xFF00;
            m_count = 8;
            return;
        }
        const bool stuffed = m_last == 0xFF;
        m_last = *m_next++;
        m_code -= std::uint32_t{m_last} << (stuffed ? 9 : 8);
        m_count = stuffed ? 7 : 8;
    }

    const std::uint8_t* m_next;
    const std::uint8_t* m_end;
    std::uint32_t m_interval = 0x80000000;
    std::uint32_t m_code;
    int m_count;
    std::uint8_t m_last;
};

} // namespace jbig2
