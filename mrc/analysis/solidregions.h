#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/pageblocks.h"
#include "mrc/analysis/result.h"

#include <vector>

namespace TIFF {

// Finds photographs by what they lack: large areas where no paper shows between dark pixels, unless they are
// plain. So it finds smooth ones. Regions reach a little over the edges.
[[nodiscard]] std::vector<CRegion> FindSolidRegions(const COCRImage& page, const CPageBlocks& blocks);

} // namespace TIFF
