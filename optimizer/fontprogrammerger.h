// Joins the subsets of one font program that a document embeds.
#pragma once

#include "pdf/fonts/fontcache.h"

#include <span>
#include <vector>

namespace PDF {

struct CMergedProgram {
    CFontFile* into;
    CObjectPtr stream; // of the program that is in there now
};

// For programs whose uses and glyphs have been marked. Fonts then share the font file; their dictionaries and
// the streams aren't changed yet. Programs that are used in different ways stay apart.
[[nodiscard]] std::vector<CMergedProgram> MergeFontPrograms(std::span<CFont* const> fonts);

// Of a font with a Type 1 program: whether some reader would show letters where text was blank, once the
// program is a compact one.
[[nodiscard]] bool ShowsMoreAsCFF(CFont& font);

} // namespace PDF
