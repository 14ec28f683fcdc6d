// What a page loses when it is split.
#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <span>
#include <vector>

namespace TIFF {

// The layers as they will be drawn. The mask has the size of the page, and 1 for the background; the colours
// may be coarser. What lies behind a picture doesn't show.
struct CLayeredPage {
    const COCRImage& mask;
    const COCRImage& foreground;
    const COCRImage& background;
    std::span<const CRegion> pictures;
};

// Layers suit ink on paper. Drawings and photographs that nobody has recognised as such lose colours, lines
// or shades in them: finds the places where somebody would notice. It is the whole page where there are many.
[[nodiscard]] std::vector<CRegion> FindDamage(const COCRImage& page, const CLayeredPage& layers);

} // namespace TIFF
