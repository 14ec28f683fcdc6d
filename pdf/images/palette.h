// The colours of Indexed spaces.
#pragma once

#include "pdf/color/colorspace.h"

namespace PDF {

// The samples of the base space. An index above the highest one stands for that one.
[[nodiscard]] const unsigned char* GetPaletteEntry(const CColorSpace& indexed, int index);

// An array for images to name, with colours that are samples of the base.
[[nodiscard]] CObjectPtr MakePalette(const CObjectPtr& base, int hival, std::string_view colors);

enum class TPaletteColor { Black, White, Other };
[[nodiscard]] TPaletteColor GetPaletteColor(const CColorSpace& indexed, int index);
// The first two, whichever comes first.
[[nodiscard]] bool AreBlackAndWhite(const CColorSpace& indexed);

} // namespace PDF
