#include "base/unicode.h"

#include "common/utf.h"

namespace BSE {

namespace {

// Hands every code point of `text` to `take`. False when something was damaged; with `lenient` it goes on
// with U+FFFD, else it stops there.
template <typename Text, typename Take>
bool Walk(Text text, bool lenient, Take take) {
    bool whole = true;
    while (!text.empty()) {
        common::Decoded step;
        if constexpr (std::is_same_v<Text, std::string_view>)
            step = common::DecodeUtf8(text);
        else
            step = common::DecodeUtf16(text);
        if (!step.valid) {
            if (!lenient) return false;
            whole = false;
        }
        take(step.codePoint);
        text.remove_prefix(step.length);
    }
    return whole;
}

} // namespace

std::optional<std::string> Utf16ToUtf8(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    if (!Walk(text, false, [&](char32_t c) { common::AppendUtf8(result, c); })) return std::nullopt;
    return result;
}

std::optional<std::u16string> Utf8ToUtf16(std::string_view text) {
    std::u16string result;
    result.reserve(text.size());
    if (!Walk(text, false, [&](char32_t c) { common::AppendUtf16(result, c); })) return std::nullopt;
    return result;
}

std::optional<std::u32string> Utf8ToUtf32(std::string_view text) {
    std::u32string result;
    result.reserve(text.size());
    if (!Walk(text, false, [&](char32_t c) { result += c; })) return std::nullopt;
    return result;
}

std::u16string Utf32ToUtf16(std::u32string_view text) {
    std::u16string result;
    result.reserve(text.size());
    for (char32_t c : text) common::AppendUtf16(result, c);
    return result;
}

std::string ToUtf8(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    Walk(text, true, [&](char32_t c) { common::AppendUtf8(result, c); });
    return result;
}

std::u16string ToUtf16(std::string_view text) {
    std::u16string result;
    result.reserve(text.size());
    Walk(text, true, [&](char32_t c) { common::AppendUtf16(result, c); });
    return result;
}

} // namespace BSE
