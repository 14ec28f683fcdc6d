#pragma once

#include "mrc/analysis/bitmap.h"

#include <cstddef>
#include <cstdint>

namespace TIFF {

// The brightness of RGB pixels.
void ComputeLuma(const unsigned char* pixels, std::size_t count, std::uint8_t* to);

// The brightness of a part of a page's row, from column `x` on, as mask and thresholds measure it.
void ReadLuma(const COCRImage& page, std::size_t x, std::size_t y, std::size_t count, std::uint8_t* to);

} // namespace TIFF
