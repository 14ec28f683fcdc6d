#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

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

// A row of pixels, 64 at a time: those whose bits are set come from `ones`, the others from `zeros`.
template <std::size_t samples>
void SelectPixels(unsigned char* to, std::span<const unsigned char> mask, const unsigned char* zeros,
                  const unsigned char* ones) {
    using CWord = std::uint64_t;
    const auto load = [](const unsigned char* from) {
        CWord word = 0;
        std::memcpy(&word, from, sizeof word);
        return word;
    };
    constexpr std::size_t step = sizeof(CWord) * samples;
    for (std::size_t i = 0; i < mask.size(); i += sizeof(CWord)) {
        if (load(&mask[i]) == ~CWord{0}) {
            std::memcpy(to + i * step, ones + i * step, sizeof(CWord) * step);
            continue;
        }
        for (std::size_t k = i; k < i + sizeof(CWord); ++k)
            for (std::size_t x = 0; x < step; x += sizeof(CWord)) {
                const CWord wide = load(&kWideBits<samples>[mask[k]][x]);
                const CWord pixels =
                    (load(ones + k * step + x) & wide) | (load(zeros + k * step + x) & ~wide);
                std::memcpy(to + k * step + x, &pixels, sizeof pixels);
            }
    }
}

} // namespace TIFF
