#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <span>
#include <vector>

namespace TIFF {

// Tells photographs from maps, diagrams and tables with coloured cells, which look like them in many ways:
// a drawing's fields are plain up to their sharp edges, whereas the tones of a photograph drift. Of the given
// regions it returns those that are photographs, and of drawings the parts where photographs lie.
[[nodiscard]] std::vector<CRegion> SelectPhotographs(const COCRImage& page, std::span<const CRegion> regions);

} // namespace TIFF
