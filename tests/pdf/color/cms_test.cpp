/*
 * Checks the engines for colour management that CCMS::Create chooses by name, file or profile.
 * Pixels go through Convert, which uses the device profiles of the engine under test, and the
 * bytes are compared with fixed numbers, with those of another engine or with the output of the
 * program transicc. Profiles and tables are first written to a temporary folder, because
 * CCMS::Create takes them by path.
 */
#include "pdf/color/cms.h"

#include "pdf/color/defaultcms.h"
#include "pdf/color/printerprofile.h"
#include "platform/path.h"
#include "tests/platform/testfolder.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>

using namespace PDF;

namespace {

using CBytes = std::vector<unsigned char>;
using enum TPixelFormat;

// Gives nothing where the engine has no transform between the formats, so a comparison with
// expected bytes then fails. Bytes that don't fill a last pixel are dropped by the division.
CBytes Convert(CCMS& cms, TPixelFormat from, TPixelFormat to, const CBytes& pixels) {
    const auto transform =
        cms.CreateTransform(cms.GetDeviceProfile(from), from, cms.GetDeviceProfile(to), to);
    if (!transform) return {};
    const std::size_t count = pixels.size() / GetPixelSize(from);
    CBytes converted(count * GetPixelSize(to));
    transform->Transform(pixels.data(), converted.data(), count);
    return converted;
}

// The folder is made at the first call and lives until the program ends, so the paths returned can
// be used after the call, and by later tests.
std::string WriteTemporary(const std::string& name, std::string_view data) {
    static const TestFolder folder;
    folder.Write(name, data);
    return folder.Bytes(name);
}

std::string WriteProfile(const std::string& name, const ClcmsProfilePtr& profile) {
    const CBytes data = SaveProfile(profile);
    return WriteTemporary(name, {reinterpret_cast<const char*>(data.data()), data.size()});
}

// What another program over the same library, but without its shortcuts, gives.
CBytes AskTransicc(const std::string& profiles, const CBytes& pixels, double scale) {
    // The program reads one number per component, and "q" ends its input.
    std::string numbers;
    for (const unsigned char byte : pixels) numbers += std::to_string(byte) + " ";
    const std::string input = WriteTemporary("colors.txt", numbers + "q\n");
    FILE* output = popen(("transicc -v0 -t1 " + profiles + " <" + input + " 2>/dev/null").c_str(), "r");
    CBytes converted;
    // Scale turns its numbers into bytes: 2.55 for percent, so 40 becomes 102, and 1 for RGB. If
    // the program can't be run nothing is read, and the empty result fails at the comparison of
    // sizes in ExpectNear.
    for (double value = 0; output && std::fscanf(output, "%lf", &value) == 1;)
        converted.push_back(static_cast<unsigned char>(value * scale + 0.5));
    if (output) pclose(output);
    return converted;
}

void ExpectNear(const CBytes& result, const CBytes& expected) {
    // Has to stop the function here, as the loop reads both arrays by one index.
    ASSERT_EQ(result.size(), expected.size());
    for (std::size_t i = 0; i < result.size(); ++i) EXPECT_NEAR(result[i], expected[i], 1) << i;
}

} // namespace

TEST(ColorManagement, IsChosenByName) {
    // The second row is the colour of full cyan: 0.5 and 0.25 are expected as 127 and 63, cut off
    // and not rounded.
    const std::string table = WriteTemporary("inks", "1, 1, 1\n0.5, 0.25, 0\nx\n1, 1, 1\n");
    const std::string folder = testing::TempDir();
    struct Case {
        std::string engine;
        CBytes cyan;  // as RGB
        CBytes black; // from RGB
    };
    const Case cases[] = {
        {"NONE", {0, 255, 255}, {0, 0, 0, 255}},
        {"Neugebauer", {0, 174, 239}, {0, 0, 0, 255}},
        {table, {127, 63, 0}, {0, 0, 0, 255}},
    };
    for (const Case& item : cases) {
        const auto cms = CCMS::Create(item.engine, {}, {}, false);
        EXPECT_EQ(Convert(*cms, CMYK, RGB, {255, 0, 0, 0}), item.cyan) << item.engine;
        EXPECT_EQ(Convert(*cms, RGB, CMYK, {0, 0, 0}), item.black) << item.engine;
    }
    // All others are Little CMS, unless it finds a broken profile.
    const std::string broken = WriteTemporary("broken.icc", "no profile");
    // The last name is a path that exists but is a folder, so it can't be read as a table. Each
    // name is tried twice: without a profile it must not end in CDefaultCMS, with the broken one
    // it must.
    for (const std::string& engine : {std::string(), std::string("MsIcm"), std::string("unknown"), folder}) {
        EXPECT_FALSE(dynamic_cast<CDefaultCMS*>(CCMS::Create(engine, {}, {}, false).get())) << engine;
        EXPECT_TRUE(
            dynamic_cast<CDefaultCMS*>(CCMS::Create(engine, platform::PathText(broken), {}, false).get()));
    }
}

