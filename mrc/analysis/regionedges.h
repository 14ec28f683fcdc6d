#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

namespace TIFF {

// Turns a region of blocks, at least eight on each side, into one of pixels: each side moves to the strongest
// step in brightness near it.
[[nodiscard]] CRegion RefineEdges(const COCRImage& page, const CRegion& blocks);

} // namespace TIFF
