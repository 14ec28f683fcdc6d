#pragma once

#include "fonts/formats/ttf.h"
#include "fonts/programs/fontprogram.h"

#include <map>

namespace PDF {

// Finds out whether two TrueType programs are subsets of one font, and which glyphs a program has that serves
// for both. Neither of them is changed. All that the glyphs share must be known to be equal.
class CTrueTypeMerger {
public:
    struct TProgram {
        const TTF::CTTF& font;
        std::span<const TTF::TBytes> glyphs;
        const std::vector<bool>& used; // empty when nobody knows
    };

    CTrueTypeMerger(TProgram own, TProgram other);

    // With `byNumber` each glyph must keep its number, as composite fonts need it.
    [[nodiscard]] MergeResult Compare(bool byNumber);

    // After Merged: the glyphs of the common program, and where those of the other one went.
    [[nodiscard]] std::vector<TTF::TTable> GetGlyphs() const;
    [[nodiscard]] std::span<const CGlyphSource> GetSources() const { return m_sources; }
    [[nodiscard]] std::span<const std::uint16_t> GetOtherNumbers() const { return m_numbers; }
    [[nodiscard]] std::vector<bool> GetUsedGlyphs() const;

private:
    struct TSide {
        TProgram program;
        TTF::CCMap cmap;
        std::vector<TTF::CGlyphMetrics> metrics;
        std::vector<TTF::CGlyphMetrics> verticalMetrics;
        std::vector<std::string> names;
        std::vector<bool> hasCode;
        std::vector<bool> isComponent;
    };

    static TSide MakeSide(TProgram program);
    [[nodiscard]] static bool IsUsed(const TSide& side, std::uint16_t glyph);
    [[nodiscard]] static bool IsFree(const TSide& side, std::uint16_t glyph);
    [[nodiscard]] bool PairNumbers();
    [[nodiscard]] bool PairCodes();
    void PairEqualGlyphs();
    [[nodiscard]] bool PairNames();
    [[nodiscard]] bool Pair(std::uint16_t own, std::uint16_t other);
    [[nodiscard]] bool AreEqual(std::uint16_t own, std::uint16_t other);
    [[nodiscard]] bool AreOutlinesEqual(std::uint16_t own, std::uint16_t other);
    [[nodiscard]] bool PlaceRest();

    TSide m_own;
    TSide m_other;
    std::vector<CGlyphSource> m_sources;
    std::vector<std::uint16_t> m_numbers;
    std::map<std::pair<std::uint16_t, std::uint16_t>, bool> m_compared;
    int m_depth = 0;
    bool m_foundEqual = false;
};

} // namespace PDF
