#include "mrc/layeredscan.h"

#include "base/trace.h"
#include "mrc/analysis/internalengine.h"
#include "mrc/analysis/photographs.h"
#include "mrc/analysis/textmask.h"
#include "mrc/comparison.h"
#include "mrc/cutobjects.h"
#include "mrc/layers.h"
#include "mrc/pictures.h"

#include <algorithm>
#include <utility>

namespace TIFF {
namespace {

// Pixels an inch from which a mask keeps the shape of letters. Coarser pages are doubled first. A lower limit
// makes letters ragged; a higher one spends bytes and time on masks of four times the pixels.
constexpr double kFineResolution = 200;
// Pixels of the largest page that is doubled: all are kept in memory, with three bytes each.
constexpr std::uint64_t kLargestDoubled = std::uint64_t{1} << 26;

// The quality of layers whose background came out blotchy, as tinted fields do. A lower one leaves blotches;
// a higher one pays for grain.
constexpr std::int32_t kTintQuality = 80;
// The quality of a foreground whose inks came out in wrong hues. A lower one mixes the colours of thin
// strokes; a higher one only costs bytes.
constexpr std::int32_t kInkQuality = 30;
// The same from the start where the page has tinted fields: there are more colours to mix, and dark fields
// that get as blotchy.
constexpr std::int32_t kTintedInkQuality = 45;

// The share of a page's bytes from which its photographs decide how fine it has to be in one piece. With a
// higher one, they lose their texture; with a lower one, a small portrait makes a letter large.
constexpr double kMostOfBytes = 0.5;

// How many times as many pixels each way the mask has.
std::uint32_t GetMaskScale(const COCRImage& page, const CScanOptions& options) {
    const bool isFine =
        options.resolution >= kFineResolution || std::uint64_t{page.width} * page.height > kLargestDoubled;
    return isFine ? 1 : 2;
}

// How coarse foreground and background are.
CResampleFilter::SGeometry GetGeometry(const COCRImage& page, const CScanOptions& options) {
    const std::uint32_t scale = GetMaskScale(page, options);
    CImageFormat format;
    format.width = page.width * scale;
    format.height = page.height * scale;
    format.bitsPerSample = 8;
    format.samplesPerPixel = page.bitsPerPixel / 8;
    return {format, std::max(options.resolution * scale / options.layerResolution, 1.0)};
}

// Searches the page as it was, since letters that are blurred by doubling look like pictures themselves, and
// tells the places on the doubled one. Maps count, too: their small letters can't be read in layers.
std::vector<CRegion> FindPicturesOfDoubled(const COCRImage& page) {
    CInternalEngine engine;
    engine.SetParameters("RecognizePictures=true;RecognizeDrawings=true;DisableMaskEmbedding=true;");
    if (!engine.SetPage(page) || !engine.Recognize()) return {};
    std::vector<CRegion> pictures = engine.GetResult().pictures;
    for (auto& [left, top, right, bottom] : pictures)
        for (std::int32_t* const side : {&left, &top, &right, &bottom}) *side *= 2;
    return pictures;
}

// Finds the mask, and the photographs unless they are to go into the layers.
bool Analyse(CInternalEngine& engine, const CScan& scan, const COCRImage& fine) {
    const bool isDoubled = fine.width > scan.page.width;
    if (scan.options.findsPictures && !isDoubled) engine.SetParameters("RecognizePictures=true;");
    if (!engine.SetPage(fine) || !engine.Recognize()) {
        BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", "Picture recognization failed.");
        return false;
    }
    if (scan.options.findsPictures && isDoubled) engine.AddPictures(FindPicturesOfDoubled(scan.page));
    return true;
}

// What pictures hide needn't be coded.
void ClearBehind(COCRImage& mask, std::vector<CRegion> pictures) {
    // Pixels for which the mask goes on behind their edges, which each reader rounds in its own way. With
    // fewer, a white seam runs through the letters there; more only cost bytes.
    constexpr std::int32_t rim = 4;
    for (CRegion& place : pictures)
        place = {place.left + rim, place.top + rim, place.right - rim, place.bottom - rim};
    FillRegions(mask, pictures);
}

} // namespace

std::optional<CLayeredScan> CodeInLayers(const CScan& scan) {
    const auto& [page, options, coder, strokes, ink] = scan;
    const CResampleFilter::SGeometry geometry = GetGeometry(page, options);
    if (!geometry.IsValid()) return std::nullopt; // hardly a page: thousands of pixels an inch
    const std::uint32_t scale = GetMaskScale(page, options);
    COCRImage doubled = scale == 2 ? Double(page) : COCRImage();
    COCRImage& fine = scale == 2 ? doubled : page;

    CInternalEngine engine;
    if (!Analyse(engine, scan, fine)) return std::nullopt;
    const std::vector<CRegion> photographs = engine.GetResult().pictures;
    if (IsMostlyPicture(photographs, fine)) {
        const bool hasTexture = AreContinuousTones(fine, photographs);
        return CLayeredScan{.content = hasTexture ? Content::Photographs : Content::Print};
    }
    CPageLayers layers = SplitPage(fine, {engine.TakeMask(), photographs}, geometry);
    COCRImage background = layers.background; // before it is coded
    CColorQuality quality = {options.layerQuality, kTintQuality, kInkQuality, kTintedInkQuality};
    std::optional<CCodedPage> coded = CodeColors(layers, quality, coder);
    if (!coded) return std::nullopt;

    // Harmed places look right as pictures, which hide what the layers have there.
    const std::vector<CRegion> damage =
        options.findsPictures ? FindDamage(fine, layers) : std::vector<CRegion>();
    engine.AddPictures(damage);
    const std::vector<CRegion> illustrations = engine.GetResult().pictures;
    std::vector<CRegion> repairs = FindLostWriting(strokes, ink, fine, layers);
    engine.AddPictures(repairs);
    repairs.insert(repairs.end(), damage.begin(), damage.end());
    const std::vector<CRegion> objects = FindCutObjects(repairs, background, fine);
    engine.AddPictures(objects);

    const std::vector<CRegion>& pictures = engine.GetResult().pictures;
    CLayeredScan result{.content = damage.empty() ? Content::Print : Content::Mixed,
                        .isDoubled = scale == 2,
                        .shareOfEdges = GetShareOfEdges(background),
                        .hasDamage = !damage.empty()};
    if (IsMostlyPicture(pictures, fine)) return result;

    if (!objects.empty()) {
        RemoveObjects(objects, background, fine);
        coded->background = CodeBackground(background, quality, coder);
        if (!coded->background) return std::nullopt;
    }
    ClearBehind(layers.mask, pictures);
    coded->mask = coder.Code(layers.mask, CLayerCoder::Layer::Mask, 0);
    if (!coded->mask) return std::nullopt;
    coded = AddPictures(std::move(*coded), page, pictures, static_cast<std::int32_t>(scale),
                        options.pictureQuality, coder);
    if (!coded) return std::nullopt;

    const bool isMostlyPictures =
        static_cast<double>(coded->GetPicturesSize()) > kMostOfBytes * static_cast<double>(coded->GetSize());
    if (isMostlyPictures && AreContinuousTones(fine, illustrations)) result.content = Content::Mixed;
    result.page = std::move(coded);
    return result;
}

} // namespace TIFF
