/*
 * Builds one small Type 1 font by hand and sends it through the parser, the writer, the reader and
 * the conversion to the compact format, to see that its glyphs come out as they went in. All tests
 * but the last start from MakeFont, and several change names, codes or weights before they write
 * the font and read it again. What a glyph draws is mostly compared as recorded text, so that a
 * charstring may change its bytes but not its result.
 */
#include "fonts/formats/type1.h"

#include "common/byteorder.h"
#include "common/hexdigit.h"
#include "fonts/formats/pfm.h"
#include "fonts/formats/type1converter.h"
#include "fonts/formats/type1parser.h"
#include "fonts/formats/type2parser.h"
#include "tests/fonts/formats/glyphrecorder.h"

#include <gtest/gtest.h>

using namespace PFB;

namespace {

using TBytes = std::vector<std::uint8_t>;

// A number from -107 to 107 takes one byte of a charstring, its value plus 139: n(100) is 239.
// Beyond 107 the byte would be 247 or more and start a longer number.
constexpr std::uint8_t n(int value) {
    return static_cast<std::uint8_t>(value + 139);
}

const TProgram kEmptyGlyph{n(0), n(100), 13, 14};

// With a flex, hints that are replaced, an accented glyph and fractions.
CPFB MakeFont() {
    // The first four subroutines have fixed meanings in Type 1: 0 ends a flex, 1 starts it, 2 adds
    // a point and 3 does nothing. Number 4 holds the hint 50 8 that the letter changes to. The
    // order here is therefore part of the data.
    CPFB font;
    font.fontName = "Test";
    font.fullName = "Test (Bold\\)";
    font.blueValues = {-15, 0};
    font.subrs = {{n(3), n(0), 12, 16, 12, 17, 12, 17, 12, 33, 11},
                  {n(0), n(1), 12, 16, 11},
                  {n(0), n(2), 12, 16, 11},
                  {11},
                  {n(50), n(8), 1, 11}};
    // Side bearing 10 and width 90, so the stem 0 5 lies at 10 and the move by 20 30 ends at 30
    // 30. Calling subroutine 1 then starts the flex.
    TProgram letter{n(10), n(90), 13, n(0), n(5), 3, n(20), n(30), 21, n(1), 10};
    // Seven moves make a flex. The first goes to a reference point, 55 30, and only the other six
    // become curve points: 35 30, 45 32, 55 32, 65 32, 75 30 and 80 30.
    for (const auto& [dx, dy] : {std::pair{25, 0}, {-20, 0}, {10, 2}, {10, 0}, {10, 0}, {10, -2}, {5, 0}})
        letter.insert(letter.end(), {n(dx), n(dy), 21, n(2), 10});
    letter.insert(letter.end(), {n(50), n(80), n(30), n(0), 10});        // end of the flex
    letter.insert(letter.end(), {n(4), n(1), n(3), 12, 16, 12, 17, 10}); // new hints
    // 7 divided by 2 lifts the line by 3.5, from 80 30 to 80 33.5. Then come 9 to the left and a
    // curve that starts level and ends upright, at 74 40.5.
    letter.insert(letter.end(), {n(7), n(2), 12, 12, 7, n(-9), 6, n(1), n(2), n(3), n(4), 31, 9, 14});
    font.glyphs = {{".notdef", kEmptyGlyph},
                   {"A", letter},
                   {"acute", {n(5), n(30), 13, n(1), 22, n(2), 6, n(3), 7, 9, 14}},
                   {"Aacute", {n(2), n(90), 13, n(5), n(40), n(60), n(65), 247, 86, 12, 6}}};
    // An accented glyph names its parts by their codes in the standard encoding, 65 for A and 194
    // for acute. The codes set here are the font's own and play no part in that.
    font.encoding[65] = "A";
    font.encoding[200] = "Aacute";
    return font;
}

// What was recorded before a failure stays in the text, followed by " !", so a test also sees how
// far the program got.
std::string RunGlyph(const CPFB& font, const TProgram& program) {
    CGlyphRecorder recorder;
    const bool succeeded = CType1CharStringParser(font).ParseGlyph(program, recorder);
    return recorder.text + (succeeded ? "" : " !");
}

std::string ToHexadecimal(std::span<const std::uint8_t> bytes) {
    std::string text;
    for (const std::uint8_t byte : bytes) {
        text += {common::kHexDigits[byte >> 4], common::kHexDigits[byte & 15]};
        // A line has 64 digits and its line break makes 65 characters, hence the remainder: breaks
        // follow at the sizes 64, 129, 194 and so on.
        if (text.size() % 65 == 64) text += '\n';
    }
    return text;
}

} // namespace

