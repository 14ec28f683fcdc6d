/*
 * Checks how colour spaces are read from PDF objects, shared in a cache and converted to gray,
 * RGB, BGRA and CMYK. Objects are built with Read or MakeStream, CColorSpaceCache turns them into
 * spaces, and Convert or ConvertColor gives the numbers to compare. The cache gives out plain
 * pointers and so has to outlive its spaces. SelectEngine sets the engine for what follows, and
 * tests that expect exact numbers choose "none". Later tests cover errors, limits of cost and
 * malformed arrays.
 */
#include "base/errorcodes.h"
#include "pdf/color/defaultcms.h"
#include "pdf/color/printerprofile.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/color/spaces.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// A tint t becomes the inks 0, t, t, 0, so 0.4 gives 0, 0.4, 0.4, 0.
constexpr std::string_view kSpot = "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 1 0]>>";

// Without a function for all inks together.
std::string MakeNChannel(std::string_view inks, std::string_view colorants) {
    // The 0 stands where the function would be, so a result can come just from the names of the
    // inks or from their own entries in Colorants.
    return "[/DeviceN[" + std::string(inks) + "]/DeviceCMYK 0<</Subtype/NChannel/Colorants<<" +
           std::string(colorants) + ">>>>]";
}

} // namespace

TEST(ColorSpaces, EachFamilyConvertsItsPixels) {
    SelectEngine("none");
    const std::string spot = "[/Separation/Spot/DeviceCMYK" + std::string(kSpot) + "]";
    // Closes the array too, so the strings that end in it have no bracket of their own. Full ink
    // is half gray, far from black, which shows whether the function or the name of the ink was
    // used.
    const std::string pale = "<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[.5 .5 .5]/N 1>>]";
    const std::string wrongSpot = "[/Separation/Spot/DeviceRGB" + std::string(kSpot) + "]";
    using enum TPixelFormat;
    struct Case {
        std::string space;
        CBytes pixels;
        TPixelFormat format;
        // Empty where the conversion has to be refused, though the space itself can be made.
        CBytes expected;
    };
    // An index beyond the last entry takes the last one: 9 in a table of two gives blue. Black ink
    // passes to CMYK unchanged, 100 as 100, but goes through its function to RGB, where full ink
    // becomes 127.
    const Case cases[] = {
        {"/DeviceGray", {7, 128}, RGB, {7, 7, 7, 128, 128, 128}},
        {"/G", {128}, CMYK, {0, 0, 0, 127}},
        {"/DeviceRGB", {1, 2, 3}, BGRA, {3, 2, 1, 255}},
        {"/RGB", {0, 0, 0, 255, 0, 0}, CMYK, {0, 0, 0, 255, 0, 255, 255, 0}},
        {"[/DeviceRGB]", {255, 255, 255}, Gray, {255}},
        {"/CMYK", {0, 0, 0, 255, 0, 0, 0, 0}, RGB, {0, 0, 0, 255, 255, 255}},
        {"[/CalCMYK<<>>]", {0, 0, 0, 55}, Gray, {200}},
        // Bradford from D50 to D65; the sRGB curve ends a hair below 1.
        {"[/CalGray<</WhitePoint[0.9642 1 0.8249]>>]", {255}, RGB, {254, 254, 254}},
        {"[/CalRGB<</WhitePoint[0.9505 1 1.089]/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
         "0.0722 "
         "0.9505]/Gamma[2.2 2.2 2.2]>>]",
         {255, 0, 0},
         RGB,
         {254, 0, 0}},
        {"[/Lab<</WhitePoint[0.9505 1 1.089]/Range[-128 127 -128 127]>>]", {128, 128, 128}, Gray, {119}},
        {"[/CalGray]", {0, 128}, Gray, {0, 187}},
        {"[/CalRGB]", {0, 0, 0}, RGB, {0, 0, 0}},
        {"[/Lab]", {0, 128, 128}, RGB, {0, 0, 0}},
        {"[/Indexed/DeviceRGB 1<FF00000000FF>]", {0, 1, 9}, RGB, {255, 0, 0, 0, 0, 255, 0, 0, 255}},
        {"[/Indexed/DeviceGray 0()]", {200}, Gray, {0}},
        {spot, {0, 255}, CMYK, {0, 0, 0, 0, 0, 255, 255, 0}},
        {spot, {255}, RGB, {255, 0, 0}},
        {wrongSpot, {255}, RGB, {}}, // four inks don't fit into RGB
        {"[/Separation/All/DeviceGray 0]", {100}, CMYK, {0, 0, 0, 100}},
        // As much ink as it says, whatever that looks like on a screen.
        {"[/Separation/Black/DeviceRGB" + pale,
         {0, 100, 255},
         CMYK,
         {0, 0, 0, 0, 0, 0, 0, 100, 0, 0, 0, 255}},
        {"[/DeviceN[/Black]/DeviceRGB" + pale, {100}, CMYK, {0, 0, 0, 100}},
        {"[/Separation/Black/DeviceRGB" + pale, {255}, RGB, {127, 127, 127}},
        {"[/Separation/None/DeviceCMYK" + std::string(kSpot) + "]", {100}, CMYK, {}},
        {"[/DeviceN[/Spot]/DeviceCMYK" + std::string(kSpot) + "]", {255}, CMYK, {0, 255, 255, 0}},
        {MakeNChannel("/Cyan/Magenta", ""), {255, 255, 255, 0}, CMYK, {255, 255, 0, 0, 255, 0, 0, 0}},
        {MakeNChannel("/None/Spot", "/Spot" + spot), {255, 255}, CMYK, {0, 255, 255, 0}},
        {MakeNChannel("/Cyan/Spot", ""), {255, 255}, CMYK, {}}, // never drops an ink that it doesn't know
    };
    for (const Case& item : cases) {
        // A new cache for each case, so none is answered with a space made for another.
        CColorSpaceCache cache;
        const CColorSpace* space = cache.Get(Read(item.space));
        ASSERT_TRUE(space) << item.space;
        EXPECT_EQ(Convert(space, item.pixels, item.format), item.expected) << item.space;
    }
}

