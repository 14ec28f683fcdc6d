/*
 * Tests how SplitColors and SplitPage part a page into a coarse foreground and background by means
 * of a mask with one bit per pixel, in which a set bit means paper. Each test paints a small page,
 * makes a mask for it and splits it at a given number of pixels per cell. The layers are then
 * compared with a plain resampling, with the page itself or with a limit on their tones.
 */
#include "base/streams/memory.h"
#include "mrc/layers.h"
#include "mrc/segmentation.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>

using namespace TIFF;

namespace {

CResampleFilter::SGeometry MakeGeometry(const COCRImage& page, double scale) {
    CImageFormat format;
    format.width = page.width;
    format.height = page.height;
    format.bitsPerSample = 8;
    // Gives 1 for grey and 3 for colour. A mask would give 0, so only pages belong here.
    format.samplesPerPixel = static_cast<std::uint16_t>(page.bitsPerPixel / 8);
    return {format, scale};
}

} // namespace

// On a page that is all paper nothing is left out, so that its background is the page made smaller.
TEST(Segmentation, CellsOfAnySizeAreTheMeanOfTheirPixels) {
    struct CCase {
        std::uint32_t width, height;
        double scale;
    };
    for (const std::uint32_t samples : {1u, 3u})
        for (const CCase& test : {CCase{3, 5, 1}, {61, 83, 4.3}, {64, 40, 17}, {300, 1100, 290}}) {
            SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << " x " << samples);
            COCRImage page(test.width, test.height, 8 * samples), paper(test.width, test.height, 1);
            for (std::size_t i = 0; i < page.pixels.size(); ++i)
                page.pixels[i] = static_cast<unsigned char>(255 - i * i % 23);
            const CResampleFilter::SGeometry geometry = MakeGeometry(page, test.scale);

            CResampleFilter filter(BSE::MakeObject<BSE::CMemoryStream>(page.pixels), geometry);
            std::vector<unsigned char> expected(std::size_t{geometry.width} * geometry.height * samples);
            ASSERT_EQ(filter.ReadAll(expected.data(), expected.size()), expected.size());
            EXPECT_EQ(SplitColors(page, Invert(paper), geometry).background.pixels, expected);
        }
}

// A scanner's blur darkens every pixel between them, though the mask counts these as paper.
TEST(Segmentation, PaperBetweenSmallLettersIsAsLightAsAroundThem) {
    COCRImage page(120, 60, 8);
    for (std::uint32_t y = 0; y < page.height; ++y)
        for (std::uint32_t x = 0; x < page.width; ++x) {
            constexpr std::array<unsigned char, 7> strokes{30, 30, 30, 150, 220, 220, 150};
            const bool isText = y >= 24 && y < 33 && x >= 20 && x < 100;
            page.GetRow(y)[x] = isText ? strokes[x % strokes.size()] : 240;
        }
    // A cell is 200 / 70, or about 2.9, pixels wide, less than the 7 from stroke to stroke, so
    // some cells hold hardly more than a blurred gap. The gap's own tone is 220 at best, which the
    // limit of 235 rules out.
    const COCRImage background =
        SplitColors(page, Binarize(page, 100), MakeGeometry(page, 200.0 / 70)).background;
    EXPECT_GE(*std::ranges::min_element(background.pixels), 235);
}

// In the colour of its core, a blurred stroke would be heavier than it was.
TEST(Segmentation, BlurredTextIsAsDarkAsOnThePage) {
    constexpr std::array<unsigned char, 8> stroke{240, 240, 200, 90, 30, 90, 200, 240};
    COCRImage page(400, 400, 8);
    double seen = 0, drawn = 0;
    for (std::size_t i = 0; i < page.pixels.size(); ++i)
        seen += page.pixels[i] = stroke[i % page.width % stroke.size()];
    const COCRImage mask = Binarize(page, 150);
    const auto [foreground, background] = SplitColors(page, mask, MakeGeometry(page, 4));
    for (std::uint32_t y = 0; y < page.height; ++y)
        for (std::uint32_t x = 0; x < page.width; ++x) {
            const bool isLight = (mask.GetRow(y)[x / 8] >> (7 - x % 8) & 1) != 0;
            drawn += (isLight ? background : foreground).GetRow(y / 4)[x / 4];
        }
    const auto pixels = static_cast<double>(page.pixels.size());
    // The strokes have a mean of 1330 / 8 = 166.25, and the page put together from both layers may
    // differ from that by one grey level.
    EXPECT_NEAR(drawn / pixels, seen / pixels, 1);
}

// Noise would cost more than all that can be seen of the ink.
TEST(Segmentation, InkIsEvenInSpiteOfNoise) {
    COCRImage page(400, 400, 24);
    // Ink fills the left 300 pixels. Each cell of 4 x 4 pixels has one tone of 60, 75 or 90, and
    // three neighbours in a row have all three, with a mean of 75.
    for (std::uint32_t y = 0; y < page.height; ++y)
        for (std::size_t i = 0; i < page.GetRowSize(); ++i)
            page.GetRow(y)[i] =
                static_cast<unsigned char>(i < 900 ? 60 + (i / 12 * 7 + y / 4 * 5) % 3 * 15 : 250);
    const COCRImage ink = SplitColors(page, Binarize(page, 150), MakeGeometry(page, 4)).foreground;
    // The outermost cells and those near the end of the ink, at sample 225, are left out. A cell
    // that kept its own 60 or 90 would miss the tolerance of 5.
    for (std::uint32_t y = 1; y < 99; ++y)
        for (std::size_t i = 3; i < 200; ++i) ASSERT_NEAR(ink.GetRow(y)[i], 75, 5) << i << ' ' << y;
}

// The letters would go on behind the picture and show beside it, for there they count as paper.
TEST(Segmentation, PaperIsLightWhereAPictureCutsLetters) {
    COCRImage page(400, 400, 8);
    for (std::uint32_t y = 0; y < page.height; ++y)
        for (std::uint32_t x = 0; x < page.width; ++x)
            page.GetRow(y)[x] = x % 12 < 4 && y % 12 < 4 ? 20 : 240;
    const CRegion picture{100, 100, 300, 300};
    COCRImage mask = Binarize(page, 150);
    for (std::int32_t y = picture.top; y < picture.bottom; ++y)
        for (std::int32_t x = picture.left; x < picture.right; ++x)
            mask.GetRow(static_cast<std::size_t>(y))[x / 8] |= static_cast<unsigned char>(0x80 >> x % 8);
    // Letters 4 pixels wide at multiples of 12 fill whole cells here, so a background that took
    // the picture's pixels for paper would have cells of 20.
    const CPageLayers layers = SplitPage(page, {mask, {picture}}, MakeGeometry(page, 4));
    EXPECT_GE(*std::ranges::min_element(layers.background.pixels), 150);
}
