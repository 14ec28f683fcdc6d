// A scanned page on its way into a file.
#pragma once

#include "mrc/changedletters.h"
#include "mrc/codedpage.h"
#include "mrc/strokes.h"

#include <cstdint>
#include <optional>

namespace TIFF {

// What may become of an image where pages are split, as far as its size tells.
enum class ScanKind {
    Other,   // a stamp, or no picture at all: coded if the options allow another compression
    Picture, // narrow, coarse, or of a kind that can't be split: coded like any other image
    Page     // CodeScan finds out
};
[[nodiscard]] ScanKind GetScanKind(std::int32_t shorterSide, double resolution, bool findsPictures);

struct CScanOptions {
    double resolution = 0;      // of the page, pixels an inch
    double layerResolution = 0; // of what lies behind letters, at most
    std::int32_t layerQuality = 0, pictureQuality = 0;
    bool findsPictures = true;   // otherwise photographs and drawings go into the layers, coarsely
    bool canBeCoarse = true;     // in one piece, which takes JPEG 2000 and leave to lose something
    std::uint64_t sizeSoFar = 0; // bytes that the page takes without this room
    bool isWeighed = false;      // it came as CodeScan leaves pages that are better in one piece
};

// Codes a gray or coloured page in the way that serves it best. Nothing if it had better stay as it came, or
// if it can't be coded. The pixels are lent.
[[nodiscard]] std::optional<CCodedPage> CodeScan(COCRImage& page, const CScanOptions& options,
                                                 CLayerCoder& coder);

// What it takes to code a page in layers or in one piece.
struct CScan {
    COCRImage& page;
    const CScanOptions& options;
    CLayerCoder& coder;
    CStrokes strokes{page, options.resolution};
    CInk ink{page, options.resolution};
};

// What is on a page, in the order of the quality that it needs in one piece. Print is text, drawings, and all
// that isn't recognised. Mixed is text among photographs, or on strong tints: there it has little contrast,
// and blurs sooner than on paper.
enum class Content { Print, Mixed, Photographs };

} // namespace TIFF
