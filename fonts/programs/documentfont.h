#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace PDF {

// What a font program needs to know of the font of a document that uses it, when it is made into a font file
// of its own.
class IDocumentFont {
public:
    virtual ~IDocumentFont() = default;
    [[nodiscard]] virtual bool IsComposite() const = 0;
    [[nodiscard]] virtual bool IsSymbolic() const = 0;
    // The glyph names of the 256 codes of a simple font.
    [[nodiscard]] virtual std::span<const std::string_view> GetGlyphNames() const = 0;
    // By code.
    [[nodiscard]] virtual std::span<const std::uint16_t> GetGlyphMap() const = 0;
    // The text of a code; 0 when it has none, or more than one character.
    [[nodiscard]] virtual char16_t GetUnicode(std::uint32_t code) const = 0;
};

} // namespace PDF
