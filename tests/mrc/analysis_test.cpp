#include "base/streams/memory.h"
#include "imaging/tiff/document.h"
#include "mrc/analysis/blockstatistics.h"
#include "mrc/analysis/internalengine.h"
#include "mrc/analysis/photographs.h"
#include "mrc/analysis/pictureregions.h"
#include "mrc/analysis/processor.h"
#include "mrc/analysis/resultxml.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <random>

namespace TIFF {

void PrintTo(const CRegion& region, std::ostream* to) {
    *to << region.left << ' ' << region.top << ' ' << region.right << ' ' << region.bottom;
}

namespace {

using CShade = std::function<double(int x, int y)>; // from 0 to 255

// Draws gray or colour pages with some noise; `tint` weakens the blue.
COCRImage DrawPage(int width, int height, std::uint32_t bits, double tint, const CShade& shade) {
    COCRImage page(static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height), bits);
    std::minstd_rand random(1);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (std::uint32_t channel = 0; channel < bits / 8; ++channel) {
                const double noise = static_cast<double>(random() % 9) - 4;
                const double value = shade(x, y) * (channel == 2 ? tint : 1) + noise;
                page.GetRow(static_cast<std::size_t>(y))[static_cast<std::size_t>(x) * bits / 8 + channel] =
                    static_cast<unsigned char>(std::clamp(value, 0.0, 255.0));
            }
    return page;
}

bool GetBit(const COCRImage& mask, int x, int y) {
    return mask.GetRow(static_cast<std::size_t>(y))[x / 8] >> (7 - x % 8) & 1;
}

bool FindPictures(CInternalEngine& engine, const COCRImage& page) {
    return engine.SetParameters("RecognizePictures=true;") && engine.SetPage(page) && engine.Recognize();
}

// Lines of slanted strokes, three pixels wide.
bool IsStroke(int x, int y) {
    return y % 60 >= 12 && y % 60 < 34 && (x + y / 4) % 11 < 3;
}

TEST(Analysis, MaskHoldsTextOfEveryShadeOnShadedPaper) {
    const auto paper = [](int x, int) { return 250 - 90.0 * x / 800; };
    // Three paragraphs, from black to a gray that is hardly darker than the paper.
    const auto ink = [&](int x, int y) { return paper(x, y) * (y < 240 ? 0.1 : y < 480 ? 0.6 : 0.88); };
    const auto shade = [&](int x, int y) { return IsStroke(x, y) ? ink(x, y) : paper(x, y); };
    for (const std::uint32_t bits : {8u, 24u}) {
        const COCRImage page = DrawPage(803, 725, bits, 0.9, shade);
        CInternalEngine engine;
        ASSERT_TRUE(FindPictures(engine, page));
        EXPECT_TRUE(engine.GetResult().pictures.empty());
        ASSERT_TRUE(engine.GetMask());
        int wrong = 0;
        for (int y = 0; y < 725; ++y)
            for (int x = 0; x < 803; ++x) wrong += GetBit(*engine.GetMask(), x, y) == IsStroke(x, y);
        EXPECT_LT(wrong, 803 * 725 / 1000) << bits;
    }
}

TEST(Analysis, MaskHoldsFaintTextBetweenBlackLines) {
    const auto isInk = [](int x, int y) { return y % 40 < 26 && (x + y / 4) % 17 < 4; };
    const auto shade = [&](int x, int y) { return !isInk(x, y) ? 248.0 : y / 40 % 2 == 0 ? 25.0 : 210.0; };
    CInternalEngine engine;
    const COCRImage page = DrawPage(800, 640, 8, 1, shade);
    ASSERT_TRUE(engine.SetPage(page) && engine.Recognize());
    int lost = 0;
    for (int y = 0; y < 640; ++y)
        for (int x = 0; x < 800; ++x) lost += isInk(x, y) && GetBit(*engine.GetMask(), x, y);
    EXPECT_LT(lost, 800 * 640 / 1000);
}

// On a page that lies a little askew.
TEST(Analysis, MaskHoldsFaintRulesBesideBlackText) {
    const auto isRule = [](int x, int y) { return (y + x / 100) % 60 / 2 == 26; };
    const auto shade = [&](int x, int y) { return isRule(x, y) ? 195.0 : IsStroke(x, y) ? 25.0 : 245.0; };
    CInternalEngine engine;
    const COCRImage page = DrawPage(800, 640, 24, 1, shade);
    ASSERT_TRUE(engine.SetPage(page) && engine.Recognize());
    int lost = 0, pixels = 0;
    for (int y = 0; y < 640; ++y)
        for (int x = 0; x < 800; ++x) {
            pixels += isRule(x, y);
            lost += isRule(x, y) && GetBit(*engine.GetMask(), x, y);
        }
    EXPECT_LT(lost, pixels / 50);
}

// Heavy stems, joined by a hairline or parted by a gap as narrow, all as blurred as a scanner leaves them.
TEST(Analysis, MaskHoldsHairlinesAndNarrowGaps) {
    const auto cover = [](int position, double from, double to) {
        return (std::erf((position + 0.5 - from) / 1.5) - std::erf((position + 0.5 - to) / 1.5)) / 2;
    };
    const auto shade = [&](int pageX, int pageY) {
        const int x = pageX % 32, y = pageY % 40;
        const double stems = cover(x, 3, 9) + cover(x, 16, 21.7) + cover(x, 23.3, 29);
        return 245 - 220 * (stems * cover(y, 6, 34) + cover(x, 9, 16) * cover(y, 19.85, 21.15));
    };
    CInternalEngine engine;
    const COCRImage page = DrawPage(320, 320, 8, 1, shade);
    ASSERT_TRUE(engine.SetPage(page) && engine.Recognize());
    int broken = 0, closed = 0;
    for (int y = 20; y < 320; y += 40)
        for (int x = 0; x < 320; x += 32) {
            broken += GetBit(*engine.GetMask(), x + 12, y);
            closed += !GetBit(*engine.GetMask(), x + 22, y);
        }
    EXPECT_EQ(broken, 0);
    EXPECT_EQ(closed, 0);
}

// JPEG leaves ripples in each of its blocks that has ink. On a page of twice the size, those reach farther
// than the blocks in which it is searched.
TEST(Analysis, MaskHoldsDotsButNoRipplesBesideText) {
    const auto isDot = [](int x, int y) {
        return x % 64 >= 44 && x % 64 < 48 && y % 64 >= 27 && y % 64 < 31;
    };
    const auto isInk = [&](int x, int y) {
        return (x % 64 < 28 && y % 64 < 20 && x % 12 < 4) || isDot(x, y);
    };
    const auto shade = [&](int x, int y) {
        const bool hasRipples = x % 64 < 32 && y % 64 < 32;
        const double ripple = hasRipples ? 13 * std::cos(x * 0.9) * std::cos(y * 0.9) : 0;
        return isDot(x, y) ? 90.0 : isInk(x, y) ? 25.0 : 238 + ripple;
    };
    CInternalEngine engine;
    const COCRImage page = DrawPage(640, 640, 8, 1, shade);
    ASSERT_TRUE(engine.SetPage(page) && engine.Recognize());
    int wrong = 0;
    for (int y = 0; y < 640; ++y)
        for (int x = 0; x < 640; ++x) wrong += GetBit(*engine.GetMask(), x, y) == isInk(x, y);
    EXPECT_LT(wrong, 640 * 640 / 1000);
}

// Bars, tinted rows of a table, and bars with white text, between black lines on paper. Some are framed.
TEST(Analysis, MaskHoldsTextOnDarkGrounds) {
    struct CCase {
        double ink, bar;
        bool isFramed = false;
    };
    for (const auto& [ink, bar, isFramed] :
         {CCase{20, 60}, {20, 120}, {60, 130}, {20, 200}, {110, 170}, {250, 40}, {250, 110, true}}) {
        SCOPED_TRACE(testing::Message() << ink << " on " << bar);
        const auto isBar = [](int x, int y) { return y % 120 >= 50 && y % 120 < 104 && x >= 60 && x < 740; };
        const auto isInk = [](int x, int y) {
            return y % 60 >= 4 && y % 60 < 30 && x >= 100 && x < 600 && x % 180 < 150 && (x + y / 4) % 14 < 4;
        };
        const auto isFrame = [&, isFramed = isFramed](int x, int y) {
            return isFramed && isBar(x, y) && !(isBar(x - 3, y - 3) && isBar(x + 3, y + 3));
        };
        const auto shade = [&, ink = ink, bar = bar](int x, int y) {
            if (isFrame(x, y)) return 20.0;
            return isBar(x, y) ? (isInk(x, y) ? ink : bar) : isInk(x, y) ? 20.0 : 250.0;
        };
        CInternalEngine engine;
        const COCRImage page = DrawPage(800, 720, 8, 1, shade);
        ASSERT_TRUE(engine.SetPage(page) && engine.Recognize());
        int wrong = 0;
        for (int y = 0; y < 720; ++y)
            for (int x = 0; x < 600; ++x) { // an empty field may belong to either layer
                const bool isDark = isInk(x, y) != (ink > bar && isBar(x, y));
                wrong += GetBit(*engine.GetMask(), x, y) == isDark;
            }
        EXPECT_LT(wrong, 800 * 720 / 500);
    }
}

TEST(Analysis, MaskOfTheSmallestPages) {
    for (const auto& [width, height] : {std::pair(9, 1), {8, 100}, {100, 8}, {9, 9}, {17, 3}}) {
        const auto shade = [](int x, int y) { return (x + y) % 2 ? 240.0 : 20.0; };
        const COCRImage page = DrawPage(width, height, 8, 1, shade);
        CInternalEngine engine;
        ASSERT_TRUE(engine.SetPage(page) && engine.Recognize());
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) EXPECT_EQ(GetBit(*engine.GetMask(), x, y), (x + y) % 2 == 1);
    }
}

