// Runs of equal pixels in packed lines (leftmost pixel in the most significant bit, 1 = black).
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "common/byteorder.h"

namespace jbig2 {

// Up to eight bytes of a line as one word, its first pixel in the most significant bit.
// Bytes at or past `end` count as white.
inline std::uint64_t LoadPixels(const std::uint8_t* from, const std::uint8_t* end) {
    if (end - from >= 8) return common::LoadBigEndian<std::uint64_t>(from);
    std::uint64_t word = 0;
    for (int shift = 56; from < end; shift -= 8) word |= std::uint64_t{*from++} << shift;
    return word;
}

// First column from `x` on whose pixel is black (or white, when `black` is false); `width` if there is none.
inline std::uint32_t FindPixel(const std::uint8_t* line, std::uint32_t width, std::uint32_t x, bool black) {
    const std::uint8_t* end = line + (std::uint64_t{width} + 7) / 8;
    std::uint64_t column = x & ~std::uint32_t{7};
    std::uint64_t mask = ~std::uint64_t{0} >> (x & 7);
    for (; column < width; column += 64, mask = ~std::uint64_t{0}) {
        std::uint64_t word = LoadPixels(line + column / 8, end);
        if (!black) word = ~word;
        if (word &= mask; word != 0) {
            const std::uint64_t found = column + static_cast<unsigned>(std::countl_zero(word));
            return static_cast<std::uint32_t>(std::min<std::uint64_t>(found, width));
        }
    }
    return width;
}

} // namespace jbig2
