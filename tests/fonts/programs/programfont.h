// Takes a program for the font of a document that shows all of it.
#pragma once

#include "fonts/programs/documentfont.h"
#include "fonts/programs/fontprogram.h"

// Lets code that expects a document's font work with a bare font program. The constructor takes
// the encoding, the map from codes to glyphs and the characters from the program and keeps no
// reference to it. A program without an encoding counts as composite.
class CProgramFont final : public PDF::IDocumentFont {
public:
    explicit CProgramFont(const PDF::CFontProgram& program)
        : m_encoding(program.GetEncoding()), m_names(m_encoding.begin(), m_encoding.end()),
          m_map(program.GetCodeGlyphMap(program.GetCodeCount(m_names), false, m_names)),
          m_characters(program.GetUnicodes()) {}

    [[nodiscard]] bool IsComposite() const override { return m_names.empty(); }
    [[nodiscard]] bool IsSymbolic() const override { return false; }
    [[nodiscard]] std::span<const std::string_view> GetGlyphNames() const override { return m_names; }
    [[nodiscard]] std::span<const std::uint16_t> GetGlyphMap() const override { return m_map; }
    [[nodiscard]] char16_t GetUnicode(std::uint32_t code) const override {
        const std::uint16_t glyph = m_map[code];
        return glyph < m_characters.size() ? m_characters[glyph] : u'\0';
    }

private:
    // Keep this order: m_names points into these strings, and m_map is made from m_names.
    std::vector<std::string> m_encoding;
    std::vector<std::string_view> m_names;
    std::vector<std::uint16_t> m_map;
    std::vector<char16_t> m_characters;
};
