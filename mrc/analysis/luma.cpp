#include "mrc/analysis/luma.h"

#include "common/widevectors.h"
#include "pdf/color/colorimetry.h"

#include <algorithm>

namespace TIFF {

// Taking pixels apart needs byte shuffles. With them it takes half the time.
KALVEX_WIDE_VECTORS
void ComputeLuma(const unsigned char* pixels, std::size_t count, std::uint8_t* to) {
    for (std::size_t i = 0; i < count; ++i, pixels += 3)
        to[i] = static_cast<std::uint8_t>(PDF::ComputeGray(pixels[0], pixels[1], pixels[2]));
}

void ReadLuma(const COCRImage& page, std::size_t x, std::size_t y, std::size_t count, std::uint8_t* to) {
    const unsigned char* const pixels = page.GetRow(y) + x * (page.bitsPerPixel / 8);
    if (page.bitsPerPixel == 24)
        ComputeLuma(pixels, count, to);
    else
        std::copy_n(pixels, count, to);
}

} // namespace TIFF
