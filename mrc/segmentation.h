// Says for each pixel of a page whether it belongs to the foreground or to the background.
#pragma once

#include "mrc/analysis/bitmap.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// The mask, and what fills the holes that each layer has where the other one shows: a colour for each square
// block.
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

// The mask of all pixels at least as bright as one threshold. -1 stands for one a little above the middle
// between the darkest and the brightest.
[[nodiscard]] COCRImage CreateMask(const COCRImage& page, std::int32_t threshold);

// Splits the page by its mask: each colour is the mean of the layer's own pixels in the block. Where a block
// has none, the darkest or the brightest colour of the page stands in.
[[nodiscard]] CSegmentationInfo Segment(const COCRImage& page, COCRImage mask, std::uint32_t blockSize);

} // namespace TIFF
