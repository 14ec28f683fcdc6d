#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/pageblocks.h"
#include "mrc/analysis/result.h"

#include <vector>

namespace TIFF {

// Finds photographs that are printed in dots large enough to be seen by the scanner, as in newspapers. Other
// searches take the dots for text and find no more than pieces. Regions reach a little over the edges.
[[nodiscard]] std::vector<CRegion> FindHalftones(const COCRImage& page, const CPageBlocks& blocks);

} // namespace TIFF
