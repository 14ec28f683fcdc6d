// Type 1 and Compact Font Format programs made of each other. What a glyph draws and how wide it is stays the
// same.
#pragma once

#include "fonts/formats/cff.h"
#include "fonts/formats/type1.h"

namespace CFF {

// False for a multiple master font, and for one with a glyph that can't be expressed.
[[nodiscard]] bool ConvertFromType1(const PFB::CPFB& from, CCFF& to);
// False for a CID-keyed font, whose glyphs have no names, and for one with a damaged glyph.
[[nodiscard]] bool ConvertToType1(const CCFF& from, PFB::CPFB& to);

} // namespace CFF
