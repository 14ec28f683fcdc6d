// Divides the pixels of a page between foreground and background.
#pragma once

#include "mrc/analysis/bitmap.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// How a page of 8-bit samples is split. Scanners blur the edges of letters: pixels there are neither ink nor
// paper, and would leave a shadow around the letters and make them pale. So each layer keeps only those that
// are surely its own. Colours of their surroundings, one for each square block, fill the rest.
struct CSegmentationInfo {
    struct CLayer {
        COCRImage pixels; // one bit for each: 1 where it is the layer's own
        // Blocks row by row, with samplesPerPixel bytes each. The last ones of a row and of the page may be
        // cut.
        std::vector<unsigned char> colors;
    };

    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t samplesPerPixel = 0; // 1 or 3
    std::uint32_t blockSize = 0;
    CLayer foreground;
    CLayer background;

    [[nodiscard]] std::uint32_t GetBlocksPerRow() const { return (width + blockSize - 1) / blockSize; }
    [[nodiscard]] std::uint32_t GetBlockRows() const { return (height + blockSize - 1) / blockSize; }
};

// The mask of all pixels at least as bright as one threshold. -1 stands for one a little above the middle
// between the darkest and the brightest.
[[nodiscard]] COCRImage CreateMask(const COCRImage& page, std::int32_t threshold);

// Splits the page by its mask, which has one bit a pixel: 0 for the foreground, 1 for the background. Blocks
// are a sixteenth of an area each way, hardly more than a stroke: so letters keep their own colour beside
// those of another one. Where a block has nothing of a layer, the colours around it stand in, or else the
// darkest or the brightest of the page.
[[nodiscard]] CSegmentationInfo Segment(const COCRImage& page, const COCRImage& mask, std::uint32_t areaSize);

} // namespace TIFF
