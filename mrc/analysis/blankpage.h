#pragma once

#include "mrc/analysis/bitmap.h"

namespace TIFF {

// Whether the inner part of a page is one plain colour but for some specks.
[[nodiscard]] bool IsBlankPage(const COCRImage& page);

} // namespace TIFF