TEST(Analysis, TheFastSplitOfABlockIsThePlainOne) {
    std::minstd_rand random(3);
    std::vector<CBlockValues> blocks(20005);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        const auto range = 1 + random() % (i % 2 ? 255 : 6); // few values make many ties
        for (std::uint8_t& value : blocks[i])
            value = static_cast<std::uint8_t>(random() % range + i % 3 * (random() % 2));
    }
    std::vector<CBlockValues> sorted = blocks;
    const std::vector<COtsuSplit> splits = SortAndSplit(sorted);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        std::ranges::sort(blocks[i]);
        ASSERT_EQ(sorted[i], blocks[i]);
        const COtsuSplit plain = FindOtsuSplitStepByStep(sorted[i]);
        ASSERT_EQ(splits[i].index, plain.index);
        ASSERT_NEAR(splits[i].variance, plain.variance, 1e-9);
    }
}

TEST(Analysis, FindsPhotographsToThePixel) {
    // The second one reaches the corner of the page.
    const std::vector<CRegion> photos = {{203, 101, 530, 397}, {605, 333, 800, 700}};
    std::minstd_rand random(7);
    std::vector<double> texture(200 * 200);
    for (double& value : texture) value = 60 + static_cast<double>(random() % 120);
    const auto shade = [&](int x, int y) {
        for (const CRegion& photo : photos)
            if (x >= photo.left && x < photo.right && y >= photo.top && y < photo.bottom)
                return texture[static_cast<std::size_t>(y / 4 * 200 + x / 4)];
        return y > 420 && x < 560 && IsStroke(x, y) ? 30.0 : 245.0;
    };
    for (const std::uint32_t bits : {24, 8}) {
        SCOPED_TRACE(bits);
        const std::vector<CRegion> found = FindPictureRegions(DrawPage(800, 700, bits, 0.9, shade));
        ASSERT_EQ(found.size(), 2u);
        for (std::size_t i = 0; i < 2; ++i) {
            EXPECT_NEAR(found[i].left, photos[i].left, 2);
            EXPECT_NEAR(found[i].top, photos[i].top, 2);
            EXPECT_NEAR(found[i].right, photos[i].right, 2);
            EXPECT_NEAR(found[i].bottom, photos[i].bottom, 2);
        }
    }
}