TEST(ColorSpaces, MixInksAnewForEachPixel) {
    SelectEngine("none");
    // From One and Two it leaves Two, 0, 0, One, One on the stack. The upper four are the inks, so
    // Two changes nothing in the result although it makes the colours differ.
    constexpr std::string_view program = "{exch dup 0 0 4 2 roll}";
    // The 0 keeps the place of the function, which is a stream and can't be written into the
    // array.
    const CObjectPtr array = Read("[/DeviceN[/One/Two]/DeviceCMYK 0]");
    array.SetAt(3, MakeStream("<</FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]>>",
                              CBytes(program.begin(), program.end())));
    CColorSpaceCache cache;
    CBytes pixels;
    CBytes expected;
    // More colours than are kept, and each twice.
    for (int i = 0; i < 2 * 65536; ++i) {
        // One changes with every second pixel and starts again after 512, where Two goes up: pixel
        // 515 has 1 and 1. So each of the 65536 pairs comes twice, side by side.
        const auto one = static_cast<unsigned char>(i / 2), two = static_cast<unsigned char>(i / 512);
        pixels.insert(pixels.end(), {one, two});
        expected.insert(expected.end(), {0, 0, one, one});
    }
    EXPECT_EQ(Convert(cache.Get(array), pixels, TPixelFormat::CMYK), expected);
}

