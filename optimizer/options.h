// What a host can ask of the optimizer.
#pragma once

#include <cstdint>

namespace PDF {

// Compressions of images: values of single choices, and numbers of the bits in masks of allowed ones.
enum Compression : std::int32_t {
    eComprRaw = 0,
    eComprJPEG = 1,
    eComprFlate = 2,
    eComprLZW = 3,
    eComprGroup3 = 4,
    eComprGroup3_2D = 5,
    eComprGroup4 = 6,
    eComprJBIG2 = 7,
    eComprJPEG2000 = 8,
    eComprTIFFJPEG = 9,
    eComprUnknown = 10,
};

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
// Options without a setter take any value. The setters drop what doesn't fit without a word, as hosts are
// used to.
struct COptions {
    bool linearize = false;

    // Images above the threshold are scaled down to the resolution; a negative threshold leaves them alone.
    double bitonalResolutionDPI = 200;
    double bitonalThresholdDPI = -1;
    double monochromeResolutionDPI = 150;
    double monochromeThresholdDPI = -1;
    double colorResolutionDPI = 150;
    double colorThresholdDPI = -1;

    std::int32_t imageQuality = 75;
    std::uint32_t bitonalCompressions = 0;
    std::uint32_t continuousCompressions = 0; // gray and colour images
    std::uint32_t indexedCompressions = 0;
    bool forceRecompression = false;    // even when nothing else changes the image
    bool forceCompressionTypes = false; // nothing but the allowed compressions may remain
    bool imageStratConserv = false;     // new compressions only for images that change or are forced
    std::int32_t colorConversion = eConvNone;
    std::int32_t ditheringMode = eDitherNone;
    std::int32_t jpegOuterCompression = eComprFlate; // put over JPEG data; eComprUnknown for none
    bool reduceColorComplexity = false;
    bool clipImages = false;
    bool removeImages = false;

    // Scanned pages that are split into layers.
    std::int32_t mrcMaskCompression = eComprGroup4;
    std::int32_t mrcLayerCompression = eComprJPEG2000;
    std::int32_t mrcLayerQuality = 10;
    double mrcLayerResolutionDPI = 70;
    std::int32_t mrcPictCompression = eComprJPEG;
    bool mrcRecognizePictures = true;

    std::uint32_t strip = 0;
    bool flattenSignatureFields = false;
    bool removeRedundantObjects = false;
    bool optimizeResources = false;

    bool removeStandardFonts = false;
    bool subsetFonts = false;
    bool mergeEmbeddedFonts = false;
    bool mergeFontDictionaries = false;
    bool convertToCFF = false;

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

    // The defaults, with changes for 1 (web), 2 (print), 3 (smallest file), 4 (scans in layers) and 5 (merge
    // fonts). What is extracted during the work stays as it was set.
    void SetProfile(std::int32_t profile);

private:
    void SetForWeb();
    void SetForPrint();
    void SetForSmallestFile();
    void SetForLayers();
};

} // namespace PDF
