#include "mrc/cutobjects.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace TIFF;

namespace {

constexpr std::uint32_t kScale = 4; // pixels of the page for each of the background
constexpr std::uint8_t kPaper = 240;

// A dark square on paper.
COCRImage MakeBackground(std::uint32_t left, std::uint32_t side) {
    COCRImage image(200, 200, 24);
    for (std::uint32_t y = 0; y < 200; ++y)
        for (std::uint32_t x = 0; x < 200; ++x)
            std::fill_n(image.GetRow(y) + x * 3, 3, x - left < side && y - left < side ? 30 : kPaper);
    return image;
}

} // namespace

TEST(CutObjects, AreHiddenAsAWholeUnlessTheyAreLarge) {
    const COCRImage page(200 * kScale, 200 * kScale, 24);
    const struct {
        const char* name;
        CRegion picture; // on the page
        std::uint32_t left, side;
        bool isCut;
    } cases[] = {
        {"nothing", {0, 0, 100, 100}, 50, 20, false},
        {"all of it", {190, 190, 300, 300}, 50, 20, false},
        {"a part of a large field", {220, 220, 250, 250}, 50, 20, false},
        {"large", {160, 160, 260, 260}, 50, 100, false},
        {"at the edge of the page", {60, 60, 130, 130}, 0, 20, true},
    };
    for (const auto& [name, picture, left, side, isCut] : cases) {
        SCOPED_TRACE(name);
        COCRImage background = MakeBackground(left, side);
        const std::vector<CRegion> objects = FindCutObjects({picture}, background, page);
        ASSERT_EQ(objects.size(), isCut ? 1 : 0);
        if (!isCut) continue;
        const auto first = static_cast<std::int32_t>(left * kScale),
                   last = static_cast<std::int32_t>((left + side) * kScale);
        EXPECT_LE(objects[0].left, first);
        EXPECT_LE(objects[0].top, first);
        EXPECT_GE(objects[0].right, last);
        EXPECT_GE(objects[0].bottom, last);
        RemoveObjects(objects, background, page);
        EXPECT_EQ(std::ranges::count(background.pixels, kPaper), std::ssize(background.pixels));
    }
}
