#include "base/encoding.h"

#include <algorithm>

namespace BSE {
namespace {

#include "base/encodingtables.inc"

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

} // namespace BSE
