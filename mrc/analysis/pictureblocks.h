#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/result.h"

#include <span>

namespace TIFF {

// Marks the blocks of an RGB page that look like a part of a photograph: neither paper, nor text in one
// colour on another. Looking at a block takes long, and isn't needed well inside photographs that are known.
[[nodiscard]] CByteImage ClassifyBlocks(const COCRImage& page, std::span<const CRegion> known);

} // namespace TIFF
