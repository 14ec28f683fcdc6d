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

// Whether these pictures show continuous tones for the most part, which coding mustn't coarsen: neither maps
// and other drawings, shaded ones included, nor photographs that are printed in dots.
[[nodiscard]] bool AreContinuousTones(const COCRImage& page, std::span<const CRegion> pictures);

} // namespace TIFF
