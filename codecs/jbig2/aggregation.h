// Joins symbols that often stand side by side into one.
#pragma once

#include <cstdint>

#include "codecs/jbig2/symbolinstance.h"

namespace jbig2 {

// For lossy coding. `instances` are sorted by y, then x; where a pair became one symbol of the dictionary,
// the first instance draws it and the other is marked as absorbed.
[[nodiscard]] std::int32_t JB2_Aggregate_Instances(JB2_Symbol_Dictionary& dictionary,
                                                   JB2_Vector<JB2_Symbol_Instance>& instances);

} // namespace jbig2
