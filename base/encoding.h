// The two 8-bit encodings of text in PDF files, and text strings, which are in PDFDocEncoding or in UTF-16
// with a byte-order mark (ISO 32000-1, 7.9.2).
#pragma once

#include <array>
#include <string>
#include <string_view>

namespace BSE {

using Characters = std::array<char16_t, 256>;

// Maps codes to characters and back.
class CCharacterTable {
public:
    // Codes from 32 on that have no character of their own show `filler`.
    constexpr CCharacterTable(const Characters& characters, char16_t filler)
        : m_characters(characters), m_filler(filler) {}

    // 0 when the code has no character.
    [[nodiscard]] constexpr char16_t GetUnicode(unsigned char code) const {
        return m_characters[code] != 0 || code < 32 ? m_characters[code] : m_filler;
    }
    // The code of a character, or -1.
    [[nodiscard]] int GetCode(char16_t character) const;
    // The same, but no-break space and soft hyphen may come out as their plain forms.
    [[nodiscard]] int FindCode(char16_t character) const;

private:
    const Characters& m_characters;
    char16_t m_filler;
};

extern const CCharacterTable kPdfDocEncoding;
extern const CCharacterTable kWinAnsiEncoding;

// Empty for a text string in PDFDocEncoding.
[[nodiscard]] std::string_view GetByteOrderMark(std::string_view textString);
[[nodiscard]] std::u16string DecodeTextString(std::string_view textString);
// In PDFDocEncoding if that can hold every character.
[[nodiscard]] std::string EncodeTextString(std::u16string_view text);

} // namespace BSE
