// The getters and setters of the options.
#include "api/handle.h"

#include <bit>

// clang-format off
#define ACCESSORS(Type, Name, member, assignment)                                                              \
    Type KalvexGet##Name(KalvexHandle handle) {                                                                \
        return handle ? static_cast<Type>(handle->GetOptions().member) : Type{};                               \
    }                                                                                                          \
    void KalvexSet##Name(KalvexHandle handle, Type value) {                                                    \
        if (handle) handle->GetOptions().assignment;                                                           \
    }
// clang-format on
#define FLAG(Name, member) ACCESSORS(KalvexBOOL, Name, member, member = value != 0)
#define NUMBER(Name, member) ACCESSORS(std::int32_t, Name, member, member = value)
#define CHECKED(Name, member) ACCESSORS(std::int32_t, Name, member, Set##Name(value))
#define DPI(Name, member) ACCESSORS(float, Name, member, member = value)
#define OTHER(Kind, Name)
#include "api/options.inc"

// The numbers that hosts use are those of the optimizer.
#define SAME(name) (static_cast<int>(::name) == static_cast<int>(PDF::name))
static_assert(SAME(eComprRaw) && SAME(eComprJPEG) && SAME(eComprFlate) && SAME(eComprLZW) &&
              SAME(eComprGroup3) && SAME(eComprGroup3_2D) && SAME(eComprGroup4) && SAME(eComprJBIG2) &&
              SAME(eComprJPEG2000) && SAME(eComprTIFFJPEG) && SAME(eComprUnknown) && SAME(eStripThreads) &&
              SAME(eStripMetadata) && SAME(eStripPieceInfo) && SAME(eStripStructTree) && SAME(eStripThumb) &&
              SAME(eStripSpider) && SAME(eStripAlternates) && SAME(eStripForms) && SAME(eStripLinks) &&
              SAME(eStripAnnots) && SAME(eStripOutputIntents) && SAME(eConvNone) && SAME(eConvRGB) &&
              SAME(eConvCMYK) && SAME(eConvGray) && SAME(eDitherNone) && SAME(eDitherFloydSteinberg));
#undef SAME

namespace {

// A mask that allows this compression alone.
std::int32_t GetMask(std::int32_t compression) {
    if (compression == eComprUnknown || compression == eComprDefault) return 0;
    if (compression == eComprTIFFJPEG) compression = eComprJPEG;
    return static_cast<std::int32_t>(std::uint32_t{1} << (compression & 31));
}

// The first compression that the mask allows. A mask that allows more than compressions has no single one.
std::int32_t GetCompression(std::int32_t mask) {
    if (mask == 0 || mask >= 1 << eComprTIFFJPEG) return eComprUnknown;
    return std::countr_zero(static_cast<std::uint32_t>(mask));
}

} // namespace

void KalvexSetProfile(KalvexHandle handle, int32_t profile) {
    if (handle) handle->GetOptions().SetProfile(profile);
}

int32_t KalvexGetBitonalCompression(KalvexHandle handle) {
    return handle ? GetCompression(KalvexGetBitonalCompressions(handle)) : 0;
}

void KalvexSetBitonalCompression(KalvexHandle handle, int32_t compression) {
    KalvexSetBitonalCompressions(handle, GetMask(compression));
}

int32_t KalvexGetColorCompression(KalvexHandle handle) {
    return handle ? GetCompression(KalvexGetContinuousCompressions(handle)) : 0;
}

void KalvexSetColorCompression(KalvexHandle handle, int32_t compression) {
    KalvexSetContinuousCompressions(handle, GetMask(compression));
}

int32_t KalvexGetMonochromeCompression(KalvexHandle handle) {
    return KalvexGetColorCompression(handle);
}

void KalvexSetMonochromeCompression(KalvexHandle handle, int32_t compression) {
    KalvexSetColorCompression(handle, compression);
}

float KalvexGetResolutionDPI(KalvexHandle handle) {
    return KalvexGetColorResolutionDPI(handle);
}

void KalvexSetResolutionDPI(KalvexHandle handle, float dpi) {
    KalvexSetBitonalResolutionDPI(handle, dpi);
    KalvexSetMonochromeResolutionDPI(handle, dpi);
    KalvexSetColorResolutionDPI(handle, dpi);
}

float KalvexGetThresholdDPI(KalvexHandle handle) {
    return KalvexGetColorThresholdDPI(handle);
}

void KalvexSetThresholdDPI(KalvexHandle handle, float dpi) {
    KalvexSetBitonalThresholdDPI(handle, dpi);
    KalvexSetMonochromeThresholdDPI(handle, dpi);
    KalvexSetColorThresholdDPI(handle, dpi);
}

KalvexBOOL KalvexGetRemoveNonSymbolicFonts(KalvexHandle) {
    return 0;
}

void KalvexSetRemoveNonSymbolicFonts(KalvexHandle, KalvexBOOL) {}