// Beside a panel that is just as dark. The second one shows snow.
TEST(Analysis, FindsSmoothPhotographsOfLittleContrast) {
    for (const auto& [paper, photo] : {std::pair(210.0, 140.0), {248.0, 221.0}}) {
        const auto shade = [paper = paper, photo = photo](int x, int y) {
            if (y < 100 || y >= 400) return paper;
            if (x >= 100 && x < 350) return photo + 9 * std::sin(x / 40.0) * std::cos(y / 50.0);
            return x >= 450 && x < 700 ? photo : paper;
        };
        for (const std::uint32_t bits : {24u, 8u}) {
            const COCRImage page = DrawPage(800, 500, bits, 1, shade);
            CInternalEngine engine;
            ASSERT_TRUE(FindPictures(engine, page));
            ASSERT_EQ(engine.GetResult().pictures.size(), 1u) << photo << ' ' << bits;
            EXPECT_NEAR(engine.GetResult().pictures[0].left, 100, 20);
            EXPECT_NEAR(engine.GetResult().pictures[0].right, 350, 20);
        }
    }
}

// Somebody's head was before the lamp.
TEST(Analysis, TakesNoShadowForAPhotograph) {
    const auto shade = [](int x, int y) {
        const double distance = std::hypot(x - 450, y - 380) / 160;
        return (IsStroke(x, y) ? 40 : 240) * (1 - 0.25 * std::exp(-distance * distance));
    };
    for (const std::uint32_t bits : {24u, 8u}) {
        const COCRImage page = DrawPage(900, 800, bits, 0.9, shade);
        CInternalEngine engine;
        ASSERT_TRUE(FindPictures(engine, page));
        EXPECT_TRUE(engine.GetResult().pictures.empty()) << bits;
    }
}

