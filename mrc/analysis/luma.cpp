#include "mrc/analysis/luma.h"

#include "common/widevectors.h"
#include "pdf/color/colorimetry.h"

namespace TIFF {

// Taking pixels apart needs byte shuffles. With them it takes half the time.
KALVEX_WIDE_VECTORS
void ComputeLuma(const unsigned char* pixels, std::size_t count, std::uint8_t* to) {
    for (std::size_t i = 0; i < count; ++i, pixels += 3)
        to[i] = static_cast<std::uint8_t>(PDF::ComputeGray(pixels[0], pixels[1], pixels[2]));
}

} // namespace TIFF
