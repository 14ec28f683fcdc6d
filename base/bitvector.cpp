/*
 * Reads and writes bit fields through a window of eight bytes that starts at the byte holding the
 * field's first bit. A write loads the window, replaces the field and stores it back, so
 * neighbouring bits survive. The text output is made of such reads.
 */
#include "base/bitvector.h"

#include <algorithm>

namespace BSE {
namespace {

template <typename Text>
void AppendGroups(const CBitVector& bits, std::size_t width, Text& text) {
    static constexpr char symbols[] = "0123456789ABCDEFGHIJKLMNOPQRSTUV";
    // An incomplete last group is left out: 10 bits at width 4 give two digits.
    for (std::size_t position = 0; position + width <= bits.GetSize(); position += width)
        text += symbols[bits.GetBits(position, width)];
}

} // namespace

void CBitVector::SetSize(std::size_t bits) {
    const std::size_t kept = std::min(bits, m_bits);
    m_bytes.resize(bits / 8 + (bits % 8 != 0));
    m_bits = bits;
    // The spare bits of the last byte may hold what was there before.
    if (kept % 8 != 0) m_bytes[kept / 8] &= static_cast<unsigned char>(0xFF00 >> kept % 8);
}

std::uint64_t CBitVector::GetBits(std::size_t position, std::size_t count) const {
    // Without this the shift below would be by 64, which is undefined.
    if (count == 0) return 0;
    return Load(position / 8) << position % 8 >> (64 - count);
}

void CBitVector::SetBits(std::size_t position, std::size_t count, std::uint64_t value) {
    if (count == 0) return;
    const std::size_t first = position / 8;
    // The distance of the field from the window's low end. Position 10 with 4 bits starts at byte
    // 1, bit 2, and is shifted by 58.
    const std::size_t shift = 64 - count - position % 8;
    const std::uint64_t mask = ~std::uint64_t{0} >> (64 - count) << shift;
    const std::uint64_t bytes = (Load(first) & ~mask) | (value << shift & mask);
    // Near the end the window reaches past the vector, and those bytes are not stored.
    for (std::size_t i = 0; i < 8 && first + i < m_bytes.size(); ++i)
        m_bytes[first + i] = static_cast<unsigned char>(bytes >> (56 - 8 * i));
}

void CBitVector::ToText(std::size_t width, std::string& text) const {
    AppendGroups(*this, width, text);
}

void CBitVector::ToText(std::size_t width, std::u16string& text) const {
    AppendGroups(*this, width, text);
}

// Eight bytes as one number; zeros stand for those behind the end.
std::uint64_t CBitVector::Load(std::size_t firstByte) const {
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; i < 8; ++i)
        bytes = bytes << 8 | (firstByte + i < m_bytes.size() ? m_bytes[firstByte + i] : 0);
    return bytes;
}

} // namespace BSE
