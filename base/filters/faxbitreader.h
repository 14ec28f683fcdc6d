#pragma once

#include "base/streams/buffered.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace BSE {

// Turns the bits of each byte around.
[[nodiscard]] constexpr std::uint64_t ReverseBitsOfBytes(std::uint64_t bytes) {
    bytes = (bytes >> 1 & 0x5555555555555555) | (bytes & 0x5555555555555555) << 1;
    bytes = (bytes >> 2 & 0x3333333333333333) | (bytes & 0x3333333333333333) << 2;
    return (bytes >> 4 & 0x0F0F0F0F0F0F0F0F) | (bytes & 0x0F0F0F0F0F0F0F0F) << 4;
}

// The bits of fax data. Code words are looked up among the bits at hand, behind which zeros stand, and more
// is fetched only when a word turns out to be longer: where the source goes on behind the image nothing of
// that is taken.
class CFaxBitReader {
public:
    static constexpr int kEndOfLineZeros = 11; // then a 1

    CFaxBitReader(CBufferedInputStream* input, bool isLowBitFirst)
        : m_input(input), m_isLowBitFirst(isLowBitFirst),
          m_mayReadAhead(input && input->GetBufferSize() > 1) {}

    [[nodiscard]] std::uint32_t Peek(int count) const {
        return static_cast<std::uint32_t>(m_bits >> (64 - count));
    }
    [[nodiscard]] int GetCount() const { return m_count; }
    // Only bits at hand; fewer than 64.
    void Drop(int count) {
        m_bits <<= count;
        m_count -= count;
    }
    void DropToByte() { Drop(m_count % 8); }

    // Puts at least one more byte behind the bits at hand; false at the end of the data.
    bool Fetch();
    bool Need(int count) {
        while (m_count < count) {
            if (!Fetch()) return false;
        }
        return true;
    }
    // Zeros before the next 1, up to those of an EOL.
    int CountZeros() {
        while (true) {
            const int zeros = std::min(std::countl_zero(m_bits), m_count);
            if (zeros >= kEndOfLineZeros) return kEndOfLineZeros;
            if (zeros < m_count || !Fetch()) return zeros;
        }
    }
    bool IsAtEndOfLine() { return CountZeros() == kEndOfLineZeros; }
    // Fill bits before the EOL included.
    bool TakeEndOfLine() {
        while (m_bits == 0) {
            m_count = 0;
            if (!Fetch()) return false;
        }
        Drop(std::countl_zero(m_bits));
        Drop(1);
        return true;
    }
    // Damaged data: goes on to the next EOL.
    void SkipToEndOfLine() {
        for (int zeros; (zeros = CountZeros()) < kEndOfLineZeros && m_count > 0;)
            Drop(std::min(zeros + 1, m_count));
    }
    void Clear() {
        m_bits = 0;
        m_count = 0;
    }

private:
    CBufferedInputStream* m_input;
    std::uint64_t m_bits = 0; // from the top; zeros behind the bits at hand
    int m_count = 0;
    bool m_isLowBitFirst;
    bool m_mayReadAhead;
};

} // namespace BSE
