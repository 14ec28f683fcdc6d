#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/result.h"

#include <span>
#include <vector>

namespace TIFF {

// Finds photographs on a gray or RGB page with 8 bits a sample: rectangles of at least 64 pixels that neither
// overlap nor touch. Their edges are looked for to the pixel. Photographs that are known already save time,
// and whatever hangs together with one comes in its region.
[[nodiscard]] std::vector<CRegion> FindPictureRegions(const COCRImage& page,
                                                      std::span<const CRegion> known = {});

// The boxes, in blocks, around marked blocks that hang together. Boxes that touch become one.
[[nodiscard]] std::vector<CRegion> ExtractRegions(CByteImage map);

// From cells to the pixels of a page of that width and height, beyond which its last cells may reach.
[[nodiscard]] CRegion Enlarge(const CRegion& cells, std::uint32_t cellSize, std::uint32_t width,
                              std::uint32_t height);

// Unites regions that overlap or touch, as often as it takes.
void MergeRegions(std::vector<CRegion>& regions);

} // namespace TIFF
