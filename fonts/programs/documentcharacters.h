#pragma once

#include "fonts/programs/documentfont.h"

#include <vector>

namespace PDF {

// The character of each code of a font that leaves its document, 0 for codes that show nothing. Codes that
// show different glyphs get different characters, so that a "cmap" can tell them apart; what the document
// doesn't say, or says twice, goes to the private use area.
[[nodiscard]] std::vector<char16_t> AssignCharacters(const IDocumentFont& font);

} // namespace PDF
