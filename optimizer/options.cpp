#include "optimizer/options.h"

#include <algorithm>
#include <initializer_list>

namespace PDF {
namespace {

template <typename... Compressions>
constexpr std::uint32_t MaskOf(Compressions... compressions) {
    return ((std::uint32_t{1} << compressions) | ...);
}

constexpr std::uint32_t kBitonal =
    kKeepCompression | MaskOf(eComprRaw, eComprFlate, eComprLZW, eComprGroup3, eComprGroup4, eComprJBIG2);
constexpr std::uint32_t kContinuous =
    kKeepCompression | kSplitIntoLayers | MaskOf(eComprRaw, eComprJPEG, eComprFlate, eComprJPEG2000);
constexpr std::uint32_t kIndexed = kKeepCompression | MaskOf(eComprRaw, eComprFlate, eComprLZW);

constexpr std::uint32_t kStripForPrint =
    eStripThreads | eStripPieceInfo | eStripStructTree | eStripThumb | eStripSpider;
constexpr std::uint32_t kStripForWeb = kStripForPrint | eStripMetadata | eStripAlternates;

void SetIfOneOf(std::int32_t& option, std::int32_t value, std::initializer_list<std::int32_t> accepted) {
    if (std::ranges::find(accepted, value) != accepted.end()) option = value;
}

} // namespace

void COptions::SetImageQuality(std::int32_t quality) {
    imageQuality = std::clamp(quality, 0, 100);
}

void COptions::SetBitonalCompressions(std::uint32_t mask) {
    bitonalCompressions = mask & kBitonal;
}

void COptions::SetContinuousCompressions(std::uint32_t mask) {
    continuousCompressions = mask & kContinuous;
}

void COptions::SetIndexedCompressions(std::uint32_t mask) {
    indexedCompressions = mask & kIndexed;
}

void COptions::SetDitheringMode(std::int32_t mode) {
    SetIfOneOf(ditheringMode, mode, {eDitherNone, eDitherFloydSteinberg});
}

void COptions::SetMrcMaskCompression(std::int32_t compression) {
    SetIfOneOf(mrcMaskCompression, compression,
               {eComprRaw, eComprFlate, eComprLZW, eComprGroup3, eComprGroup3_2D, eComprGroup4, eComprJBIG2});
}

void COptions::SetMrcLayerCompression(std::int32_t compression) {
    SetIfOneOf(mrcLayerCompression, compression,
               {eComprRaw, eComprJPEG, eComprFlate, eComprLZW, eComprJPEG2000});
}

void COptions::SetMrcPictCompression(std::int32_t compression) {
    SetIfOneOf(mrcPictCompression, compression,
               {eComprRaw, eComprJPEG, eComprFlate, eComprLZW, eComprJPEG2000});
}

void COptions::SetProfile(std::int32_t profile) {
    COptions defaults;
    defaults.extractImages = extractImages;
    defaults.extractFonts = extractFonts;
    defaults.jpegOuterCompression = jpegOuterCompression;
    *this = defaults;

    switch (profile) {
    case 1:
        return SetForWeb();
    case 2:
        return SetForPrint();
    case 3:
        return SetForSmallestFile();
    case 4:
        return SetForLayers();
    case 5:
        mergeEmbeddedFonts = mergeFontDictionaries = true;
        return;
    }
}

void COptions::SetForWeb() {
    linearize = true;
    bitonalThresholdDPI = 280;
    monochromeThresholdDPI = colorThresholdDPI = 210;
    bitonalCompressions = kKeepCompression | MaskOf(eComprGroup4, eComprJBIG2);
    continuousCompressions = kKeepCompression | MaskOf(eComprJPEG, eComprJPEG2000);
    indexedCompressions = kKeepCompression | MaskOf(eComprFlate);
    colorConversion = eConvRGB;
    reduceColorComplexity = true;
    clipImages = true;
    strip = kStripForWeb;
    removeRedundantObjects = optimizeResources = true;
    subsetFonts = mergeEmbeddedFonts = convertToCFF = true;
}

void COptions::SetForPrint() {
    imageQuality = 80;
    bitonalCompressions = kKeepCompression | MaskOf(eComprGroup4);
    continuousCompressions = kKeepCompression | MaskOf(eComprJPEG);
    indexedCompressions = kKeepCompression | MaskOf(eComprFlate);
    colorConversion = eConvCMYK;
    reduceColorComplexity = true;
    clipImages = true;
    strip = kStripForPrint;
    removeRedundantObjects = optimizeResources = true;
    subsetFonts = mergeEmbeddedFonts = convertToCFF = true;
}

void COptions::SetForSmallestFile() {
    SetForWeb();
    linearize = false;
    bitonalResolutionDPI = 160;
    bitonalThresholdDPI = 220;
    monochromeResolutionDPI = colorResolutionDPI = 130;
    monochromeThresholdDPI = colorThresholdDPI = 180;
    imageQuality = 70;
    indexedCompressions |= MaskOf(eComprLZW);
    strip |= eStripForms | eStripAnnots | eStripOutputIntents;
    removeStandardFonts = true;
}

void COptions::SetForLayers() {
    continuousCompressions = kSplitIntoLayers;
    clipImages = true;
    strip = kStripForPrint;
    removeRedundantObjects = optimizeResources = true;
    subsetFonts = mergeEmbeddedFonts = true;
}

} // namespace PDF
