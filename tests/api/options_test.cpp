// Every option through its exported functions.
#include <gtest/gtest.h>
#include <kalvex.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

// Lets a unique_ptr give the handle back through the library's own function, however the test is
// left.
struct CDestroyer {
    void operator()(KalvexHandle handle) const { KalvexDestroyObject(handle); }
};
using Handle = std::unique_ptr<CAPIHandle, CDestroyer>;

// One option with its getter, its setter and what they are expected to do. Check runs through it.
template <typename T>
struct Accessor {
    // Also decides what a profile does to the option: names that begin with "Extract" keep their
    // value.
    std::string name;
    T (*get)(KalvexHandle);
    void (*set)(KalvexHandle, T);
    T byDefault;
    // Applied in this order to the same handle, so a pair also shows that nothing remains of the
    // one before. The last one is what KalvexSetProfile finds.
    std::vector<std::pair<T, T>> changes; // what is set, and what is read then
};

// Fills the first three members of an Accessor, so it depends on their order.
#define ACCESSORS(name) #name, KalvexGet##name, KalvexSet##name

using Numbers = std::vector<std::pair<std::int32_t, std::int32_t>>;
// Whatever isn't 0 reads back as 1. The last pair leaves the flag set, so that going back to a
// default of 0 can be seen.
const Numbers kFlag = {{1, 1}, {0, 0}, {-2, 1}};
// For options that keep a number as it is given, negative ones included.
const Numbers kAnything = {{250, 250}, {-7, -7}};

// Masks lose the bits that their class of images can't use: 0x108 leaves 0x100 of 0x707, and 0x20
// leaves nothing of 0x4DD. A single compression that doesn't fit reads as eComprUnknown, not as
// the one set before it. ImageQuality is cut to 0 to 100, and some of the Mrc options move to a
// value nearby, as 4 to 3 for the layer. RemoveNonSymbolicFonts stays 0 even when it is set.
const Accessor<std::int32_t> kNumbers[] = {
    {ACCESSORS(BitonalCompressions), 0, {{-1, 0x4DD}, {0x20, 0}, {0x80, 0x80}}},
    {ACCESSORS(ContinuousCompressions), 0, {{-1, 0x707}, {0x108, 0x100}}},
    {ACCESSORS(IndexedCompressions), 0, {{-1, 0x40D}, {2, 0}}},
    {ACCESSORS(BitonalCompression),
     eComprUnknown,
     {{eComprJBIG2, eComprJBIG2},
      {eComprJPEG, eComprUnknown},
      {eComprGroup4, eComprGroup4},
      {eComprDefault, eComprUnknown}}},
    {ACCESSORS(ColorCompression),
     eComprUnknown,
     {{eComprTIFFJPEG, eComprJPEG}, {eComprJPEG2000, eComprJPEG2000}, {eComprUnknown, eComprUnknown}}},
    {ACCESSORS(MonochromeCompression), eComprUnknown, {{eComprRaw, eComprRaw}, {eComprFlate, eComprFlate}}},
    {ACCESSORS(ImageQuality), 75, {{-5, 0}, {250, 100}, {42, 42}}},
    {ACCESSORS(MrcLayerQuality), 10, kAnything},
    {ACCESSORS(ColorConversion), eConvNone, kAnything},
    {ACCESSORS(Strip), 0, kAnything},
    {ACCESSORS(DitheringMode),
     eDitherNone,
     {{eDitherFloydSteinberg, eDitherFloydSteinberg}, {eDitherAtkinson, eDitherFloydSteinberg}, {0, 0}}},
    {ACCESSORS(MrcMaskCompression), eComprGroup4, {{eComprJPEG, 6}, {7, 7}, {8, 7}, {0, 0}, {-1, 0}}},
    {ACCESSORS(MrcLayerCompression), eComprJPEG2000, {{9, 8}, {3, 3}, {4, 3}, {8, 8}}},
    {ACCESSORS(MrcPictCompression), eComprJPEG, {{9, 1}, {8, 8}, {7, 8}, {0, 0}}},
    {ACCESSORS(ClipImages), 0, kFlag},
    {ACCESSORS(ConvertToCFF), 0, kFlag},
    {ACCESSORS(ExtractFonts), 0, kFlag},
    {ACCESSORS(ExtractImages), 0, kFlag},
    {ACCESSORS(FlattenSignatureFields), 0, kFlag},
    {ACCESSORS(ForceCompressionTypes), 0, kFlag},
    {ACCESSORS(ForceRecompression), 0, kFlag},
    {ACCESSORS(ImageStratConserv), 0, kFlag},
    {ACCESSORS(Linearize), 0, kFlag},
    {ACCESSORS(MergeEmbeddedFonts), 0, kFlag},
    {ACCESSORS(MrcRecognizePictures), 1, kFlag},
    {ACCESSORS(OptimizeResources), 0, kFlag},
    {ACCESSORS(ReduceColorComplexity), 0, kFlag},
    {ACCESSORS(RemoveImages), 0, kFlag},
    {ACCESSORS(RemoveRedundantObjects), 0, kFlag},
    {ACCESSORS(RemoveStandardFonts), 0, kFlag},
    {ACCESSORS(SubsetFonts), 0, kFlag},
    {ACCESSORS(RemoveNonSymbolicFonts), 0, {{1, 0}}},
};

