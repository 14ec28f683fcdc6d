#include "mrc/comparison.h"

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
        for (std::uint32_t i = 0; i < side * side; ++i) page.pixels[i] = i % 16 < width ? 240 : 30;
        const COCRImage strokes = Binarize(page, 128);
        EXPECT_TRUE(FindDamage(page, {strokes, ink, paper, {}}).empty());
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
    EXPECT_NEAR(GetShareOfEdges(paper), 3 / 8.0, 0.05);
    EXPECT_EQ(GetShareOfEdges(ink), 0);
}
