#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"
#include "mrc/pixelfilters.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace TIFF {

// What belongs to which layer.
struct CPageParts {
    std::optional<COCRImage> mask; // none: to be made without the pictures
    std::vector<CRegion> pictures;
};

// A page in layers, which are drawn one on the other: the background, the foreground where the mask is 0, the
// pictures.
struct CPageLayers {
    struct CPicture {
        CRegion place;
        COCRImage pixels;
    };

    COCRImage mask; // as large as the page
    COCRImage foreground;
    COCRImage background;
    std::vector<CPicture> pictures;
};

// Foreground and background get the size that the geometry says. The threshold is for a mask that has to be
// made, see CreateMask. The page serves as a workplace; at the end it is what it was.
[[nodiscard]] CPageLayers SplitPage(COCRImage& page, CPageParts parts,
                                    const CResampleFilter::SGeometry& geometry,
                                    std::int32_t maskThreshold = -1);

} // namespace TIFF
