#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/pageblocks.h"
#include "mrc/analysis/result.h"

#include <span>

namespace TIFF {

// Tells dark pixels (0) from light ones (1) by thresholds that follow the page's shading. The page is gray or
// RGB with 8 bits a sample.
[[nodiscard]] COCRImage ComputeMask(const COCRImage& page, const CPageBlocks& blocks);

// Pictures count as light as a whole.
void FillRegions(COCRImage& mask, std::span<const CRegion> regions);

} // namespace TIFF
