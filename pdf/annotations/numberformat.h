// The format that most number fields have. No script is run for it.
#pragma once

#include "pdf/color/colorvalue.h"

#include <optional>
#include <string>
#include <string_view>

namespace PDF {

struct CFormattedNumber {
    std::u16string text;
    std::optional<CColorValue> color; // in place of the field's own
};

// What a call of AFNumber_Format, the first line of a field's format script, makes of the value. Empty for
// other scripts, for what is no number, and for numbers that it can't hold exactly.
[[nodiscard]] std::optional<CFormattedNumber> FormatNumber(std::u16string_view value,
                                                           std::u16string_view script);

} // namespace PDF
