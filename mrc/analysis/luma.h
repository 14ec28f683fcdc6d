#pragma once

#include <cstddef>
#include <cstdint>

namespace TIFF {

// The brightness of a colour, as mask and thresholds measure it.
constexpr std::uint8_t ComputeLuma(std::uint8_t red, std::uint8_t green, std::uint8_t blue) {
    return static_cast<std::uint8_t>((306 * red + 601 * green + 116 * blue + 512) >> 10);
}

// That of a row of RGB pixels.
void ComputeLuma(const unsigned char* pixels, std::size_t count, std::uint8_t* to);

} // namespace TIFF
