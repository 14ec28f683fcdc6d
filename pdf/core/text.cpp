/*
 * Converts PDF strings and names between their bytes in a file and readable text. Text strings are
 * told apart by their byte-order mark; names go through ParseName on reading and FormatName on
 * writing, with NUL marking those that keep their spelling.
 */
#include "pdf/core/text.h"

#include "base/encoding.h"
#include "base/unicode.h"

#include <algorithm>

namespace PDF {

const CString CString::EmptyString;

bool CString::IsUnicode() const {
    return !BSE::GetByteOrderMark(m_bytes).empty();
}

CTextString::CTextString(std::u16string_view text) : CString(BSE::EncodeTextString(text)) {}

std::string CTextString::GetAnsi() const {
    if (!IsUnicode()) return std::string(GetBytes());
    std::string text;
    for (const char16_t unit : GetUnicode()) {
        const int code = unit < 32 ? unit : BSE::kPdfDocEncoding.FindCode(unit);
        text += code < 0 ? '?' : static_cast<char>(code);
    }
    return text;
}

std::u16string CTextString::GetUnicode() const {
    return BSE::DecodeTextString(GetBytes());
}

bool CTextString::IsSameText(const CString& other) const {
    // Equal marks mean equal encodings, so bytes suffice. Otherwise both are decoded: 41 and FE FF
    // 00 41 are both "A".
    if (BSE::GetByteOrderMark(GetBytes()) == BSE::GetByteOrderMark(other.GetBytes()))
        return GetBytes() == other.GetBytes();
    return GetUnicode() == CTextString(other).GetUnicode();
}

std::string FormatName(std::string_view name) {
    std::string text = "/";
    SpellName(name, [&text](char character) {
        if (character == '\x7F')
            text += "#7F";
        else
            text += character;
    });
    return text;
}

std::string ParseName(std::string_view written) {
    std::string name;
    for (std::size_t i = 0; i < written.size(); ++i) {
        // A number sign without two bytes behind it stands for itself: "A#4" stays, while "A#42"
        // becomes "AB".
        if (written[i] != '#' || i + 2 >= written.size()) {
            name += written[i];
            continue;
        }
        const int high = GetHexValue(static_cast<unsigned char>(written[i + 1]));
        const int low = GetHexValue(static_cast<unsigned char>(written[i + 2]));
        // Starts over from the whole spelling, dropping what was decoded: "A#42#zz" keeps its
        // "42", with NUL for both signs.
        if (high < 0 || low < 0 || (high | low) == 0) {
            name = written;
            std::ranges::replace(name, '#', '\0');
            break;
        }
        name += static_cast<char>(high << 4 | low);
        i += 2;
    }
    return name;
}

std::string GetNameText(std::string_view name) {
    std::string text(name);
    std::ranges::replace(text, '\0', '#');
    return text;
}

std::u16string ConvertToUnicode(std::string_view bytes) {
    // All or nothing: a single byte that breaks UTF-8 sends the whole name through
    // WinAnsiEncoding.
    if (auto text = BSE::Utf8ToUtf16(bytes)) return *std::move(text);
    std::u16string text;
    for (const char byte : bytes) {
        const auto code = static_cast<unsigned char>(byte);
        text += code < 32 ? char16_t{code} : BSE::kWinAnsiEncoding.GetUnicode(code);
    }
    return text;
}

} // namespace PDF
