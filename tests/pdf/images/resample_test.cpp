/*
 * Shrinks pictures of noise with the filters and compares the result with slow but simple
 * calculations of the same means. Shrink and GetMean work it out in whole pixels and pack it at
 * the original depth, as CResampleFilter has to. For CBitonalResampleFilter the test weighs each
 * pixel by the area that lies in a box and allows for rounding. Other cases cut the data short and
 * expect the rows that can be had, followed by a failure.
 */
#include "pdf/images/bitonalresample.h"
#include "pdf/images/resample.h"
#include "tests/pdf/color/spaces.h"
#include "tests/pdf/images/pictures.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

using namespace PDF;

namespace {

// Both ranges exclude their second value and must hold at least one pixel, since the count is the
// divisor. The division rounds down, and the filter is compared with it exactly.
std::uint64_t GetMean(const CImageFormat& format, std::span<const unsigned char> samples, int component,
                      const std::pair<int, int>& columns, const std::pair<int, int>& rows) {
    std::uint64_t sum = 0;
    std::uint64_t count = 0;
    for (int y = rows.first; y < rows.second; ++y) {
        const unsigned char* row = samples.data() + format.GetRowSize() * static_cast<unsigned>(y);
        for (int x = columns.first; x < columns.second; ++x, ++count)
            sum += BSE::ReadSample(row, static_cast<unsigned>(x * format.GetNComponents() + component),
                                   static_cast<unsigned>(format.bitsPerComponent));
    }
    return sum / count;
}

std::vector<unsigned char> Shrink(const CImageFormat& format, std::span<const unsigned char> samples,
                                  int width, int height) {
    std::vector<unsigned char> packed;
    for (int y = 0; y < height; ++y) {
        // Starts again with each row, so that a row begins with a new byte and the unused bits at
        // its end are zero.
        int used = 0;
        const auto addBit = [&](std::uint64_t bit) {
            if (used++ % 8 == 0) packed.push_back(0);
            packed.back() |= static_cast<unsigned char>(bit << (7 - (used - 1) % 8));
        };
        for (int x = 0; x < width; ++x) {
            for (int i = 0; i < format.GetNComponents(); ++i) {
                // Edges are rounded down to whole pixels, so boxes may differ in size but leave no
                // gap: ten columns to three give 0 to 3, 3 to 6 and 6 to 10.
                const std::uint64_t mean =
                    GetMean(format, samples, i, {format.width * x / width, format.width * (x + 1) / width},
                            {format.height * y / height, format.height * (y + 1) / height});
                // The highest bit goes first, so a 16-bit mean comes out with its high byte in
                // front.
                for (int bit = format.bitsPerComponent; bit-- > 0;) addBit(mean >> bit & 1);
            }
        }
    }
    return packed;
}

} // namespace

TEST(Resample, GivesTheMeansOfBoxesAtEveryDepth) {
    SelectEngine("none");
    CColorSpaceCache cache;
    const std::string_view spaces[] = {
        "/DeviceGray", "/DeviceRGB", "/DeviceCMYK",
        "[/DeviceN[/A/B]/DeviceGray<</FunctionType 4/Domain[0 1 0 1]/Range[0 1]>>]"};
    // Sizes are rounded to the nearest pixel: 11 * 0.9 = 9.9 gives 10 rows and 7 * 0.34 = 2.38
    // gives 2. A factor of 2 doesn't enlarge, so 37 columns stay 37 while the rows still shrink.
    const struct {
        int width, height;
        double horizontal, vertical;
        int newWidth, newHeight;
    } sizes[] = {{100, 20, 0.5, 0.5, 50, 10},
                 {10, 7, 0.3, 0.34, 3, 2},
                 {37, 11, 2, 0.9, 37, 10},
                 {33, 9, 0.06, 0.99, 2, 9}};
    for (const std::string_view space : spaces) {
        for (const int bits : {1, 2, 4, 8, 16}) {
            for (const auto& size : sizes) {
                const CImageFormat format{cache.Get(Read(space)), bits, size.width, size.height};
                ASSERT_TRUE(format.colorSpace) << space;
                const CBytes samples = MakeNoise(format.GetRowSize() * static_cast<unsigned>(size.height));
                CResampleFilter filter(MakeSource(samples), format, size.horizontal, size.vertical);
                ASSERT_TRUE(filter.IsValid());
                EXPECT_EQ(filter.GetWidth(), size.newWidth);
                EXPECT_EQ(filter.GetHeight(), size.newHeight);
                const COutput output = ReadFilter(filter);
                EXPECT_EQ(output.samples, Shrink(format, samples, size.newWidth, size.newHeight))
                    << space << ", " << bits << " bits, width " << size.width;
                EXPECT_FALSE(output.hasFailed);
            }
        }
    }
}

