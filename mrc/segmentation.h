#pragma once

#include "mrc/analysis/bitmap.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// Says for each pixel of a page whether it belongs to the foreground or to the background, and what fills the
// other layer in its place: a colour for each square block.
struct CSegmentationInfo {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t samplesPerPixel = 0; // 1 or 3, of 8 bits
    std::uint32_t blockSize = 0;
    // Blocks row by row, with samplesPerPixel bytes each. The last ones of a row and of the page may be cut.
    std::vector<unsigned char> foreground;
    std::vector<unsigned char> background;
    COCRImage mask; // one bit a pixel: 0 for the foreground, 1 for the background

    [[nodiscard]] std::uint32_t GetBlocksPerRow() const { return (width + blockSize - 1) / blockSize; }
    [[nodiscard]] std::uint32_t GetBlockRows() const { return (height + blockSize - 1) / blockSize; }
};

} // namespace TIFF
