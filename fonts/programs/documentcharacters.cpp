/*
 * Gives the codes of a document's font characters that a "cmap" can hold, without letting one
 * character stand for two glyphs. Codes whose document text is usable are served first, and the
 * rest then look for a substitute. Both stages go through the same check, which records the glyph
 * that owns a character, so the order of the passes decides who wins a conflict.
 */
#include "fonts/programs/documentcharacters.h"

#include "base/encoding.h"
#include "fonts/programs/fontprogram.h"

#include <map>

namespace PDF {
namespace {

constexpr char32_t kPrivateUse = 0xE000;
constexpr char32_t kPrivateUseEnd = 0xF8FF;

bool IsIn(char32_t character, char32_t first, char32_t last) {
    return character >= first && character <= last;
}

// What text can't show, or what changes the text around it.
bool IsControlCharacter(char32_t character) {
    return IsIn(character, 0x01, 0x1F) || IsIn(character, 0x7F, 0x9F) || IsIn(character, 0x200E, 0x200F) ||
           IsIn(character, 0x2028, 0x202E) || IsIn(character, 0xD800, 0xDFFF) ||
           IsIn(character, 0xFFF9, 0xFFFC);
}

class CAssigner {
public:
    explicit CAssigner(const IDocumentFont& font) : m_font(font), m_characters(font.GetGlyphMap().size()) {}

    // Can be called once for an object, since the result is moved out of it.
    std::vector<char16_t> Assign() {
        // First come those that keep what the document says, so that nobody else takes it.
        for (const bool isOwnCode : {true, false})
            for (std::size_t code = 0; code < m_characters.size(); ++code) {
                const char16_t character = m_font.GetUnicode(static_cast<std::uint32_t>(code));
                // The first round serves codes equal to their own character. If code 0x41 and code
                // 0x80 both say "A" but show different glyphs, 0x41 gets it and 0x80 is left for
                // AssignOther.
                if (IsShown(code) && (character == code) == isOwnCode) Take(code, character);
            }
        for (std::size_t code = 0; code < m_characters.size(); ++code)
            if (IsShown(code) && m_characters[code] == 0) AssignOther(code);
        return std::move(m_characters);
    }

private:
    [[nodiscard]] bool IsShown(std::size_t code) const {
        const std::uint16_t glyph = m_font.GetGlyphMap()[code];
        return glyph != 0 && glyph != kNoGlyph;
    }

    bool Take(std::size_t code, char32_t character) {
        // 0 marks a code without a character, and the upper bound makes the casts to 16 bits below
        // lossless.
        if (character == 0 || character >= 0xFFFF || IsControlCharacter(character)) return false;
        const std::uint16_t glyph = m_font.GetGlyphMap()[code];
        // An existing entry isn't replaced. Codes that show the same glyph may share its
        // character; a different glyph is turned away.
        const auto [owner, isFree] = m_glyphs.emplace(static_cast<char16_t>(character), glyph);
        if (!isFree && owner->second != glyph) return false;
        m_characters[code] = static_cast<char16_t>(character);
        return true;
    }

    void AssignOther(std::size_t code) {
        const char16_t wanted = m_font.GetUnicode(static_cast<std::uint32_t>(code));
        const bool isLetter = IsIn(wanted | 0x20, 'a', 'z');
        // Flipping this bit changes the case: "a" is 0x61 and becomes 0x41, "A". The text then
        // still reads the same but for its case.
        if (isLetter && Take(code, wanted ^ 0x20)) return;
        if (wanted != 0 && code < 256 &&
            Take(code, BSE::kWinAnsiEncoding.GetUnicode(static_cast<unsigned char>(code))))
            return;
        // Codes of simple fonts are easily found again where they stand in the private use area.
        if (!m_font.IsComposite() && Take(code, kPrivateUse + code)) return;
        // The counter stays on a character that was just taken. The next code tries it again,
        // which succeeds for the same glyph and otherwise moves on.
        for (; m_nextPrivate <= kPrivateUseEnd; ++m_nextPrivate)
            if (Take(code, m_nextPrivate)) return;
        // Last resort, from the space upwards. When this runs out too, the code keeps 0.
        for (; m_nextAny < 0xFFFF; ++m_nextAny)
            if (Take(code, m_nextAny)) return;
    }

    const IDocumentFont& m_font;
    std::vector<char16_t> m_characters;
    std::map<char16_t, std::uint16_t> m_glyphs;
    char32_t m_nextPrivate = kPrivateUse;
    char32_t m_nextAny = ' ';
};

} // namespace

std::vector<char16_t> AssignCharacters(const IDocumentFont& font) {
    return CAssigner(font).Assign();
}

} // namespace PDF
