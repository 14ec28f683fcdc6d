/*
 * Finds entries in the lookup tables of Indexed spaces, and builds such spaces as arrays. Whether
 * an entry is black or white is judged by the RGB that the base space makes of its samples.
 */
#include "pdf/images/palette.h"

#include <algorithm>

namespace PDF {

const unsigned char* GetPaletteEntry(const CColorSpace& indexed, int index) {
    // With an RGB base and a highest index of 3, index 7 gives entry 3, at byte 9. The index
    // mustn't be negative.
    const auto entrySize = static_cast<std::size_t>(indexed.GetBaseColorSpace()->GetNComponents());
    return &indexed
                .GetLookupTable()[static_cast<std::size_t>(std::min(index, indexed.GetHival())) * entrySize];
}

CObjectPtr MakePalette(const CObjectPtr& base, int hival, std::string_view colors) {
    const CObjectPtr palette = Make<CArrayObject>();
    palette.Add(Make<CNameObject>("Indexed"));
    palette.Add(base);
    palette.Add(Make<CIntegerObject>(hival));
    palette.Add(Make<CStringObject>(colors));
    return palette;
}

TPaletteColor GetPaletteColor(const CColorSpace& indexed, int index) {
    const CColorSpace& base = *indexed.GetBaseColorSpace();
    const CColorValue rgb =
        base.ConvertColor(base.SamplesToColor(GetPaletteEntry(indexed, index)), TPixelFormat::RGB);
    if (rgb.GetCount() != 3) return TPaletteColor::Other;
    const auto& [darkest, lightest] = std::ranges::minmax(rgb.GetComponents());
    return lightest < 0.01  ? TPaletteColor::Black
           : darkest > 0.99 ? TPaletteColor::White
                            : TPaletteColor::Other;
}

bool AreBlackAndWhite(const CColorSpace& indexed) {
    const TPaletteColor first = GetPaletteColor(indexed, 0);
    // When the highest index is 0 this reads entry 0 again, so both are equal and the answer is
    // no.
    const TPaletteColor second = GetPaletteColor(indexed, 1);
    return first != second && first != TPaletteColor::Other && second != TPaletteColor::Other;
}

} // namespace PDF