// These open like others, but no colour can be turned into inks by them.
TEST(ColorManagement, PassesOverPrintersProfilesWithoutInks) {
    // Half of the data still holds the header, but not what the tags point to. The other profile
    // is whole, but describes a screen.
    CBytes cut = SaveProfile(CreateOffsetProfile());
    cut.resize(cut.size() / 2);
    const CBytes screen = SaveProfile(ClcmsProfilePtr(cmsCreate_sRGBProfile()));
    const CBytes red{255, 0, 0};
    // Without a printer's profile: the same inks have to come out when an unusable one is given
    // and passed over.
    const CBytes inks = Convert(*CCMS::Create({}, {}, {}, false), RGB, CMYK, red);
    for (const CBytes& data : {cut, screen}) {
        const std::string path =
            WriteTemporary("unusable.icc", {reinterpret_cast<const char*>(data.data()), data.size()});
        EXPECT_EQ(Convert(*CCMS::Create({}, {}, platform::PathText(path), false), RGB, CMYK, red), inks);
    }
}

TEST(ColorManagement, AgreesWithTransicc) {
    const std::string path = WriteProfile("offset.icc", CreateOffsetProfile());
    const auto cms = CCMS::Create({}, {}, {}, false);
    CBytes colors;
    // Cut to a byte, this spreads over the whole range. The 600 bytes serve as 200 colours in RGB
    // and as 150 in four inks.
    for (int i = 0; i < 600; ++i) colors.push_back(static_cast<unsigned char>(i * i * 7 + i / 3));
    ExpectNear(Convert(*cms, RGB, CMYK, colors), AskTransicc("-i*sRGB -o" + path, colors, 2.55));
    // Inks are asked in percent: those that are whole numbers there.
    CBytes percent = colors;
    // Gives 0, 20, 40, 60, 80 or 100 percent. One percent is 2.55, so these become whole bytes
    // below, such as 20 to 51 and 100 to 255, and both sides start from exactly the same inks.
    for (unsigned char& ink : percent) ink = static_cast<unsigned char>(ink % 6 * 20);
    CBytes inks = percent;
    for (unsigned char& ink : inks) ink = static_cast<unsigned char>(ink * 51 / 20);
    ExpectNear(Convert(*cms, CMYK, RGB, inks), AskTransicc("-o*sRGB -i" + path, percent, 1));
}

TEST(ColorManagement, KeepsPaperWhite) {
    const auto cms = CCMS::Create("lcms", {}, {}, false);
    // Compared exactly, since even one step of ink would print a tint on blank paper.
    EXPECT_EQ(Convert(*cms, RGB, CMYK, {255, 255, 255}), CBytes({0, 0, 0, 0}));
    EXPECT_EQ(Convert(*cms, CMYK, BGRA, {0, 0, 0, 0}), CBytes({255, 255, 255, 255}));

    // The engine keeps this transform and hands out a plain pointer, so a second call has to give
    // the same one and callers must not delete it.
    const CColorTransform* shared = cms->GetCMYKToRGBTransform();
    ASSERT_TRUE(shared);
    EXPECT_EQ(cms->GetCMYKToRGBTransform(), shared);
}