// Its own light parts begin gently, too.
TEST(Analysis, FindsPhotographsThatFillThePage) {
    const auto shade = [](int x, int y) {
        return 130 + 115 * std::pow(std::sin(x / 90.0) * std::cos(y / 110.0), 4);
    };
    CInternalEngine engine;
    const COCRImage page = DrawPage(600, 500, 24, 0.9, shade);
    ASSERT_TRUE(FindPictures(engine, page));
    ASSERT_EQ(engine.GetResult().pictures.size(), 1u);
    EXPECT_GT(engine.GetResult().pictures[0].GetWidth(), 500);
}

// A house in the evening sun: its wall gets lighter by one level in ten pixels.
TEST(Analysis, FindsLargePhotographsOfGentleTones) {
    const auto shade = [](int x, int y) {
        if (x < 100 || x >= 900 || y < 100 || y >= 700) return 245.0;
        return x % 200 < 70 && y % 150 < 60 ? 60.0 : 100 + x / 10.0;
    };
    for (const std::uint32_t bits : {24u, 8u}) {
        const COCRImage page = DrawPage(1000, 800, bits, 1, shade);
        CInternalEngine engine;
        ASSERT_TRUE(FindPictures(engine, page));
        ASSERT_EQ(engine.GetResult().pictures.size(), 1u) << bits;
        EXPECT_NEAR(engine.GetResult().pictures[0].GetWidth(), 800, 20);
        EXPECT_NEAR(engine.GetResult().pictures[0].GetHeight(), 600, 20);
    }
}

// Cells of many tones, each with some text, are no photograph, but hold one.
TEST(Analysis, FindsPhotographsInTablesOfManyTones) {
    const auto shade = [](int x, int y) {
        if (x < 40 || x >= 760 || y < 40 || y >= 760) return 250.0;
        if (x >= 300 && x < 500 && y >= 280 && y < 520)
            return 130 + 50 * std::sin(x / 9.0) * std::cos(y / 13.0) + 20 * std::sin(x * y / 900.0);
        if (x % 120 < 3 || y % 60 < 3) return 60.0;
        const double cell = 110 + (x / 120 * 37 + y / 60 * 53) % 90;
        return IsStroke(x, y) && x % 120 >= 20 && x % 120 < 90 ? 20.0 : cell;
    };
    for (const std::uint32_t bits : {24u, 8u}) {
        const COCRImage page = DrawPage(800, 800, bits, 0.9, shade);
        CInternalEngine engine;
        ASSERT_TRUE(FindPictures(engine, page));
        ASSERT_EQ(engine.GetResult().pictures.size(), 1u) << bits;
        const CRegion& photo = engine.GetResult().pictures[0];
        EXPECT_NEAR(photo.left, 280, 40);
        EXPECT_NEAR(photo.top, 260, 40);
        EXPECT_NEAR(photo.right, 520, 40);
        EXPECT_NEAR(photo.bottom, 540, 40);

        ASSERT_TRUE(engine.SetParameters("RecognizeDrawings=true"));
        ASSERT_TRUE(FindPictures(engine, page));
        ASSERT_EQ(engine.GetResult().pictures.size(), 1u) << bits;
        EXPECT_GT(engine.GetResult().pictures[0].GetWidth(), 700);
    }
}

