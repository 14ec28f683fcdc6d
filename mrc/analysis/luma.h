#pragma once

#include <cstddef>
#include <cstdint>

namespace TIFF {

// The brightness of a row of RGB pixels, as mask and thresholds measure it.
void ComputeLuma(const unsigned char* pixels, std::size_t count, std::uint8_t* to);

} // namespace TIFF
