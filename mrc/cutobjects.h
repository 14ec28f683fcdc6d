// Stamps, punch holes and other solid things lie in the coarse background of a scan, where they ripple far
// around. Where a picture hides only a part of one, it had better hide all of it.
#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <vector>

namespace TIFF {

// The whole objects that the edges of these pictures cut, as places on the page. What is too large is none.
[[nodiscard]] std::vector<CRegion> FindCutObjects(const std::vector<CRegion>& pictures,
                                                  const COCRImage& background, const COCRImage& page);

// Fills their places with the colours around them.
void RemoveObjects(const std::vector<CRegion>& objects, COCRImage& background, const COCRImage& page);

} // namespace TIFF
