#include "linearizer/value.h"

#include "common/hexdigit.h"

#include <algorithm>

namespace PDL {
namespace {

constexpr PDValue kNone{};

std::string DecodeHexadecimal(std::string_view source) {
    std::string bytes;
    int high = -1;
    for (const char character : source.substr(1)) {
        if (character == '>') break;
        const int digit = common::GetHexValue(static_cast<unsigned char>(character));
        if (digit < 0) continue;
        if (high < 0) {
            high = digit;
        } else {
            bytes += static_cast<char>(high << 4 | digit);
            high = -1;
        }
    }
    if (high >= 0) bytes += static_cast<char>(high << 4);
    return bytes;
}

constexpr bool IsOctal(char character) {
    return character >= '0' && character <= '7';
}

// ISO 32000-1, 7.3.4.2. The parser has made sure that the parentheses are balanced.
std::string DecodeLiteral(std::string_view source) {
    std::string_view rest = source.substr(1, source.size() - 2);
    std::string bytes;
    bytes.reserve(rest.size());
    const auto take = [&] {
        const char character = rest.front();
        rest.remove_prefix(1);
        return character;
    };
    while (!rest.empty()) {
        char character = take();
        if (character == '\r') { // any end of line reads as a line feed
            if (rest.starts_with('\n')) take();
            bytes += '\n';
            continue;
        }
        if (character != '\\' || rest.empty()) {
            bytes += character;
            continue;
        }
        character = take();
        if (IsOctal(character)) {
            int code = character - '0';
            for (int digits = 1; digits < 3 && !rest.empty() && IsOctal(rest.front()); ++digits)
                code = code * 8 + (take() - '0');
            bytes += static_cast<char>(code);
            continue;
        }
        constexpr std::string_view kLetters = "nrtbf";
        constexpr std::string_view kMeanings = "\n\r\t\b\f";
        if (character == '\r' && rest.starts_with('\n')) take();
        if (character == '\r' || character == '\n') continue;
        const std::size_t letter = kLetters.find(character);
        bytes += letter == kLetters.npos ? character : kMeanings[letter];
    }
    return bytes;
}

} // namespace

PDValue PDValue::Dictionary(std::span<const PDEntry> entries) {
    PDValue value(PDType::Dictionary, entries.size());
    value.m_entries = entries.data();
    return value;
}

std::span<const PDEntry> PDValue::GetEntries() const {
    if (m_type != PDType::Dictionary) return {};
    return {m_entries, m_size};
}

const PDValue& PDValue::operator[](std::string_view key) const {
    const auto entries = GetEntries();
    const auto found = std::ranges::find(entries, key, &PDEntry::key);
    return found == entries.end() ? kNone : found->value;
}

StringForm GetStringForm(std::string_view source) {
    return source.starts_with('<') ? StringForm::Hexadecimal : StringForm::Literal;
}

std::string PDDecodeString(std::string_view source) {
    if (source.size() < 2) return {};
    return GetStringForm(source) == StringForm::Hexadecimal ? DecodeHexadecimal(source)
                                                            : DecodeLiteral(source);
}

std::string PDEncodeString(std::string_view bytes, StringForm form) {
    std::string source;
    if (form == StringForm::Hexadecimal) {
        source.reserve(2 * bytes.size() + 2);
        source += '<';
        for (const char byte : bytes) {
            source += common::kHexDigits[static_cast<unsigned char>(byte) >> 4];
            source += common::kHexDigits[byte & 15];
        }
        return source += '>';
    }
    source.reserve(bytes.size() + bytes.size() / 16 + 2);
    source += '(';
    for (const char byte : bytes) {
        switch (byte) {
        case '\0':
            source += "\\000";
            break;
        case '\r':
            source += "\\r";
            break;
        case '\n':
            source += "\\n";
            break;
        case '\t':
            source += "\\t";
            break;
        case '\b':
            source += "\\b";
            break;
        case '\f':
            source += "\\f";
            break;
        case '\\':
        case '(':
        case ')':
            source += '\\';
            [[fallthrough]];
        default:
            source += byte;
        }
    }
    return source += ')';
}

} // namespace PDL
