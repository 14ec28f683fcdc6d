#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/blockmap.h"

namespace TIFF {

// What is known about the brightness of each block of a page.
struct CPageBlocks {
    CByteImage darkest, lightest; // pixels
    // Between the two tones of a block, or 0 where there is but one. The last block of each row and column
    // may be cut and has none.
    CByteImage thresholds;
    // The tones themselves, which are nearly or wholly the same where there is but one.
    CByteImage darkTones, lightTones;
};

// The page is gray or RGB with 8 bits a sample.
[[nodiscard]] CPageBlocks MeasureBlocks(const COCRImage& page);

} // namespace TIFF
