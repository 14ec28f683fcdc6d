/*
 * Two lookups are tested: FindStandardFont knows a fixed set of names and returns null for others,
 * while GetStandardFontSubstitute always has to offer something, judging by parts of the name and
 * by flags. Widths are checked by glyph name.
 */
#include "fonts/programs/standardfonts.h"

#include "fonts/programs/fontprogram.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace PDF;

TEST(StandardFonts, AreFoundByTheirNames) {
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/../../../scripts/standardfonts.py --check"), 0);
    // Names must match exactly: small letters, a bare family such as Times, or a subset tag find
    // nothing. Whoever has a tagged name calls RemoveSubsetTag first.
    const std::pair<std::u16string_view, std::u16string_view> names[] = {
        {u"Arial,BoldItalic", u"Helvetica-BoldOblique"},
        {u"TimesNewRomanPSMT", u"Times-Roman"},
        {u"CourierNewPS-BoldItalicMT", u"Courier-BoldOblique"},
        {u"arial", u""},
        {u"Times", u""},
        {u"ABCDEF+Arial", u""},
    };
    for (const auto& [name, expected] : names) {
        const CStandardFont* font = FindStandardFont(name);
        EXPECT_EQ(font ? font->name : std::u16string_view(), expected);
    }
    EXPECT_EQ(RemoveSubsetTag(u"ABCDEF+Arial"), u"Arial");

    // Here -1 means that the font has no such glyph: a1 exists in ZapfDingbats but not in
    // Times-Italic.
    const std::tuple<std::u16string_view, std::string_view, int> widths[] = {
        {u"Courier-Oblique", "A", 600}, {u"Helvetica-BoldOblique", "A", 722}, {u"Times-Roman", "a", 444},
        {u"Symbol", "universal", 713},  {u"ZapfDingbats", "a1", 974},         {u"Times-Italic", "a1", -1}};
    for (const auto& [name, glyph, width] : widths)
        EXPECT_EQ(FindStandardFont(name)->GetWidth(glyph).value_or(-1), width) << glyph;
}

TEST(StandardFonts, StandInForOthers) {
    // The name may decide without any flags, as for CenturyBold. Semibold counts as bold, but BOLD
    // in capitals doesn't, so SomeBOLD becomes plain Helvetica.
    const std::tuple<std::u16string_view, unsigned, std::u16string_view> fonts[] = {
        {u"Arial-BoldMT", 0, u"Helvetica-Bold"},
        {u"Some-SemiboldItalic", kSerif | kNonsymbolic, u"Times-BoldItalic"},
        {u"CenturyBold", 0, u"Times-Bold"},
        {u"Some", kFixedPitch | kNonsymbolic | kItalic, u"Courier-Oblique"},
        {u"SomeDingbats", 0, u"ZapfDingbats"},
        {u"SomeBOLD", 0, u"Helvetica"},
    };
    for (const auto& [name, flags, expected] : fonts)
        EXPECT_EQ(GetStandardFontSubstitute(name, flags).name, expected);
}
