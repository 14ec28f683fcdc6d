// What a font may refer to without holding it.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace CFF {

// By string number.
[[nodiscard]] std::span<const std::string_view> GetStandardStrings();
// The string number of each glyph; empty for a number that names no charset.
[[nodiscard]] std::span<const std::uint16_t> GetPredefinedCharset(std::uint64_t offset);
// The string number of each code, 0 where it has none.
[[nodiscard]] std::span<const std::uint16_t, 256> GetStandardEncoding();
[[nodiscard]] std::span<const std::uint16_t, 256> GetExpertEncoding();

} // namespace CFF
