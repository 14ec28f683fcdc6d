/*
 * Fits a parsed Type 1 font to the interface that font programs share. The class owns the font in
 * m_font, and its small private overrides hand names, charstrings and values out of it to the base
 * class. What they return as views or references lasts only as long as the font's glyphs stay
 * unchanged.
 */
#pragma once

#include "fonts/formats/type1.h"
#include "fonts/programs/postscriptprogram.h"

namespace PDF {

class CFontProgramType1 final : public CPostScriptProgram {
public:
    // Null when the data isn't a Type 1 font, or one that couldn't be written again.
    [[nodiscard]] static std::unique_ptr<CFontProgramType1> Read(std::span<const std::uint8_t> data,
                                                                 const PS::TSteps& steps = {});
    // Takes the font as it is, without the checks that Read makes; the number of glyphs has to fit
    // into 16 bits.
    explicit CFontProgramType1(PFB::CPFB font) : m_font(std::move(font)) {}

    [[nodiscard]] OutlineFormat GetOutlineFormat() const override { return OutlineFormat::Type1; }
    [[nodiscard]] bool IsCIDKeyed() const override { return false; }
    [[nodiscard]] std::u16string GetFontName() const override { return DecodeName(m_font.fontName); }
    // The cast loses nothing for a font from Read, which refuses more than kNoGlyph glyphs.
    [[nodiscard]] std::uint16_t GetGlyphCount() const override {
        return static_cast<std::uint16_t>(m_font.glyphs.size());
    }
    [[nodiscard]] std::vector<double> GetWidths() const override;
    [[nodiscard]] std::array<std::uint16_t, 256> GetEncodedGlyphs() const override;
    // A code is one byte here, whatever names are given.
    [[nodiscard]] std::size_t GetCodeCount(std::span<const std::string_view>) const override { return 256; }

    [[nodiscard]] bool Subset(unsigned use) override;
    [[nodiscard]] std::unique_ptr<CFontProgram> ConvertToCFF() const override;
    void SetFontName(std::u16string_view name) override;
    void AddToDigest(BSE::CHashFunction& hash) const override;
    [[nodiscard]] MergeResult Merge(const CFontProgram& other, unsigned use) override;
    [[nodiscard]] std::optional<CEmbeddedProgram> Write() const override;

    [[nodiscard]] const PFB::CPFB& GetFont() const { return m_font; }

private:
    [[nodiscard]] TRunGlyph MakeRunner() const override;
    [[nodiscard]] const PS::FontValues& GetFontValues() const override { return m_font; }
    // Like the next two, it expects a number below GetGlyphCount and doesn't check it.
    [[nodiscard]] std::string_view GetGlyphName(std::uint16_t glyph) const override {
        return m_font.glyphs[glyph].name;
    }
    // The name identifies a glyph here, where the TrueType program uses the number.
    [[nodiscard]] std::string GetGlyphId(std::uint16_t glyph) const override {
        return m_font.glyphs[glyph].name;
    }
    [[nodiscard]] std::span<const std::uint8_t> GetCharstring(std::uint16_t glyph) const override {
        return m_font.glyphs[glyph].charstring;
    }
    [[nodiscard]] std::uint16_t FindStandardGlyph(std::uint8_t code) const override;

    PFB::CPFB m_font;
};

} // namespace PDF
