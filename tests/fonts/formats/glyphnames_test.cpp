/*
 * Checks the lookups between glyph names and characters, from codes of an encoding to glyph names,
 * and from a range of characters to a set of 128 bits. The expected values are written out by
 * hand, while a script checks the tables as a whole.
 */
#include "fonts/formats/glyphnames.h"
#include "fonts/formats/unicodeblocks.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace PDF;

TEST(GlyphNames, LeadToCharactersAndBack) {
    // A result of 0 means no character: uni20ac fails for its small letters, uniD800 as a
    // surrogate, uni004 for having three digits, and u110000 for lying beyond 0x10FFFF.
    const std::pair<std::string_view, char32_t> characters[] = {
        {"A", 'A'},
        {"zukatakana", 0x30BA},
        {"a191", 0x27BE},
        {"dalethatafpatah", 0x05B2},
        {"uni20AC", 0x20AC},
        {"u1F600", 0x1F600},
        {"u0041", 'A'},
        {"uni20ac", 0},
        {"uniD800", 0},
        {"uni004", 0},
        {"u110000", 0},
        {".notdef", 0},
        {"", 0},
        {"noglyph", 0},
    };
    for (const auto& [name, character] : characters) EXPECT_EQ(GetGlyphCharacter(name), character) << name;
    EXPECT_EQ(GetGlyphName(u'\u00A0'), "nbspace"); // shorter than nonbreakingspace
    EXPECT_EQ(GetGlyphName(u' '), "space");
    EXPECT_EQ(GetGlyphName(char16_t{0xFFFE}), "");
    EXPECT_EQ(FindGlyphName(""), 0);
    EXPECT_EQ(FindGlyphName("A"), 2);
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/../../../scripts/glyphtables.py --check"), 0);
}

TEST(GlyphNames, AreSelectedByCodes) {
    const std::tuple<GlyphEncoding, int, std::string_view> glyphs[] = {
        {GlyphEncoding::Standard, 0x27, "quoteright"}, {GlyphEncoding::Standard, 0x80, ""},
        {GlyphEncoding::MacRoman, 0xDB, "currency"},   {GlyphEncoding::WinAnsi, 0x7F, "bullet"},
        {GlyphEncoding::PdfDoc, 0x1F, "tilde"},        {GlyphEncoding::MacExpert, 0xDB, "twosuperior"},
        {GlyphEncoding::Symbol, 0x2D, "minus"},        {GlyphEncoding::ZapfDingbats, 0x41, "a10"},
    };
    for (const auto& [encoding, code, name] : glyphs)
        EXPECT_EQ(GetGlyphName(encoding, static_cast<std::uint8_t>(code)), name) << code;
    // Not the same list as GlyphEncoding::MacRoman, which has currency at this code.
    EXPECT_EQ(GetMacOsRomanName(0xDB), "Euro");
    EXPECT_EQ(GetMacOsRomanName(0xAD), "notequal");
    EXPECT_EQ(GetMacOsRomanName(0x7F), ".notdef");
    EXPECT_EQ(FindMacOsRomanCode("Adieresis"), 0x80);
}

TEST(UnicodeBlocks, AreFoundByBothEndsOfARange) {
    // The strings are binary with bit 0 at the right, so the last one sets bits 7 and 9. From
    // space to U+00FF bit 0 stays clear although A lies between: only the two ends count.
    const std::tuple<char16_t, char16_t, std::string_view> ranges[] = {
        {u'A', u'A', "1"}, {u'0', u'0', "0"}, {u' ', u'\u00FF', "10"}, {u'\u0391', u'\u0410', "1010000000"}};
    for (const auto& [first, last, expected] : ranges) {
        std::bitset<128> bits;
        AddUnicodeRangeBits(first, last, bits);
        EXPECT_EQ(bits, std::bitset<128>(std::string(expected))) << static_cast<int>(first);
    }
}
