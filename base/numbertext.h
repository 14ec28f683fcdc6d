// Numbers as text, for PDF content above all: no exponents, no locale, the same digits on every machine.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace BSE {

// Room for every number that has no more than some 70 digits; longer ones are cut.
inline constexpr std::size_t kNumberTextSize = 80;

// Six significant digits. The text ends with a NUL and is cut where `size` ends. A number of exactly six
// digits in front of the point keeps the point ("123456."), a legal PDF number. What isn't finite is written
// as "0": no PDF number can express it.
std::string_view DoubleToText(double value, char* buffer, std::size_t size = kNumberTextSize);

// These write right-aligned and return where the text starts in the buffer; it ends with a NUL. Of digits
// that don't fit the last ones stay. With `zeroFill` sign and digits fill the whole buffer.
std::string_view IntToDec(std::int64_t value, char* buffer, std::size_t size, bool zeroFill = false);
std::string_view UIntToDec(std::uint64_t value, char* buffer, std::size_t size, bool zeroFill = false);
std::string_view UIntToHex(std::uint64_t value, char* buffer, std::size_t size, bool zeroFill = false);

// The leading digits of a positive number: value = d.ddddd * 10^exponent, rounded.
struct SixDigits {
    std::uint32_t digits; // 100000 to 999999
    int exponent;
};
// The definition: one digit after the other.
[[nodiscard]] SixDigits PlainSixDigits(double value);
// The same result, many times faster.
[[nodiscard]] SixDigits FastSixDigits(double value);

} // namespace BSE
