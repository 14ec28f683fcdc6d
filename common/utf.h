// Single steps between code points and UTF-8 or UTF-16, for text that may be damaged.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace common {

struct Decoded {
    char32_t codePoint; // U+FFFD when not valid
    bool valid;
    std::size_t length; // units taken, at least 1
};

// Overlong forms and surrogates written as three bytes are accepted: older writers made them. In a broken
// sequence only what leads up to the fault is taken.
[[nodiscard]] constexpr Decoded DecodeUtf8(std::string_view text) {
    const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned lead = byte(0);
    if (lead < 0x80) return {lead, true, 1};
    const std::size_t length = lead >> 5 == 6 ? 2 : lead >> 4 == 14 ? 3 : lead >> 3 == 30 ? 4 : 0;
    if (length == 0) return {0xFFFD, false, 1};
    char32_t codePoint = lead & 0x7Fu >> length;
    for (std::size_t i = 1; i < length; ++i) {
        if (i == text.size() || byte(i) >> 6 != 2) return {0xFFFD, false, i};
        codePoint = codePoint << 6 | (byte(i) & 0x3F);
    }
    return {codePoint, true, length};
}

[[nodiscard]] constexpr Decoded DecodeUtf16(std::u16string_view text) {
    const char16_t unit = text[0];
    if (unit < 0xD800 || unit > 0xDFFF) return {unit, true, 1};
    if (unit > 0xDBFF || text.size() < 2 || text[1] < 0xDC00 || text[1] > 0xDFFF) return {0xFFFD, false, 1};
    return {0x10000u + ((unit - 0xD800u) << 10) + (text[1] - 0xDC00u), true, 2};
}

// Nothing is appended for a number above U+10FFFF.
inline void AppendUtf8(std::string& to, char32_t codePoint) {
    if (codePoint < 0x80) {
        to += static_cast<char>(codePoint);
        return;
    }
    if (codePoint > 0x10FFFF) return;
    const int following = codePoint < 0x800 ? 1 : codePoint < 0x10000 ? 2 : 3;
    const unsigned marks[] = {0, 0xC0, 0xE0, 0xF0};
    to += static_cast<char>(marks[following] | codePoint >> 6 * following);
    for (int i = following; i-- > 0;) to += static_cast<char>(0x80 | (codePoint >> 6 * i & 0x3F));
}

inline void AppendUtf16(std::u16string& to, char32_t codePoint) {
    if (codePoint <= 0xFFFF) {
        to += static_cast<char16_t>(codePoint);
    } else if (codePoint <= 0x10FFFF) {
        to += static_cast<char16_t>(0xD7C0 + (codePoint >> 10));
        to += static_cast<char16_t>(0xDC00 | (codePoint & 0x3FF));
    }
}

} // namespace common
