/*
 * Small fonts are built in memory as Type 1 or converted to CFF, cut down to some glyphs, and
 * merged again. Each glyph is a square of its own size, so the largest coordinate tells which
 * outline a glyph has. Keep marks the glyphs and makes the subset, Merge joins two of them, and
 * Describe writes the result and reads it back, so that the checks cover the written file and not
 * just the state in memory. Most tests run for both formats, which must behave alike.
 */
#include "fonts/programs/cffprogram.h"
#include "fonts/programs/type1program.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace PDF;

namespace {

// A charstring holds numbers from -107 to 107 in one byte, as 139 more: 90 becomes 229. Larger
// ones need two bytes or more, so don't pass them here.
constexpr std::uint8_t n(int value) {
    return static_cast<std::uint8_t>(value + 139);
}

// A square of that size.
PFB::TProgram Square(int size) {
    // Sets the side bearing 0 and the width 90, then draws three sides; closing the path draws the
    // fourth. The farthest corner is at (size, size).
    return {n(0), n(90), 13, n(0), 22, n(size), 6, n(size), 7, n(-size), 6, 9, 14};
}

using TFontPtr = std::unique_ptr<CFontProgram>;

// .notdef, A, B, acute, Aacute (of A and acute) and x, each at its code; in either format.
TFontPtr MakeFont(OutlineFormat format, const std::function<void(PFB::CPFB&)>& change = {}) {
    PFB::CPFB font;
    font.fontName = "Test";
    // Aacute has no outline of its own: it puts an accent at (5, 60) on a base letter. Both are
    // given by their codes in StandardEncoding, whatever the font's own encoding says: 65 is A,
    // and 247 86 is 86 + 108 = 194, acute. Its top is at 60 + 30 = 90, which Describe reports.
    font.glyphs = {{".notdef", Square(1)},
                   {"A", Square(10)},
                   {"B", Square(20)},
                   {"acute", Square(30)},
                   {"Aacute", {n(0), n(90), 13, n(0), n(5), n(60), n(65), 247, 86, 12, 6}},
                   {"x", Square(40)}};
    font.encoding[65] = "A";
    font.encoding[66] = "B";
    font.encoding[7] = "Aacute";
    font.encoding[120] = "x";
    // The change is made before the conversion, so that it reaches the CFF font as well.
    if (change) change(font);
    TFontPtr program = std::make_unique<CFontProgramType1>(std::move(font));
    return format == OutlineFormat::CFF ? program->ConvertToCFF() : std::move(program);
}

// The order matters: AddComponentGlyphs starts from the marked glyphs, and Subset removes whatever
// is still unmarked then. Subset must return true, so leave at least one glyph to remove.
void Keep(CFontProgram& font, std::initializer_list<std::size_t> glyphs, unsigned use = kUsedBySimple) {
    for (const std::size_t glyph : glyphs) font.GetUsedGlyphs()[glyph] = true;
    EXPECT_TRUE(font.AddComponentGlyphs());
    EXPECT_TRUE(font.Subset(use));
}

// The largest coordinate that each glyph reaches, by its name or its CID; as another program would read the
// font.
std::string Describe(const CFontProgram& font) {
    // Coordinates start from 0, so a glyph without lines is reported as 0.
    class CSink final : public PS::CGlyphSink {
    public:
        void LineTo(BSE::CPoint to) override { largest = std::max({largest, to.x, to.y}); }
        double largest = 0;
    };
    const auto written = font.Write();
    if (!written) return "unwritten";
    TFontPtr again;
    if (font.GetOutlineFormat() == OutlineFormat::CFF) {
        again = CFontProgramCFF::Read(written->data);
    } else {
        again = CFontProgramType1::Read(written->data);
    }
    if (!again) return "unreadable";
    const std::vector<std::string> names = again->GetGlyphNames();
    const std::vector<std::uint16_t> codes = again->GetGlyphCodes();
    std::string text;
    for (std::uint16_t glyph = 0; glyph < again->GetGlyphCount(); ++glyph) {
        CSink sink;
        EXPECT_TRUE(again->DrawGlyph(glyph, sink));
        // A CFF font with CIDs has no names; its codes are the CIDs then.
        text += names.empty() ? std::to_string(codes[glyph]) : names[glyph];
        text += ':' + std::to_string(static_cast<int>(sink.largest)) + ' ';
    }
    return text;
}

const OutlineFormat kFormats[] = {OutlineFormat::Type1, OutlineFormat::CFF};

} // namespace

TEST(PostScriptProgram, SubsetKeepsWhatAccentedGlyphsAreMadeOf) {
    for (const OutlineFormat format : kFormats) {
        const TFontPtr font = MakeFont(format);
        // Marking Aacute alone must bring A and acute along, while B and x go. The others move up,
        // from 3 and 4 to 2 and 3, as a simple font selects them by name.
        Keep(*font, {4});
        EXPECT_EQ(Describe(*font), ".notdef:1 A:10 acute:30 Aacute:90 ");
        EXPECT_EQ(font->GetEncoding()[7], "Aacute");
        EXPECT_FALSE(font->Subset(kUsedBySimple)); // nothing more to gain
    }
}