TEST(ColorSpaces, ConvertSingleColors) {
    SelectEngine("none");
    using enum TPixelFormat;
    struct Case {
        std::string space;
        CColorValue color;
        TPixelFormat format;
        CColorValue expected;
    };
    // Components out of range are clamped, so -1 becomes 0 and 7 becomes 1. An index is a number
    // here too: 1.49 takes entry 1, and 500 the last one. A pattern without a space below it has
    // no colour to convert.
    const Case cases[] = {
        {"/DeviceGray", {0.25}, CMYK, {0, 0, 0, 0.75}},
        {"/DeviceRGB", {-1, 0.3, 7}, RGB, {0, 0.3, 1}},
        {"/DeviceCMYK", {0, 0, 0, 0}, RGB, {1, 1, 1}},
        {"[/Indexed/DeviceGray 3<0055AAFF>]", {1.49}, Gray, {0x55 / 255.0}},
        {"[/Indexed/DeviceGray 3<0055AAFF>]", {500}, Gray, {1}},
        {"[/Pattern/DeviceRGB]", {0, 1, 0}, RGB, {0, 1, 0}},
        {"[/Pattern]", {0, 1, 0}, RGB, {}},
        {"[/Separation/Spot/DeviceCMYK" + std::string(kSpot) + "]", {0.4}, CMYK, {0, 0.4, 0.4, 0}},
        {"[/Separation/Black/DeviceCMYK" + std::string(kSpot) + "]", {0.4}, CMYK, {0, 0, 0, 0.4}},
    };
    for (const Case& item : cases) {
        CColorSpaceCache cache;
        const CColorSpace* space = cache.Get(Read(item.space));
        ASSERT_TRUE(space) << item.space;
        EXPECT_EQ(space->ConvertColor(item.color, item.format), item.expected) << item.space;
    }
    // Half of 255 is 127.5, which is cut off to 0x7F, and the one gray goes into all three bytes.
    EXPECT_EQ(CColorValue({0.5}).ToPackedRGB(), 0x7F7F7FU);
    EXPECT_EQ(CColorValue::FromPackedRGB(0x00FF00FF), CColorValue({1, 0, 1}));
    // This value stands for no colour, not for white.
    EXPECT_EQ(CColorValue::FromPackedRGB(0xFFFFFFFF).GetCount(), 0);
}

// Images are converted by pixels, the content around them by single colours.
TEST(ColorSpaces, ConvertPixelsLikeSingleColors) {
    for (const std::string_view engine : {"lcms", "none"}) {
        SelectEngine(engine);
        CColorSpaceCache cache;
        const CColorSpace* space = cache.Get(Read("/DeviceCMYK"));
        for (const CBytes& pixel : {CBytes{0, 255, 255, 0}, CBytes{0, 0, 0, 255}, CBytes{90, 60, 30, 20}}) {
            CColorValue color;
            // Bytes of 0 to 255 become the 0 to 1 that single colours have.
            for (const unsigned char ink : pixel) color.Add(ink / 255.0);
            const double gray = space->ConvertColor(color, TPixelFormat::Gray)[0];
            // Both ways may round differently, so 2 of 255 are allowed. An empty result makes at()
            // throw instead of reading beyond the end.
            EXPECT_NEAR(Convert(space, pixel, TPixelFormat::Gray).at(0), gray * 255, 2) << engine;
        }
    }
}

// Ghostscript writes spot colours so.
TEST(ColorSpaces, HaveTheNumbersOfLabWithAProfileOfLab) {
    SelectEngine("lcms");
    CColorSpaceCache cache;
    const CBytes profile = SaveProfile(ClcmsProfilePtr(cmsCreateLab2Profile(nullptr)));
    const CColorSpace* space = cache.Get(MakeStream("<</N 3>>", profile));
    ASSERT_TRUE(space);
    // These are lightness, a and b themselves, not parts of 1. Clamped to 0 to 1 like other
    // components, the negative ones would be lost.
    const CColorValue color = space->ConvertColor({25, -3, -8}, TPixelFormat::RGB);
    const double expected[] = {49, 61, 71};
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(color[i] * 255, expected[i], 2);
}