TEST(Resample, RefusesWhatLeavesNoPictureAndFailsWhenRowsAreMissing) {
    CColorSpaceCache cache;
    const CImageFormat format{cache.GetDevice("DeviceGray"), 8, 8, 8};
    // 8 * 0.1 leaves less than one pixel, which is refused rather than rounded up.
    EXPECT_FALSE(CResampleFilter(MakeSource(MakeNoise(64)), format, 0.1, 1).IsValid());
    EXPECT_FALSE(CResampleFilter(MakeSource(MakeNoise(64)), format, 1, 0).IsValid());
    // Sixty bytes are seven rows and a half. The first three boxes of two rows are complete and
    // give 3 * 4 = 12 samples, the fourth is not.
    CResampleFilter filter(MakeSource(MakeNoise(60)), format, 0.5, 0.5);
    const COutput output = ReadFilter(filter);
    EXPECT_TRUE(output.hasFailed);
    EXPECT_EQ(output.samples.size(), 12u);
}

// Whole pixels in some boxes more than in others would make letters heavier.
TEST(Resample, CountsThePartOfABitThatLiesInABox) {
    CColorSpaceCache cache;
    for (const auto& [width, height, newWidth, newHeight] :
         {std::array{90, 60, 60, 40}, {37, 11, 20, 7}, {64, 64, 64, 3}, {9, 50, 2, 49}}) {
        const CImageFormat format{cache.GetDevice("DeviceGray"), 1, width, height};
        const CBytes samples = MakeNoise(format.GetRowSize() * static_cast<unsigned>(height));
        CBitonalResampleFilter filter(MakeSource(samples), format, newWidth, newHeight);
        const COutput output = ReadFilter(filter);
        // The result has one byte a pixel and no fill. The loop below relies on this size.
        ASSERT_EQ(std::ssize(output.samples), newWidth * newHeight);
        for (int i = 0; i < newWidth * newHeight; ++i) {
            // Box edges may cut through pixels: 90 columns to 60 make boxes 1.5 wide, and the
            // second one runs from 1.5 to 3. It takes half of pixel 1 and all of pixel 2.
            const double boxWidth = double{1} * width / newWidth, boxHeight = double{1} * height / newHeight;
            const double left = i % newWidth * boxWidth, top = i / newWidth * boxHeight;
            double white = 0;
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const double across = std::min(x + 1.0, left + boxWidth) - std::max<double>(x, left);
                    const double down = std::min(y + 1.0, top + boxHeight) - std::max<double>(y, top);
                    // Both have to be tested, as two negative overlaps would multiply to a
                    // positive area.
                    if (across > 0 && down > 0)
                        white += across * down *
                                 BSE::ReadSample(&samples[format.GetRowSize() * static_cast<unsigned>(y)],
                                                 static_cast<unsigned>(x), 1);
                }
            // Rounding to a whole byte is off by half at most; the rest of the tolerance is for
            // floating point.
            EXPECT_NEAR(output.samples[static_cast<std::size_t>(i)], white / boxWidth / boxHeight * 255,
                        0.51);
        }
    }
    const CImageFormat format{cache.GetDevice("DeviceGray"), 1, 8, 8};
    // A row is one byte here, so with seven bytes the last row is missing.
    CBitonalResampleFilter filter(MakeSource(MakeNoise(7)), format, 4, 4);
    EXPECT_TRUE(ReadFilter(filter).hasFailed);
}
