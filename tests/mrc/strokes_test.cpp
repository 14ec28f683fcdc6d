/*
 * Tests that CStrokes notices which strokes of a scanned sheet are missing from another rendering
 * of it. CSheet paints a sheet at a chosen resolution; CStrokes learns the strokes from its grainy
 * Scan, and FindLost then hands it the rows of a second sheet of the same size, free of grain.
 * Sheets with and without a mark, or with a paler one, show what counts as a loss.
 */
#include "mrc/strokes.h"

#include <array>
#include <gtest/gtest.h>
#include <random>

using namespace TIFF;

namespace {

using CColor = std::array<int, 3>;

constexpr CColor kPaper{240, 238, 230}, kBlack{20, 20, 20}, kPencil{205, 205, 200};

// A sheet of 24 by 24 mm. Places on it are in tenths of a millimetre.
class CSheet {
public:
    CSheet(int resolution, const CColor& ground)
        : m_resolution(resolution), m_page(ToPixels(240), ToPixels(240), 24) {
        Paint({0, 0, 240, 240}, ground);
    }
    // Right and bottom are left out, and all edges are rounded alike, so places that touch neither
    // overlap nor leave a gap. Places must lie within 0 to 240, the extent of the page.
    void Paint(const CRegion& place, const CColor& color) {
        for (std::uint32_t y = ToPixels(place.top); y < ToPixels(place.bottom); ++y)
            for (std::uint32_t i = ToPixels(place.left) * 3; i < ToPixels(place.right) * 3; ++i)
                m_page.GetRow(y)[i] = static_cast<unsigned char>(color[i % 3]);
    }
    // The stems of letters, with a space after every fourth.
    void Print(int top) {
        for (int i = 0; i < 20; ++i)
            if (i % 5 != 4) Paint({20 + i * 9, top, 23 + i * 9, top + 20}, kBlack);
    }
    [[nodiscard]] std::vector<CRegion> FindLost(const CStrokes& strokes,
                                                CStrokes::Harm harm = CStrokes::Harm::Cutting) const {
        return strokes.FindLost(m_page.width, harm, [&](std::uint32_t y) { return m_page.GetRow(y); });
    }
    [[nodiscard]] COCRImage Scan() const {
        COCRImage scan = m_page;
        std::minstd_rand random;
        // The grain runs from -6 to 6. Colours must keep to 6 to 249 so that no sample wraps
        // round; the yellow ink with its 249 just fits.
        for (unsigned char& sample : scan.pixels)
            sample = static_cast<unsigned char>(sample + random() % 13 - 6);
        return scan;
    }
    // An inch has 254 tenths of a millimetre. The result is rounded down: 3 tenths make 1 pixel at
    // a resolution of 150, and 7 at 600.
    [[nodiscard]] std::uint32_t ToPixels(int tenths) const {
        return static_cast<std::uint32_t>(tenths * m_resolution / 254);
    }

private:
    int m_resolution;
    COCRImage m_page;
};

} // namespace

// Coding takes away the grain, which is no loss, and perhaps the mark as well.
TEST(Strokes, AreMissedWhateverTheirColourAndCompany) {
    const struct {
        const char* name;
        CColor ground, ink;
        CRegion mark;
        bool isStroke = true;
    } cases[] = {
        {"a pale minus sign", kPaper, kPencil, {100, 150, 114, 153}},
        {"an upright line at the edge", kPaper, kPencil, {230, 150, 233, 240}},
        {"a line through a word", kPaper, kPencil, {53, 59, 100, 62}},
        {"yellow ink, as bright as the paper", kPaper, {249, 249, 150}, {100, 150, 140, 153}},
        {"a light line on dark ground", {60, 60, 80}, {95, 95, 115}, {100, 150, 140, 153}},
        {"dust", kPaper, {120, 120, 120}, {100, 150, 104, 154}, false},
        {"a stain", kPaper, kPencil, {100, 150, 140, 190}, false},
    };
    for (const auto& [name, ground, ink, mark, isStroke] : cases)
        for (const int resolution : {150, 200, 300, 600}) {
            SCOPED_TRACE(testing::Message() << name << " at " << resolution);
            CSheet marked(resolution, ground), bare(resolution, ground);
            marked.Paint(mark, ink);
            // Print goes on after the mark, so that its stems cover the line through a word.
            for (CSheet* const sheet : {&marked, &bare}) sheet->Print(50);
            const CStrokes strokes(marked.Scan(), resolution);
            EXPECT_TRUE(marked.FindLost(strokes).empty());

            const std::vector<CRegion> lost = bare.FindLost(strokes);
            ASSERT_EQ(lost.size(), isStroke ? 1u : 0u);
            if (!isStroke) continue;
            // The region must enclose the mark yet stay under 14 mm, so that it can't pass by
            // taking in the whole line of print, which is 16.5 mm long.
            EXPECT_LE(lost[0].left, marked.ToPixels(mark.left));
            EXPECT_LE(lost[0].top, marked.ToPixels(mark.top));
            EXPECT_GE(lost[0].right, marked.ToPixels(mark.right));
            EXPECT_GE(lost[0].bottom, marked.ToPixels(mark.bottom));
            EXPECT_LT(lost[0].GetWidth(), marked.ToPixels(140));
        }
}

TEST(Strokes, AreMissedWhenTheyFadeToHalfTheirDepth) {
    const auto makeRule = [](int depth) {
        CSheet sheet(150, kPaper);
        sheet.Paint({20, 150, 220, 154}, {kPaper[0] - depth, kPaper[1] - depth, kPaper[2] - depth});
        return sheet;
    };
    const CStrokes strokes(makeRule(40).Scan(), 150);
    // Learnt at a depth of 40, the rule may fade to 30, or three quarters, but 21, just over half,
    // already counts as lost.
    EXPECT_TRUE(makeRule(30).FindLost(strokes, CStrokes::Harm::Fading).empty());
    EXPECT_FALSE(makeRule(21).FindLost(strokes, CStrokes::Harm::Fading).empty());
}