TEST(ColorSpaces, PrintGrayInBlackAlone) {
    SelectEngine("lcms");
    CColorSpaceCache cache;
    // Gray counts light and ink counts cover, so 200 becomes 255 - 200 = 55, with nothing in the
    // other three inks.
    EXPECT_EQ(Convert(cache.Get(Read("/DeviceGray")), {0, 200}, TPixelFormat::CMYK),
              CBytes({0, 0, 0, 255, 0, 0, 0, 55}));
}

TEST(ColorSpaces, CalibratedLikeSRGBChangesLittle) {
    for (const std::string_view engine : {"lcms", "none"}) {
        SelectEngine(engine);
        CColorSpaceCache cache;
        const CColorSpace* space = cache.Get(
            Read("[/CalRGB<</WhitePoint[0.9505 1 1.089]/Gamma[2.2 2.2 2.2]/Matrix[0.4124 0.2126 0.0193 "
                 "0.3576 0.7152 0.1192 0.1805 0.0722 0.9505]>>]"));
        // The grays and white are there to show a tint, which a wrong white point would bring.
        const CBytes colors{110, 153, 230, 200, 100, 140, 128, 128, 128, 255, 255, 255};
        const CBytes converted = Convert(space, colors, TPixelFormat::RGB);
        ASSERT_EQ(converted.size(), colors.size());
        // Not exact, as a gamma of 2.2 only comes close to the curve of sRGB.
        for (std::size_t i = 0; i < colors.size(); ++i) EXPECT_NEAR(converted[i], colors[i], 3) << engine;
    }
}

TEST(ColorSpaces, KnowWhetherTheyAreGray) {
    struct Case {
        std::string_view space;
        bool isGray;
        bool hasColor;
    };
    // The two answers aren't opposites: a table of just red and blue gives true for both. One step
    // in one component, 888889, is enough to be no longer gray. Equal amounts of four inks aren't
    // gray either, nor is a separation whose alternate space is gray.
    constexpr Case cases[] = {
        {"/DeviceGray", true, false},
        {"/DeviceCMYK", false, true},
        {"[/Indexed/DeviceRGB 1<FF00000000FF>]", true, true},
        {"[/Indexed/DeviceRGB 2<000000 888888 FFFFFF>]", true, false},
        {"[/Indexed/DeviceRGB 2<000000 888889 FFFFFF>]", false, true},
        {"[/Indexed/DeviceCMYK 2<00000000 11111111 22222222>]", false, true},
        {"[/Separation/All/DeviceGray 0]", false, true},
    };
    for (const Case& item : cases) {
        CColorSpaceCache cache;
        const CColorSpace* space = cache.Get(Read(item.space));
        ASSERT_TRUE(space) << item.space;
        EXPECT_EQ(space->IsGray(), item.isGray) << item.space;
        EXPECT_EQ(space->HasColor(), item.hasColor) << item.space;
    }
}

TEST(ColorSpaces, EqualArraysShareOne) {
    CColorSpaceCache cache;
    // Reads a new object at each call, so equal pointers mean that the cache compares what arrays
    // hold and not which object they are.
    const auto get = [&](std::string_view gamma) {
        return cache.Get(Read("[/CalGray<</WhitePoint[0.9505 1 1.089]/Gamma " + std::string(gamma) + ">>]"));
    };
    // Numbers that differ by 0.0004 count as equal, those that differ by 0.01 don't.
    EXPECT_EQ(get("2.2"), get("2.2004"));
    EXPECT_NE(get("2.2"), get("2.21"));
    const CIndirectPtr indirect(new CIndirectObject(CObjectId(), nullptr, true));
    indirect->SetValueObject(Read("[/CalGray<</WhitePoint[0.9505 1 1.089]/Gamma 2.2>>]"));
    // An array behind a reference is the same space as one written out.
    EXPECT_EQ(get("2.2"), cache.Get(indirect));
    const CIndirectPtr tint(new CIndirectObject(CObjectId{7, 0}, nullptr, true));
    const auto getInks = [&](std::string_view names) {
        const CObjectPtr array = Read("[/DeviceN[" + std::string(names) + "]/DeviceCMYK 0]");
        array.SetAt(3, tint);
        return cache.Get(array);
    };
    EXPECT_EQ(getInks("/A/BC"), getInks("/A/BC"));
    // Run together, both lists of names would read "ABC". The cache has to keep the names apart,
    // or one space would be taken for the other.
    EXPECT_NE(getInks("/A/BC"), getInks("/AB/C"));
    EXPECT_NE(cache.Get(Read("[/Indexed/DeviceGray 1<00FF>]")),
              cache.Get(Read("[/Indexed/DeviceGray 1<FF00>]")));
}

