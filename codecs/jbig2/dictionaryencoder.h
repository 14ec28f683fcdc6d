// Codes the symbols of a dictionary (T.88 6.5).
#pragma once

#include <cstdint>

#include "codecs/jbig2/symboldictionary.h"

namespace jbig2 {

// Writes the header and the symbols into the dictionary's segment. The exports must be numbered.
[[nodiscard]] std::int32_t JB2_Encode_Dictionary(JB2_Symbol_Dictionary& dictionary);

} // namespace jbig2