TEST(Type1, RunsGlyphs) {
    CPFB font = MakeFont();
    font.weights = {0.25, 0.75};
    // Follows the five of MakeFont and so gets number 5, the one it calls. Number 6 doesn't exist.
    // Running either must end in a failure, not in endless recursion.
    font.subrs.push_back({n(5), 10});
    // The side bearing of the accented glyph is 2 and that of its accent 5, so the accent moves by
    // 2 - 5 + 40 = 37. A byte 255 starts a number of four bytes, here 0 0 1 0, which is 256. A
    // move with a single operand where two are needed fails.
    const std::pair<TProgram, std::string> cases[] = {
        {font.glyphs[1].charstring,
         "w 90, v 10 5, M 30 30, C 35 30 45 32 55 32, C 65 32 75 30 80 30, h 50 8, L 80 33.5, L 71 33.5, "
         "C 72 33.5 74 36.5 74 40.5, Z"},
        // The accent's side bearing counts from that of the whole glyph.
        {font.glyphs[3].charstring, "w 90, seac 65 194 37 60"},
        // Two masters give 10 + 0.75 * 4.
        {{n(0), n(9), 13, n(10), n(4), n(2), n(14), 12, 16, 12, 17, 22, 14}, "w 9, M 13 0"},
        {{n(0), n(9), 13, 255, 0, 0, 1, 0, 4, 14}, "w 9, M 0 256"},
        {{n(0), n(9), 13, n(1), 21, 14}, "w 9 !"},
        {{n(0), n(9), 13, n(5), 10, 14}, "w 9 !"}, // calls itself
        {{n(0), n(9), 13, n(6), 10, 14}, "w 9 !"},
    };
    for (const auto& [program, expected] : cases) EXPECT_EQ(RunGlyph(font, program), expected);
}

TEST(Type1, ReadsEveryFormOfAFont) {
    const CPFB font = MakeFont();
    TBytes framed;
    TBytes plain;
    TSectionLengths lengths;
    ASSERT_TRUE(font.Write(framed, true, lengths));
    ASSERT_TRUE(font.Write(plain, false, lengths));
    ASSERT_EQ(lengths.clear + lengths.encrypted + lengths.trailer, plain.size());
    const auto clear = std::span(plain).first(lengths.clear);
    const auto encrypted = std::span(plain).subspan(lengths.clear, lengths.encrypted);
    // Only the encrypted part turns into digits. The trailer is left out here too, so the reader
    // has to find the end of the digits without it.
    TBytes hexadecimal(clear.begin(), clear.end());
    for (const char c : ToHexadecimal(encrypted)) hexadecimal.push_back(static_cast<std::uint8_t>(c));
    const TBytes withoutTrailer(plain.begin(), plain.end() - static_cast<std::ptrdiff_t>(lengths.trailer));

    for (const TBytes& bytes : {framed, plain, hexadecimal, withoutTrailer}) {
        CPFB again;
        ASSERT_TRUE(again.Read(bytes));
        EXPECT_EQ(again.fullName, font.fullName);
        EXPECT_EQ(again.encoding, font.encoding);
        EXPECT_EQ(again.blueValues, font.blueValues);
        // Has to stop the test when it fails, since the loop below uses one index for both fonts.
        ASSERT_EQ(again.glyphs.size(), font.glyphs.size());
        for (std::size_t i = 0; i < font.glyphs.size(); ++i)
            EXPECT_EQ(RunGlyph(again, again.glyphs[i].charstring), RunGlyph(font, font.glyphs[i].charstring));
    }
}

