#include "mrc/analysis/luma.h"

#include "pdf/color/colorimetry.h"

namespace TIFF {

// Taking pixels apart needs byte shuffles, which not every processor has. With them it takes half the time.
// The choice is made while the program is loaded, before ThreadSanitizer is ready for any function.
#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__)
[[gnu::target_clones("default", "avx2")]]
#endif
void ComputeLuma(const unsigned char* pixels, std::size_t count, std::uint8_t* to) {
    for (std::size_t i = 0; i < count; ++i, pixels += 3)
        to[i] = static_cast<std::uint8_t>(PDF::ComputeGray(pixels[0], pixels[1], pixels[2]));
}

} // namespace TIFF
