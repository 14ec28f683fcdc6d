// What an image of one bit a pixel loses by scaling. A mean that is cut at half can't show what covers less
// than half of its box: hairlines vanish, and dithered grays turn black or white.
#pragma once

#include "pdf/images/bitonal.h"

#include <span>

namespace PDF {

class CImage;

// Whether `scaled`, the rows that scaling and then this mode have made of a bitonal image, still has its
// letters and marks, its strokes of either colour and the tones of its areas; dithering is trusted with all
// but the strokes. Fine dust may go. Reads the image's samples from their start; false when some are missing,
// or its resolution isn't set.
[[nodiscard]] bool KeepsContent(CImage& source, std::span<const unsigned char> scaled, int width, int height,
                                TDitheringMode mode);

} // namespace PDF
