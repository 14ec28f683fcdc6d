// What the linearizer does to the data of streams.
#pragma once

#include "linearizer/value.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace PDL {

// Follows references.
using PDResolver = std::function<const PDValue&(const PDValue&)>;

// Looks into cross-reference and object streams. Empty for filters that only pictures use: no reader finds
// anything there. Nothing when filters are named but missing, and when there are more than `limit` bytes.
[[nodiscard]] std::optional<std::string> PDDecodeStream(const PDValue& dictionary, std::string_view data,
                                                        std::size_t limit, const PDResolver& resolve);

// The same, but never more than the first `size` bytes.
[[nodiscard]] std::optional<std::string> PDDecodeBeginning(const PDValue& dictionary, std::string_view data,
                                                           std::size_t size, const PDResolver& resolve);

[[nodiscard]] std::string PDEncodeFlate(std::string_view data);

} // namespace PDL