TEST(ColorSpaces, HaveTheComponentsOfTheSamplesNotOfAProfileThatDoesNotFit) {
    CColorSpaceCache cache;
    const CBytes profile = SaveProfile(CreatePrinterProfile(CDefaultCMS::kInks)); // of four inks
    // Neither the profile with four components nor the alternate space with three fits to /N 1.
    // The samples have one byte per pixel, so trusting either would read beyond them.
    const CColorSpace* space = cache.Get(MakeStream("<</N 1/Alternate/DeviceRGB>>", profile));
    ASSERT_TRUE(space);
    EXPECT_EQ(space->GetNComponents(), 1);
    // One component is taken as gray: 0 is black and 255 white.
    EXPECT_EQ(Convert(space, {0, 255}, TPixelFormat::RGB), CBytes({0, 0, 0, 255, 255, 255}));
}

// Black ink would become a gray of all four on its way through two profiles.
TEST(ColorSpaces, LeaveInksTheirNumbersWhateverTheirProfile) {
    SelectEngine("lcms");
    const CBytes profile = SaveProfile(CreatePrinterProfile(CDefaultCMS::kInks));
    CColorSpaceCache cache;
    const CColorSpace* space = cache.Get(MakeStream("<</N 4>>", profile));
    const CBytes pixels{0, 0, 0, 255, 0, 200, 100, 7};
    EXPECT_EQ(Convert(space, pixels, TPixelFormat::CMYK), pixels);
    // An ink of .003 is less than one step of a byte, 1 / 255, so this would fail if single
    // colours passed through bytes.
    EXPECT_EQ(space->ConvertColor({0, .4, 1, .003}, TPixelFormat::CMYK), (CColorValue{0, .4, 1, .003}));
    // The profile is passed over just for inks to inks: RGB still has to come out.
    EXPECT_NE(Convert(space, pixels, TPixelFormat::RGB), CBytes());
}

TEST(ColorSpaces, ReportWhatIsWrittenWrongly) {
    CErrorRecorder errors;
    CColorSpaceCache cache(&errors);
    EXPECT_EQ(cache.Get(Read("[/DeviceRGB]")), cache.GetDevice("RGB"));
    EXPECT_EQ(cache.Get(Read("[/Foo]")), nullptr);
    // Up to here nothing is reported: the name alone in an array is allowed, and an unknown family
    // gives no space but no error either.
    EXPECT_TRUE(errors.codes.empty());
    EXPECT_EQ(cache.Get(Read("[/DeviceRGB 1]")), cache.GetDevice("RGB"));
    // A profile without data is reported, and yet there is a space to draw with. Together with the
    // surplus element above this makes the two codes below.
    EXPECT_TRUE(cache.Get(MakeStream("<</N 3>>", {})));
    EXPECT_EQ(errors.codes, std::vector<std::uint32_t>(2, PDF_E_INVCS));
}

