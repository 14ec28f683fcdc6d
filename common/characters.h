// The kinds of bytes that PDF syntax tells apart (ISO 32000-1, 7.2.2).
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace common {

enum class ByteClass : std::uint8_t { Regular, WhiteSpace, Delimiter };

constexpr std::string_view kWhiteSpace("\0\t\n\f\r ", 6);

constexpr std::array<ByteClass, 256> kByteClasses = [] {
    std::array<ByteClass, 256> classes{};
    for (const unsigned char byte : kWhiteSpace) classes[byte] = ByteClass::WhiteSpace;
    for (const unsigned char byte : std::string_view("%()/<>[]{}")) classes[byte] = ByteClass::Delimiter;
    return classes;
}();

// All take -1, the end of the input, for none of these.
constexpr bool IsRegular(int byte) {
    return byte >= 0 && kByteClasses[byte] == ByteClass::Regular;
}
constexpr bool IsWhiteSpace(int byte) {
    return byte >= 0 && kByteClasses[byte] == ByteClass::WhiteSpace;
}
// A name shows these as they are and writes every other byte as #xx.
constexpr bool IsPlainInName(int byte) {
    return byte > 0x20 && byte <= 0x7F && IsRegular(byte) && byte != '#';
}
constexpr bool IsDigit(int byte) {
    return byte >= '0' && byte <= '9';
}
constexpr bool IsEndOfLine(int byte) {
    return byte == '\n' || byte == '\r';
}

} // namespace common
