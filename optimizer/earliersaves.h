// What earlier saves have made of scans. Each coding loses a little more, so later ones let it be.
#pragma once

#include "base/geometry.h"
#include "optimizer/analysis.h"
#include "optimizer/options.h"
#include "pdf/images/image.h"

#include <optional>

namespace PDF {

// Pixels by which the pictures on a page end within their places; later saves know them by that. Readers
// widen an image to all the pixels of the screen that it touches. Where it reaches a hair into one more, that
// stretches it, and its strokes no longer meet those around it. Rounding in the content makes up for a
// smaller number; a higher one opens gaps when the page is enlarged.
constexpr double kInset = 1 / 16.0;

// Tells by their places which images a save has made out of one scan. It wants all images of some content, in
// the order that they are drawn in; their records must outlive it.
class CEarlierSaveFinder {
public:
    void Add(const CImage& image, const BSE::CTransformMatrix& place, CImageRecord& record);

private:
    [[nodiscard]] bool IsPicture(const CImageRecord& image, const BSE::CTransformMatrix& place) const;

    // The last one that is no picture on another.
    CImageRecord* m_page = nullptr;
    BSE::CTransformMatrix m_place;
    std::int32_t m_width = 0, m_height = 0; // those of the stencil where it is a page in layers
};

// What an earlier save has made of an image.
enum class EarlierSave {
    None,    // nothing that still counts
    Weighed, // perhaps a coarse layer, or a page that is better in one piece: these come like this
    Cropped, // a layer or picture of which little is left: worth another loss, but no scan to be split
    Made     // a layer or picture as coarse as this save would make it: it stays
};
// The image came in this compression; the area is what is left of it, if it was cropped.
[[nodiscard]] EarlierSave JudgeEarlierSave(const CImageRecord& use, Compression source,
                                           const std::optional<BSE::CRect>& area, const COptions& options);

} // namespace PDF
