#pragma once

#include "imaging/tiff/documentcopier.h"
#include "mrc/layers.h"

#include <array>
#include <cstdint>

namespace TIFF {

// Splits scanned pages into layers, as TIFF-FX does (RFC 2301): a sharp mask of what is dark, a coarse image
// for the colours before and one for those behind it, and the photographs as they are. The mask is the page;
// its sub-image is the background, to which the foreground and then the pictures are chained. Their
// ImageLayer tells what they are: {1, 1}, {3, 1} and {3, 2}.
//
// Pages have been through CDocumentOCRProcessor, whose mask and pictures they carry, or the mask is a simple
// threshold. Pages that have no layers are copied, or coded anew where the parameters say how.
class CDocumentCompressor final : public CDocumentCopier {
public:
    struct SCoding {
        double scale = 1;          // how many times smaller the image becomes
        Compression compression{}; // none given: pages stay as they are, layers have their usual one
        std::uint32_t quality = 80;
    };
    struct SParameters {
        // By the colour model of whole pages; that of bitonal pages is for masks as well, that of RGB pages
        // for pictures.
        std::array<SCoding, 11> pages{};
        SCoding layers{.quality = 10}; // foreground and background
        std::int32_t maskThreshold = -1;
        bool segments = false;
        bool recompressesAlways = false; // also data that have lost something already
        bool convertsToGray = false;     // with the coding of gray pages
        bool usesNewJPEG = false;        // copied JPEG data get compression 7 instead of 6

        [[nodiscard]] SCoding& operator[](ColorModel model) { return pages[static_cast<std::size_t>(model)]; }
        [[nodiscard]] const SCoding& operator[](ColorModel model) const {
            return pages[static_cast<std::size_t>(model)];
        }
    };

    CDocumentCompressor(BSE::CObjectPtr<CDocument> output, const SParameters& parameters);

protected:
    bool ProcessPage(CPage& to, CPage& from) override;

private:
    [[nodiscard]] bool IsSegmentable(const CImage& page) const;
    bool WriteLayers(CPage& to, CPage& from, COCRImage page, CPageParts parts);
    bool WritePlainPage(CPage& to, CPage& from);

    SParameters m_parameters;
};

} // namespace TIFF
