#include "mrc/layers.h"

#include "mrc/comparison.h"
#include "mrc/pictures.h"
#include "mrc/segmentation.h"

#include <algorithm>
#include <utility>

namespace TIFF {
namespace {

// Pixels of a layer that go on behind the edges of a picture. With fewer, the step to the plain filling there
// ripples out from under it; more only cost bytes.
constexpr std::uint32_t kMarginSize = 16;

// What readers will see of a layer in place of its colours. False when they can't.
bool ReadColors(CCodedLayer& layer, COCRImage& colors) {
    const BSE::CByteStreamPtr seen = layer.GetSampleStream();
    return seen && seen->Rewind() &&
           seen->ReadAll(colors.pixels.data(), colors.pixels.size()) == colors.pixels.size();
}

// Codes colours, and once more with a better quality where the first one spoils them.
CCodedLayerPtr CodeForReaders(COCRImage& colors, CLayerCoder::Layer layer, std::int32_t& quality,
                              std::int32_t better, const auto& isSpoilt, CLayerCoder& coder) {
    while (true) {
        CCodedLayerPtr coded = coder.Code(colors, layer, quality);
        COCRImage seen = colors;
        if (!coded || !ReadColors(*coded, seen)) return nullptr;
        if (quality >= better || !isSpoilt(colors, seen)) {
            colors = std::move(seen);
            return coded;
        }
        quality = better;
    }
}

} // namespace

CPageLayers SplitPage(COCRImage& page, CPageParts parts, const CResampleFilter::SGeometry& geometry,
                      std::int32_t maskThreshold) {
    const std::uint32_t blockSize = kMarginSize * geometry.sixteenths / 16;
    std::vector<COCRImage> hidden;
    for (const CRegion& picture : parts.pictures) {
        hidden.push_back(CutOut(page, picture));
        FillBehindPicture(page, picture, blockSize);
    }
    CPageLayers layers;
    layers.mask = parts.mask ? std::move(*parts.mask) : CreateMask(page, maskThreshold);

    CColorLayers colors = SplitColors(page, layers.mask, geometry);
    layers.foreground = std::move(colors.foreground);
    layers.background = std::move(colors.background);

    for (std::size_t i = hidden.size(); i-- > 0;) PutBack(page, hidden[i], parts.pictures[i]);
    layers.pictures = std::move(parts.pictures);
    return layers;
}

std::optional<CCodedPage> CodeColors(CPageLayers& layers, CColorQuality& quality, CLayerCoder& coder) {
    const std::int32_t first = quality.first;
    CCodedPage coded;
    coded.background = CodeBackground(layers.background, quality, coder);
    if (!coded.background) return std::nullopt;
    std::int32_t level = quality.first > first ? std::max(first, quality.forInksBesideTints) : first;
    // Beside each other, a blue rule and a pencil's gray would both become something in between.
    coded.foreground = CodeForReaders(layers.foreground, CLayerCoder::Layer::Foreground, level,
                                      quality.forInks, HasWrongHues, coder);
    return coded.foreground ? std::optional(std::move(coded)) : std::nullopt;
}

CCodedLayerPtr CodeBackground(COCRImage& colors, CColorQuality& quality, CLayerCoder& coder) {
    // What is good enough for paper makes blotches of tables and other tinted fields.
    return CodeForReaders(colors, CLayerCoder::Layer::Background, quality.first, quality.forTints,
                          HasBlotches, coder);
}

std::optional<CCodedPage> AddPictures(CCodedPage coded, const COCRImage& page,
                                      const std::vector<CRegion>& places, std::int32_t scale,
                                      std::int32_t quality, CLayerCoder& coder) {
    for (const auto& [left, top, right, bottom] : places) {
        const CRegion place{left / scale, top / scale, (right + scale - 1) / scale,
                            (bottom + scale - 1) / scale};
        COCRImage pixels = CutOut(page, place);
        CCodedLayerPtr layer = coder.Code(pixels, CLayerCoder::Layer::Picture, quality);
        if (!layer) return std::nullopt;
        coded.pictures.push_back({std::move(layer), place});
    }
    return coded;
}

} // namespace TIFF
