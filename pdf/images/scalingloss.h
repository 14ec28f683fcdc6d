// What an image of one bit a pixel loses by scaling. A mean that is cut at half can't show what covers less
// than half of its box: hairlines vanish, and dithered grays turn black or white.
#pragma once

#include "pdf/images/bitonal.h"

namespace PDF {

// Rows of one bit a pixel.
struct CBitonalRows {
    BSE::CByteStreamPtr samples;
    CImageFormat format;
};

// Whether `scaled`, made by CResampleFilter and then in this mode, still has the strokes of either colour
// that `source` has, and the tones of its areas; dithering is trusted to keep the tones. Specks may go. The
// resolutions are the source's. Reads both from their start, a few rows at a time; false when one is missing.
[[nodiscard]] bool KeepsStrokesAndTones(const CBitonalRows& source, const CBitonalRows& scaled,
                                        double resolutionX, double resolutionY, TDitheringMode mode);

} // namespace PDF
