// A scanned page on its way into a file.
#pragma once

#include "mrc/codedpage.h"
#include "mrc/strokes.h"

#include <cstdint>
#include <optional>

namespace TIFF {

struct CScanOptions {
    double resolution = 0;      // of the page, pixels an inch
    double layerResolution = 0; // of what lies behind letters, at most
    std::int32_t layerQuality = 0, pictureQuality = 0;
    bool findsPictures = true;   // otherwise photographs and drawings go into the layers, coarsely
    bool canBeOnePiece = true;   // whether the coder has JPEG 2000 for whole pages
    std::uint64_t sizeSoFar = 0; // bytes that the page takes otherwise, less what must be saved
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
};

// What is on a page, in the order of the quality that it needs in one piece. Mixed is text among photographs,
// or on strong tints: there it has little contrast, and blurs sooner than on paper.
enum class Content { Drawings, Mixed, Photographs };

} // namespace TIFF
