/*
 * Checks the comparison of a coded page with its scan, which has to report lost marks and let
 * harmless changes pass. Synthetic pages go in as layers (a one-bit mask, an ink colour and a
 * paper colour), as one stream of samples, or row by row. The regions that come back are held
 * against the places where a mark was spoilt on purpose.
 */
#include "mrc/comparison.h"

#include "base/streams/memory.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace TIFF;

// A layered page of light strokes on dark paper shows them only where the mask has them.
TEST(Comparison, LostStrokesAreDamageHoweverThinTheyAre) {
    constexpr std::uint32_t side = 128;
    COCRImage ink(8, 8, 8), paper(8, 8, 8), nothing(side, side, 1);
    std::ranges::fill(ink.pixels, 30);
    std::ranges::fill(paper.pixels, 240);
    for (const std::uint32_t width : {1, 2, 5}) {
        SCOPED_TRACE(width);
        COCRImage page(side, side, 8);
        // The side is a multiple of 16, so i % 16 is also the column modulo 16 and the strokes
        // stand upright.
        for (std::uint32_t i = 0; i < side * side; ++i) page.pixels[i] = i % 16 < width ? 240 : 30;
        const COCRImage strokes = Binarize(page, 128);
        EXPECT_TRUE(FindDamage(page, {strokes, ink, paper, {}}).empty());
        // The empty mask shows ink everywhere, so strokes of 240 come out as 30 and the whole page
        // is reported.
        EXPECT_EQ(FindDamage(page, {nothing, ink, paper, {}}),
                  (std::vector<CRegion>{{0, 0, static_cast<int>(side), static_cast<int>(side)}}));
    }
}

// The background mixes paper and field where a cell of it lies on their border.
TEST(Comparison, BlurredEdgesOfFieldsAreNoDamageButCount) {
    constexpr std::uint32_t side = 128, cell = 4;
    COCRImage page(side, side, 8), ink(8, 8, 8), paper(side / cell, side / cell, 8);
    for (std::uint32_t i = 0; i < side * side; ++i) page.pixels[i] = i / side % 32 < 18 ? 240 : 100;
    for (std::uint32_t i = 0; i < paper.pixels.size(); ++i) {
        const std::uint32_t row = i / (side / cell) % (32 / cell);
        paper.pixels[i] = row < 4 ? 240 : row > 4 ? 100 : 170;
    }
    const COCRImage nothing = Binarize(page, 0);
    EXPECT_TRUE(FindDamage(page, {nothing, ink, paper, {}}).empty());
    // Three rows in eight differ from the next one: 240 to 170, 170 to 100 and 100 to 240. The
    // very last row has no next, and 11 / 32 is still within the tolerance.
    EXPECT_NEAR(GetShareOfEdges(paper), 3 / 8.0, 0.05);
    EXPECT_EQ(GetShareOfEdges(ink), 0);
}

namespace {

// A page in one piece, as readers see it.
class CSeenPage final : public CCodedLayer {
public:
    explicit CSeenPage(const COCRImage& page) { m_samples->GetBuffer() = page.pixels; }
    [[nodiscard]] std::uint64_t GetSize() const override { return 0; }
    [[nodiscard]] BSE::CByteStreamPtr GetSampleStream() override { return m_samples; }

private:
    BSE::CObjectPtr<BSE::CBufferStream> m_samples = BSE::MakeObject<BSE::CBufferStream>();
};

// Rows of rings, 1 mm high at 300 dpi, with a gray opening as blurred figures have it. One has another.
COCRImage MakeRings(std::uint32_t scale, int opening, int other) {
    constexpr std::uint32_t side = 320;
    COCRImage page(side * scale, side * scale, 8);
    for (std::uint32_t i = 0; i < page.pixels.size(); ++i) {
        const std::uint32_t x = i % page.width / scale, y = i / page.width / scale;
        const bool isInk = x % 32 >= 10 && x % 32 < 22 && y % 32 >= 10 && y % 32 < 22;
        const bool isOpen = x % 32 >= 14 && x % 32 < 18 && y % 32 >= 14 && y % 32 < 18;
        page.pixels[i] = static_cast<unsigned char>(!isInk                       ? 240
                                                    : !isOpen                    ? 30
                                                    : x / 32 == 4 && y / 32 == 6 ? other
                                                                                 : opening);
    }
    return page;
}

} // namespace

// Coding makes the openings of all letters a little darker, which is no loss.
TEST(Comparison, FiguresWhoseOpeningsCloseAreLost) {
    const COCRImage scan = MakeRings(1, 180, 180);
    const CStrokes strokes(scan, 300);
    const CInk ink(scan, 300);
    COCRImage black(8, 8, 8), paper(8, 8, 8);
    std::ranges::fill(black.pixels, 30);
    std::ranges::fill(paper.pixels, 240);
    for (const bool isClosed : {false, true}) {
        SCOPED_TRACE(isClosed);
        const auto check = [&](const std::vector<CRegion>& lost, int scale) {
            // A failed assertion leaves only this lambda, but it does so before lost[0] is read
            // from an empty list.
            ASSERT_EQ(lost.size(), isClosed ? 1u : 0u);
            if (!isClosed) return;
            // The odd ring is in column 4 and row 6: 4 * 32 + 10 = 138 to 150 across, 6 * 32 + 10
            // = 202 to 214 down. The region may reach into neighbouring cells but not be wider
            // than three.
            EXPECT_TRUE(lost[0].left <= 138 * scale && lost[0].right >= 150 * scale);
            EXPECT_TRUE(lost[0].top <= 202 * scale && lost[0].bottom >= 214 * scale);
            EXPECT_LE(lost[0].GetWidth(), 96 * scale);
        };
        for (const int scale : {1, 2}) {
            const auto times = static_cast<std::uint32_t>(scale);
            // A closed opening is ink in the mask, so it shows 30 in place of 180, while the
            // others turn lighter, to 240.
            const COCRImage mask = Binarize(MakeRings(times, 240, isClosed ? 30 : 240), 128);
            check(FindLostWriting(strokes, ink, MakeRings(times, 180, 180), {mask, black, paper, {}}), scale);
        }
        CSeenPage whole(MakeRings(1, 170, isClosed ? 60 : 170));
        const auto lost = FindLostWriting(strokes, ink, scan, whole);
        ASSERT_TRUE(lost);
        check(*lost, 1);
    }
}

// The openings of small bold figures are nearly as dark as the hairlines of pale letters.
TEST(Comparison, OpeningsThatCloseCountAndHairlinesThatFadeDont) {
    const struct {
        int before, after;
        std::size_t places;
    } cases[] = {{150, 30, 1}, {120, 232, 0}};
    for (const auto& [before, after, places] : cases) {
        const COCRImage scan = MakeRings(1, 240, before), seen = MakeRings(1, 240, after);
        CChangedLetters letters(CInk(scan, 300), scan);
        // The page is fed in row by row from the top, and all of it before Find is called.
        for (std::size_t y = 0; y < seen.height; ++y) letters.AddRow(seen.GetRow(y));
        EXPECT_EQ(letters.Find().size(), places) << before << " to " << after;
    }
}
