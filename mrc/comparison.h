// What a page loses when it is split.
#pragma once

#include "mrc/layers.h"
#include "mrc/strokes.h"

#include <vector>

namespace TIFF {

// Layers suit ink on paper. Drawings and photographs that nobody has recognised as such lose colours, lines
// or shades in them: finds the places where somebody would notice. Edges of fields may be blurred as coarse
// layers do it.
[[nodiscard]] std::vector<CRegion> FindDamage(const COCRImage& page, const CPageLayers& layers);

// The places where the layers lack strokes, however pale. The page is that of the strokes, or that doubled.
[[nodiscard]] std::vector<CRegion> FindLostStrokes(const CStrokes& strokes, const COCRImage& page,
                                                   const CPageLayers& layers);

} // namespace TIFF
