/*
 * TrueType fonts made of squares are subset, merged and searched for the glyphs of codes.
 * FreeType, through CFontJudge, draws the written result and the original, so that outlines are
 * compared as another program sees them. Unlike the PostScript formats, glyphs here keep their
 * numbers in a subset, and a merge may give a new number just to those it adds.
 */
#include "../formats/testfont.h"
#include "fontjudge.h"

#include "fonts/programs/fontprogram.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

using TGlyphs = std::vector<std::uint16_t>;

// .notdef, A, B, a composed one, a blank, a composed one of composed ones, a square that nothing selects
CTestFont MakeFont() {
    // Glyph 3 is made of 1 and 2, and glyph 5 of 3 and 1, so keeping 5 means keeping 1, 2 and 3 as
    // well. The squares differ in size, so that no two can be mistaken for each other.
    return CTestFont()
        .AddSquare(100)
        .AddSquare(200)
        .AddSquare(300)
        .AddComposed(1, 2)
        .AddSquare(0)
        .AddComposed(3, 1)
        .AddSquare(400);
}

const std::vector<TTF::CMapping> kLetters{{' ', 4}, {'A', 1}, {'B', 2}, {0xC4, 3}, {0x105, 5}};

// Components are added before the subset is made; otherwise a composed glyph would lose its parts.
std::unique_ptr<CFontProgram> MakeSubset(std::span<const std::uint8_t> font, const TGlyphs& glyphs) {
    auto program = CFontProgram::Create(font);
    for (const std::uint16_t glyph : glyphs) program->GetUsedGlyphs()[glyph] = true;
    EXPECT_TRUE(program->AddComponentGlyphs());
    EXPECT_TRUE(program->Subset(kUsedBySimple));
    return program;
}

// Which glyphs FreeType draws as it does in the other font.
TGlyphs FindEqualGlyphs(const CFontProgram& program, std::span<const std::uint8_t> original) {
    const auto written = program.Write();
    const CFontJudge now(written->data);
    const CFontJudge before(original);
    TGlyphs glyphs;
    // A removed glyph keeps its number but no longer draws as before, and so is left out. This
    // holds for the blank as well: a subset for glyph 5 must not list 4.
    for (std::uint16_t glyph = 0; glyph < program.GetGlyphCount(); ++glyph) {
        if (now.Draw(glyph) == before.Draw(glyph)) glyphs.push_back(glyph);
    }
    return glyphs;
}

} // namespace

TEST(TrueTypeProgram, SubsetKeepsUsedGlyphsWithTheirParts) {
    const auto font =
        MakeFont().Map(3, 1, kLetters).Name({".notdef", "A", "B", "Adieresis", "space", "own"}).Write();
    const std::pair<TGlyphs, TGlyphs> cases[] = {
        {{2}, {0, 2}}, {{3}, {0, 1, 2, 3}}, {{5}, {0, 1, 2, 3, 5}}, {{4}, {0, 4}}, {{1, 6}, {0, 1, 6}}};
    for (const auto& [used, kept] : cases) {
        const auto program = MakeSubset(font, used);
        // Numbers stay, and just the end is cut off: a subset for glyph 2 has three glyphs, with
        // nothing left in 1.
        EXPECT_EQ(program->GetGlyphCount(), kept.back() + 1);
        EXPECT_EQ(FindEqualGlyphs(*program, font), kept);
    }
    EXPECT_NE(MakeSubset(font, {1})->GetSubsetTag(), MakeSubset(font, {2})->GetSubsetTag());
    EXPECT_EQ(MakeSubset(font, {5})->GetGlyphNames()[5], "own");
}

TEST(TrueTypeProgram, MergesSubsetsOfOneFont) {
    const auto font = MakeFont().Map(3, 1, kLetters).Write();
    struct TCase {
        TGlyphs own, other;
        MergeResult result;
        TGlyphs merged;
    };
    // A common glyph besides .notdef is what shows that two subsets belong together: {1} and {1,
    // 5, 6} share A. The second case also brings in 2 and 3 as parts of 5.
    const TCase cases[] = {
        {{1, 2}, {2, 4}, MergeResult::Merged, {0, 1, 2, 4}},
        {{1}, {1, 5, 6}, MergeResult::Merged, {0, 1, 2, 3, 5, 6}},
        {{1, 2, 4}, {2}, MergeResult::NothingToAdd, {0, 1, 2, 4}},
        {{1}, {2}, MergeResult::Refused, {0, 1}}, // they may come from two fonts
    };
    for (const auto& [own, other, result, merged] : cases) {
        const auto program = MakeSubset(font, own);
        EXPECT_EQ(program->Merge(*MakeSubset(font, other), kUsedBySimple), result);
        EXPECT_EQ(FindEqualGlyphs(*program, font), merged);
    }
}