// Black dots on paper, at 45 degrees, whose size tells the tone.
double DrawDots(int x, int y, double distance, double tone) {
    const double step = 2 * std::acos(-1) / distance / std::sqrt(2);
    const double height = std::cos((x + y) * step) + std::cos((x - y) * step);
    return std::clamp(128 + 250 * (tone - 0.5) - 60 * height, 30.0, 235.0);
}

// Beside text.
TEST(Analysis, FindsPhotographsOfPrintedDotsAsAWhole) {
    const auto getTone = [](int x, int y) { return 0.5 + 0.3 * std::sin(x / 60.0) * std::cos(y / 80.0); };
    for (const double distance : {4.0, 5.3, 7.0, 10.0})
        for (const std::uint32_t bits : {24u, 8u}) {
            SCOPED_TRACE(testing::Message() << distance << " pixels, " << bits << " bits");
            const auto shade = [&](int x, int y) {
                if (x >= 300 && x < 700 && y >= 100 && y < 500)
                    return DrawDots(x, y, distance, getTone(x, y));
                return x < 260 && IsStroke(x, y) ? 30.0 : 235.0;
            };
            const COCRImage page = DrawPage(800, 600, bits, 0.9, shade);
            CInternalEngine engine;
            ASSERT_TRUE(FindPictures(engine, page));
            ASSERT_EQ(engine.GetResult().pictures.size(), 1u);
            const CRegion& photo = engine.GetResult().pictures[0];
            EXPECT_NEAR(photo.left, 300, 20);
            EXPECT_NEAR(photo.top, 100, 20);
            EXPECT_NEAR(photo.right, 700, 20);
            EXPECT_NEAR(photo.bottom, 500, 20);
        }
}

TEST(Analysis, TellsContinuousTonesFromDrawingsAndPrintedDots) {
    const auto getTone = [](int x, int y) { return 0.5 + 0.4 * std::sin(x / 30.0) * std::cos(y / 40.0); };
    const struct {
        const char* name;
        CShade shade;
        bool isContinuous;
    } cases[] = {
        {"a photograph", [&](int x, int y) { return 250 * getTone(x, y) + (x % 50 < 3 ? 60 : 0); }, true},
        {"a map with shaded hills",
         [&](int x, int y) { return std::fmod(20 * getTone(x, y), 1) < 0.2 ? 90 : 200 + 50 * getTone(x, y); },
         false},
        {"dots", [&](int x, int y) { return DrawDots(x, y, 7, getTone(x, y)); }, false},
    };
    for (const auto& [name, shade, isContinuous] : cases)
        for (const std::uint32_t bits : {24u, 8u}) {
            const CRegion region{10, 10, 390, 290};
            EXPECT_EQ(AreContinuousTones(DrawPage(400, 300, bits, 0.9, shade), {&region, 1}), isContinuous)
                << name;
        }
}

// Too small to be found by anything but its texture.
TEST(Analysis, TheMaskLeavesOutSmallPhotographs) {
    std::minstd_rand random(7);
    std::vector<double> texture(20 * 20);
    for (double& value : texture) value = 60 + static_cast<double>(random() % 120);
    const auto shade = [&](int x, int y) {
        const bool isPhoto = x >= 200 && x < 280 && y >= 104 && y < 184;
        return isPhoto ? texture[static_cast<std::size_t>((y - 104) / 4 * 20 + (x - 200) / 4)] : 245.0;
    };
    for (const std::uint32_t bits : {24u, 8u}) {
        const COCRImage page = DrawPage(400, 300, bits, 0.9, shade);
        CInternalEngine engine;
        ASSERT_TRUE(FindPictures(engine, page));
        EXPECT_EQ(engine.GetResult().pictures.size(), 1u) << bits;
        int dark = 0;
        for (int y = 108; y < 180; ++y)
            for (int x = 204; x < 276; ++x) dark += !GetBit(*engine.GetMask(), x, y);
        EXPECT_EQ(dark, 0) << bits;
    }
}

