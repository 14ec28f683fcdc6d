// What a host can ask of the optimizer.
#pragma once

#include "pdf/core/compression.h"
#include "pdf/core/imageinfo.h"

#include <cstdint>
#include <optional>

namespace PDF {

// Two bits of the masks aren't compressions.
inline constexpr std::uint32_t kSplitIntoLayers = 0x200; // of continuous-tone images only
inline constexpr std::uint32_t kKeepCompression = 0x400; // the image may stay as it is

// Parts that can be left out of the output.
enum StripType : std::uint32_t {
    eStripThreads = 1,
    eStripMetadata = 2,
    eStripPieceInfo = 4,
    eStripStructTree = 8,
    eStripThumb = 16,
    eStripSpider = 32,
    eStripAlternates = 64,
    eStripForms = 128,
    eStripLinks = 256,
    eStripAnnots = 512,
    eStripOutputIntents = 1024,
};

enum ColorConversion : std::int32_t { eConvNone = 0, eConvRGB = 1, eConvCMYK = 2, eConvGray = 3 };
enum DitheringMode : std::int32_t { eDitherNone = 0, eDitherFloydSteinberg = 1 };

// The options of one optimizer. They are read when the work is done, so a change counts for the next save.
//
// Options without a setter take any value. The setters drop what doesn't fit without a word: their exported
// counterparts return nothing.
struct COptions {
    COptions() { SetProfile(0); }

    bool linearize;

    // Images above the threshold are scaled down to the resolution; a negative threshold leaves them alone.
    double bitonalResolutionDPI;
    double bitonalThresholdDPI;
    double monochromeResolutionDPI;
    double monochromeThresholdDPI;
    double colorResolutionDPI;
    double colorThresholdDPI;

    std::int32_t imageQuality;
    std::uint32_t bitonalCompressions;
    std::uint32_t continuousCompressions; // gray and colour images
    std::uint32_t indexedCompressions;
    bool forceRecompression;    // even when nothing else changes the image
    bool forceCompressionTypes; // nothing but the allowed compressions may remain
    bool imageStratConserv;     // new compressions only for images that change or are forced
    std::int32_t colorConversion;
    std::int32_t ditheringMode;
    std::int32_t jpegOuterCompression = eComprFlate; // put over JPEG data; eComprUnknown for none
    bool reduceColorComplexity;
    bool clipImages;
    bool removeImages;

    // Scanned pages that are split into layers.
    std::int32_t mrcMaskCompression;
    std::int32_t mrcLayerCompression;
    std::int32_t mrcLayerQuality;
    double mrcLayerResolutionDPI;
    std::int32_t mrcPictCompression;
    bool mrcRecognizePictures;

    std::uint32_t strip;
    bool flattenSignatureFields;
    bool removeRedundantObjects;
    bool optimizeResources;

    bool removeStandardFonts;
    bool subsetFonts;
    bool mergeEmbeddedFonts;
    bool mergeFontDictionaries;
    bool convertToCFF;

    bool extractImages = false;
    bool extractFonts = false;

    void SetImageQuality(std::int32_t quality); // the nearest of 0 to 100
    void SetBitonalCompressions(std::uint32_t mask);
    void SetContinuousCompressions(std::uint32_t mask);
    void SetIndexedCompressions(std::uint32_t mask);
    void SetDitheringMode(std::int32_t mode);
    void SetMrcMaskCompression(std::int32_t compression);
    void SetMrcLayerCompression(std::int32_t compression);
    void SetMrcPictCompression(std::int32_t compression);

    // What the options ask for, taken together.
    [[nodiscard]] bool ChangesFontPrograms() const {
        return subsetFonts || mergeEmbeddedFonts || mergeFontDictionaries || convertToCFF;
    }
    // The content of pages is written anew, instead of being copied.
    [[nodiscard]] bool RewritesContent() const {
        return optimizeResources || clipImages || (continuousCompressions & kSplitIntoLayers) != 0;
    }
    // The device space that colours are converted to; none when they stay.
    [[nodiscard]] std::optional<TColorSpaceFamily> GetTargetColors() const;

    // 0 for the defaults, 1 (web), 2 (print), 3 (smallest file), 4 (scans in layers) or 5 (merge fonts);
    // other numbers are 0. What is extracted during the work stays as it was set.
    void SetProfile(std::int32_t profile);
};

} // namespace PDF