TEST(ColorSpaces, AreConvertedAsFarAsTheSizeOfTheFileAllows) {
    CColorSpaceCache cache;
    // Makes 300 spaces whose gammas are 0.01 apart, enough for the cache to keep each by itself,
    // and counts those that convert. A refused conversion gives no bytes.
    const auto countConverted = [&](int first) {
        int converted = 0;
        for (int i = 0; i < 300; ++i) {
            const std::string white =
                "[/CalGray<</WhitePoint[.95 1 1]/Gamma " + std::to_string((first + i) / 100.0);
            converted += !Convert(cache.Get(Read(white + ">>]")), {0}, TPixelFormat::CMYK).empty();
        }
        return converted;
    };
    cache.LimitCost(1'000'000);
    EXPECT_EQ(countConverted(100), 300);
    EXPECT_FALSE(cache.IsTooCostly());
    cache.LimitCost(1000);
    // Starts at a gamma of 4.00, while the first run ended at 3.99. With the same gammas the
    // spaces would be found in the cache and might cost nothing.
    EXPECT_LT(countConverted(400), 300);
    EXPECT_TRUE(cache.IsTooCostly());
}

// Personalised prints have functions of their own for each page.
TEST(ColorSpaces, MayHaveMoreFunctionsInLargeFiles) {
    for (const std::uint64_t fileLength : {10, 10'000'000}) {
        CColorSpaceCache cache;
        cache.LimitCost(fileLength);
        // Uses up the usual number of functions at once, so whether the one below is still allowed
        // depends on the length of the file.
        ASSERT_TRUE(cache.GetFunctions().functions.Take(CSharedFunctions::kUsual));
        const CColorSpace* space = cache.Get(Read("[/Separation/Ink/DeviceGray<</FunctionType 2/N 1>>]"));
        // The short file gets no pixels and is marked as too costly, the long one converts as
        // usual.
        EXPECT_EQ(Convert(space, {255}, TPixelFormat::RGB).empty(), fileLength == 10);
        EXPECT_EQ(cache.IsTooCostly(), fileLength == 10);
    }
}

// None of them may read beyond what it has, recurse without end, or take long.
TEST(ColorSpaces, SurviveHostileArrays) {
    CColorSpaceCache cache;
    std::string names;
    // With 33 inks an array is refused, in both kinds of DeviceN, and so is a profile that claims
    // 33 components.
    for (int i = 0; i < 33; ++i) names += "/Cyan";
    EXPECT_EQ(cache.Get(Read("[/DeviceN[" + names + "]/DeviceCMYK 0]")), nullptr);
    EXPECT_EQ(cache.Get(Read(MakeNChannel(names, ""))), nullptr);
    EXPECT_EQ(cache.Get(Read("[/DeviceN[]/DeviceCMYK 0]")), nullptr);
    for (const std::string_view components : {"0", "-1", "33", "2000000000"})
        EXPECT_EQ(cache.Get(MakeStream("<</N " + std::string(components) + ">>", {})), nullptr) << components;

    for (const std::string_view hival : {"-5", "0", "2000000000"}) {
        const CColorSpace* indexed = cache.Get(Read("[/Indexed/DeviceCMYK " + std::string(hival) + "<01>]"));
        ASSERT_TRUE(indexed);
        // The table has 256 entries of four inks whatever the array says and however short its
        // string is. So each byte of an image finds an entry, which the pixels 0 and 255 test
        // below.
        EXPECT_EQ(indexed->GetLookupTable().size(), 1024U);
        EXPECT_FALSE(Convert(indexed, {0, 255}, TPixelFormat::RGB).empty());
    }

    const CIndirectPtr circle(new CIndirectObject(CObjectId(), nullptr, true));
    const CObjectPtr array = Read("[/Separation/Spot 0" + std::string(kSpot) + "]");
    // The alternate space is now the array itself. Getting the space has to end nevertheless, and
    // converting has to give nothing rather than follow the circle.
    array.SetAt(2, circle);
    circle->SetValueObject(array);
    const CColorSpace* space = cache.Get(circle);
    ASSERT_TRUE(space);
    EXPECT_TRUE(Convert(space, {1}, TPixelFormat::RGB).empty());
    // The array and the reference hold each other until this cuts the circle.
    circle->SetValueObject(nullptr);
}
