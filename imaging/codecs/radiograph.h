#pragma once

#include "imaging/codec.h"

namespace PDF {

// Whether the samples are gray and as bright as those of radiographs usually are. Reads all rows from the
// first one on.
[[nodiscard]] bool IsLikeRadiograph(CCodec& codec);

} // namespace PDF
