// Names of East Asian fonts, which stand in files in one of several encodings.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace PDF {

// When the character collection says which encoding it is, or the name itself by a word for a kind of
// typeface, as most do.
[[nodiscard]] std::optional<std::u16string> DecodeEastAsianName(std::string_view name,
                                                                std::string_view ordering);
// In the first encoding that has such text; many names are text in several.
[[nodiscard]] std::optional<std::u16string> GuessEastAsianName(std::string_view name);

} // namespace PDF
