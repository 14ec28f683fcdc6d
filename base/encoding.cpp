#include "base/encoding.h"

#include "base/unicode.h"

#include <algorithm>

namespace BSE {
namespace {

#include "base/encodingtables.inc"

constexpr std::string_view kBigEndianMark = "\xFE\xFF";
constexpr std::string_view kLittleEndianMark = "\xFF\xFE";
constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF"; // since PDF 2.0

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
    const char16_t character = kPdfDocEncoding.GetUnicode(code);
    return character != 0 ? character : u'\uFFFD';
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

constinit const CCharacterTable kPdfDocEncoding(kPdfDocCharacters, 0);
constinit const CCharacterTable kWinAnsiEncoding(kWinAnsiCharacters, u'\u2022');

int CCharacterTable::GetCode(char16_t character) const {
    if (character == 0) return -1;
    if (character < m_characters.size() && m_characters[character] == character) return character;
    const auto found = std::ranges::find(m_characters, character);
    return found == m_characters.end() ? -1 : static_cast<int>(found - m_characters.begin());
}

int CCharacterTable::FindCode(char16_t character) const {
    const int code = GetCode(character);
    if (code >= 0) return code;
    if (character == u'\u00A0') return GetCode(u' ');
    if (character == u'\u00AD') return GetCode(u'-');
    return -1;
}

std::string_view GetByteOrderMark(std::string_view textString) {
    for (const std::string_view mark : {kBigEndianMark, kLittleEndianMark, kUtf8Mark})
        if (textString.starts_with(mark)) return mark;
    return {};
}

std::u16string DecodeTextString(std::string_view textString) {
    const std::string_view mark = GetByteOrderMark(textString);
    if (mark == kUtf8Mark) return ToUtf16(textString.substr(mark.size()));
    if (!mark.empty()) return DecodeUtf16(textString);
    std::u16string text(textString.size(), u'\0');
    std::ranges::transform(textString, text.begin(),
                           [](char byte) { return DecodePdfDoc(static_cast<unsigned char>(byte)); });
    return text;
}

// Text that starts like a mark would be taken for Unicode when it is read.
std::string EncodeTextString(std::u16string_view text) {
    for (const std::u16string_view mark : {u"\u00FE\u00FF", u"\u00FF\u00FE", u"\u00EF\u00BB\u00BF"})
        if (text.starts_with(mark)) return EncodeUtf16(text);
    std::string bytes;
    bytes.reserve(text.size());
    for (const char16_t character : text) {
        const int code = kPdfDocEncoding.GetCode(character);
        if (code < 0) return EncodeUtf16(text);
        bytes += static_cast<char>(code);
    }
    return bytes;
}

} // namespace BSE
