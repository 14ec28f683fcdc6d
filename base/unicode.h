// Text between UTF-8, UTF-16 and UTF-32. Narrow text is UTF-8 everywhere.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace BSE {

// Nothing when the text is damaged.
[[nodiscard]] std::optional<std::string> Utf16ToUtf8(std::u16string_view text);
[[nodiscard]] std::optional<std::u16string> Utf8ToUtf16(std::string_view text);
[[nodiscard]] std::optional<std::u32string> Utf8ToUtf32(std::string_view text);
// Numbers above U+10FFFF are left out.
[[nodiscard]] std::u16string Utf32ToUtf16(std::u32string_view text);

// For text that is shown, not compared: whatever is damaged becomes U+FFFD.
[[nodiscard]] std::string ToUtf8(std::u16string_view text);
[[nodiscard]] std::u16string ToUtf16(std::string_view text);

} // namespace BSE
