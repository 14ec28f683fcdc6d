/*
 * Holds one parsed CFF font and answers for it as a font program. The queries read names, widths,
 * encoding and glyph count straight out of that font. The private overrides hand the PostScript
 * base class what it needs for a glyph, namely its charstring, name, font dictionary and the
 * font's top values. Glyph numbers are indexes into the font's glyph list throughout. Operations
 * that aren't const, such as subsetting or merging, can change glyphs, so numbers and views taken
 * earlier shouldn't be kept across them.
 */
#pragma once

#include "fonts/formats/cff.h"
#include "fonts/programs/postscriptprogram.h"

namespace PDF {

// A font in the Compact Font Format, embedded as it is or inside an OpenType font.
class CFontProgramCFF final : public CPostScriptProgram {
public:
    // Null when the data isn't such a font, or one that isn't understood.
    [[nodiscard]] static std::unique_ptr<CFontProgramCFF> Read(std::span<const std::uint8_t> data,
                                                               const PS::TSteps& steps = {});
    // Takes the font over without checking it.
    explicit CFontProgramCFF(CFF::CCFF font) : m_font(std::move(font)) {}

    [[nodiscard]] OutlineFormat GetOutlineFormat() const override { return OutlineFormat::CFF; }
    [[nodiscard]] bool IsCIDKeyed() const override { return m_font.IsCIDKeyed(); }
    [[nodiscard]] std::u16string GetFontName() const override { return DecodeName(m_font.name); }
    [[nodiscard]] std::uint16_t GetGlyphCount() const override {
        // A CFF index counts its entries in 16 bits, so the glyphs of a font read from such data
        // fit the narrower type.
        return static_cast<std::uint16_t>(m_font.glyphs.size());
    }
    [[nodiscard]] std::vector<double> GetWidths() const override;
    [[nodiscard]] std::vector<std::uint16_t> GetGlyphCodes() const override;
    [[nodiscard]] std::array<std::uint16_t, 256> GetEncodedGlyphs() const override { return m_font.encoding; }
    [[nodiscard]] std::size_t GetCodeCount(std::span<const std::string_view> names) const override;
    // Without names codes are CIDs, or the glyphs themselves in a font that has none.
    [[nodiscard]] std::vector<std::uint16_t>
    GetCodeGlyphMap(std::size_t codes, bool isSymbolic,
                    std::span<const std::string_view> names) const override;
    // Font dictionaries of a CID-keyed font can have matrices of their own; here the one of glyph
    // 0 speaks for the whole program.
    [[nodiscard]] std::array<double, 6> GetFontMatrix() const override { return GetGlyphMatrix(0); }
    [[nodiscard]] std::string GetGlyphId(std::uint16_t glyph) const override;

    [[nodiscard]] bool Subset(unsigned use) override;
    [[nodiscard]] bool MakeCIDKeyed() override { return m_font.MakeCIDKeyed(); }
    void SetFontName(std::u16string_view name) override;
    void AddToDigest(BSE::CHashFunction& hash) const override;
    [[nodiscard]] MergeResult Merge(const CFontProgram& other, unsigned use) override;
    // Merges, and tells where each glyph of the merged program comes from.
    [[nodiscard]] MergeResult MergeGlyphs(const CFontProgramCFF& other, unsigned use,
                                          std::vector<CGlyphSource>& sources);
    [[nodiscard]] std::optional<CEmbeddedProgram> Write() const override;

    [[nodiscard]] const CFF::CCFF& GetFont() const { return m_font; }

private:
    [[nodiscard]] TRunGlyph MakeRunner() const override;
    [[nodiscard]] const PS::FontValues& GetFontValues() const override { return m_font.top; }
    // This and the two accessors below don't check the glyph, which has to be less than
    // GetGlyphCount(). The name and the charstring are returned as views that own nothing.
    [[nodiscard]] std::string_view GetGlyphName(std::uint16_t glyph) const override {
        return m_font.glyphs[glyph].name;
    }
    [[nodiscard]] std::span<const std::uint8_t> GetCharstring(std::uint16_t glyph) const override {
        return m_font.glyphs[glyph].charstring;
    }
    [[nodiscard]] std::uint8_t GetFontDict(std::uint16_t glyph) const override {
        return m_font.glyphs[glyph].fontDict;
    }
    [[nodiscard]] std::uint16_t FindStandardGlyph(std::uint8_t code) const override;

    [[nodiscard]] static bool AreAlike(const CFF::CDictionary& a, const CFF::CDictionary& b);
    [[nodiscard]] std::array<double, 6> GetGlyphMatrix(std::size_t glyph) const;

    CFF::CCFF m_font;
};

} // namespace PDF
