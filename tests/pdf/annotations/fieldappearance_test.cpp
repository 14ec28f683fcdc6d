/*
 * Checks the drawing operators made for form fields and free text annotations. Most tests put a
 * few dictionary entries into a CFixture, let Draw turn the annotation into content and compare
 * this with the operators expected, so a change of margins, rounding or order of operators shows
 * here. Coordinates start at the corner of the annotation's box, not of the page. Whether letters
 * can be laid out is asked of CFieldText directly, without an annotation.
 */
#include "pdf/annotations/fieldtext.h"
#include "tests/fonts/formats/testfont.h"
#include "tests/pdf/annotations/annotationfixture.h"

using namespace PDF;
using namespace std::string_view_literals;

namespace {

TEST(Fields, ShowTheirValue) {
    // The numbers follow from a box of 100 by 20 and the widths of the standard fonts. "Go" is
    // 13.34 wide at size 10, so it is centred at (100 - 13.34) / 2 = 43.33. With /MaxLen 4 each
    // letter has a cell of 25: "H" is 7.22 wide and starts at (25 - 7.22) / 2 = 8.89, "i" is 2.22
    // wide and starts at 25 + 11.39, which is 27.5 further on. Rows of a list are 11.5 high, so
    // the first begins at 20 - 11.5 = 8.5.
    const struct {
        const char* field;
        // Words in brackets stand for outcomes without content. "(none)" is expected for a
        // signature, and for /Off beside a stream for /On; an /On that is an empty dictionary
        // doesn't count as such a stream, and the background is drawn.
        const char* content;
    } cases[] = {
        {"/FT/Tx/V(Hi)/DA(/F 10 Tf 1 0 0 rg)", "/Tx BMC BT 1 0 0 rg /F0 10 Tf 1.95 6.4 Td (Hi)Tj ET EMC"},
        {"/FT/Tx/V(Hi)/Q 2/DA(/TiRo 10 Tf)/MK<</BC[0 0 1]/R 90>>",
         "0 0 1 RG .5 .5 19 99 re S /Tx BMC BT /F0 10 Tf 8.05 46.4 Td (Hi)Tj ET EMC"}, // upright, on a turned
                                                                                       // widget
        {"/FT/Tx/V(Hi all of you people out there)/Ff 4096/DA(/F 10 Tf)",
         "/Tx BMC BT /F0 10 Tf 1.95 6.5 Td (Hi all of you people)Tj 0 -11.5 TD (out there)Tj ET EMC"},
        {"/FT/Tx/V(Hi)/Ff 16777216/MaxLen 4/DA(/F 10 Tf)",
         "/Tx BMC BT /F0 10 Tf 8.89 6.25 Td (H)Tj 27.5 0 Td (i)Tj ET EMC"},
        {"/FT/Tx/Ff 16777216/MaxLen 2/MK<</BC[0]>>", ".5 .5 99 19 re S 50 0 m 50 20 l S"},
        {"/FT/Tx/V(Hi)/Ff 8192/DA(/F 10 Tf)", "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (**)Tj ET EMC"},
        {"/FT/Tx/V(Hi)",
         "/Tx BMC BT /F0 14.0845 Tf 1 0 0 1 2.0521127 4.9295775 Tm (Hi)Tj ET EMC"}, // as large as the box
                                                                                    // allows
        // Too large for the box: its middle is seen.
        {"/FT/Tx/V(Hi)/DA(/F 40 Tf)", "/Tx BMC BT /F0 40 Tf 2.7 -5 Td (Hi)Tj ET EMC"},
        {"/FT/Tx/V 5 0 R/DA(/F 10 Tf)", "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (Hi)Tj ET EMC"},
        {"/FT/Tx/V<FEFF0416>", "(can't be drawn)"}, // no letter of the standard fonts
        {"/FT/Tx/V(1234)/DA(/F 10 Tf)/AA<</F<</S/JavaScript/JS(AFNumber_Format(1,0,0,0,\"\",true))>>>>",
         "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (1,234.0)Tj ET EMC"},
        {"/FT/Tx/V(Hi)/DA(/F 10 Tf)/AA<</F<</S/JavaScript/JS(AFDate_Format(1))>>>>",
         "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (Hi)Tj ET EMC"},
        {"/FT/Tx/V(Hi)/Ff 33554432/DS(font:Own)", "(can't be drawn)"},
        {"/FT/Tx/V()/Ff 33554432/DS(font:Own)/MK<</BG[1]>>", "1 g 0 0 100 20 re f"},
        {"/FT/Ch/V(b)/Ff 131072/Opt[[(a)(A)][(b)(B)]]/DA(/F 10 Tf)",
         "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (B)Tj ET EMC"},
        // A list from the selected item on, which would be out of sight otherwise.
        {"/FT/Ch/V[(b)]/Opt[(a)[(b)(B)](c)(d)]/DA(/F 10 Tf)",
         ".6 .75686 .8549 rg 0 8.5 100 11.5 re f BT 0 g /F0 10 Tf 1.95 10.5 Td (B)Tj ET BT 1.95 -1 Td (c)Tj "
         "ET"},
        // Nothing is selected, not even what is blank.
        {"/FT/Ch/Opt[()(a)]/DA(/F 10 Tf)", "BT /F0 10 Tf 1.95 -1 Td (a)Tj ET"},
        {"/FT/Ch/V[(a)(b)]", "(can't be drawn)"},
        {"/FT/Btn/AS/1/MK<</BG[1]>>", "1 g 0 0 100 20 re f BT 0 g /F0 18 Tf 42.386 4.15 Td (4)Tj ET"},
        {"/FT/Btn/AS/Off/MK<</BG[1]>>", "1 g 0 0 100 20 re f"},
        {"/FT/Btn/AS/Off/MK<</BG[1]>>/AP<</N<</On<<>>>>>>", "1 g 0 0 100 20 re f"},
        {"/FT/Btn/AS/Off/MK<</BG[1]>>/AP<</N<</On 5 0 R>>>>", "(none)"},
        {"/FT/Btn/Ff 65536/MK<</CA(Go)>>/DA(/F 10 Tf)", "/Tx BMC BT /F0 10 Tf 43.33 6.4 Td (Go)Tj ET EMC"},
        {"/FT/Btn/Ff 65536/MK<</I 5 0 R>>", "(can't be drawn)"},
        {"/FT/Sig", "(none)"},
    };
    for (const auto& c : cases) {
        // The extra object gets the number 5, to which some cases refer as 5 0 R: as a value it is
        // read as the text "Hi", elsewhere it is an icon or an appearance. The rectangle lies away
        // from the origin, so content that kept the position on the page would not match.
        CFixture fixture("/Rect[100 200 200 220]/Subtype/Widget" + std::string(c.field), "",
                         {"<</Length 2>>\nstream\nHi\nendstream"});
        EXPECT_EQ(Draw(fixture.Get()), c.content) << c.field;
    }
}

TEST(Fields, UseFontsOfTheFormThatAreEmbedded) {
    // Its table of letters has an entry for each of the three letters tested, so a missing entry
    // is not why two of them are refused. The Hebrew letter even shares glyph 1 with U+0416, which
    // can be drawn: it is refused for its script.
    const std::vector<std::uint8_t> font = CTestFont()
                                               .AddSquare(500)
                                               .AddSquare(400)
                                               .AddSquare(0)
                                               .Map(3, 1, {{0x416, 1}, {0x417, 2}, {0x5D0, 1}})
                                               .Write();
    // These become the objects 5, 6 and 7, which is why the font refers to 6 0 R and its
    // descriptor to 7 0 R. Changing their order breaks these references.
    const std::vector<std::string> objects = {
        "<</Font<</Own<</Type/Font/Subtype/TrueType/BaseFont/Own/FirstChar 65/LastChar 67/Widths[500 500 500]"
        "/Encoding<</Differences[65/afii10024/afii10025/afii57664]>>/FontDescriptor 6 0 R>>>>>>",
        "<</Type/FontDescriptor/FontName/Own/Flags 32/FontFile2 7 0 R>>",
        SpellStream("", std::string(font.begin(), font.end()))};
    // U+0416 is named afii10024, which /Differences puts at code 65, so it is written as "A". The
    // letter "x" has no code from 65 to 67 and can't be written in this font.
    const std::pair<const char*, const char*> cases[] = {
        {"<FEFF0416>", "(A)Tj"},
        {"<FEFF0417>", "(can't be drawn)"}, // its glyph was taken out
        {"<FEFF05D0>", "(can't be drawn)"}, // Hebrew needs more than glyphs
        {"(x)", "(x)Tj"},                   // in a standard font
    };
    for (const auto& [value, text] : cases) {
        CFixture fixture("/Rect[0 0 100 20]/Subtype/Widget/FT/Tx/DA(/Own 10 Tf)/V" + std::string(value), "",
                         objects, "5 0 R");
        // Just the shown string is looked for, as position and size are compared in the test
        // above.
        EXPECT_NE(Draw(fixture.Get()).find(text), std::string::npos) << value;
    }
}

// An installed font may have all letters of a script that needs more than these, side by side.
TEST(FieldText, IsLaidOutWhereLettersStandSideBySide) {
    // CanLayOut gets nothing but the letters, so no font can change its answer. The refused
    // scripts are asked letter by letter, since in one string a single refused letter could hide
    // that others pass. Their literal is a string_view because a plain one would add its closing
    // NUL to the loop.
    for (const std::u16string_view text : {u"\u0141\u00F3d\u017A", u"\u13E3\u13B3\u13A9", u"\u4E2D\uAC00"})
        EXPECT_TRUE(CFieldText::CanLayOut(text)) << text.size();
    // Hebrew, Devanagari, Tagalog, Limbu, Buginese, Balinese, Javanese, Meetei Mayek.
    for (const char16_t letter : u"\u05D0\u0915\u170A\u1915\u1A12\u1B29\uA9B2\uABC3"sv)
        EXPECT_FALSE(CFieldText::CanLayOut({&letter, 1})) << std::hex << int{letter};
}

TEST(FreeText, StandsInItsPartOfTheRectangle) {
    // The text "Wide" is 22.78 wide at size 10. Turned by 90 degrees the box is just 20 wide, and
    // with 1.95 kept free on both sides "Wid" with 17.22 doesn't fit either, so the word is broken
    // after "Wi". A box of 23 would be too narrow with these margins, but holds the word without
    // them.
    const struct {
        const char* entries;
        const char* content;
    } cases[] = {
        {"/RD[50 0 0 0]/CL[0 10 50 10]",
         "1 0 0 RG 0 10 m 50 10 l S 50.5 .5 49 19 re S BT 1 0 0 rg /F0 10 Tf 51.95 6.5 Td (Wide)Tj ET"},
        {"/Rotate 90/Border[0 0 0]", "1 0 0 RG 0 0 100 20 re n 0 1 -1 0 100 0 cm BT 1 0 0 rg /F0 10 Tf 1.95 "
                                     "86.5 Td (Wi)Tj 0 -11.5 TD (de)Tj ET"},
        // Just high enough for both lines.
        {"/Rotate 90/RD[0 0 75 0]/Border[0 0 0]",
         "1 0 0 RG 0 0 25 20 re n 0 1 -1 0 25 0 cm BT 1 0 0 rg /F0 10 Tf 1.95 14.5 Td (Wi)Tj 0 -11.5 TD "
         "(de)Tj ET"},
        // As wide as the text: without margins nothing is lost.
        {"/RD[0 0 77 0]/Border[0 0 0]", "1 0 0 RG 0 0 23 20 re n BT 1 0 0 rg /F0 10 Tf 0 6.5 TD (Wide)Tj ET"},
    };
    for (const auto& c : cases) {
        CFixture fixture("/Rect[0 0 100 20]/Subtype/FreeText/Contents(Wide)/DA(1 0 0 rg/F 10 Tf)" +
                         std::string(c.entries));
        EXPECT_EQ(Draw(fixture.Get()), c.content) << c.entries;
    }
}

} // namespace
