#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <span>

namespace TIFF {

// Tells dark pixels (0) from light ones (1) by thresholds that follow the page's shading. The page is gray or
// RGB with 8 bits a sample. Pictures count as light as a whole.
[[nodiscard]] COCRImage ComputeMask(const COCRImage& page, std::span<const CRegion> pictures);

} // namespace TIFF
