// The glyphs of TrueType fonts (OpenType specification, "glyf" and "loca").
#pragma once

#include "fonts/formats/glyphsink.h"
#include "fonts/formats/sfnttables.h"

#include <optional>

namespace TTF {

// Views of the table "glyf", one for each glyph; empty for one that shows nothing. What readers forgive is
// forgiven here too: entries of "loca" that are out of order or missing, and glyphs that are longer than
// these say. Whatever else is wrong with a glyph stays in its bytes. Nothing at all when glyphs overlap so
// much that they could fill the memory.
[[nodiscard]] std::vector<TBytes> SplitGlyphs(TBytes loca, TBytes glyf, bool isLong, std::size_t count);

struct CGlyphTables {
    TTable loca;
    TTable glyf;
    bool isLong = false;
};
[[nodiscard]] CGlyphTables JoinGlyphs(std::span<const TBytes> glyphs);

struct CComponent {
    static constexpr std::uint16_t kArgumentsAreOffsets = 0x2;
    static constexpr std::uint16_t kUseMyMetrics = 0x200;
    static constexpr std::uint16_t kScaledOffset = 0x800;

    std::uint16_t flags = 0;
    std::uint16_t glyph = 0;
    std::size_t glyphPosition = 0; // where its number stands in the data of the composed glyph
    int argument1 = 0;             // an offset, or the number of a point that is laid on another
    int argument2 = 0;
    BSE::CTransformMatrix matrix; // without an offset
};

// What a glyph is composed of, nothing when it draws itself. No value when the data is damaged.
[[nodiscard]] std::optional<std::vector<CComponent>> ReadComponents(TBytes glyph);

struct CGlyphSize {
    std::size_t contours = 0;
    std::size_t points = 0;
};
// Of a glyph that draws itself.
[[nodiscard]] CGlyphSize GetGlyphSize(TBytes glyph);

// Draws a glyph with all its components, in units of the font. False when it or one of them is damaged.
bool DrawGlyph(std::span<const TBytes> glyphs, std::size_t glyph, PS::CGlyphSink& sink);

} // namespace TTF
