#pragma once

#include "fonts/formats/ttf.h"
#include "fonts/programs/fontprogram.h"

namespace PDF {

// Draws the outlines of any program as TrueType glyphs of a font with 1000 units to the em: the tables
// "head", "maxp", "hhea", "hmtx", "loca" and "glyf". Accented glyphs are drawn whole. False when a glyph is
// damaged or too complex.
[[nodiscard]] bool BuildTrueTypeOutlines(const CFontProgram& program, TTF::CTTF& font);

} // namespace PDF
