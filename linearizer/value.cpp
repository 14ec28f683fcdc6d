/*
 * Looks up entries in dictionary values and converts strings between PDF source text and bytes.
 * Values own nothing, so lookups return references and spans into storage held elsewhere, whereas
 * the string functions return new strings. PDDecodeString undoes what PDEncodeString makes, in
 * either form.
 */
#include "linearizer/value.h"

#include "common/hexdigit.h"
#include "common/literalstring.h"

#include <algorithm>

namespace PDL {
namespace {

// Lives as long as the program, so operator[] can return a reference to it. Looking up a key in it
// gives kNone again, which lets lookups be chained without checks.
constexpr PDValue kNone{};

std::string DecodeHexadecimal(std::string_view source) {
    std::string bytes;
    int high = -1;
    for (const char character : source.substr(1)) {
        if (character == '>') break;
        const int digit = common::GetHexValue(static_cast<unsigned char>(character));
        // Skips white space and anything else that is no digit.
        if (digit < 0) continue;
        if (high < 0) {
            high = digit;
        } else {
            bytes += static_cast<char>(high << 4 | digit);
            high = -1;
        }
    }
    // A missing last digit counts as 0: <4 1 7> gives the bytes 0x41 and 0x70.
    if (high >= 0) bytes += static_cast<char>(high << 4);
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
    // A linear search; of duplicate keys the first counts, even if its value is null.
    const auto found = std::ranges::find(entries, key, &PDEntry::key);
    return found == entries.end() || found->value.IsNull() ? kNone : found->value;
}

StringForm GetStringForm(std::string_view source) {
    return source.starts_with('<') ? StringForm::Hexadecimal : StringForm::Literal;
}

std::string PDDecodeString(std::string_view source) {
    // Too short for two delimiters, and substr(1) would throw on an empty text.
    if (source.size() < 2) return {};
    if (GetStringForm(source) == StringForm::Hexadecimal) return DecodeHexadecimal(source);
    return common::DecodeLiteralString(source.substr(1, source.size() - 2));
}

std::string PDEncodeString(std::string_view bytes, StringForm form) {
    std::string source;
    if (form == StringForm::Hexadecimal) {
        source.reserve(2 * bytes.size() + 2);
        source += '<';
        for (const char byte : bytes) {
            // Where char is signed, 0xE9 is -23, and shifting that gives the index -2. The cast
            // makes it 14; the mask below needs none.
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
            // All three digits, or a digit that follows would be read as part of the escape: 0 and
            // then 5 becomes \0005.
            source += "\\000";
            break;
        case '\r':
            // A bare CR in a literal string would be read back as LF.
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
            // Parentheses are escaped even when balanced: a(b becomes (a\(b).
            source += '\\';
            [[fallthrough]];
        default:
            source += byte;
        }
    }
    return source += ')';
}

} // namespace PDL
