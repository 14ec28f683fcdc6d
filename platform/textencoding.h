#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// Text in a code page of Windows, such as 932 for Japanese, as UTF-8. Nothing when the bytes aren't such
// text, or this machine doesn't know the code page.
[[nodiscard]] std::optional<std::string> DecodeCodePage(int codePage, std::string_view text);

} // namespace platform
