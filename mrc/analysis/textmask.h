#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/pageblocks.h"
#include "mrc/analysis/result.h"

#include <span>

namespace TIFF {

// Gives every block a threshold, so that they follow the page's shading.
void CompleteThresholds(CPageBlocks& blocks, const COCRImage& page);

// Tells dark pixels (0) from light ones (1) by the thresholds of their blocks, after undoing some of the
// scanner's blur. The page is gray or RGB with 8 bits a sample.
[[nodiscard]] COCRImage ComputeMask(const COCRImage& page, const CPageBlocks& blocks);

// Pictures count as light as a whole.
void FillRegions(COCRImage& mask, std::span<const CRegion> regions);

} // namespace TIFF
