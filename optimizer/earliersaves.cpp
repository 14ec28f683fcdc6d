#include "optimizer/earliersaves.h"

#include "optimizer/imagecodings.h"
#include "pdf/core/imageinfo.h"

#include <cmath>

namespace PDF {

// A save leaves scans in layers or in one piece. Layers are two images of one size at one place, the upper
// one behind a finer stencil.
void CEarlierSaveFinder::Add(const CImage& image, const BSE::CTransformMatrix& place, CImageRecord& record) {
    const CImageInfo stencil(image.GetMask());
    const bool isBlank = m_width == 1 && m_height == 1; // plain paper that was saved once more
    const bool isSameSize = m_width == record.width && m_height == record.height;
    if (m_page && place == m_place && (isSameSize || isBlank) && stencil.GetWidth() > record.width &&
        stencil.GetHeight() > record.height) {
        record.isEarlierLayer = m_page->isEarlierLayer = true;
        m_width = stencil.GetWidth();
        m_height = stencil.GetHeight();
    } else if (m_page && IsPicture(record, place)) {
        record.isEarlierPicture = true;
    } else {
        m_page = &record;
        m_place = place;
        m_width = record.width;
        m_height = record.height;
    }
}

// Nobody else places images like that: a hair within the pixels that they hide, on both sides.
bool CEarlierSaveFinder::IsPicture(const CImageRecord& image, const BSE::CTransformMatrix& place) const {
    BSE::CTransformMatrix toPixels = m_place;
    toPixels.Scale(1.0 / m_width, 1.0 / m_height);
    if (!toPixels.Invert()) return false;
    toPixels.Concat(place);
    BSE::CRect area{0, 0, 1, 1};
    area.Transform(toPixels);
    const auto isInset = [](double from, double to, std::int32_t samples) {
        constexpr double rounding = kInset / 2;
        const double first = std::floor(from), last = std::ceil(to);
        const double inset = from - first; // twice as much on a mask with twice the pixels
        return inset > kInset - rounding && inset < 2 * kInset + rounding &&
               std::abs(inset - (last - to)) < rounding && samples <= last - first;
    };
    return isInset(area.x1, area.x2, image.width) && isInset(area.y1, area.y2, image.height);
}

EarlierSave JudgeEarlierSave(const CImageRecord& use, Compression source,
                             const std::optional<BSE::CRect>& area, const COptions& options) {
    // What a crop may leave of an image to be worth another loss. With a larger part, a hair off the edge is
    // enough to code again what an earlier save has made; with a smaller one, much stays in the file that
    // nobody sees.
    constexpr double largestRest = 0.8;
    // How many times finer layers may be than the options ask for. With more, they stay larger than the user
    // wants them; with less, those of pages with odd sizes lose a little with each save.
    constexpr double finest = 1.3;
    const bool isRest = area && (area->x2 - area->x1) * (area->y2 - area->y1) <= largestRest;
    const bool isCoarse = use.resolutionX < finest * options.mrcLayerResolutionDPI;
    if (IsLossy(source) && (use.isEarlierPicture || (use.isEarlierLayer && isCoarse)))
        return isRest ? EarlierSave::Cropped : EarlierSave::Made;
    return source == eComprJPEG2000 && !isRest ? EarlierSave::Weighed : EarlierSave::None;
}

} // namespace PDF
