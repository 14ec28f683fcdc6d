// The names of PostScript's operators.
#pragma once

#include <string_view>

namespace PS {

[[nodiscard]] bool IsOperatorName(std::string_view name);

} // namespace PS
