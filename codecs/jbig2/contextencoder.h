// Arithmetic coding of whole bitmaps, pixel by pixel in the context of their neighbours (T.88 6.2 and 6.3).
#pragma once

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/mqencoder.h"

namespace jbig2 {

// With the adaptive pixels of the template (0 to 3) at their nominal places, without typical prediction.
// The bitmap comes out as it was.
void JB2_Encode_Generic(JB2_MQ_Encoder& encoder, unsigned genericTemplate, JB2_Bitmap& bitmap);

// As a refinement of the reference, moved by (dx, dy); refinement template 0, nominal adaptive pixels.
void JB2_Encode_Refinement(JB2_MQ_Encoder& encoder, JB2_Bitmap& bitmap, const JB2_Bitmap& reference,
                           std::int32_t dx, std::int32_t dy);

} // namespace jbig2
