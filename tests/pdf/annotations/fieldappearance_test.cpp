#include "tests/pdf/annotations/annotationfixture.h"

using namespace PDF;

namespace {

TEST(Fields, ShowTheirValue) {
    const struct {
        const char* field;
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
        {"/FT/Tx/V(Hi)/Ff 8192/DA(/F 10 Tf)", "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (**)Tj ET EMC"},
        {"/FT/Tx/V(Hi)",
         "/Tx BMC BT /F0 14.0845 Tf 1 0 0 1 2.0521127 4.9295775 Tm (Hi)Tj ET EMC"}, // as large as the box
                                                                                    // allows
        {"/FT/Tx/V 5 0 R/DA(/F 10 Tf)", "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (Hi)Tj ET EMC"},
        {"/FT/Tx/V<FEFF0416>", "(can't be drawn)"}, // no letter of the standard fonts
        {"/FT/Tx/V(1234)/DA(/F 10 Tf)/AA<</F<</S/JavaScript/JS(AFNumber_Format(1,0,0,0,\"\",true))>>>>",
         "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (1,234.0)Tj ET EMC"},
        {"/FT/Tx/V(1234)/AA<</F<</S/JavaScript/JS(AFDate_Format(1))>>>>", "(can't be drawn)"},
        {"/FT/Ch/V(b)/Opt[[(a)(A)][(b)(B)]]/DA(/F 10 Tf)", "/Tx BMC BT /F0 10 Tf 1.95 6.4 Td (B)Tj ET EMC"},
        {"/FT/Ch/V[(a)(b)]", "(can't be drawn)"},
        {"/FT/Btn/AS/1/MK<</BG[1]>>", "1 g 0 0 100 20 re f BT 0 g /F0 18 Tf 42.386 4.15 Td (4)Tj ET"},
        {"/FT/Btn/AS/Off/MK<</BG[1]>>", "1 g 0 0 100 20 re f"},
        {"/FT/Btn/AS/Off/MK<</BG[1]>>/AP<</N<<>>>>", "(none)"},
        {"/FT/Btn/Ff 65536/MK<</CA(Go)>>/DA(/F 10 Tf)", "/Tx BMC BT /F0 10 Tf 43.33 6.4 Td (Go)Tj ET EMC"},
        {"/FT/Btn/Ff 65536/MK<</I 5 0 R>>", "(can't be drawn)"},
        {"/FT/Sig", "(none)"},
    };
    for (const auto& c : cases) {
        CFixture fixture("/Rect[100 200 200 220]/Subtype/Widget" + std::string(c.field), "",
                         {"<</Length 2>>\nstream\nHi\nendstream"});
        EXPECT_EQ(Draw(fixture.Get()), c.content) << c.field;
    }
}

} // namespace
