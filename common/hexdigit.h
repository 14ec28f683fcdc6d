#pragma once

namespace common {

inline constexpr char kHexDigits[] = "0123456789ABCDEF";

// -1 for what is no hexadecimal digit.
[[nodiscard]] constexpr int GetHexValue(int byte) {
    if (byte >= '0' && byte <= '9') return byte - '0';
    const int letter = byte | 0x20;
    return byte >= 0 && letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

} // namespace common
