// Halftone regions (T.88 6.6): a grid of gray values, each drawn as a pattern of a dictionary.
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/segment.h"
#include "codecs/jbig2/worklimit.h"

namespace jbig2 {

// Decodes the region into `bitmap`, which gets the region's size.
[[nodiscard]] std::int32_t JB2_Halftone_Decode(JB2_Segment& segment, JB2_Work_Limit& work,
                                               JB2_Bitmap& bitmap);

} // namespace jbig2
