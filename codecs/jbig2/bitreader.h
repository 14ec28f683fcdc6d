// Reads bits, most significant first, from bytes that somebody else keeps. Past the end come zeros.
#pragma once

#include <cstddef>
#include <cstdint>

namespace jbig2 {

class JB2_Read_Bit_Buffer {
public:
    JB2_Read_Bit_Buffer(const std::uint8_t* data, std::size_t size) : m_data(data), m_size(size) {}

    // The next `count` bits (at most 32), which stay unread.
    [[nodiscard]] std::uint32_t Peek(unsigned count) const {
        std::uint64_t window = 0;
        const std::size_t byte = static_cast<std::size_t>(m_bit / 8);
        if (byte + 5 <= m_size) {
            for (unsigned i = 0; i < 5; ++i) window = window << 8 | m_data[byte + i];
        } else {
            for (unsigned i = 0; i < 5; ++i)
                window = window << 8 | (byte + i < m_size ? m_data[byte + i] : 0);
        }
        return static_cast<std::uint32_t>(window >> (40 - m_bit % 8 - count) &
                                          ((std::uint64_t{1} << count) - 1));
    }
    void Skip(std::uint64_t count) { m_bit += count; }
    std::uint32_t Read(unsigned count) {
        const std::uint32_t bits = Peek(count);
        m_bit += count;
        return bits;
    }
    void Align() { m_bit = (m_bit + 7) / 8 * 8; }

    // More bits were taken than there are.
    [[nodiscard]] bool Overrun() const { return m_bit > 8 * std::uint64_t{m_size}; }
    // Of whole bytes, once aligned.
    [[nodiscard]] const std::uint8_t* Position() const { return m_data + (m_size - Bytes_Left()); }
    [[nodiscard]] std::size_t Bytes_Left() const {
        const std::uint64_t used = (m_bit + 7) / 8;
        return used < m_size ? m_size - static_cast<std::size_t>(used) : 0;
    }

private:
    const std::uint8_t* m_data;
    std::size_t m_size;
    std::uint64_t m_bit = 0;
};

} // namespace jbig2
