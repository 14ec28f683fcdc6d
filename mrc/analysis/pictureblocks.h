#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/blockmap.h"

namespace TIFF {

// Marks the blocks of an RGB page that look like a part of a photograph: neither paper, nor text in one
// colour on another.
[[nodiscard]] CByteImage ClassifyBlocks(const COCRImage& page);

} // namespace TIFF
