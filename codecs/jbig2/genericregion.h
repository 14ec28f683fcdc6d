// Immediate generic region segments: one bitmap of the page, arithmetically or MMR coded (T.88 7.4.6).
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/segment.h"
#include "codecs/jbig2/worklimit.h"

namespace jbig2 {

// The data length of a segment whose header doesn't give it: up to and with the row count behind the end
// marker. The data start at `position` of the source.
[[nodiscard]] std::int32_t JB2_Generic_Find_Length(JB2_Segment& segment, const JB2_Read_Data& source,
                                                   std::uint64_t position, std::uint32_t& length);

// Decodes the region row by row into the page.
[[nodiscard]] std::int32_t JB2_Generic_Render_Region(JB2_Segment& segment, JB2_Operator op,
                                                     JB2_Work_Limit& work, JB2_Bitmap& page);

} // namespace jbig2
