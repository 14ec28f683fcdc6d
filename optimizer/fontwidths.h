// The widths that font dictionaries list for their codes.
#pragma once

#include "pdf/fonts/font.h"

#include <span>
#include <vector>

namespace PDF {

// From the first to the last code that is used.
void WriteSimpleWidths(CFont& font);
// Those that aren't the usual one, in runs of CIDs.
[[nodiscard]] CObjectPtr ListCIDWidths(CFont& font, const std::vector<bool>& used, double usual);

// Fonts that were cut out of large ones bring the widths of all their glyphs along.
void DropUnusedWidths(std::span<CFont* const> fonts);

} // namespace PDF
