// What writing text asks of fonts.
#pragma once

#include "pdf/core/object.h"

#include <cstdint>
#include <optional>
#include <string>

namespace PDF {

class ITextFontFamily;

class ITextFont {
public:
    virtual ~ITextFont() = default;

    // The font dictionary, in the document that is written.
    [[nodiscard]] virtual CObjectPtr GetObject() const = 0;
    [[nodiscard]] virtual bool IsVertical() const = 0;
    // Of simple fonts the codes themselves, of composite ones the CIDs. -1 when the font has none.
    [[nodiscard]] virtual int FindCode(char16_t character) const = 0;
    // The same for a code as the font's program counts them.
    [[nodiscard]] virtual int FindProgramCode(char16_t code) const = 0;
    // 0 is the sign for missing glyphs; empty when the program ends before that glyph.
    [[nodiscard]] virtual std::optional<std::uint32_t> GetGlyph(int code) const = 0;
    // For a font size of 1. The vertical displacement of vertical fonts.
    [[nodiscard]] virtual double GetWidth(int code) const = 0;
    // The code as it stands in a string; empty when the encoding can't express it.
    [[nodiscard]] virtual std::string GetBytes(int code) const = 0;
    // The glyph is needed when the font is subset.
    virtual void MarkUsed(int code) = 0;
    // Completes the font, once all text in it has been written. False when it couldn't be.
    [[nodiscard]] virtual bool Finish() { return true; }
    // The fonts that belong together with this one, or null.
    [[nodiscard]] virtual ITextFontFamily* GetFamily() const { return nullptr; }
};

// One font for each code page.
class ITextFontFamily {
public:
    virtual ~ITextFontFamily() = default;
    // Null when there is none for this one; see FindCodePage.
    [[nodiscard]] virtual ITextFont* GetFont(int codePage) = 0;
    [[nodiscard]] virtual std::optional<int> GetCodePage(const ITextFont& font) const = 0;
};

} // namespace PDF