// The fonts of a document share their steps. One that has none left counts as damaged, and stays as it is.
TEST(Type1, TakesNoMoreStepsThanItsDocumentHas) {
    TBytes bytes;
    TSectionLengths lengths;
    ASSERT_TRUE(MakeFont().Write(bytes, false, lengths));
    const auto steps = std::make_shared<common::Budget>(100);
    CPFB font;
    EXPECT_TRUE(font.Read(bytes, steps));
    CFF::CCFF compact;
    // The first of the three that runs out of steps ends the chain. Which one it is doesn't
    // matter, only that 100 steps don't suffice for all of them after the first reading.
    EXPECT_FALSE(CFF::ConvertFromType1(font, compact) && font.Read(bytes, steps) && font.Read(bytes, steps));
    EXPECT_TRUE(steps->IsOverdrawn());
    EXPECT_FALSE(font.Read(bytes, steps));
    // The same bytes without a budget are still read, which shows that the failure above came from
    // the steps and not from the data.
    EXPECT_TRUE(font.Read(bytes));
}

TEST(Type1, NamesCantAddCode) {
    CPFB font = MakeFont();
    font.fontName = "A def quit /B";
    // Glyph and code get the same name, as the code finds its glyph only by it.
    font.glyphs[1].name = font.encoding[65] = "a b)";
    TBytes bytes;
    TSectionLengths lengths;
    ASSERT_TRUE(font.Write(bytes, false, lengths));
    const std::string text(bytes.begin(), bytes.end());
    EXPECT_NE(text.find("/FontName /A#20def#20quit#20#2FB def\n"), std::string::npos);
    CPFB again;
    ASSERT_TRUE(again.Read(bytes));
    EXPECT_EQ(again.encoding[65], again.glyphs[1].name);
    EXPECT_EQ(RunGlyph(again, again.glyphs[1].charstring), RunGlyph(font, font.glyphs[1].charstring));
}

// Documents select glyphs by name.
TEST(Type1, NamesOfGlyphsNeverChange) {
    CPFB font = MakeFont();
    // "A#42" would turn into "AB" if the reader took #42 for an escaped B, and then two glyphs
    // would share a name. Each glyph has a width of its own, 0 to 3, so that a mix-up shows.
    const std::string names[] = {"A#42", "AB", "a\xE4;", "A_1"}; // the last as a copy of A would be called
    for (int i = 0; i < 4; ++i) font.glyphs.push_back({names[i], {n(0), n(i), 13, 14}});
    // With code 65 these make seven codes for A, more than one glyph may serve, so the writer has
    // to add a copy under a name that is still free.
    for (std::size_t code = 100; code < 106; ++code) font.encoding[code] = "A";
    TBytes bytes;
    TSectionLengths lengths;
    ASSERT_TRUE(font.Write(bytes, false, lengths));
    CPFB again;
    ASSERT_TRUE(again.Read(bytes));
    for (int i = 0; i < 4; ++i) {
        ASSERT_NE(again.FindGlyph(names[i]), nullptr) << names[i];
        EXPECT_EQ(again.FindGlyph(names[i])->charstring, font.FindGlyph(names[i])->charstring);
    }
    EXPECT_EQ(again.FindGlyph(again.encoding[105])->charstring, font.glyphs[1].charstring);
}

TEST(Type1, NoGlyphServesMoreThanFiveCodes) {
    CPFB font = MakeFont();
    // Twelve codes with 65: the first five, 65 and 100 to 103, keep A, 104 to 108 get A_1, and 109
    // and 110 get A_2.
    for (std::size_t code = 100; code < 111; ++code) font.encoding[code] = "A";
    TBytes bytes;
    TSectionLengths lengths;
    ASSERT_TRUE(font.Write(bytes, false, lengths));
    CPFB again;
    ASSERT_TRUE(again.Read(bytes));
    EXPECT_EQ(again.encoding[65], "A");
    EXPECT_EQ(again.encoding[104], "A_1");
    EXPECT_EQ(again.encoding[110], "A_2");
    ASSERT_NE(again.FindGlyph("A_2"), nullptr);
    EXPECT_EQ(again.FindGlyph("A_2")->charstring, font.glyphs[1].charstring);
}

