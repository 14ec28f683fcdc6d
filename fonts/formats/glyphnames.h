// Names of glyphs, the characters that they show, and the encodings that give codes to them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace PDF {

struct CGlyph {
    std::string_view name;
    char16_t character; // 0 when none
};

// The Adobe Glyph List and that of ITC Zapf Dingbats in one, sorted by name. Numbers of glyphs in encodings
// are places in it: 0 is no glyph and has no name, 1 is .notdef.
inline constexpr std::size_t kGlyphListSize = 4484;
extern const std::array<CGlyph, kGlyphListSize> kGlyphList;

[[nodiscard]] std::optional<std::uint16_t> FindGlyphName(std::string_view name);
// The shortest name that shows the character; empty when none does.
[[nodiscard]] std::string_view GetGlyphName(char16_t character);
// By the list, or by what names such as uni20AC and u1F600 say themselves; 0 when neither knows it.
[[nodiscard]] char32_t GetGlyphCharacter(std::string_view name);

// ISO 32000-1, Annex D, and what the Symbol and ZapfDingbats fonts hold themselves.
enum class GlyphEncoding { Standard, MacRoman, WinAnsi, PdfDoc, MacExpert, Symbol, ZapfDingbats };

// A place in kGlyphList for each code.
[[nodiscard]] const std::array<std::uint16_t, 256>& GetGlyphEncoding(GlyphEncoding encoding);
// Empty when the code has no glyph.
[[nodiscard]] std::string_view GetGlyphName(GlyphEncoding encoding, std::uint8_t code);

// The glyphs that TrueType fonts know by number instead of by name.
inline constexpr std::size_t kMacGlyphCount = 258;
extern const std::array<std::string_view, kMacGlyphCount> kMacGlyphs;
[[nodiscard]] std::optional<std::uint16_t> FindMacGlyph(std::string_view name);

// The whole Mac OS Roman character set, of which MacRomanEncoding lacks the mathematical characters. Codes
// without a character are .notdef.
[[nodiscard]] std::string_view GetMacOsRomanName(std::uint8_t code);
[[nodiscard]] std::optional<std::uint8_t> FindMacOsRomanCode(std::string_view name);

} // namespace PDF
