#include "fonts/programs/fontfile.h"

#include "fonts/formats/quadratic.h"
#include "fonts/programs/documentcharacters.h"
#include "fonts/programs/type1program.h"
#include "tests/fonts/programs/fontjudge.h"
#include "tests/fonts/programs/programfont.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using namespace PDF;

namespace {

// One byte of a charstring for a number from -107 to 107, so n(-80) is 59 and n(90) is 229.
constexpr std::uint8_t n(int value) {
    return static_cast<std::uint8_t>(value + 139);
}

class CDocumentFont final : public IDocumentFont {
public:
    // Both lists are indexed by code, so the text needs a character for each entry of the map;
    // GetUnicode doesn't check the code.
    CDocumentFont(std::vector<std::uint16_t> map, std::u16string characters, bool isComposite = false)
        : m_map(std::move(map)), m_characters(std::move(characters)), m_isComposite(isComposite) {}
    [[nodiscard]] bool IsComposite() const override { return m_isComposite; }
    [[nodiscard]] bool IsSymbolic() const override { return false; }
    [[nodiscard]] std::span<const std::string_view> GetGlyphNames() const override { return {}; }
    [[nodiscard]] std::span<const std::uint16_t> GetGlyphMap() const override { return m_map; }
    [[nodiscard]] char16_t GetUnicode(std::uint32_t code) const override { return m_characters[code]; }

private:
    std::vector<std::uint16_t> m_map;
    std::u16string m_characters;
    bool m_isComposite;
};

} // namespace

TEST(FontFile, EveryGlyphGetsACharacterOfItsOwn) {
    using namespace std::string_literals;
    const auto assign = [](const CDocumentFont& font) {
        const std::vector<char16_t> characters = AssignCharacters(font);
        return std::u16string(characters.begin(), characters.end());
    };
    // Control characters and codes without text move to the private use area; a second glyph for A becomes a.
    const std::vector<std::uint16_t> map{0, 1, 2, 3, 4, 3, kNoGlyph};
    // Glyph 0 and a code without a glyph get no character. Code 5 shows glyph 3 again and so
    // shares its a with code 3. In a simple font the private character is U+E000 plus the code,
    // hence E001 and E004, while a composite font counts up from U+E000. The suffix s keeps the
    // zero inside the text from ending it.
    const std::u16string text = u"x\tAA\0Ax"s;
    EXPECT_EQ(assign({map, text}), u"\0\uE001Aa\uE004a\0"s);
    EXPECT_EQ(assign({map, text, true}), u"\0\uE000Aa\uE001a\0"s);
}

TEST(FontFile, IsReadByOtherProgramsWhateverItsFormat) {
    PFB::CPFB font;
    font.fontName = "Test";
    font.glyphs = {{".notdef", {n(0), n(50), 13, 14}},
                   {"A", {n(0), n(90), 13, n(10), 22, n(80), 6, n(70), 7, n(-80), 6, 9, 14}}};
    font.fontBBox = {0, 0, 90, 70};
    font.encoding[65] = "A";
    const CFontProgramType1 program(std::move(font));
    const CProgramFont document(program);
    // From 10 0 the glyph goes 80 right, 70 up and 80 left, and closing it draws the last side.
    const std::vector<std::pair<long, long>> square{{10, 0}, {90, 0}, {90, 70}, {10, 70}};

    for (const FontFileFormat format :
         {FontFileFormat::OpenType, FontFileFormat::TrueType, FontFileFormat::Type1}) {
        const auto file = MakeFontFile(program, document, format);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->metrics.empty(), format != FontFileFormat::Type1);
        const CFontJudge judge(file->data);
        ASSERT_TRUE(judge.IsOpen());
        const std::vector<long> drawn = judge.Draw(judge.FindCharacter('A'));
        // One width and four points of three numbers each, x, y and a tag, make 13. What follows
        // them is the glyph fitted to pixels, which isn't compared here.
        ASSERT_GE(drawn.size(), 13u);
        EXPECT_EQ(drawn[0], 90);
        std::vector<std::pair<long, long>> points;
        for (std::size_t i = 1; i < 13; i += 3) points.emplace_back(drawn[i], drawn[i + 1]);
        // The formats may start an outline at another point or run it the other way round, so only
        // the set of points has to agree.
        EXPECT_TRUE(std::ranges::is_permutation(points, square));
    }
}

TEST(FontFile, ApproximatesCurvesClosely) {
    const std::array<BSE::CPoint, 4> curves[] = {
        {{{0, 0}, {0, 55}, {45, 100}, {100, 100}}}, // a quarter of a circle
        {{{0, 0}, {100, 0}, {0, 100}, {100, 100}}}, // turns both ways
        {{{0, 0}, {0, 0}, {60, 100}, {100, 100}}},  // a control point on its end
        {{{0, 0}, {30, 30}, {60, 60}, {100, 100}}}, // a straight line
    };
    for (const auto& [start, control1, control2, end] : curves) {
        const auto getCubic = [&, &a = start, &b = control1, &c = control2, &d = end](double t) {
            const double s = 1 - t;
            return BSE::CPoint{s * s * s * a.x + 3 * s * s * t * b.x + 3 * s * t * t * c.x + t * t * t * d.x,
                               s * s * s * a.y + 3 * s * s * t * b.y + 3 * s * t * t * c.y + t * t * t * d.y};
        };
        // A piece holds just its control point and its end, so its start has to be carried over
        // from the piece before.
        BSE::CPoint from = start;
        double worst = 0;
        for (const TTF::CQuadratic& piece : TTF::MakeQuadratic(start, control1, control2, end)) {
            // Steps of 1/8 are exact in binary, so t reaches 1 and the end of each piece is
            // measured too.
            for (double t = 0; t <= 1; t += 0.125) {
                const double s = 1 - t;
                const double x = s * s * from.x + 2 * s * t * piece.control.x + t * t * piece.end.x;
                const double y = s * s * from.y + 2 * s * t * piece.control.y + t * t * piece.end.y;
                // The same t lies at different places on the two curves, so each point is measured
                // against the nearest of about 500 on the cubic. These lie less than one unit
                // apart, little against the limit of 3.
                double nearest = 1000;
                for (double u = 0; u <= 1; u += 0.002)
                    nearest = std::min(nearest, std::hypot(getCubic(u).x - x, getCubic(u).y - y));
                worst = std::max(worst, nearest);
            }
            from = piece.end;
        }
        // Exact, because the next segment of an outline starts at the given end and any difference
        // would leave a gap.
        EXPECT_EQ(from.x, end.x);
        EXPECT_EQ(from.y, end.y);
        EXPECT_LT(worst, 3);
    }
}
