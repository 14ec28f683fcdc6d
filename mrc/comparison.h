// What a page loses when it is coded: everything that a way of coding can harm is measured here, by what
// readers will see.
#pragma once

#include "mrc/changedletters.h"
#include "mrc/codedpage.h"
#include "mrc/layers.h"
#include "mrc/strokes.h"

#include <optional>
#include <vector>

namespace TIFF {

// Whether coding has left more than a few blotches on a layer of that size.
[[nodiscard]] bool HasBlotches(const COCRImage& colors, const COCRImage& seen);
// Whether it has changed more than a few hues. The brightness of ink matters less.
[[nodiscard]] bool HasWrongHues(const COCRImage& colors, const COCRImage& seen);

// Layers suit ink on paper. Drawings and photographs that nobody has recognised as such lose colours, lines
// or shades in them: finds the places where somebody would notice. Edges of fields may be blurred as coarse
// layers do it.
[[nodiscard]] std::vector<CRegion> FindDamage(const COCRImage& page, const CPageLayers& layers);

// The places where strokes are missing, however pale they are, or letters have become others. They are apart.
// The page is that of the strokes and the ink, or that doubled.
[[nodiscard]] std::vector<CRegion> FindLostWriting(const CStrokes& strokes, const CInk& ink,
                                                   const COCRImage& page, const CPageLayers& layers);
// The same for a page in one piece, which isn't doubled. Nothing if readers can't read it.
[[nodiscard]] std::optional<std::vector<CRegion>> FindLostWriting(const CStrokes& strokes, const CInk& ink,
                                                                  const COCRImage& page, CCodedLayer& whole);

// The share of a background's pixels that lie on the edges of dark or coloured fields. They blur these.
[[nodiscard]] double GetShareOfEdges(const COCRImage& background);

} // namespace TIFF
