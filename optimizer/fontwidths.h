// What font dictionaries list for their codes: widths, and the glyphs of CIDs.
#pragma once

#include "pdf/fonts/font.h"

#include <span>
#include <vector>

namespace PDF {

// The codes that are shown, and the space: some readers tell from its width where words end.
[[nodiscard]] std::vector<bool> GetCodesWithWidths(CFont& font);
// From the first to the last of these codes.
void WriteSimpleWidths(CFont& font);
// Those that aren't the usual one, in runs of CIDs.
[[nodiscard]] CObjectPtr ListCIDWidths(CFont& font, const std::vector<bool>& used, double usual);

// Of a simple font; true without a program. Where the dictionary lists no widths, most readers take these.
[[nodiscard]] bool HasWidthsOfProgram(CFont& font);
// Standard fonts may do without widths, which readers know by the name: call this before such a font gets
// another one. False when its program has other widths. Then each reader has its own, and the name must stay.
[[nodiscard]] bool ListStandardWidths(CFont& font);
// Of a CID font (CIDToGIDMap); the name for no table at all where the used CIDs need none.
[[nodiscard]] CObjectPtr MakeGlyphTable(CFile& file, std::span<const std::uint16_t> glyphs,
                                        const std::vector<bool>& used);
// Fonts that were cut out of large ones still list all that these had.
void DropUnusedCodes(std::span<CFont* const> fonts);

} // namespace PDF
