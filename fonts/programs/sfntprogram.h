#pragma once

#include "fonts/formats/ttf.h"
#include "fonts/programs/fontprogram.h"

namespace PDF {

// A length as the tables hold it.
[[nodiscard]] std::int16_t RoundToUnits(double value);
// As the table says it best, in ascending order. Glyphs from `glyphCount` on don't exist.
[[nodiscard]] std::vector<CCharacterRange> ListCharacterRanges(const TTF::CCMap& cmap,
                                                               std::uint16_t glyphCount);

// What TrueType and OpenType programs answer alike: from the tables around the outlines.
class CSfntProgram : public CFontProgram {
public:
    [[nodiscard]] std::u16string GetFontName() const override;
    [[nodiscard]] CFontMetrics GetMetrics() const override;
    [[nodiscard]] std::uint16_t GetGlyphCount() const override { return m_font.GetGlyphCount(); }
    [[nodiscard]] std::vector<double> GetWidths() const override;
    [[nodiscard]] std::vector<char16_t> GetUnicodes() const override;
    [[nodiscard]] std::vector<CCharacterRange> GetCharacterRanges() const override;
    void SetFontName(std::u16string_view name) override;
    void Optimize(unsigned use) override;
    void AddToDigest(BSE::CHashFunction& hash) const override;

    // Whether viewers can look up codes of that platform and encoding.
    [[nodiscard]] bool HasCMap(std::uint16_t platform, std::uint16_t encoding) const;
    [[nodiscard]] const TTF::CTTF& GetFont() const { return m_font; }

protected:
    explicit CSfntProgram(TTF::CTTF font) : m_font(std::move(font)) {}

    [[nodiscard]] TTF::CCMap GetCMap() const { return TTF::CCMap::Read(m_font.GetTable("cmap")); }
    // Whether all that the glyphs of both fonts share is equal, so that these can be merged.
    [[nodiscard]] bool HasSameFrame(const CSfntProgram& other) const;
    // `newNumbers` has an entry for each glyph of now, kNoGlyph for those that go. Outlines aren't touched.
    void RenumberGlyphs(std::span<const std::uint16_t> newNumbers);
    // Gives the tables the glyphs of `sources`, which replace those of now. `otherNumbers` says where each
    // glyph of the other font went, kNoGlyph for those that didn't.
    void MergeTables(const TTF::CTTF& other, std::span<const CGlyphSource> sources,
                     std::span<const std::uint16_t> otherNumbers);

    TTF::CTTF m_font;
};

} // namespace PDF
