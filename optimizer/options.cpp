#include "optimizer/options.h"

#include "base/trace.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>
#include <variant>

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
constexpr std::uint32_t kStripMost = kStripForWeb | eStripForms | eStripAnnots | eStripOutputIntents;

constexpr std::uint32_t kGroup4 = kKeepCompression | MaskOf(eComprGroup4);
constexpr std::uint32_t kGroup4OrJBIG2 = kGroup4 | MaskOf(eComprJBIG2);
constexpr std::uint32_t kJPEG = kKeepCompression | MaskOf(eComprJPEG);
constexpr std::uint32_t kAnyJPEG = kJPEG | MaskOf(eComprJPEG2000);
constexpr std::uint32_t kFlate = kKeepCompression | MaskOf(eComprFlate);
constexpr std::uint32_t kFlateOrLZW = kFlate | MaskOf(eComprLZW);

using Member =
    std::variant<bool COptions::*, std::int32_t COptions::*, std::uint32_t COptions::*, double COptions::*>;

// Which bits of an option's value have no effect yet.
constexpr std::uint32_t kNone = 0;
constexpr std::uint32_t kAll = 0xFFFFFFFF;

struct CRow {
    std::string_view name;
    Member member;
    std::uint32_t unheard;
    double profiles[6];
};

// clang-format off
constexpr CRow kRows[] = {
    // The profiles: default, web, print, smallest file, scans in layers, merged fonts.
    {"Linearize", &COptions::linearize, kNone, {0, 1, 0, 0, 0, 0}},
    {"BitonalResolutionDPI", &COptions::bitonalResolutionDPI, kNone, {200, 200, 200, 160, 200, 200}},
    {"BitonalThresholdDPI", &COptions::bitonalThresholdDPI, kNone, {-1, 280, -1, 220, -1, -1}},
    {"MonochromeResolutionDPI", &COptions::monochromeResolutionDPI, kNone, {150, 150, 150, 130, 150, 150}},
    {"MonochromeThresholdDPI", &COptions::monochromeThresholdDPI, kNone, {-1, 210, -1, 180, -1, -1}},
    {"ColorResolutionDPI", &COptions::colorResolutionDPI, kNone, {150, 150, 150, 130, 150, 150}},
    {"ColorThresholdDPI", &COptions::colorThresholdDPI, kNone, {-1, 210, -1, 180, -1, -1}},
    {"ImageQuality", &COptions::imageQuality, kNone, {75, 75, 80, 70, 75, 75}},
    {"BitonalCompressions", &COptions::bitonalCompressions, kNone, {0, kGroup4OrJBIG2, kGroup4, kGroup4OrJBIG2, 0, 0}},
    {"ContinuousCompressions", &COptions::continuousCompressions, kNone, {0, kAnyJPEG, kJPEG, kAnyJPEG, kSplitIntoLayers, 0}},
    {"IndexedCompressions", &COptions::indexedCompressions, kNone, {0, kFlate, kFlate, kFlateOrLZW, 0, 0}},
    {"ForceRecompression", &COptions::forceRecompression, kNone, {}},
    {"ForceCompressionTypes", &COptions::forceCompressionTypes, kNone, {}},
    {"ImageStratConserv", &COptions::imageStratConserv, kNone, {}},
    {"ColorConversion", &COptions::colorConversion, kNone, {eConvNone, eConvRGB, eConvCMYK, eConvRGB, eConvNone, eConvNone}},
    {"DitheringMode", &COptions::ditheringMode, kNone, {}},
    {"ReduceColorComplexity", &COptions::reduceColorComplexity, kNone, {0, 1, 1, 1, 0, 0}},
    {"ClipImages", &COptions::clipImages, kNone, {0, 1, 1, 1, 1, 0}},
    {"RemoveImages", &COptions::removeImages, kNone, {}},
    {"MrcMaskCompression", &COptions::mrcMaskCompression, kNone, {eComprGroup4, eComprGroup4, eComprGroup4, eComprGroup4, eComprGroup4, eComprGroup4}},
    {"MrcLayerCompression", &COptions::mrcLayerCompression, kNone, {eComprJPEG2000, eComprJPEG2000, eComprJPEG2000, eComprJPEG2000, eComprJPEG2000, eComprJPEG2000}},
    {"MrcLayerQuality", &COptions::mrcLayerQuality, kNone, {10, 10, 10, 10, 10, 10}},
    {"MrcLayerResolutionDPI", &COptions::mrcLayerResolutionDPI, kNone, {70, 70, 70, 70, 70, 70}},
    {"MrcPictCompression", &COptions::mrcPictCompression, kNone, {eComprJPEG, eComprJPEG, eComprJPEG, eComprJPEG, eComprJPEG, eComprJPEG}},
    {"MrcRecognizePictures", &COptions::mrcRecognizePictures, kNone, {1, 1, 1, 1, 1, 1}},
    {"Strip", &COptions::strip, kNone, {0, kStripForWeb, kStripForPrint, kStripMost, kStripForPrint, 0}},
    {"FlattenSignatureFields", &COptions::flattenSignatureFields, kNone, {}},
    {"RemoveRedundantObjects", &COptions::removeRedundantObjects, kNone, {0, 1, 1, 1, 1, 0}},
    {"OptimizeResources", &COptions::optimizeResources, kNone, {0, 1, 1, 1, 1, 0}},
    {"RemoveStandardFonts", &COptions::removeStandardFonts, kNone, {0, 0, 0, 1, 0, 0}},
    {"SubsetFonts", &COptions::subsetFonts, kNone, {0, 1, 1, 1, 1, 0}},
    {"MergeEmbeddedFonts", &COptions::mergeEmbeddedFonts, kNone, {0, 1, 1, 1, 1, 1}},
    {"MergeFontDictionaries", &COptions::mergeFontDictionaries, kNone, {0, 0, 0, 0, 0, 1}},
    {"ConvertToCFF", &COptions::convertToCFF, kNone, {0, 1, 1, 1, 0, 0}},
    {"ExtractImages", &COptions::extractImages, kNone, {}},
    {"ExtractFonts", &COptions::extractFonts, kNone, {}},
};
// clang-format on

template <typename T>
void Assign(T& option, double value) {
    option = static_cast<T>(value);
}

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
    const bool extractsImages = extractImages;
    const bool extractsFonts = extractFonts;
    for (const CRow& row : kRows) {
        const double value = row.profiles[profile >= 0 && profile < 6 ? profile : 0];
        std::visit([&](auto member) { Assign(this->*member, value); }, row.member);
    }
    extractImages = extractsImages;
    extractFonts = extractsFonts;
}

void COptions::TraceUnheard() const {
    if (!BSE::CTracer::Get().IsEnabled()) return;
    for (const CRow& row : kRows) {
        double value =
            std::visit([&](auto member) { return static_cast<double>(this->*member); }, row.member);
        if (row.unheard != kAll) value = static_cast<std::uint32_t>(value) & row.unheard;
        if (value != row.profiles[0])
            BSE::Trace(BSE::TraceSeverity::Information, "Kalvexor", "%s=%f has no effect yet.", row.name,
                       value);
    }
}

} // namespace PDF