TEST(Analysis, RegionsThatTouchBecomeOne) {
    // The last one joins the first two, which together reach the third.
    std::vector<CRegion> regions = {
        {0, 0, 10, 10}, {30, 0, 40, 40}, {5, 38, 28, 50}, {50, 0, 60, 9}, {10, 5, 30, 6}};
    MergeRegions(regions);
    EXPECT_EQ(regions, (std::vector<CRegion>{{0, 0, 40, 50}, {50, 0, 60, 9}}));
}

TEST(Analysis, BlankPages) {
    const auto specks = [](int count) {
        return [count](int x, int y) {
            const bool isSpeck = x >= 160 && x < 160 + 40 * count && x % 40 < 4 && y / 4 == 100;
            return isSpeck ? 0.0 : 230.0;
        };
    };
    const struct {
        std::uint32_t bits;
        CShade shade;
        bool isBlank;
    } cases[] = {
        {24, specks(0), true},
        {24, specks(12), true}, // one block in 500 may have some
        {8, specks(13), false},
        {8, [](int x, int y) { return x < 60 || y > 740 ? 0.0 : 230.0; }, true}, // shadows of the scanner
        {24, [](int x, int y) { return IsStroke(x, y) ? 30.0 : 230.0; }, false},
    };
    for (const auto& [bits, shade, isBlank] : cases) {
        const COCRImage page = DrawPage(800, 800, bits, 1, shade);
        CInternalEngine engine;
        ASSERT_TRUE(engine.SetParameters("RecognizeBlankPages=true,DisableMaskEmbedding=true"));
        ASSERT_TRUE(engine.SetPage(page) && engine.Recognize());
        EXPECT_EQ(engine.GetResult().isBlank, isBlank) << bits;
        EXPECT_FALSE(engine.GetMask());
    }
}

TEST(Analysis, ResultsSurviveAsXml) {
    COCRPage page;
    page.description = {2480, 3508, 300, 299.5, 0, 0, "page <1>.tif"};
    page.result.isBlank = true;
    page.result.pictures = {{10, 20, 110, 70}, {0, 0, 2480, 3508}};
    const std::uint32_t bold = COCRText::Bold, both = COCRText::Bold | COCRText::Underline;
    const auto sans = COCRText::Family::Sans, serif = COCRText::Family::Serif;
    page.result.texts = {
        {11.5, "Times", serif, both, 35, 0, {10, 20, 110, 40}, "a & b"},
        {9, "Arial", sans, bold, 500, 90, {200, 300, 220, 400}, "upwards"},
        {9, "Arial", sans, both, 600, 270, {700, 300, 720, 400}, "downwards"},
        {9, "Arial", sans, bold, 700, 180, {700, 600, 900, 620}, "upside \u00e4own"},
        {11, "BarcodeHex", COCRText::Family::Mono, COCRText::Barcode, 99, 0, {1, 2, 50, 99}, "0A"}};
    XML::CDocument document;
    const std::string text = XML::Serialize(WriteXml(document, page));
    BSE::CMemoryStream stream(std::span(reinterpret_cast<const unsigned char*>(text.data()), text.size()));
    COCRPage read;
    ASSERT_TRUE(LoadXml(stream, read)) << text;
    EXPECT_EQ(read.description.width, 2480u);
    EXPECT_EQ(read.description.resolutionY, 299.5);
    EXPECT_EQ(read.description.imageName, page.description.imageName);
    EXPECT_TRUE(read.result.isBlank);
    EXPECT_EQ(read.result.pictures, page.result.pictures);
    ASSERT_EQ(read.result.texts.size(), page.result.texts.size());
    for (std::size_t i = 0; i < read.result.texts.size(); ++i) {
        const COCRText &a = read.result.texts[i], &b = page.result.texts[i];
        EXPECT_EQ(a.text, b.text);
        EXPECT_EQ(a.box, b.box) << b.text;
        EXPECT_EQ(std::tie(a.fontSize, a.fontName, a.fontFamily, a.fontStyles, a.baseline, a.orientation),
                  std::tie(b.fontSize, b.fontName, b.fontFamily, b.fontStyles, b.baseline, b.orientation))
            << b.text;
    }
}

