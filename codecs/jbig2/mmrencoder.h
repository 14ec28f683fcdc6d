// Two-dimensional run-length coding of bitmaps (ITU-T T.6), as generic regions may use it.
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/segment.h"

namespace jbig2 {

// Codes the bitmap into the segment's data from `offset` on, without a mark at its end: the length of the
// data says where it is.
[[nodiscard]] std::int32_t JB2_Encode_MMR(JB2_Segment& segment, std::uint32_t offset,
                                          const JB2_Bitmap& bitmap);

} // namespace jbig2