TEST(TrueTypeProgram, MergeMovesGlyphsWhoseNumberIsTaken) {
    // The same letters under other numbers, as another program has made the subset.
    const auto own =
        CTestFont().AddSquare(100).AddSquare(200).AddSquare(300).Map(3, 1, {{'A', 1}, {'B', 2}}).Write();
    // Number 2 is B in the first font and C here, so C has to move. Glyph 3 is composed of 1 and 2
    // and must then refer to the new number of C, or it would be drawn with B.
    auto otherFont = CTestFont()
                         .AddSquare(100)
                         .AddSquare(200)
                         .AddSquare(400)
                         .AddComposed(1, 2)
                         .Map(3, 1, {{'A', 1}, {'C', 2}, {0xC4, 3}})
                         .Make();
    TTF::CMaxp limits = TTF::CMaxp::Read(otherFont.GetTable("maxp"));
    // The merged font has to declare the larger limit of the two, which is checked at the end.
    limits.maxPoints = 8;
    otherFont.SetTable("maxp", limits.Write());
    const auto other = otherFont.Write();
    const auto program = CFontProgram::Create(own);
    // Composite fonts select by number, so nothing may move for them. The refusal must leave the
    // program untouched, because the next line merges into it.
    ASSERT_EQ(program->Merge(*CFontProgram::Create(other), kUsedByComposite), MergeResult::Refused);
    ASSERT_EQ(program->Merge(*CFontProgram::Create(other), kUsedBySimple), MergeResult::Merged);
    std::vector<std::string_view> names(256);
    names['B'] = "B";
    names['C'] = "C";
    names[0xC4] = "Adieresis";
    // The new numbers are not fixed by this test; it asks for them by name and then compares the
    // drawings.
    const auto map = program->GetCodeGlyphMap(256, false, names);
    const auto written = program->Write();
    const CFontJudge judge(written->data);
    EXPECT_EQ(judge.Draw(map['B']), CFontJudge(own).Draw(2));
    EXPECT_EQ(judge.Draw(map['C']), CFontJudge(other).Draw(2));
    EXPECT_EQ(judge.Draw(map[0xC4]), CFontJudge(other).Draw(3));
    TTF::CTTF merged;
    ASSERT_TRUE(merged.Read(written->data));
    EXPECT_EQ(TTF::CMaxp::Read(merged.GetTable("maxp")).maxPoints, 8);
}

// Composite fonts have no use for them, but search engines look there for the text of those without a map.
TEST(TrueTypeProgram, KeepsCharactersThatOnlyItKnows) {
    // The first map knows just A, so the character of glyph 2 can come from the second map alone.
    // It must stay when the font is used for text.
    const auto font = MakeFont().Map(1, 0, {{'A', 1}}).Map(3, 1, kLetters).Write();
    for (const auto& [use, character] :
         {std::pair(unsigned{kUsedByComposite}, u'\0'), {unsigned{kUsedByComposite | kUsedForText}, u'B'}}) {
        const auto program = MakeSubset(font, {2});
        program->Optimize(use);
        const std::vector<char16_t> characters = program->GetUnicodes();
        // Without the map there may be no list at all; that counts the same as no character.
        EXPECT_EQ(characters.empty() ? u'\0' : characters[2], character);
    }
}

TEST(TrueTypeProgram, FindsTheGlyphsOfCodes) {
    struct TCase {
        std::uint16_t platform, encoding;
        TTF::CMapping mapping;
        bool isSymbolic;
        std::string_view name; // of code 0x41
        std::uint16_t glyph;
    };
    // A name is turned into a character and looked up in whichever map exists: Euro is 0x20AC in
    // Unicode and 0xDB in the Macintosh encoding. Symbolic fonts go by the code instead: 0xF041
    // and 0xF141 both serve 0x41, and the name "space" is ignored. A name without a mapping is
    // searched among the font's own names, which gives 2 for "own" and nothing for "A".
    const TCase cases[] = {
        {3, 1, {0x20AC, 1}, false, "Euro", 1},
        {3, 1, {0x20AC, 1}, false, "uni20AC", 1},
        {0, 3, {0x20AC, 1}, false, "Euro", 1},
        {1, 0, {0xDB, 1}, false, "Euro", 1},
        {3, 0, {0xF041, 1}, true, "A", 1},
        {3, 0, {0xF141, 1}, true, "A", 1},
        {1, 0, {0x41, 1}, true, "space", 1},
        {3, 1, {0x20AC, 1}, false, "own", 2}, // only the font knows that name
        {3, 1, {0x20AC, 1}, false, "A", kNoGlyph},
        {3, 1, {0x20AC, 1}, false, ".notdef", 0},
    };
    for (const auto& [platform, encoding, mapping, isSymbolic, name, glyph] : cases) {
        const auto font = MakeFont().Map(platform, encoding, {mapping}).Name({".notdef", "x", "own"}).Write();
        std::vector<std::string_view> names(256);
        names[0x41] = name;
        EXPECT_EQ(CFontProgram::Create(font)->GetCodeGlyphMap(256, isSymbolic, names)[0x41], glyph) << name;
    }
}

TEST(TrueTypeProgram, SurvivesGlyphsThatContainThemselves) {
    // Glyph 1 contains 2 and itself, and glyph 2 contains 1 and itself. Following the parts must
    // come to an end in each of these calls, and since no square is ever reached, glyph 1 has no
    // outline.
    const auto font = CTestFont().AddSquare(10).AddComposed(2, 1).AddComposed(1, 2).Write();
    const auto program = CFontProgram::Create(font);
    program->GetUsedGlyphs()[1] = true;
    EXPECT_TRUE(program->AddComponentGlyphs());
    EXPECT_FALSE(program->HasOutline(1));
    EXPECT_EQ(program->Merge(*CFontProgram::Create(font), kUsedByComposite), MergeResult::Refused);
}
