/*
 * Fills the options from a table of profiles and keeps unfit values out of those that have
 * setters. Each row ties one option to six numbers, and SetProfile writes one column of them
 * through member pointers. It overwrites what setters did before, so a host picks the profile
 * first and adjusts afterwards. The constructor relies on it as well: an option needs either a row
 * here or an initialiser in its declaration, or it starts with no defined value.
 */
#include "optimizer/options.h"

#include <algorithm>
#include <initializer_list>
#include <variant>

namespace PDF {
namespace {

template <typename... Compressions>
constexpr std::uint32_t MaskOf(Compressions... compressions) {
    // The number of a compression is the position of its bit. Positions 9 and 10 are taken, as
    // kSplitIntoLayers is 0x200 and kKeepCompression 0x400. At least one argument is needed, since
    // a fold over | has no value for an empty pack.
    return ((std::uint32_t{1} << compressions) | ...);
}

// This and the next two are all that the setters let through for each kind of image.
constexpr std::uint32_t kBitonal =
    kKeepCompression | MaskOf(eComprRaw, eComprFlate, eComprLZW, eComprGroup3, eComprGroup4, eComprJBIG2);
constexpr std::uint32_t kContinuous =
    kKeepCompression | kSplitIntoLayers | MaskOf(eComprRaw, eComprJPEG, eComprFlate, eComprJPEG2000);
constexpr std::uint32_t kIndexed = kKeepCompression | MaskOf(eComprRaw, eComprFlate, eComprLZW);

// The three sets build on each other: 61, then 127, then 1791. None has the bit of eStripLinks,
// 256.
constexpr std::uint32_t kStripForPrint =
    eStripThreads | eStripPieceInfo | eStripStructTree | eStripThumb | eStripSpider;
constexpr std::uint32_t kStripForWeb = kStripForPrint | eStripMetadata | eStripAlternates;
constexpr std::uint32_t kStripMost = kStripForWeb | eStripForms | eStripAnnots | eStripOutputIntents;

// For the table only. SetProfile doesn't filter its values, so these must keep within kBitonal,
// kContinuous and kIndexed by themselves.
constexpr std::uint32_t kGroup4 = kKeepCompression | MaskOf(eComprGroup4);
constexpr std::uint32_t kGroup4OrJBIG2 = kGroup4 | MaskOf(eComprJBIG2);
constexpr std::uint32_t kJPEG = kKeepCompression | MaskOf(eComprJPEG);
constexpr std::uint32_t kAnyJPEG = kJPEG | MaskOf(eComprJPEG2000);
constexpr std::uint32_t kFlate = kKeepCompression | MaskOf(eComprFlate);
constexpr std::uint32_t kFlateOrLZW = kFlate | MaskOf(eComprLZW);

using Member =
    std::variant<bool COptions::*, std::int32_t COptions::*, std::uint32_t COptions::*, double COptions::*>;

// A double holds every bool and 32-bit number exactly, so one type of column serves all options.
// Missing numbers are 0, which is why {} switches an option off in all six profiles.
struct CRow {
    Member member;
    double profiles[6];
};

// clang-format off
constexpr CRow kRows[] = {
    // The profiles: default, web, print, smallest file, scans in layers, merged fonts.
    {&COptions::linearize, {0, 1, 0, 0, 0, 0}},
    {&COptions::bitonalResolutionDPI, {200, 200, 200, 160, 200, 200}},
    {&COptions::bitonalThresholdDPI, {-1, 280, -1, 220, -1, -1}},
    {&COptions::monochromeResolutionDPI, {150, 150, 150, 130, 150, 150}},
    {&COptions::monochromeThresholdDPI, {-1, 210, -1, 180, -1, -1}},
    {&COptions::colorResolutionDPI, {150, 150, 150, 130, 150, 150}},
    {&COptions::colorThresholdDPI, {-1, 210, -1, 180, -1, -1}},
    {&COptions::imageQuality, {75, 75, 80, 70, 75, 75}},
    {&COptions::bitonalCompressions, {0, kGroup4OrJBIG2, kGroup4, kGroup4OrJBIG2, 0, 0}},
    {&COptions::continuousCompressions, {0, kAnyJPEG, kJPEG, kAnyJPEG, kSplitIntoLayers, 0}},
    {&COptions::indexedCompressions, {0, kFlate, kFlate, kFlateOrLZW, 0, 0}},
    {&COptions::forceRecompression, {}},
    {&COptions::forceCompressionTypes, {}},
    {&COptions::imageStratConserv, {}},
    {&COptions::colorConversion, {eConvNone, eConvRGB, eConvCMYK, eConvRGB, eConvNone, eConvNone}},
    {&COptions::ditheringMode, {}},
    {&COptions::reduceColorComplexity, {0, 1, 1, 1, 0, 0}},
    {&COptions::clipImages, {0, 1, 1, 1, 1, 0}},
    {&COptions::removeImages, {}},
    {&COptions::mrcMaskCompression, {eComprGroup4, eComprGroup4, eComprGroup4, eComprGroup4, eComprGroup4, eComprGroup4}},
    {&COptions::mrcLayerCompression, {eComprJPEG2000, eComprJPEG2000, eComprJPEG2000, eComprJPEG2000, eComprJPEG2000, eComprJPEG2000}},
    {&COptions::mrcLayerQuality, {10, 10, 10, 10, 10, 10}},
    {&COptions::mrcLayerResolutionDPI, {70, 70, 70, 70, 70, 70}},
    {&COptions::mrcPictCompression, {eComprJPEG, eComprJPEG, eComprJPEG, eComprJPEG, eComprJPEG, eComprJPEG}},
    {&COptions::mrcRecognizePictures, {1, 1, 1, 1, 1, 1}},
    {&COptions::strip, {0, kStripForWeb, kStripForPrint, kStripMost, kStripForPrint, 0}},
    {&COptions::flattenSignatureFields, {}},
    {&COptions::removeRedundantObjects, {0, 1, 1, 1, 1, 0}},
    {&COptions::optimizeResources, {0, 1, 1, 1, 1, 0}},
    {&COptions::removeStandardFonts, {0, 0, 0, 1, 0, 0}},
    {&COptions::subsetFonts, {0, 1, 1, 1, 1, 0}},
    {&COptions::mergeEmbeddedFonts, {0, 1, 1, 1, 1, 1}},
    {&COptions::mergeFontDictionaries, {0, 0, 0, 0, 0, 1}},
    {&COptions::convertToCFF, {0, 1, 1, 1, 0, 0}},
};
// clang-format on

template <typename T>
void Assign(T& option, double value) {
    // A negative number is fine for signed and floating options, such as the threshold of -1, but
    // has no defined result for the unsigned masks.
    option = static_cast<T>(value);
}

// An unknown value leaves the option as it was: SetDitheringMode(2) on new options keeps
// eDitherNone.
void SetIfOneOf(std::int32_t& option, std::int32_t value, std::initializer_list<std::int32_t> accepted) {
    if (std::ranges::find(accepted, value) != accepted.end()) option = value;
}

} // namespace

void COptions::SetImageQuality(std::int32_t quality) {
    imageQuality = std::clamp(quality, 0, 100);
}

void COptions::SetBitonalCompressions(std::uint32_t mask) {
    // Unfit bits are dropped one by one and the rest counts. If nothing fits, the mask becomes 0
    // and doesn't keep its old value.
    bitonalCompressions = mask & kBitonal;
}

void COptions::SetContinuousCompressions(std::uint32_t mask) {
    // kSplitIntoLayers gets through here, and with it RewritesContent becomes true.
    continuousCompressions = mask & kContinuous;
}

void COptions::SetIndexedCompressions(std::uint32_t mask) {
    indexedCompressions = mask & kIndexed;
}

void COptions::SetDitheringMode(std::int32_t mode) {
    SetIfOneOf(ditheringMode, mode, {eDitherNone, eDitherFloydSteinberg});
}

void COptions::SetMrcMaskCompression(std::int32_t compression) {
    // One compression by its number, not a mask of bits as in the setters above.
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

std::optional<TColorSpaceFamily> COptions::GetTargetColors() const {
    switch (colorConversion) {
    case eConvRGB:
        return TColorSpaceFamily::DeviceRGB;
    case eConvCMYK:
        return TColorSpaceFamily::DeviceCMYK;
    case eConvGray:
        return TColorSpaceFamily::DeviceGray;
    default:
        return {};
    }
}

void COptions::SetProfile(std::int32_t profile) {
    for (const CRow& row : kRows) {
        // The check keeps the index within the six columns: both -1 and 6 read column 0. For
        // colorConversion, profile 2 reads 2, which is eConvCMYK.
        const double value = row.profiles[profile >= 0 && profile < 6 ? profile : 0];
        std::visit([&](auto member) { Assign(this->*member, value); }, row.member);
    }
}

} // namespace PDF
