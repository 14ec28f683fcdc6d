// Decodes the symbols of a symbol dictionary segment (T.88 6.5).
#pragma once

#include <cstdint>

#include "codecs/jbig2/symboldictionary.h"
#include "codecs/jbig2/worklimit.h"

namespace jbig2 {

// Appends the new symbols to the dictionary and puts what it exports into `exported`. The dictionaries that
// it refers to must be decoded.
[[nodiscard]] std::int32_t JB2_Decode_Symbols(JB2_Symbol_Dictionary& dictionary,
                                              JB2_Vector<JB2_Symbol*>& exported, JB2_Work_Limit& work);

} // namespace jbig2