TEST(Analysis, XmlOfOtherWriters) {
    const struct {
        const char* text;
        bool isGood;
        std::vector<CRegion> pictures;
    } cases[] = {
        {"<document version='1'><page bb='0 0 9 9'><page-content><group tf='1 0 0 1 10 20'>"
         "<image bb='0 0 100 50'/></group><image bb='1 2 3'/></page-content></page></document>",
         true,
         {{10, 20, 110, 70}, {1, 0, 3, 2}}},
        {"<page version='3'><page-content/></page>", false, {}},
        {"<page><page-content blank-page='maybe'/></page>", false, {}},
        {"<page><page-content><image bb='1 1 2 2'/><table/></page-content></page>", false, {{1, 1, 2, 2}}},
        {"<page><page-content><image tf='1 0 0' bb='1 1 2 2'/></page-content></page>", false, {}},
        {"<page><page-content><image bb='1e300 nan 2 2'/></page-content></page>",
         true,
         {{0, 0, 1000000000, 0}}},
        {"<page/>", false, {}},
        {"", false, {}},
    };
    for (const auto& [text, isGood, pictures] : cases) {
        BSE::CMemoryStream stream(
            std::span(reinterpret_cast<const unsigned char*>(text), std::char_traits<char>::length(text)));
        COCRPage page;
        EXPECT_EQ(LoadXml(stream, page), isGood) << text;
        EXPECT_EQ(page.result.pictures, pictures) << text;
    }
}

using CMemoryPtr = BSE::CObjectPtr<BSE::CMemoryStream>;

BSE::CObjectPtr<CDocument> Open(const CMemoryPtr& file) {
    return BSE::MakeObject<CDocument>(file, CDocument::Mode::Read, nullptr);
}

CMemoryPtr WritePage(const CImageFormat& format, const std::vector<unsigned char>& samples) {
    const auto file = BSE::MakeObject<BSE::CMemoryStream>();
    const auto document = BSE::MakeObject<CDocument>(file, CDocument::Mode::Write, nullptr);
    const auto page = document->CreatePage();
    page->format = format;
    page->SetSamples(BSE::MakeObject<BSE::CMemoryStream>(samples));
    EXPECT_TRUE(page->Write() && document->Finish());
    return file;
}

std::vector<unsigned char> ReadSamples(CImage& image) {
    std::vector<unsigned char> samples;
    const BSE::CByteStreamPtr stream = image.GetSampleStream();
    EXPECT_TRUE(stream && stream->ReadToEnd(samples));
    return samples;
}

CImageFormat MakeFormat(std::uint32_t width, std::uint32_t height, std::uint32_t samples, std::uint32_t bits,
                        Photometric photometric) {
    CImageFormat format;
    format.width = width;
    format.height = height;
    format.samplesPerPixel = samples;
    format.bitsPerSample = bits;
    format.photometric = photometric;
    format.compression = Compression::None;
    format.resolutionX = format.resolutionY = 300;
    return format;
}

// Answers with what it got.
class CEchoEngine final : public COCREngine {
public:
    bool SetPage(const COCRImage& page) override { return SetImage(page); }
    bool SetImage(const COCRImage& image) override {
        m_image = image;
        return true;
    }
    bool Recognize() override {
        m_result = {};
        m_result.pictures.push_back({1, 2, 3, 4});
        return true;
    }
    [[nodiscard]] const COCRImage* GetMask() const override {
        return m_image.bitsPerPixel == 1 ? &m_image : nullptr;
    }

    COCRImage m_image;
};

struct CProcessed {
    BSE::CObjectPtr<CDocument> document;
    BSE::CObjectPtr<CPage> page;
};

CProcessed Process(const CMemoryPtr& file, COCREngine& engine,
                   const CDocumentOCRProcessor::SOptions& options) {
    const auto target = BSE::MakeObject<BSE::CMemoryStream>();
    const auto output = BSE::MakeObject<CDocument>(target, CDocument::Mode::Write, nullptr);
    CDocumentOCRProcessor processor(options, output, engine);
    if (!processor.Copy(*Open(file), 1, -1) || !output->Finish()) return {};
    const auto document = Open(target);
    return {document, document->GetPage(1)};
}

