// What the linearizer does to the data of streams.
#pragma once

#include "linearizer/value.h"

#include <optional>
#include <string>
#include <string_view>

namespace PDL {

// Looks into cross-reference and object streams: nothing for filters that only pictures use, and for more
// data than such a stream can sensibly hold.
[[nodiscard]] std::optional<std::string> PDDecodeStream(const PDValue& dictionary, std::string_view data);

[[nodiscard]] std::string PDEncodeFlate(std::string_view data);

} // namespace PDL
