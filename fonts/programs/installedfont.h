#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

// What a font that isn't embedded may be replaced by; lengths in thousandths of an em.
struct CFontCharacteristics {
    std::uint32_t codePageRange1 = 0; // OpenType, OS/2, ulCodePageRange1 and 2
    std::uint32_t codePageRange2 = 0;
    double ascent = 0;
    double descent = 0;
    double xHeight = 0;
    double capHeight = 0;
    double averageWidth = 600;
    double weight = 400;
    bool isBold = false;
    bool isItalic = false;
    bool isFixedPitch = false;
    bool isSerif = false;
    bool isScript = false;
    bool isSymbolic = false;
    bool isOldStyle = false;
    bool isOther = false;

    bool operator==(const CFontCharacteristics&) const = default;
};

struct CInstalledFont : CFontCharacteristics {
    std::u16string path;
    std::u16string family;
    std::u16string style;
    // These two have no blanks. Either of them names the font; of a collection, the PostScript name tells
    // CFontProgram::Create which member is meant.
    std::u16string postScriptName;
    std::u16string displayName; // the family, and behind a comma a style other than the regular one
    bool mayBeEmbedded = true;  // as a subset
    // That it has glyphs for: runs of them in ascending order, each as its first and its last one. Unknown of
    // Type 1 fonts.
    std::u16string characters;

    [[nodiscard]] bool HasCharacters(std::u16string_view wanted) const;
    bool operator==(const CInstalledFont&) const = default;
};

// The font of a file, or all fonts of a collection; those without a name are left out. Reads no more of
// TrueType and OpenType files than a few tables.
[[nodiscard]] std::vector<CInstalledFont> ReadInstalledFonts(std::u16string_view path);

} // namespace PDF