// Text in several inks has coloured fringes.
TEST(ColorManagement, PrintsGrayInBlackAloneAndDarkHuesWithoutAStep) {
    const auto profile =
        platform::PathText(WriteProfile("printer.icc", CreatePrinterProfile(CDefaultCMS::kInks)));
    for (const std::string engine : {"lcms", "neugebauer", "none"}) {
        const auto cms = CCMS::Create(engine, {}, profile, false);
        // The inks of RGB black, with which the loop starts at 0, so its first step is held
        // against black ink alone.
        CBytes last{0, 0, 0, 255};
        for (int i = 0; i < 256; ++i) {
            const auto value = static_cast<unsigned char>(i);
            const CBytes gray = Convert(*cms, RGB, CMYK, {value, value, value});
            // The black is taken from the result itself, so this line tests that the other three
            // inks are 0. The next one tests the amount: a value of 55 has to give 200, give or
            // take 3.
            EXPECT_EQ(gray, CBytes({0, 0, 0, gray[3]})) << engine << i;
            EXPECT_NEAR(gray[3], 255 - i, 3) << engine << i;
            const CBytes red = Convert(*cms, RGB, CMYK, {value, 0, 0});
            // One step of red may change an ink by no more than 17 of 255, or a smooth shade would
            // show an edge.
            for (std::size_t ink = 0; ink < 4; ++ink) EXPECT_NEAR(red[ink], last[ink], 17) << engine << i;
            last = red;
        }
    }
}

TEST(ColorManagement, PrintsColorsByMeasuredInks) {
    const auto cms = CCMS::Create({}, {}, {}, false);
    struct Case {
        CBytes rgb; // as measured
        CBytes percent;
    };
    const Case cases[] = {
        {{248, 174, 191}, {0, 40, 10, 0}}, {{105, 94, 166}, {70, 70, 0, 0}},
        {{37, 178, 230}, {70, 10, 0, 0}},  {{71, 187, 121}, {70, 0, 70, 0}},
        {{251, 166, 26}, {0, 40, 100, 0}}, {{231, 24, 34}, {0, 100, 100, 0}},
    };
    for (const Case& item : cases) {
        const CBytes inks = Convert(*cms, RGB, CMYK, item.rgb);
        // The tolerance is 8 points of percent: 40 percent passes from about 82 to 122 as a byte.
        for (std::size_t i = 0; i < 4; ++i)
            EXPECT_NEAR(inks[i] / 2.55, item.percent[i], 8) << int{item.rgb[0]};
    }
    // Dark tones differ, and none takes more ink than dries.
    int last = -1;
    // From white to black in steps of 5. The sum starts above -1, so white may have no ink at all;
    // after that each darker gray needs more than the one before, up to 300 percent, which is 765.
    for (int i = 255; i >= 0; i -= 5) {
        const auto value = static_cast<unsigned char>(i);
        const CBytes inks = Convert(*cms, RGB, CMYK, {value, value, value});
        const int sum = inks[0] + inks[1] + inks[2] + inks[3];
        EXPECT_GT(sum, last) << i;
        EXPECT_LE(sum, 3 * 255) << i;
        last = sum;
    }
}

// Thousands of steps in it would hold the host for hours.
TEST(ColorManagement, IgnoresTheTagThatMayHoldAnyNumberOfSteps) {
    const ClcmsProfilePtr handle(cmsCreate_sRGBProfile());
    cmsPipeline* steps = cmsPipelineAlloc(nullptr, 3, 3);
    constexpr double black[9] = {};
    // A matrix of zeros sends all colours to the same point, so if the tag were used the pixel
    // below could not keep its colour. The pipeline owns the stage from here on.
    ASSERT_TRUE(cmsPipelineInsertStage(steps, cmsAT_END, cmsStageAllocMatrix(nullptr, 3, 3, black, nullptr)));
    ASSERT_TRUE(cmsWriteTag(handle.get(), cmsSigDToB1Tag, steps));
    // The profile has its own copy of the steps since cmsWriteTag, so these are freed here.
    cmsPipelineFree(steps);

    const auto cms = CCMS::Create({}, {}, {}, false);
    const CColorProfilePtr profile = cms->CreateProfile(SaveProfile(handle));
    ASSERT_TRUE(profile);
    const auto transform = cms->CreateTransform(*profile, RGB, cms->GetDeviceProfile(RGB), RGB);
    CBytes pixel{10, 120, 250};
    // Source and target are the same buffer, which works because both sides have pixels of one
    // size.
    transform->Transform(pixel.data(), pixel.data(), 1);
    ExpectNear(pixel, {10, 120, 250});
}
