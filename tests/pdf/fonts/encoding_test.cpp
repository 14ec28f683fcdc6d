/*
 * Checks how the codes of simple fonts become glyph names and characters, and how characters
 * become codes again. The encodings come from three sources: a name, a dictionary with
 * Differences, or the font itself with its program's own encoding. The last two also take a
 * CEncodingFont, because what a glyph name means can depend on the kind of font and on the other
 * names beside it.
 */
#include "pdf/fonts/encoding.h"

#include "tests/pdf/fonts/testobjects.h"

#include <gtest/gtest.h>

using namespace PDF;

TEST(SimpleEncodings, KnowTheirCodesBothWays) {
    struct Case {
        const char* encoding;
        int code;
        std::string_view name;
        char16_t character;
        // What GetCode gives for the character, or -1 for none. It differs from the code where
        // several codes share a character: 0x7F shows a bullet, but the bullet's code is 149.
        int codeOfCharacter;
    };
    // The name and the character can part as well: code 202 of MacRomanEncoding is named space but
    // means U+00A0, and no code is found for that. An unknown encoding has quoteright at 0x27, as
    // StandardEncoding does.
    const Case cases[] = {
        {"WinAnsiEncoding", 0x7F, "bullet", u'\u2022', 149},
        {"WinAnsiEncoding", 0xA0, "space", u' ', 32},
        {"WinAnsiEncoding", 0xAD, "hyphen", u'-', 45},
        {"WinAnsiEncoding", 0x80, "Euro", u'\u20AC', 0x80},
        {"MacRomanEncoding", 202, "space", u'\u00A0', -1},
        {"SymbolEncoding", 'a', "alpha", u'\u03B1', 'a'},
        {"NoSuchEncoding", 0x27, "quoteright", u'\u2019', 0x27},
    };
    for (const auto& [name, code, glyph, character, codeOfCharacter] : cases) {
        const auto encoding = CEncoding::Create(name);
        EXPECT_EQ(encoding->GetGlyphName(static_cast<std::uint8_t>(code)), glyph) << name << code;
        EXPECT_EQ(encoding->GetUnicode(static_cast<std::uint16_t>(code)), std::u16string(1, character));
        const auto found = encoding->GetCode(character);
        EXPECT_EQ(found ? *found : -1, codeOfCharacter) << name << code;
    }
    const CSimpleEncoding& windows = CSimpleEncoding::GetShared(GlyphEncoding::WinAnsi);
    EXPECT_EQ(windows.GetCode(u'\u00A0'), std::nullopt);
    // GetCode wants the very character, whereas FindCode accepts one that looks the same, here the
    // plain space.
    EXPECT_EQ(windows.FindCode(u'\u00A0'), 32);
    EXPECT_EQ(windows.GetCodeOfGlyphName(".notdef"), 0);
}

// A name that says what it shows is believed; the others are guessed from how the program named its glyphs.
TEST(Differences, GiveCodesTheCharactersThatTheirNamesMean) {
    struct Case {
        const char* dictionary;
        int code;
        char16_t character;
        bool isTrueType = false;
    };
    // Code 300 is out of range, so its name is dropped and reading goes on at 65. G65 and G66 can
    // be decimal, so 66 is B; G4A can't, so G65 beside it is hexadecimal and 0x65 is e. A name
    // without meaning leaves the character to the code, as for 66, or gives 0xF000 + 1 for code 1,
    // but nothing in a TrueType font. Differences that aren't an array are ignored.
    const Case cases[] = {
        {"<</Differences[300/a 65/B]>>", 65, u'B'},
        {"<</BaseEncoding/MacRomanEncoding/Differences[65/B]>>", 0x80, u'\u00C4'},
        {"<</Differences[1/uni20AC]>>", 1, u'\u20AC'},
        {"<</Differences[66/a.sc]>>", 66, u'a'},
        {"<</Differences[66/f_f_i]>>", 66, u'\uFB03'},
        {"<</Differences[1/G65/G66]>>", 2, u'B'},         // decimal codes
        {"<</Differences[1/G65/G4A]>>", 1, u'e'},         // hexadecimal ones
        {"<</Differences[65/fi/q1]>>", 65, u'A'},         // numbered with two letters
        {"<</Differences[65/fi/glyph]>>", 65, u'\uFB01'}, // not all of them
        {"<</Differences[66/glyph]>>", 66, u'B'},
        {"<</Differences[200/glyph]>>", 200, u'\u00A8'},
        {"<</Differences[1/glyph]>>", 1, u'\uF001'},
        {"<</Differences[1/glyph]>>", 1, 0, true},
        {"<</Differences 5>>", 65, u'A'},
    };
    for (const auto& [dictionary, code, character, isTrueType] : cases) {
        const CEncodingFont font{.name = u"Some", .isTrueType = isTrueType};
        const auto encoding = CEncoding::CreateFromObject(ParseObject(dictionary), font);
        // A character of 0 in the table stands for no text at all.
        const auto expected = character != 0 ? std::u16string(1, character) : std::u16string();
        EXPECT_EQ(encoding->GetUnicode(static_cast<std::uint16_t>(code)), expected) << dictionary << code;
    }
}

TEST(BuiltInEncodings, ComeFromTheProgramOrTheName) {
    // A symbolic TrueType font names its codes by 0xF000 + code, so 0x41 is uniF041. A is still
    // found at 0x41, though the encoding doesn't claim to know characters.
    const auto symbolic =
        CEncoding::CreateBuiltIn({.name = u"ABCDEF+Some", .isTrueType = true, .isSymbolic = true});
    EXPECT_EQ(symbolic->GetGlyphName(0x41), "uniF041");
    EXPECT_EQ(symbolic->FindCode(u'A'), 0x41);
    EXPECT_FALSE(symbolic->HasUnicode());

    // The prefix of a subset is no part of the name by which the encoding is chosen.
    EXPECT_EQ(CEncoding::CreateBuiltIn({.name = u"ABCDEF+Symbol"})->GetName(), "SymbolEncoding");

    // The index in programEncoding is the code. The numbered names are read as decimal codes, so
    // G66 is B and .67 is C, while odd means nothing and becomes 0xF000 + 4. An empty name has no
    // text.
    const auto program =
        CEncoding::CreateBuiltIn({.name = u"Some", .programEncoding = {"", "alpha", "G66", ".67", "odd"}});
    EXPECT_EQ(program->GetUnicode(0), u"");
    EXPECT_EQ(program->GetUnicode(1), u"\u03B1");
    EXPECT_EQ(program->GetUnicode(2), u"B");
    EXPECT_EQ(program->GetUnicode(3), u"C");
    EXPECT_EQ(program->GetUnicode(4), u"\uF004");
    EXPECT_EQ(program->GetCodeOfGlyphName("odd"), 4);
    EXPECT_TRUE(program->HasUnicode());
}
