// Codes where symbols are drawn, for text regions and for symbols made of other symbols (T.88 6.4).
#pragma once

#include <cstdint>
#include <span>

#include "codecs/jbig2/mqencoder.h"
#include "codecs/jbig2/symbolinstance.h"

namespace jbig2 {

// Codes the instances, which are sorted by y, into a text region that refers to their dictionary.
// Absorbed ones are left out.
[[nodiscard]] std::int32_t JB2_Encode_Text_Region(JB2_Segment& segment, std::uint32_t width,
                                                  std::uint32_t height,
                                                  std::span<const JB2_Symbol_Instance> instances);

// Codes instances as strips of one row each, reference corner top left, with the refinement bit.
void JB2_Encode_Instances(JB2_MQ_Encoder& encoder, std::span<const JB2_Symbol_Instance> instances);

} // namespace jbig2