TEST(Type1, ConvertsToTheCompactFormatAndBack) {
    CPFB font = MakeFont();
    CFF::CCFF compact;
    ASSERT_TRUE(CFF::ConvertFromType1(font, compact));
    // The compact font's encoding holds glyph numbers, not names; Aacute is glyph 3.
    EXPECT_EQ(compact.encoding[200], 3);
    // All hints stand in front now, and masks select those that hold.
    const std::string letter =
        "w 90, h 50 8, v 10 5, mask 64, M 30 30, C 35 30 45 32 55 32, C 65 32 75 30 80 30, "
        "mask 128, L 80 33.5, L 71 33.5, C 72 33.5 74 36.5 74 40.5, Z";
    // Mask bits count from the highest, horizontal stems first: 128 is h 50 8 and 64 is v 10 5.
    // The letter starts with the vertical one alone and changes to the horizontal one after the
    // flex.
    const std::string accented = "w 90, seac 65 194 37 60";
    for (const auto& [glyph, expected] : {std::pair{1u, letter}, {3u, accented}}) {
        CGlyphRecorder recorder;
        EXPECT_TRUE(CFF::CType2Parser(compact).ParseGlyph(glyph, recorder));
        EXPECT_EQ(recorder.text, expected);
    }

    CPFB back;
    ASSERT_TRUE(CFF::ConvertToType1(compact, back));
    // Subroutines would be needed to replace hints on the way back; those of the start stay.
    EXPECT_EQ(RunGlyph(back, back.glyphs[1].charstring),
              "w 90, v 10 5, M 30 30, C 35 30 45 32 55 32, C 65 32 75 30 80 30, L 80 33.5, L 71 33.5, "
              "C 72 33.5 74 36.5 74 40.5, Z");
    EXPECT_EQ(RunGlyph(back, back.glyphs[3].charstring), accented);

    // A font with weights, one of several masters, can be run by the parser but neither converted
    // nor written.
    font.weights = {0.5, 0.5};
    TBytes bytes;
    TSectionLengths lengths;
    EXPECT_FALSE(CFF::ConvertFromType1(font, compact));
    EXPECT_FALSE(font.Write(bytes, false, lengths));
}

// A glyph of the compact format can find its parts only by name.
TEST(Type1, FontWithComposedGlyphsKeepsItsNames) {
    CFF::CCFF font;
    ASSERT_TRUE(CFF::ConvertFromType1(MakeFont(), font));
    EXPECT_FALSE(font.MakeCIDKeyed());
    // Removes Aacute, the only composed glyph, and with it the reason to refuse. CIDs then equal
    // the glyph numbers, and acute keeps its width of 30.
    font.glyphs.pop_back();
    ASSERT_TRUE(font.MakeCIDKeyed());
    EXPECT_EQ(font.glyphs[2].cid, 2);
    EXPECT_EQ(CFF::CType2Parser(font).ParseWidth(2), 30);
}

TEST(Type1, MetricsFileEndsWithTheWidths) {
    PFM::CPFM metrics;
    TBytes bytes;
    metrics.Write(bytes);
    ASSERT_EQ(bytes.size(), 660u);
    EXPECT_EQ(common::LoadLittleEndian<std::uint32_t>(&bytes[2]), 660u);
    // The number at byte 123 says where the widths start. From 212 to the end at 660 there are 448
    // bytes, room for 224 widths of two bytes.
    EXPECT_EQ(common::LoadLittleEndian<std::uint32_t>(&bytes[123]), 212u);
    EXPECT_EQ(common::LoadLittleEndian<std::uint16_t>(&bytes[212]), 500u);
}
