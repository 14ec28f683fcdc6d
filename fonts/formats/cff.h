// Fonts in the Compact Font Format (Adobe Technical Note 5176): the programs that a PDF file embeds as Type1C
// and CIDFontType0C, and the CFF table of OpenType fonts.
#pragma once

#include "fonts/formats/glyphpen.h"
#include "fonts/formats/postscriptfont.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace CFF {

// A view of bytes that the font's storage keeps.
using CData = std::span<const std::uint8_t>;
using CIndex = std::vector<CData>;

// The Top DICT or a Font DICT, together with its Private DICT.
struct CDictionary : PS::FontValues {
    bool hasFontMatrix = false;
    std::string fontName; // of a Font DICT
    std::string postScript;
    std::int32_t charstringType = 2;
    std::int32_t initialRandomSeed = 0;
    double defaultWidthX = 0;
    double nominalWidthX = 0;
    CIndex subrs;

    // Of the Top DICT of a CID-keyed font.
    std::string registry;
    std::string ordering;
    std::int32_t supplement = 0;
    double cidFontVersion = 0;
    double cidFontRevision = 0;
    std::int32_t cidFontType = 0;
    std::int32_t cidCount = 8720;
    std::int32_t uidBase = 0;
};

// Glyphs of a CID-keyed font are selected by number and name their Font DICT; all others have a name.
struct CGlyph {
    std::string name;
    std::uint16_t cid = 0;
    std::uint8_t fontDict = 0;
    CData charstring;
};

// One font. Names stand for themselves here: the file's string numbers, offsets and sizes are made when it is
// written, so that it holds no text which nothing refers to. A copy shares the storage.
class CCFF {
public:
    std::string name;
    CDictionary top;
    std::vector<CGlyph> glyphs; // the first is .notdef
    // By code; 0 where the code selects nothing. Not used in a CID-keyed font.
    std::array<std::uint16_t, 256> encoding{};
    CIndex globalSubrs;

    // Only, and always, in a CID-keyed font.
    std::vector<CDictionary> fontDicts;

    PS::TSteps steps; // that its glyph programs may take

    // Replaces all of the above. False when anything in the data isn't understood; the font is of no use
    // then. Of a set of fonts the first is taken: neither a PDF file nor an OpenType font can ask for
    // another.
    bool Read(std::span<const std::uint8_t> bytes, const PS::TSteps& itsSteps = {});
    // False when the format can't express the font.
    [[nodiscard]] bool Write(std::vector<std::uint8_t>& to) const;

    [[nodiscard]] bool IsCIDKeyed() const { return !fontDicts.empty(); }
    // The dictionary whose private values and subroutines the glyph uses.
    [[nodiscard]] const CDictionary& GetDictionary(std::size_t glyph) const {
        return IsCIDKeyed() ? fontDicts[glyphs[glyph].fontDict] : top;
    }
    // The first glyph of that name, or 0.
    [[nodiscard]] std::size_t FindGlyph(std::string_view glyphName) const;
    // Selects the glyphs by number from now on: glyph n gets the CID n. False, and unchanged, when accented
    // glyphs are composed of others, which only names can find.
    bool MakeCIDKeyed();

    // Empties the subroutines that no glyph calls; the others keep their numbers. Nothing changes when a
    // glyph is damaged.
    void DropUnusedSubrs();

    // Keeps the bytes as long as this font or a copy of it lives.
    CData Keep(std::vector<std::uint8_t> bytes);
    // The same for all that the other font keeps now, so that its glyphs may be used here.
    void ShareStorage(const CCFF& other);

private:
    std::vector<std::shared_ptr<const std::vector<std::uint8_t>>> m_storage;
};

// The global subroutines and those of every dictionary, for a font that may be const.
template <typename TFont>
[[nodiscard]] auto ListSubrs(TFont& font) {
    std::vector lists{&font.globalSubrs, &font.top.subrs};
    for (auto& dictionary : font.fontDicts) lists.push_back(&dictionary.subrs);
    return lists;
}

} // namespace CFF
