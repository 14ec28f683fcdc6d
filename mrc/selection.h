#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace TIFF {

// For each byte of a mask, its bits as wide as pixels of so many samples.
template <std::size_t samples>
inline constexpr auto kWideBits = [] {
    std::array<std::array<unsigned char, 8 * samples>, 256> masks{};
    for (std::size_t bits = 0; bits < masks.size(); ++bits)
        for (std::size_t i = 0; i < 8 * samples; ++i)
            masks[bits][i] = (bits >> (7 - i / samples) & 1) != 0 ? 0xFF : 0;
    return masks;
}();

// A row of pixels: those whose bits are set come from `ones`, the others from `zeros`. Most bytes of a mask
// stand for eight pixels of the same kind, and are like the next ones.
template <std::size_t samples>
void SelectPixels(unsigned char* to, const unsigned char* mask, const unsigned char* zeros,
                  const unsigned char* ones, std::size_t width) {
    constexpr std::size_t step = 8 * samples;
    const std::size_t size = (width + 7) / 8, rowSize = width * samples;
    for (std::size_t i = 0, end = 0; i < size; i = end) {
        const unsigned char bits = mask[i];
        end = i + 1;
        if (bits == 0 || bits == 0xFF) {
            while (end < size && mask[end] == bits) ++end;
            const std::size_t first = i * step, last = std::min(end * step, rowSize);
            std::memcpy(to + first, (bits == 0 ? zeros : ones) + first, last - first);
            continue;
        }
        const auto& wide = kWideBits<samples>[bits];
        for (std::size_t x = i * step, last = std::min(end * step, rowSize), k = 0; x < last; ++x, ++k)
            to[x] = static_cast<unsigned char>((ones[x] & wide[k]) | (zeros[x] & ~wide[k]));
    }
}

} // namespace TIFF
