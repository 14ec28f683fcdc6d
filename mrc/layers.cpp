#include "mrc/layers.h"

#include "mrc/pictures.h"
#include "mrc/segmentation.h"

#include <ranges>
#include <utility>

namespace TIFF {
namespace {

// Pixels of a layer that go on behind the edges of a picture. With fewer, the step to the plain filling there
// ripples out from under it; more only cost bytes.
constexpr std::uint32_t kMarginSize = 16;

} // namespace

CPageLayers SplitPage(COCRImage& page, CPageParts parts, const CResampleFilter::SGeometry& geometry,
                      std::int32_t maskThreshold) {
    const std::uint32_t blockSize = kMarginSize * geometry.sixteenths / 16;
    CPageLayers layers;
    for (const CRegion& picture : parts.pictures) {
        layers.pictures.push_back({picture, CutOut(page, picture)});
        FillBehindPicture(page, picture, blockSize);
    }
    layers.mask = parts.mask ? std::move(*parts.mask) : CreateMask(page, maskThreshold);

    CColorLayers colors = SplitColors(page, layers.mask, geometry);
    layers.foreground = std::move(colors.foreground);
    layers.background = std::move(colors.background);

    for (const auto& [place, pixels] : layers.pictures | std::views::reverse) PutBack(page, pixels, place);
    return layers;
}

} // namespace TIFF
