// The two 8-bit encodings of text in PDF files.
#pragma once

#include <array>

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

} // namespace BSE