// Fractions and negative numbers are kept. Both can be held exactly in a float, so comparing for
// equality works.
const std::vector<std::pair<float, float>> kAnyDPI = {{72.5F, 72.5F}, {-3, -3}};
const Accessor<float> kResolutions[] = {
    {ACCESSORS(BitonalResolutionDPI), 200, kAnyDPI},
    {ACCESSORS(BitonalThresholdDPI), -1, kAnyDPI},
    {ACCESSORS(MonochromeResolutionDPI), 150, kAnyDPI},
    {ACCESSORS(MonochromeThresholdDPI), -1, kAnyDPI},
    {ACCESSORS(ColorResolutionDPI), 150, kAnyDPI},
    {ACCESSORS(ColorThresholdDPI), -1, kAnyDPI},
    {ACCESSORS(MrcLayerResolutionDPI), 70, kAnyDPI},
    {ACCESSORS(ResolutionDPI), 150, kAnyDPI},
    {ACCESSORS(ThresholdDPI), -1, kAnyDPI},
};

// On a handle of its own each, so that an accessor of the wrong option shows.
template <typename T>
void Check(const Accessor<T>& accessor) {
    SCOPED_TRACE(accessor.name);
    // Without a handle the setter must do nothing and the getter must return zero, even where the
    // default is another number, such as 75 for ImageQuality.
    accessor.set(nullptr, 1);
    EXPECT_EQ(accessor.get(nullptr), T{});

    const Handle handle(KalvexCreateObject());
    EXPECT_EQ(accessor.get(handle.get()), accessor.byDefault);
    for (const auto& [given, expected] : accessor.changes) {
        accessor.set(handle.get(), given);
        EXPECT_EQ(accessor.get(handle.get()), expected) << given;
    }
    // Profile 0 brings back the defaults, except for the Extract options. Those keep their last
    // change, which is 1 where the default is 0.
    KalvexSetProfile(handle.get(), 0);
    const bool isKept = accessor.name.starts_with("Extract");
    EXPECT_EQ(accessor.get(handle.get()), isKept ? accessor.changes.back().second : accessor.byDefault);
}

TEST(Options, TakeWhatFitsAndGoBackToTheirDefaults) {
    for (const auto& accessor : kNumbers) Check(accessor);
    for (const auto& accessor : kResolutions) Check(accessor);
}

