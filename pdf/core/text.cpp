#include "pdf/core/text.h"

#include "base/encoding.h"
#include "base/unicode.h"
#include "common/hexdigit.h"
#include "pdf/core/characters.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kBigEndianMark = "\xFE\xFF";
constexpr std::string_view kLittleEndianMark = "\xFF\xFE";

std::string_view GetMark(std::string_view bytes) {
    const std::string_view start = bytes.substr(0, 2);
    return start == kBigEndianMark || start == kLittleEndianMark ? start : std::string_view();
}

// The units behind the mark; an odd byte at the end belongs to none.
std::u16string DecodeUtf16(std::string_view bytes) {
    const std::size_t high = bytes.starts_with(kBigEndianMark) ? 0 : 1;
    std::u16string text;
    text.reserve(bytes.size() / 2);
    for (std::size_t i = 2; i + 1 < bytes.size(); i += 2) {
        const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(bytes[at]); };
        text += static_cast<char16_t>(byte(i + high) << 8 | byte(i + 1 - high));
    }
    return text;
}

// Control characters have no place in PDFDocEncoding's table, yet line ends and tabs do occur in it.
char16_t DecodePdfDoc(unsigned char code) {
    if (code < 0x18) return code;
    const char16_t character = BSE::kPdfDocEncoding.GetUnicode(code);
    return character != 0 ? character : u'\uFFFD';
}

// Text that starts like a mark would be taken for UTF-16 when it is read.
std::string EncodePdfDoc(std::u16string_view text) {
    if (text.starts_with(u"\u00FE\u00FF") || text.starts_with(u"\u00FF\u00FE")) return {};
    std::string bytes;
    bytes.reserve(text.size());
    for (const char16_t character : text) {
        const int code = BSE::kPdfDocEncoding.GetCode(character);
        if (code < 0) return {};
        bytes += static_cast<char>(code);
    }
    return bytes;
}

std::string EncodeUtf16(std::u16string_view text) {
    std::string bytes(kBigEndianMark);
    bytes.reserve(2 * text.size() + 2);
    for (const char16_t unit : text) {
        bytes += static_cast<char>(unit >> 8);
        bytes += static_cast<char>(unit & 0xFF);
    }
    return bytes;
}

} // namespace

const CString CString::EmptyString;

bool CString::IsUnicode() const {
    return !GetMark(m_bytes).empty();
}

CTextString::CTextString(std::u16string_view text) {
    std::string bytes = EncodePdfDoc(text);
    if (bytes.empty() && !text.empty()) bytes = EncodeUtf16(text);
    Assign(bytes);
}

std::string CTextString::GetAnsi() const {
    if (!IsUnicode()) return std::string(GetBytes());
    std::string text;
    for (const char16_t unit : DecodeUtf16(GetBytes())) {
        const int code = unit < 32 ? unit : BSE::kPdfDocEncoding.FindCode(unit);
        text += code < 0 ? '?' : static_cast<char>(code);
    }
    return text;
}

std::u16string CTextString::GetUnicode() const {
    if (IsUnicode()) return DecodeUtf16(GetBytes());
    std::u16string text(GetLength(), u'\0');
    std::ranges::transform(GetBytes(), text.begin(),
                           [](char byte) { return DecodePdfDoc(static_cast<unsigned char>(byte)); });
    return text;
}

bool CTextString::IsSameText(const CString& other) const {
    if (GetMark(GetBytes()) == GetMark(other.GetBytes())) return GetBytes() == other.GetBytes();
    return GetUnicode() == CTextString(other).GetUnicode();
}

std::string FormatName(std::string_view name) {
    std::string text = "/";
    for (const char character : name) {
        const auto byte = static_cast<unsigned char>(character);
        if (IsPlainInName(byte) && byte != 0x7F) {
            text += character;
        } else {
            text += '#';
            text += common::kHexDigits[byte >> 4];
            text += common::kHexDigits[byte & 15];
        }
    }
    return text;
}

std::string ParseName(std::string_view written) {
    std::string name;
    for (std::size_t i = 0; i < written.size(); ++i) {
        char character = written[i];
        if (character == '#') {
            if (++i == written.size()) break;
            character = written[i];
            if (const int high = GetHexValue(static_cast<unsigned char>(character)); high >= 0) {
                if (++i == written.size()) break;
                character = written[i];
                if (const int low = GetHexValue(static_cast<unsigned char>(character)); low >= 0)
                    character = static_cast<char>(high << 4 | low);
            }
        }
        name += character;
    }
    return name;
}

std::u16string ConvertToUnicode(std::string_view bytes) {
    if (auto text = BSE::Utf8ToUtf16(bytes)) return *std::move(text);
    std::u16string text;
    for (const char byte : bytes) {
        const auto code = static_cast<unsigned char>(byte);
        text += code < 32 ? char16_t{code} : BSE::kWinAnsiEncoding.GetUnicode(code);
    }
    return text;
}

} // namespace PDF
