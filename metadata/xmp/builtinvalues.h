// The values of the built-in types: which are proper, and how the others become so.
#pragma once

#include "metadata/xmp/schema.h"

namespace XMP {

[[nodiscard]] bool IsProperValue(BuiltinType type, std::string_view value);

// The value in its proper form, such as "True" for " true". Nothing for one that can't be understood.
[[nodiscard]] std::optional<std::string> ToProperValue(BuiltinType type, std::string_view value);

} // namespace XMP
