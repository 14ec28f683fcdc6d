// What a page loses when it is split.
#pragma once

#include "mrc/layers.h"

#include <vector>

namespace TIFF {

// Layers suit ink on paper. Drawings and photographs that nobody has recognised as such lose colours, lines
// or shades in them: finds the places where somebody would notice. Edges of fields may be blurred as coarse
// layers do it.
[[nodiscard]] std::vector<CRegion> FindDamage(const COCRImage& page, const CPageLayers& layers);

} // namespace TIFF
