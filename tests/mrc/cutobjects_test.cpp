/*
 * Checks how dark objects that a picture covers only in part are found in a background and painted
 * over. The picture's region is given in pixels of the page, and FindCutObjects answers in the
 * same units, which RemoveObjects then takes together with the background. ToPage converts
 * positions in the background, so that the two can be compared.
 */
#include "mrc/cutobjects.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace TIFF;

namespace {

constexpr std::uint32_t kSide = 200;      // of the background
constexpr std::uint32_t kPageSide = 2481; // hardly ever a whole number of pixels for each of the background
constexpr std::uint8_t kPaper = 240;

// A dark square on paper.
COCRImage MakeBackground(std::uint32_t first, std::uint32_t side) {
    COCRImage image(kSide, kSide, 24);
    // Positions are unsigned, so x - first wraps to a huge number left of the square, and one
    // comparison checks both ends.
    for (std::uint32_t y = 0; y < kSide; ++y)
        for (std::uint32_t x = 0; x < kSide; ++x)
            std::fill_n(image.GetRow(y) + x * 3, 3, x - first < side && y - first < side ? 30 : kPaper);
    return image;
}

// Rounds down: 50 becomes 50 * 2481 / 200 = 620.
std::int32_t ToPage(std::uint32_t position) {
    return static_cast<std::int32_t>(position * kPageSide / kSide);
}

} // namespace

TEST(CutObjects, AreHiddenAsAWholeUnlessTheyAreLarge) {
    const COCRImage page(kPageSide, kPageSide, 24);
    const struct {
        const char* name;
        std::uint32_t pictureFirst, pictureLast; // in the background, both ways
        std::uint32_t first, side;               // of the square
        bool isCut;
    } cases[] = {
        {"its corner", 40, 65, 50, 20, true},
        {"at the edge of the page", 15, 33, 0, 20, true},
        {"nothing", 0, 25, 50, 20, false},
        {"all of it", 47, 75, 50, 20, false},
        {"a part of a large field", 55, 62, 50, 20, false},
        {"too much", 40, 65, 50, 100, false},
    };
    for (const auto& [name, pictureFirst, pictureLast, first, side, isCut] : cases) {
        SCOPED_TRACE(name);
        COCRImage background = MakeBackground(first, side);
        const std::int32_t from = ToPage(pictureFirst), to = ToPage(pictureLast);
        const std::vector<CRegion> objects = FindCutObjects({{from, from, to, to}}, background, page);
        ASSERT_EQ(objects.size(), isCut ? 1 : 0);
        if (!isCut) continue;

        // The region has to take in the whole square, also what lies beyond the picture: 620 to
        // 868 for a square from 50 to 70.
        const auto& [left, top, right, bottom] = objects[0];
        EXPECT_LE(std::max(left, top), ToPage(first));
        EXPECT_GE(std::min(right, bottom), ToPage(first + side));
        RemoveObjects(objects, background, page);
        EXPECT_EQ(std::ranges::count(background.pixels, kPaper), std::ssize(background.pixels));
        // What the picture doesn't hide stays.
        COCRImage pattern(kSide, kSide, 24);
        for (std::size_t i = 0; i < pattern.pixels.size(); ++i)
            pattern.pixels[i] = static_cast<unsigned char>(i * 97 % 251);
        const COCRImage before = pattern;
        RemoveObjects(objects, pattern, page);
        for (std::uint32_t x = 0; x < kSide; ++x) {
            // A pixel counts as hidden only if its whole span on the page lies within the region.
            // One that the border cuts must keep its value.
            const bool isHidden = ToPage(x) >= left && ToPage(x + 1) <= right;
            EXPECT_TRUE(isHidden ||
                        std::equal(pattern.GetRow(first) + x * 3, pattern.GetRow(first) + x * 3 + 3,
                                   before.GetRow(first) + x * 3))
                << x;
        }
    }
}