TEST(PostScriptProgram, SubsetsOfOneFontBecomeOneAgain) {
    for (const OutlineFormat format : kFormats) {
        const TFontPtr font = MakeFont(format);
        const TFontPtr other = MakeFont(format);
        Keep(*font, {1, 5});
        // A is in both subsets and ties them together. B is what the first lacks; it is appended
        // after x, and its code 66 comes with it.
        Keep(*other, {1, 2});
        EXPECT_NE(font->GetSubsetTag(), other->GetSubsetTag());
        const unsigned use = kUsedBySimple | kUsesBuiltInEncoding;
        EXPECT_EQ(font->Merge(*other, use), MergeResult::Merged);
        EXPECT_EQ(Describe(*font), ".notdef:1 A:10 x:40 B:20 ");
        EXPECT_EQ(font->GetEncoding()[66], "B");
        EXPECT_EQ(font->GetEncoding()[120], "x");
        EXPECT_EQ(font->Merge(*other, use), MergeResult::NothingToAdd);
    }
}

// One font's code belongs to a glyph that it has lost; the other font shows something else there.
TEST(PostScriptProgram, CodesOfRemovedGlyphsAreFree) {
    for (const OutlineFormat format : kFormats) {
        const TFontPtr font = MakeFont(format);
        // Code 66 means B in the first font, but B is removed there, so the x of the other font
        // may take the code.
        const TFontPtr other = MakeFont(format, [](PFB::CPFB& changed) { changed.encoding[66] = "x"; });
        Keep(*font, {1});
        Keep(*other, {1, 5});
        EXPECT_EQ(font->Merge(*other, kUsedBySimple | kUsesBuiltInEncoding), MergeResult::Merged);
        EXPECT_EQ(font->GetEncoding()[66], "x");
    }
}

// The glyph comes back from a font that has it under no code: whoever saw a blank there goes on seeing one.
TEST(PostScriptProgram, CodesOfRemovedGlyphsStayBlank) {
    for (const OutlineFormat format : kFormats) {
        const TFontPtr font = MakeFont(format);
        // B returns as a glyph, yet code 66 must show .notdef and not B.
        const TFontPtr other = MakeFont(format, [](PFB::CPFB& changed) { changed.encoding[66].clear(); });
        Keep(*font, {1});
        Keep(*other, {1, 2});
        EXPECT_EQ(font->Merge(*other, kUsedBySimple | kUsesBuiltInEncoding), MergeResult::Merged);
        EXPECT_EQ(Describe(*font), ".notdef:1 A:10 B:20 ");
        EXPECT_EQ(font->GetEncoding()[66], ".notdef");
    }
}

TEST(PostScriptProgram, FontsThatDisagreeAreNotMerged) {
    // Each change makes one thing differ: the outline of A, the glyph at a shared code, the code
    // of x, the scale, or the hinting zones. Any one of them must stop the merge.
    const std::function<void(PFB::CPFB&)> changes[] = {
        [](PFB::CPFB& font) { font.glyphs[1].charstring = Square(11); },
        [](PFB::CPFB& font) { font.encoding[65] = "B"; },
        [](PFB::CPFB& font) { font.encoding[120] = "B"; }, // a glyph that only one of them has
        [](PFB::CPFB& font) { font.fontMatrix[0] = 0.002; },
        [](PFB::CPFB& font) {
            font.blueValues = {-10, 0};
        },
    };
    for (const OutlineFormat format : kFormats) {
        for (const auto& change : changes) {
            const TFontPtr font = MakeFont(format);
            const TFontPtr other = MakeFont(format, change);
            Keep(*font, {1, 5});
            Keep(*other, {1, 2});
            // A refused merge must leave the font as it was, with no glyph added halfway.
            const std::string before = Describe(*font);
            EXPECT_EQ(font->Merge(*other, kUsedBySimple | kUsesBuiltInEncoding), MergeResult::Refused);
            EXPECT_EQ(Describe(*font), before);
        }
    }
    // Even equal glyphs don't merge across formats.
    EXPECT_EQ(MakeFont(OutlineFormat::CFF)->Merge(*MakeFont(OutlineFormat::Type1), 0), MergeResult::Refused);
}

// Composite fonts select glyphs by number, which must survive that others go.
TEST(PostScriptProgram, GlyphsKeepTheirNumbersForCompositeFonts) {
    // A plain square replaces the accented glyph, which would prevent this kind of subset.
    const auto withoutAccent = [](PFB::CPFB& font) { font.glyphs[4].charstring = Square(50); };
    const TFontPtr font = MakeFont(OutlineFormat::CFF, withoutAccent);
    Keep(*font, {2, 5}, kUsedByComposite);
    EXPECT_EQ(Describe(*font), "0:1 2:20 5:40 ");
    // Codes are the old glyph numbers. B was 2 and is now the second glyph, so code 2 leads to 1;
    // x moved from 5 to 2. Codes of removed glyphs lead nowhere.
    const std::vector<std::uint16_t> map{0, kNoGlyph, 1, kNoGlyph, kNoGlyph, 2};
    EXPECT_EQ(font->GetCodeGlyphMap(6, false, {}), map);

    // Not when a simple font needs the names, or an accented glyph does.
    const TFontPtr shared = MakeFont(OutlineFormat::CFF, withoutAccent);
    const TFontPtr accented = MakeFont(OutlineFormat::CFF);
    // The first font has no accented glyph but a simple font uses it too; the second serves a
    // composite font alone but contains Aacute. That is enough for a refusal, even though just A
    // is marked.
    for (const auto& [whole, use] : {std::pair(shared.get(), unsigned{kUsedByComposite | kUsedBySimple}),
                                     std::pair(accented.get(), unsigned{kUsedByComposite})}) {
        whole->GetUsedGlyphs()[1] = true;
        const std::string before = Describe(*whole);
        EXPECT_FALSE(whole->Subset(use));
        EXPECT_EQ(Describe(*whole), before);
    }
}
