#include "fonts/formats/cff.h"

#include "fonts/formats/type2parser.h"
#include "tests/fonts/formats/glyphrecorder.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace CFF;

namespace {

using TBytes = std::vector<std::uint8_t>;

// An operand, in the form of 16 bits.
TBytes Number(int value) {
    return {28, static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)};
}

TBytes Join(std::initializer_list<TBytes> parts) {
    TBytes all;
    for (const TBytes& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

TBytes Index(std::initializer_list<TBytes> items) {
    TBytes index{0, static_cast<std::uint8_t>(items.size())};
    if (items.size() == 0) return index;
    index.insert(index.end(), {1, 1});
    for (const TBytes& item : items) index.push_back(static_cast<std::uint8_t>(index.back() + item.size()));
    return Join({index, Join(items)});
}

TBytes Text(std::string_view text) {
    return {text.begin(), text.end()};
}

const TBytes kEndChar{14};
const TBytes kHeader{1, 0, 4, 1};

// Glyphs .notdef, A, B and x1; the second and the third are A and B in the file's charset ranges.
TBytes MakeNamedFont() {
    const std::size_t topSize = 3 * 4 + 7; // offsets with their operators, and the size of the Private DICT
    const std::size_t start = kHeader.size() + Index({Text("F")}).size() + 5 + topSize +
                              Index({Text("x1")}).size() + Index({}).size();
    const TBytes charset{1, 0, 34, 1, 1, 135, 0};           // A to B, then the font's own string
    const TBytes encoding{128, 3, 9, 65, 66, 1, 67, 0, 34}; // one code each, and A once more
    const TBytes charStrings =
        Index({kEndChar, {139 + 7, 139 + 10, 21, 14}, {139 + 5, 139 + 10, 22, 139 - 107, 10, 14}, kEndChar});
    const TBytes dictionary = Join({Number(500), {20}, Number(300), {21}, Number(12), {19}});
    const TBytes subrs = Index({{139 + 3, 6, 11}});
    int at = static_cast<int>(start);
    const auto place = [&at](const TBytes& part) { return Number(std::exchange(at, at + int(part.size()))); };
    const TBytes top = Join({place(charset),
                             {15},
                             place(encoding),
                             {16},
                             place(charStrings),
                             {17},
                             Number(static_cast<int>(dictionary.size())),
                             place(dictionary),
                             {18}});
    return Join({kHeader, Index({Text("F")}), Index({top}), Index({Text("x1")}), Index({}), charset, encoding,
                 charStrings, dictionary, subrs});
}

std::string RunGlyph(const CCFF& font, std::size_t glyph) {
    CGlyphRecorder recorder;
    const bool succeeded = CType2Parser(font).ParseGlyph(glyph, recorder);
    return recorder.text + (succeeded ? "" : " !");
}

CCFF Rewrite(const CCFF& font) {
    TBytes bytes;
    CCFF again;
    EXPECT_TRUE(font.Write(bytes));
    EXPECT_TRUE(again.Read(bytes));
    return again;
}

CCFF MakeFont(std::initializer_list<std::string> names) {
    CCFF font;
    font.name = "Test";
    for (const std::string& name : names) font.glyphs.push_back({name, 0, 0, kEndChar});
    return font;
}

} // namespace

TEST(CFF, ReadsAFontAsOtherProgramsWriteIt) {
    CCFF font;
    ASSERT_TRUE(font.Read(MakeNamedFont()));
    ASSERT_EQ(font.glyphs.size(), 4u);
    EXPECT_EQ(font.glyphs[2].name, "B");
    EXPECT_EQ(font.glyphs[3].name, "x1");
    EXPECT_EQ(font.encoding[9], 1);
    EXPECT_EQ(font.encoding[67], 1);
    EXPECT_EQ(font.encoding[66], 3);
    EXPECT_EQ(RunGlyph(font, 1), "w 500, M 7 10");
    EXPECT_EQ(RunGlyph(font, 2), "w 305, M 10 0, L 13 0, Z");
    EXPECT_EQ(RunGlyph(Rewrite(font), 2), RunGlyph(font, 2));
}

// Readers let the last glyph that states a code have it, and glyphs in between must state one too.
TEST(CFF, EveryCodeSelectsTheSameGlyphAfterWriting) {
    const std::vector<std::pair<int, int>> cases[] = {
        {},
        {{0, 2}, {200, 4}},
        {{65, 1}, {66, 1}, {67, 1}, {0, 3}},
        {{66, 2}, {65, 1}},
        {{33, 300}, {34, 5}, {35, 300}},
    };
    for (const auto& codes : cases) {
        CCFF font = MakeFont({".notdef", "A", "B", "odd", "odder"});
        while (font.glyphs.size() < 310)
            font.glyphs.push_back({"g" + std::to_string(font.glyphs.size()), 0, 0, kEndChar});
        for (const auto& [code, glyph] : codes)
            font.encoding[static_cast<std::size_t>(code)] = std::uint16_t(glyph);
        EXPECT_EQ(Rewrite(font).encoding, font.encoding);
    }
    // A second code is found by name, so it can't lead to the second of two glyphs called alike.
    CCFF font = MakeFont({".notdef", "A", "A"});
    font.encoding[1] = font.encoding[2] = 2;
    TBytes bytes;
    EXPECT_FALSE(font.Write(bytes));
}

TEST(CFF, KeepsTheDictionaryOfEachGlyph) {
    CCFF font = MakeFont({"", "", "", ""});
    font.top.registry = "Adobe";
    font.top.ordering = "Japan1";
    font.top.supplement = 6;
    font.fontDicts.resize(2);
    font.fontDicts[0].defaultWidthX = 1000;
    font.fontDicts[0].fontMatrix = {1 / 2048.0, 0, 0, 1 / 2048.0, 0, 0};
    font.fontDicts[0].hasFontMatrix = true;
    font.fontDicts[1].defaultWidthX = 512.25;
    font.fontDicts[1].blueValues = {-15.5, 0, 700.1, 712};
    font.fontDicts[1].subrs = {font.Keep(TBytes(2000, 11)), font.Keep({139 + 9, 22, 11})};
    const TBytes callsSecond{139 - 106, 10, 14};
    for (std::size_t i : {1, 3}) {
        font.glyphs[i] = {"", static_cast<std::uint16_t>(i * 700), 1, callsSecond};
    }

    const CCFF again = Rewrite(font);
    ASSERT_EQ(again.fontDicts.size(), 2u);
    EXPECT_EQ(again.top.ordering, "Japan1");
    EXPECT_EQ(again.top.supplement, 6);
    EXPECT_EQ(again.glyphs[3].cid, 2100);
    EXPECT_EQ(again.fontDicts[0].fontMatrix, font.fontDicts[0].fontMatrix);
    EXPECT_EQ(again.fontDicts[1].blueValues, font.fontDicts[1].blueValues);
    EXPECT_EQ(RunGlyph(again, 2), "w 1000");
    EXPECT_EQ(RunGlyph(again, 3), "w 512.25, M 9 0");
}

// Their place is one of these values, may be the only one, and depends on the size of all.
TEST(CFF, FindsSubroutinesBehindPrivateValuesOfAnySize) {
    for (std::size_t values = 0; values <= 48; ++values) {
        CCFF font = MakeFont({".notdef", "A"});
        for (std::size_t i = 0; i < values; ++i) font.top.blueValues.push_back(static_cast<double>(i) * 200);
        font.top.subrs = {font.Keep({139 + 9, 22, 11})};
        font.glyphs[1].charstring = font.Keep({139 - 107, 10, 14});
        EXPECT_EQ(RunGlyph(Rewrite(font), 1), "w 0, M 9 0") << values;
    }
}

TEST(CFF, DamagedFontsAreRefusedOrRead) {
    const TBytes whole = MakeNamedFont();
    for (std::size_t size = 0; size < whole.size(); ++size) {
        CCFF font;
        EXPECT_FALSE(font.Read(std::span(whole).first(size))) << size;
    }
    for (std::size_t i = 0; i < whole.size(); ++i) {
        for (const int value : {0, 1, 127, 255}) {
            TBytes damaged = whole;
            damaged[i] = static_cast<std::uint8_t>(value);
            CCFF font;
            if (!font.Read(damaged)) continue;
            for (std::size_t glyph = 0; glyph < font.glyphs.size(); ++glyph) RunGlyph(font, glyph);
            TBytes bytes;
            EXPECT_TRUE(!font.Write(bytes) || font.Read(bytes));
        }
    }
}

TEST(CFF, TablesAreUpToDate) {
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/../../../scripts/cfftables.py --check"), 0);
}

TEST(Type2, RunsGlyphs) {
    const auto n = [](int value) { return static_cast<std::uint8_t>(value + 139); };
    const std::pair<TBytes, std::string> cases[] = {
        // The width stands below the operands of the first operator that empties the stack.
        {{n(5), n(0), n(10), n(20), n(3), 1, n(1), n(2), 22, 14}, "w 305, h 0 10, h 30 3, M 2 0"},
        {{n(7), 14}, "w 307"},
        // A mask takes the stems in front of it, and one bit for each stem behind it.
        {{n(1), n(2), 18, n(3), n(4), 19, 0xC0, n(9), 4, 14}, "w 500, h 1 2, v 3 4, mask 192, M 0 9"},
        // Lines and curves that take turns.
        {{n(0), 22, n(1), n(2), n(3), 6, 14}, "w 500, M 0 0, L 1 0, L 1 2, L 4 2, Z"},
        {{n(0), 22, n(1), n(2), n(3), n(4), n(5), n(6), n(7), n(8), n(9), 30, 14},
         "w 500, M 0 0, C 0 1 2 4 6 4, C 11 4 17 11 26 19, Z"},
        {{n(0), 22, n(1), n(2), n(3), n(4), n(5), 27, 14}, "w 500, M 0 0, C 2 1 5 5 10 5, Z"},
        {{n(0), 22, n(1), n(2), n(3), n(4), n(5), n(6), n(7), n(8), 24, 14},
         "w 500, M 0 0, C 1 2 4 6 9 12, L 16 20, Z"},
        // The last operand of flex1 belongs to the longer direction; the other one returns to the start.
        {{n(0), 22, n(1), n(1), n(1), n(-5), n(1), n(0), n(1), n(0), n(6), n(-16), n(9), 12, 37, 14},
         "w 500, M 0 0, C 1 1 2 -4 3 -4, C 4 -4 10 -20 0 -11, Z"},
        // Fractions, and operators that calculate.
        {{255, 0, 1, 128, 0, n(3), n(4), 12, 24, 21, 14}, "w 500, M 1.5 12"},
        {{n(1), n(2), n(3), n(3), n(1), 12, 30, 12, 18, 21, 14}, "w 500, M 3 1"},
        // An accented glyph draws nothing itself.
        {{n(3), n(4), n(65), 247, 86, 14}, "w 500, seac 65 194 3 4"},
        {{n(9), n(3), n(4), n(65), 247, 86, 14}, "w 309, seac 65 194 3 4"},
        // A subroutine that isn't there, one that calls itself, and a number that is cut off.
        {{n(50), 10, 14}, " !"},
        {{n(-107), 10, 14}, " !"},
        {{n(1), 22, 28, 1}, "w 500, M 1 0 !"},
    };
    for (const auto& [program, expected] : cases) {
        CCFF font = MakeFont({".notdef"});
        font.top.defaultWidthX = 500;
        font.top.nominalWidthX = 300;
        font.top.subrs = {font.Keep({n(-107), 10})};
        font.glyphs[0].charstring = program;
        EXPECT_EQ(RunGlyph(font, 0), expected);
    }
}
