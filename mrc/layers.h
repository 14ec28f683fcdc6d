#pragma once

#include "mrc/codedpage.h"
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
    COCRImage mask; // as large as the page
    COCRImage foreground;
    COCRImage background;
    std::vector<CRegion> pictures;
};

// Foreground and background get the size that the geometry says. The threshold is for a mask that has to be
// made, see CreateMask. The page serves as a workplace; at the end it is what it was.
[[nodiscard]] CPageLayers SplitPage(COCRImage& page, CPageParts parts,
                                    const CResampleFilter::SGeometry& geometry,
                                    std::int32_t maskThreshold = -1);

// How well colours are coded, and how well where that leaves blotches or wrong hues.
struct CColorQuality {
    std::int32_t first = 0; // becomes what the background needed
    std::int32_t forTints = 0, forInks = 0;
    std::int32_t forInksBesideTints = 0;
};

// Codes foreground and background. Their colours become those that readers will see.
[[nodiscard]] std::optional<CCodedPage> CodeColors(CPageLayers& layers, CColorQuality& quality,
                                                   CLayerCoder& coder);
[[nodiscard]] CCodedLayerPtr CodeBackground(COCRImage& colors, CColorQuality& quality, CLayerCoder& coder);
// Cuts pictures out of the page, and adds them. The places are those on a page with `scale` times as many
// pixels each way.
[[nodiscard]] std::optional<CCodedPage> AddPictures(CCodedPage coded, const COCRImage& page,
                                                    const std::vector<CRegion>& places, std::int32_t scale,
                                                    std::int32_t quality, CLayerCoder& coder);

} // namespace TIFF
