// Widths as font dictionaries list them.
#pragma once

#include "pdf/core/object.h"

#include <optional>
#include <span>

namespace PDF {

[[nodiscard]] CObjectPtr MakeWidth(double width);

// The W array of a CID font (ISO 32000-1, 9.7.4.3), by CID. Those without a width here have the usual one.
[[nodiscard]] CObjectPtr MakeCIDWidths(std::span<const std::optional<double>> widths);

} // namespace PDF
