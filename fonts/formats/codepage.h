// Which Windows code page shows a character, for text that one font alone can't show.
#pragma once

#include <optional>

namespace PDF {

inline constexpr int kSymbolCodePage = -1;

// Empty when no code page has the character. Text that all code pages share stays on the running one. Those
// of East Asia can be left out: PDF/A-1 has no use for their fonts.
[[nodiscard]] std::optional<int> FindCodePage(char16_t character, std::optional<int> running,
                                              bool withEastAsian);

} // namespace PDF
