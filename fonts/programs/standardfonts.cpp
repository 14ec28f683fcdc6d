/*
 * Finds the standard font that a name stands for, or picks the closest one when no name matches.
 * Exact lookups search the aliases or the short names and give null on a miss, while the
 * substitute is chosen from parts of the name and from flags, so there is always one. Fonts are
 * handed out as places in one table, which makes the address of a font its identity.
 */
#include "fonts/programs/standardfonts.h"

#include "fonts/programs/fontprogram.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <iterator>

namespace PDF {
namespace {

// The entries must be sorted by name, because FindStandardFont searches them by halving.
struct CAlias {
    std::u16string_view name;
    std::uint8_t font;
};
#include "fonts/programs/standardfonts.inc"

// Places in the table of fonts: regular, bold, slanted, both.
using CFamily = std::array<std::uint8_t, 4>;
// The table of fonts has the face that is both bold and slanted before the slanted one, hence 3
// before 2.
constexpr CFamily kCourier{0, 1, 3, 2};
constexpr CFamily kHelvetica{4, 5, 7, 6};
constexpr CFamily kTimes{12, 9, 11, 10};
constexpr CFamily kSymbol{8, 8, 8, 8};
constexpr CFamily kZapfDingbats{13, 13, 13, 13};

bool ContainsAny(std::u16string_view name, std::initializer_list<std::u16string_view> parts) {
    return std::ranges::any_of(parts, [&](auto part) { return name.find(part) != name.npos; });
}

const CFamily& FindFamily(std::u16string_view name, unsigned flags) {
    // The first match wins and case counts. The flags decide only when no part is found, fixed
    // pitch before serif.
    if (ContainsAny(name, {u"Arial"})) return kHelvetica;
    if (ContainsAny(name, {u"Courier", u"Elite", u"Pica"})) return kCourier;
    if (ContainsAny(name, {u"Times", u"Roman", u"Century"})) return kTimes;
    if (ContainsAny(name, {u"Symbol"})) return kSymbol;
    if (ContainsAny(name, {u"Dingbats"})) return kZapfDingbats;
    if (flags & kFixedPitch) return kCourier;
    return flags & kSerif ? kTimes : kHelvetica;
}

} // namespace

std::optional<int> CStandardFont::GetWidth(std::uint16_t glyph) const {
    // Relies on widths in ascending order of glyph. The search stops at the first entry that isn't
    // smaller, which may belong to another glyph.
    const auto found = std::ranges::lower_bound(widths, glyph, {}, &CGlyphWidth::glyph);
    if (found == widths.end() || found->glyph != glyph) return std::nullopt;
    return found->width;
}

std::optional<int> CStandardFont::GetWidth(std::string_view glyphName) const {
    const auto glyph = FindGlyphName(glyphName);
    return glyph ? GetWidth(*glyph) : std::nullopt;
}

const CStandardFont* FindStandardFont(std::u16string_view name) {
    const auto found = std::ranges::lower_bound(kAliases, name, {}, &CAlias::name);
    return found != std::end(kAliases) && found->name == name ? &kFonts[found->font] : nullptr;
}

std::vector<std::u16string_view> ListNames(const CStandardFont& font) {
    std::vector<std::u16string_view> names{font.trueTypeName};
    // Compares addresses, so a copy of a font would get none of its aliases.
    for (const CAlias& alias : kAliases)
        if (&kFonts[alias.font] == &font && alias.name != font.trueTypeName) names.push_back(alias.name);
    return names;
}

const CStandardFont* FindStandardFontByShortName(std::string_view name) {
    const auto* const found = std::ranges::find(kFonts, name, &CStandardFont::shortName);
    return found != std::end(kFonts) ? found : nullptr;
}

// Only the place of the plus sign is checked, not the letters before it. A tag with nothing behind
// it stays.
std::u16string_view RemoveSubsetTag(std::u16string_view name) {
    return name.size() > 7 && name[6] == u'+' ? name.substr(7) : name;
}

const CStandardFont& GetStandardFontSubstitute(std::u16string_view name, unsigned flags) {
    // Bold with a capital isn't part of Semibold, so such spellings need their own entries.
    const bool isBold = ContainsAny(
        name, {u"Semibold", u"Demibold", u"Bold", u"Extrabold", u"Ultrabold", u"Heavy", u"Black"});
    const bool isSlanted = ContainsAny(name, {u"Oblique", u"Italic"}) || (flags & kItalic) != 0;
    // Bold counts 1 and slanted 2: "Courier-BoldOblique" gives 3, which is place 2 in the table of
    // fonts.
    return kFonts[FindFamily(name, flags)[isBold + 2 * isSlanted]];
}

} // namespace PDF
