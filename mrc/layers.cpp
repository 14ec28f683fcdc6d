#include "mrc/layers.h"

#include "mrc/pictures.h"
#include "mrc/segmentation.h"

#include <ranges>
#include <utility>

namespace TIFF {
namespace {

constexpr std::uint32_t kBlockSize = 16; // pixels of a layer that share a colour

using SGeometry = CResampleFilter::SGeometry;

COCRImage MakeLayer(const COCRImage& page, const CSegmentationInfo& info,
                    const CSegmentationInfo::CLayer& pixels, const SGeometry& geometry) {
    BSE::CByteStreamPtr rows = BSE::MakeObject<CSegmentationFilter>(page, info, pixels);
    if (geometry.IsReduced()) rows = BSE::MakeObject<CResampleFilter>(rows, geometry);
    COCRImage layer(geometry.width, geometry.height, info.samplesPerPixel * 8);
    rows->ReadAll(layer.pixels.data(), layer.pixels.size());
    return layer;
}

} // namespace

CPageLayers SplitPage(COCRImage& page, CPageParts parts, const SGeometry& geometry,
                      std::int32_t maskThreshold) {
    const std::uint32_t blockSize = kBlockSize * geometry.sixteenths / 16;
    CPageLayers layers;
    for (const CRegion& picture : parts.pictures) {
        layers.pictures.push_back({picture, CutOut(page, picture)});
        FillBehindPicture(page, picture, blockSize);
    }
    layers.mask = parts.mask ? std::move(*parts.mask) : CreateMask(page, maskThreshold);

    const CSegmentationInfo info = Segment(page, layers.mask, blockSize);
    layers.foreground = MakeLayer(page, info, info.foreground, geometry);
    layers.background = MakeLayer(page, info, info.background, geometry);

    for (const auto& [place, pixels] : layers.pictures | std::views::reverse) PutBack(page, pixels, place);
    return layers;
}

} // namespace TIFF
