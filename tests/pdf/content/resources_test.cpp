/*
 * Checks the names that CResources gives to added fonts and XObjects, and the colour spaces that
 * names in a content stream lead to. The naming test calls CResources directly and lets several of
 * them share the count of one document. The colour space test runs a short stream for each name
 * through CRecorder and reads the graphics state that it kept.
 */
#include "tests/pdf/content/recorder.h"

#include <gtest/gtest.h>

namespace {

using namespace PDF;

TEST(Resources, NameWhatIsAdded) {
    CTestDocument document;
    const CObjectPtr font = Make<CDictionaryObject>();
    const CObjectPtr image = Make<CDictionaryObject>();
    CResources first(ParseResources("<< /Font << /F1 null >> >>"));
    EXPECT_EQ(first.AddFont(&document, font), "F0");
    EXPECT_EQ(first.AddFont(&document, font), "F0"); // the same object keeps its name
    CResources second(ParseResources("<< /XObject << /X1 << >> /X2 << >> >> >>"));
    // F0 has used up 0, and X1 and X2 are taken, so 3 is the first number that fits.
    EXPECT_EQ(second.AddXObject(&document, image),
              "X3");                                   // numbers go on through the document, names are unique
    EXPECT_EQ(second.AddXObject(nullptr, font), "X4"); // after the entries there are
    EXPECT_EQ(second.GetXObject("X3"), image);
    // Without a dictionary there is nowhere to put the font, which the empty name tells.
    EXPECT_EQ(CResources().AddFont(&document, font), "");
    // A Font entry that is no dictionary must not keep the font from being added and found again.
    CResources damaged(ParseResources("<< /Font 7 >>"));
    EXPECT_EQ(damaged.GetResource("Font", damaged.AddFont(nullptr, font)), font);
}

TEST(Resources, FindColorSpaces) {
    struct Case {
        std::string_view name;
        std::string_view family; // empty for none
        int components;
        CColorValue initial;
    };
    // Selecting a space also sets its initial colour: black for the device spaces, full tint for
    // the inks of DeviceN, index 0 for a palette.
    const Case cases[] = {
        {"DeviceCMYK", "DeviceCMYK", 4, {0, 0, 0, 1}},
        {"RGB", "DeviceRGB", 3, {0, 0, 0}},
        {"Pattern", "Pattern", 0, {}},
        {"Missing", "", 0, {}},
        {"DeviceNothing", "", 0, {}},
        {"Lab", "Lab", 3, {0, 5, 0}}, // 0, or what comes nearest in the range
        {"Spots", "DeviceN", 2, {1, 1}},
        {"Palette", "Indexed", 1, {0}},
        {"Uncolored", "Pattern", 0, {}},
    };
    CTestDocument document;
    CParserContext context(document, ParseResources("<< /ColorSpace << /Lab [/Lab << /Range [5 9 -9 9] >>]"
                                                    "   /Spots [/DeviceN [/A /B] /DeviceRGB null]"
                                                    "   /Palette [/Indexed /DeviceRGB 1 <000000FFFFFF>]"
                                                    "   /Uncolored [/Pattern /DeviceCMYK] >> >>"));
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        // BT is there to be logged, which makes the recorder copy the state that cs has set.
        CRecorder recorder(document, "/" + std::string(test.name) + " cs BT");
        // An unknown name doesn't make parsing fail, it leaves the fill without a space.
        ASSERT_TRUE(recorder.Parse(context));
        const CColorSpace* space = recorder.lastState.fill.space;
        ASSERT_EQ(space != nullptr, !test.family.empty());
        if (!space) continue;
        EXPECT_EQ(space->GetFamilyName(), test.family);
        EXPECT_EQ(space->GetNComponents(), test.components);
        EXPECT_EQ(recorder.lastState.fill.color, test.initial);
        if (test.name == "Uncolored") {
            EXPECT_EQ(space->GetBaseColorSpace(), document.GetColorSpaces().GetDevice("DeviceCMYK"));
        }
    }
}

} // namespace