TEST(Analysis, PagesTakeTheirResultAlong) {
    const std::vector<unsigned char> bytes = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18};
    const struct {
        CImageFormat format;
        bool isAnalysed;
    } cases[] = {{MakeFormat(3, 2, 3, 8, Photometric::RGB), true},
                 {MakeFormat(6, 3, 1, 8, Photometric::WhiteIsZero), true},
                 {MakeFormat(12, 9, 1, 1, Photometric::BlackIsZero), true},
                 {MakeFormat(3, 3, 1, 16, Photometric::BlackIsZero), false},
                 {MakeFormat(4, 1, 4, 8, Photometric::Separated), false}};
    for (const auto& [format, isAnalysed] : cases) {
        std::vector<unsigned char> samples = bytes;
        samples.resize((format.width * format.samplesPerPixel * format.bitsPerSample + 7) / 8 *
                       format.height);
        if (format.bitsPerSample == 1)
            for (std::size_t i = 1; i < samples.size(); i += 2) samples[i] &= 0xF0;
        CEchoEngine engine;
        const auto [document, page] = Process(WritePage(format, samples), engine, {.isPageMode = true});
        ASSERT_TRUE(page);
        EXPECT_EQ(page->format.photometric, format.photometric);
        EXPECT_EQ(page->format.resolutionX, 300);
        EXPECT_EQ(ReadSamples(*page), samples);
        const BSE::CByteStreamPtr xml = page->GetTag(kOCRXml);
        ASSERT_EQ(xml != nullptr, isAnalysed);
        COCRPage result;
        if (!xml) continue;
        ASSERT_TRUE(LoadXml(*xml, result));
        EXPECT_EQ(result.description.width, format.width);
        EXPECT_EQ(result.result.pictures, (std::vector<CRegion>{{1, 2, 3, 4}}));
        const auto mask = page->GetSubImage(0);
        ASSERT_EQ(mask != nullptr, format.bitsPerSample == 1);
        if (!mask) continue;
        EXPECT_EQ(mask->format.newSubfileType, 4u);
        EXPECT_EQ(ReadSamples(*mask), samples);
    }
}

TEST(Analysis, ImagesReachTheEngineUprightWithBlackAsZero) {
    CImageFormat format = MakeFormat(3, 2, 1, 8, Photometric::WhiteIsZero);
    format.orientation = 6; // the first row is the right side
    const CMemoryPtr file = WritePage(format, {255, 254, 253, 52, 51, 50});
    CEchoEngine engine;
    const auto page = Process(file, engine, {}).page;
    EXPECT_EQ(engine.m_image.pixels, (std::vector<unsigned char>{203, 0, 204, 1, 205, 2}));
    EXPECT_EQ(engine.m_image.width, 2u);
    ASSERT_TRUE(page);
    EXPECT_EQ(page->format.photometric, Photometric::BlackIsZero);
    EXPECT_LE(page->format.orientation, 1u);
    ASSERT_TRUE(Process(file, engine, {.binarizes = true, .threshold = 203}).page);
    EXPECT_EQ(engine.m_image.pixels, (std::vector<unsigned char>{0, 0x80, 0x80}));
}

TEST(Analysis, PagesWithMissingRowsFail) {
    const CMemoryPtr whole =
        WritePage(MakeFormat(100, 100, 3, 8, Photometric::RGB), std::vector<unsigned char>(30000, 200));
    // The strip stands behind the header; its second half is left out by a length that is too small.
    const auto page = Open(whole)->GetPage(1);
    ASSERT_TRUE(page);
    const CDictionary::Entry* length = page->GetDictionary().Find(kStripByteCounts);
    ASSERT_TRUE(length);
    const unsigned char half[] = {15000 & 0xFF, 15000 >> 8};
    ASSERT_TRUE(whole->SetPos(static_cast<std::int64_t>(length->position)) && whole->WriteAll(half, 2));
    CInternalEngine engine;
    EXPECT_FALSE(Process(whole, engine, {.isPageMode = true}).page);
}

} // namespace
} // namespace TIFF
