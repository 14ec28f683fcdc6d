#include "fonts/formats/glyphnames.h"

#include "common/hexdigit.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

namespace PDF {

constexpr std::array<CGlyph, kGlyphListSize> kGlyphList{{
#include "fonts/formats/glyphlisttable.inc"
}};

constexpr std::array<std::string_view, kMacGlyphCount> kMacGlyphs{
#include "fonts/formats/macglyphtable.inc"
};

namespace {

// clang-format off
constexpr std::array<std::uint16_t, 256> kEncodings[] = {
#include "fonts/formats/glyphencodingtable.inc"
};
// clang-format on

constexpr auto CountGlyphs(GlyphEncoding encoding) {
    const auto& codes = kEncodings[static_cast<std::size_t>(encoding)];
    return std::ranges::count_if(codes, [](std::uint16_t glyph) { return glyph != 0; });
}

// An array with a shorter list of values would be filled up without a word.
static_assert(kGlyphList.back().name == "zukatakana" && kMacGlyphs.back() == "dcroat");
static_assert(CountGlyphs(GlyphEncoding::Standard) == 149 && CountGlyphs(GlyphEncoding::MacRoman) == 208 &&
              CountGlyphs(GlyphEncoding::WinAnsi) == 224 && CountGlyphs(GlyphEncoding::PdfDoc) == 229 &&
              CountGlyphs(GlyphEncoding::MacExpert) == 165 && CountGlyphs(GlyphEncoding::Symbol) == 189 &&
              CountGlyphs(GlyphEncoding::ZapfDingbats) == 202);

// Places in the glyph list, sorted by character.
std::vector<std::uint16_t> SortByCharacter() {
    std::vector<std::uint16_t> glyphs(kGlyphListSize);
    for (std::size_t i = 0; i < glyphs.size(); ++i) glyphs[i] = static_cast<std::uint16_t>(i);
    // Of several names for a character the shortest is found first, and then the first in the list.
    std::ranges::stable_sort(glyphs, {}, [](std::uint16_t glyph) {
        return std::pair(kGlyphList[glyph].character, kGlyphList[glyph].name.size());
    });
    return glyphs;
}

// The number that all of `digits` write in capital hexadecimal digits, as the rule for glyph names wants
// them.
std::optional<char32_t> ReadCharacter(std::string_view digits) {
    char32_t character = 0;
    for (const char digit : digits) {
        if (digit >= 'a' || common::GetHexValue(static_cast<unsigned char>(digit)) < 0) return std::nullopt;
        character = character * 16 + static_cast<char32_t>(common::GetHexValue(digit));
    }
    if (character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) return std::nullopt;
    return character;
}

constexpr std::size_t kFirstMacCharacter = 3; // the place of "space" among the glyphs
constexpr std::uint8_t kMacEuro = 0xDB;

} // namespace

std::optional<std::uint16_t> FindGlyphName(std::string_view name) {
    const auto found = std::ranges::lower_bound(kGlyphList, name, {}, &CGlyph::name);
    if (found == kGlyphList.end() || found->name != name) return std::nullopt;
    return static_cast<std::uint16_t>(found - kGlyphList.begin());
}

std::string_view GetGlyphName(char16_t character) {
    static const std::vector<std::uint16_t> glyphs = SortByCharacter();
    const auto getCharacter = [](std::uint16_t glyph) { return kGlyphList[glyph].character; };
    const auto found = std::ranges::lower_bound(glyphs, character, {}, getCharacter);
    if (found == glyphs.end() || getCharacter(*found) != character) return {};
    return kGlyphList[*found].name;
}

char32_t GetGlyphCharacter(std::string_view name) {
    if (const auto glyph = FindGlyphName(name)) return kGlyphList[*glyph].character;
    if (name.size() == 7 && name.starts_with("uni")) return ReadCharacter(name.substr(3)).value_or(0);
    if (name.size() >= 5 && name.size() <= 7 && name.starts_with('u'))
        return ReadCharacter(name.substr(1)).value_or(0);
    return 0;
}

const std::array<std::uint16_t, 256>& GetGlyphEncoding(GlyphEncoding encoding) {
    return kEncodings[static_cast<std::size_t>(encoding)];
}

std::string_view GetGlyphName(GlyphEncoding encoding, std::uint8_t code) {
    return kGlyphList[GetGlyphEncoding(encoding)[code]].name;
}

std::optional<std::uint16_t> FindMacGlyph(std::string_view name) {
    static const std::unordered_map<std::string_view, std::uint16_t> glyphs = [] {
        std::unordered_map<std::string_view, std::uint16_t> result;
        for (const std::string_view glyph : kMacGlyphs)
            result.emplace(glyph, static_cast<std::uint16_t>(result.size()));
        return result;
    }();
    const auto found = glyphs.find(name);
    if (found == glyphs.end()) return std::nullopt;
    return found->second;
}

std::string_view GetMacOsRomanName(std::uint8_t code) {
    if (code < 0x20 || code == 0x7F) return kMacGlyphs[0];
    // The currency sign gave its code to the Euro after the order of glyphs had been settled.
    if (code == kMacEuro) return "Euro";
    return kMacGlyphs[code - 0x20u + kFirstMacCharacter - (code > 0x7F)];
}

std::optional<std::uint8_t> FindMacOsRomanCode(std::string_view name) {
    if (name == "currency") return kMacEuro;
    for (unsigned code = 0x20; code < 0x100; ++code) {
        if (code != 0x7F && GetMacOsRomanName(static_cast<std::uint8_t>(code)) == name)
            return static_cast<std::uint8_t>(code);
    }
    return std::nullopt;
}

} // namespace PDF
