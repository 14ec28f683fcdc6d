// Scanned pages as layers: sharp letters over a coarse background, and photographs as they are.
#pragma once

#include "base/geometry.h"
#include "mrc/scan.h"
#include "optimizer/imagecodings.h"
#include "optimizer/options.h"
#include "pdf/images/image.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace PDF {

// An image of no file yet, and its data.
struct CLayer {
    CImage image;
    CCodedImage data;
};

// What is drawn in place of an image: the background, then the foreground through its mask, then the
// pictures. Areas are parts of the unit square that the image fills.
struct CImageLayers {
    CLayer foreground;
    // Without them, the foreground is the whole image.
    std::optional<CLayer> mask{};
    std::optional<CLayer> background{};
    struct CPicture {
        CLayer layer;
        BSE::CRect area;
    };
    std::vector<CPicture> pictures{};
};

// Scans are gray or coloured, and nothing depends on their samples. Resolutions are those on the page.
[[nodiscard]] TIFF::ScanKind GetScanKind(CImage& image, double resolutionX, double resolutionY,
                                         const COptions& options);

// Codes a scan in layers, or in one piece where that serves it better; CodeScan chooses. Nothing for an image
// that can't be read, or when the page had better stay as it came. It takes `size` bytes otherwise, and is
// weighed if an earlier save may have left it in one piece. Of the codings, `allowed` says what the output
// can hold: the options choose among that.
[[nodiscard]] std::optional<CImageLayers> SplitIntoLayers(const CImage& image, CColorSpaceCache& colorSpaces,
                                                          const COptions& options,
                                                          const CImageCodings& codings, std::uint64_t size,
                                                          bool isWeighed);

} // namespace PDF
