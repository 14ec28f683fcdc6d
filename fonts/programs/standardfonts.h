// The 14 fonts that PDF readers know without a font program (ISO 32000-1, 9.6.2.2).
#pragma once

#include "fonts/formats/glyphnames.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace PDF {

struct CGlyphWidth {
    std::uint16_t glyph; // place in the glyph list
    std::uint16_t width;
};

struct CStandardFont {
    std::u16string_view name;
    std::u16string_view trueTypeName; // of the font that many systems have installed in its place
    std::string_view shortName;       // in the resources of forms
    GlyphEncoding encoding;
    std::span<const CGlyphWidth> widths; // by glyph

    // In thousandths of the font's size; nothing when the font lacks the glyph.
    [[nodiscard]] std::optional<int> GetWidth(std::uint16_t glyph) const;
    [[nodiscard]] std::optional<int> GetWidth(std::string_view glyphName) const;
    [[nodiscard]] bool IsSymbolic() const { return encoding != GlyphEncoding::Standard; }
};

// By one of the names that are in use for it, as it is spelt there; null for other fonts. Take the tag of a
// subset off first, if the font may be one.
[[nodiscard]] const CStandardFont* FindStandardFont(std::u16string_view name);
// All these names of a font, the one of the font that systems have installed in its place first.
[[nodiscard]] std::vector<std::u16string_view> ListNames(const CStandardFont& font);
// The same by the short name that forms use for their resources, such as Helv.
[[nodiscard]] const CStandardFont* FindStandardFontByShortName(std::string_view name);
// "ABCDEF+Name" without its tag.
[[nodiscard]] std::u16string_view RemoveSubsetTag(std::u16string_view name);
// The one that looks most like a font of that name and with these flags of its descriptor (FontFlag).
[[nodiscard]] const CStandardFont& GetStandardFontSubstitute(std::u16string_view name, unsigned flags);

} // namespace PDF
