// Joins font dictionaries that documents put together from many sources repeat for each of them.
#pragma once

#include "optimizer/redundantobjects.h"
#include "pdf/document/document.h"
#include "pdf/fonts/fontcache.h"

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

namespace PDF {

// For fonts that already share their programs. Two of them become one when no code means one thing in the one
// and something else in the other: glyph, width or character.
class CFontMerger {
public:
    CFontMerger(CDocument& document, CRedundantObjectOptimizer& redundantObjects)
        : m_document(document), m_redundantObjects(redundantObjects) {}

    // Marks the fonts that others speak for from now on.
    void Merge(std::span<CFont* const> fonts);

private:
    // A font with what it takes over from others.
    struct CTarget {
        CFont& font;
        std::vector<CFont*> users; // of its widths and glyphs: itself, and fonts with the same CID font
        std::vector<std::uint16_t> glyphs; // by CID
        std::map<std::uint32_t, std::u16string> texts;
        bool hasNewText = false;
        bool hasNewWidths = false;
        bool hasNewGlyphs = false;

        [[nodiscard]] bool IsUsed(std::uint32_t code) const;
        [[nodiscard]] std::u16string GetText(std::uint32_t code) const;
    };

    [[nodiscard]] CTarget MakeTarget(CFont& font, std::span<CFont* const> fonts) const;
    [[nodiscard]] bool Take(CTarget& target, CFont& other);
    [[nodiscard]] bool HaveSameFrame(const CFont& font, const CFont& other);
    [[nodiscard]] static bool CanTakeCodes(const CTarget& target, CFont& other, bool hasSameMap);
    static void TakeCodes(CTarget& target, CFont& other);
    void Write(const CTarget& target);

    CDocument& m_document;
    CRedundantObjectOptimizer& m_redundantObjects;
    // Of CID fonts that got a new table; the next target may have the same CID font.
    std::map<const CFont*, std::vector<std::uint16_t>> m_newGlyphs;
};

} // namespace PDF