TEST(Options, OfSeveralClassesOfImagesAtOnce) {
    const Handle handle(KalvexCreateObject());
    // The functions without a class in their name write to all three classes, which the getters of
    // the classes then show.
    KalvexSetResolutionDPI(handle.get(), 100);
    KalvexSetThresholdDPI(handle.get(), 300);
    for (const auto get :
         {KalvexGetBitonalResolutionDPI, KalvexGetMonochromeResolutionDPI, KalvexGetColorResolutionDPI})
        EXPECT_EQ(get(handle.get()), 100);
    for (const auto get :
         {KalvexGetBitonalThresholdDPI, KalvexGetMonochromeThresholdDPI, KalvexGetColorThresholdDPI})
        EXPECT_EQ(get(handle.get()), 300);

    // Set for colour, the compression is read back for monochrome, too. A change to one of these
    // setters therefore has to consider both classes.
    KalvexSetColorCompression(handle.get(), eComprJPEG);
    EXPECT_EQ(KalvexGetMonochromeCompression(handle.get()), eComprJPEG);
    // A mask with more than compressions in it is no single one.
    KalvexSetContinuousCompressions(handle.get(), 0x402);
    EXPECT_EQ(KalvexGetColorCompression(handle.get()), eComprUnknown);
}

TEST(Options, OfTheProfiles) {
    // What one getter returns after each of the profiles; profile n is at index n - 1.
    struct Row {
        std::int32_t (*get)(KalvexHandle);
        std::int32_t values[5]; // of profiles 1 to 5
    };
    // The resolutions are floats, so lambdas without captures turn them into integers and still
    // fit the function pointer. The cast drops a fraction, so a resolution that is off by less
    // than one would pass here.
    static const Row rows[] = {
        {KalvexGetLinearize, {1, 0, 0, 0, 0}},
        {KalvexGetImageQuality, {75, 80, 70, 75, 75}},
        {KalvexGetBitonalCompressions, {0x4C0, 0x440, 0x4C0, 0, 0}},
        {KalvexGetContinuousCompressions, {0x502, 0x402, 0x502, 0x200, 0}},
        {KalvexGetIndexedCompressions, {0x404, 0x404, 0x40C, 0, 0}},
        {KalvexGetColorConversion, {eConvRGB, eConvCMYK, eConvRGB, 0, 0}},
        {KalvexGetReduceColorComplexity, {1, 1, 1, 0, 0}},
        {KalvexGetStrip, {0x7F, 0x3D, 0x6FF, 0x3D, 0}},
        {KalvexGetRemoveStandardFonts, {0, 0, 1, 0, 0}},
        {KalvexGetSubsetFonts, {1, 1, 1, 1, 0}},
        {KalvexGetMergeEmbeddedFonts, {1, 1, 1, 1, 1}},
        {KalvexGetRemoveRedundantObjects, {1, 1, 1, 1, 0}},
        {KalvexGetOptimizeResources, {1, 1, 1, 1, 0}},
        {KalvexGetClipImages, {1, 1, 1, 1, 0}},
        {KalvexGetConvertToCFF, {1, 1, 1, 0, 0}},
        {[](KalvexHandle h) { return static_cast<std::int32_t>(KalvexGetBitonalResolutionDPI(h)); },
         {200, 200, 160, 200, 200}},
        {[](KalvexHandle h) { return static_cast<std::int32_t>(KalvexGetBitonalThresholdDPI(h)); },
         {280, -1, 220, -1, -1}},
        {[](KalvexHandle h) { return static_cast<std::int32_t>(KalvexGetMonochromeThresholdDPI(h)); },
         {210, -1, 180, -1, -1}},
        {[](KalvexHandle h) { return static_cast<std::int32_t>(KalvexGetColorResolutionDPI(h)); },
         {150, 150, 130, 150, 150}},
    };
    // One handle goes through all profiles in turn, so a profile must also take back what the one
    // before it set. KalvexGetBitonalThresholdDPI, for example, goes from 280 to -1 and on to 220,
    // and KalvexGetRemoveStandardFonts from 1 back to 0.
    const Handle handle(KalvexCreateObject());
    KalvexSetExtractFonts(handle.get(), 1);
    for (int profile = 1; profile <= 5; ++profile) {
        KalvexSetProfile(handle.get(), profile);
        for (const Row& row : rows)
            EXPECT_EQ(row.get(handle.get()), row.values[profile - 1])
                << "row " << &row - rows << ", profile " << profile;
    }
    // Set before the first profile and still there after the fifth.
    EXPECT_EQ(KalvexGetExtractFonts(handle.get()), 1);
}

} // namespace
