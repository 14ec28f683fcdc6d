// Divides the pixels of a page between foreground and background.
#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/pixelfilters.h"

#include <cstdint>

namespace TIFF {

struct CColorLayers {
    COCRImage foreground, background;
};

// The mask of all pixels at least as bright as one threshold. -1 stands for one a little above the middle
// between the darkest and the brightest.
[[nodiscard]] COCRImage CreateMask(const COCRImage& page, std::int32_t threshold);

// Splits the colours of a page by its mask, which has one bit a pixel: 0 for the foreground, 1 for the
// background. Each pixel of a layer is the mean of those that it covers and that are surely the layer's own:
// scanners blur the edges of letters, and what is neither ink nor paper would leave a shadow around the
// letters and make them pale. Where a pixel covers nothing of its layer, the colours around it stand in, or
// else the darkest or the brightest of the page.
[[nodiscard]] CColorLayers SplitColors(const COCRImage& page, const COCRImage& mask,
                                       const CResampleFilter::SGeometry& geometry);

} // namespace TIFF
