/*
 * These tests put one annotation on a page, mostly through CFixture, and check what it reports and
 * what it changes: visibility, placement, button state, geometry and colour. Most of them run a
 * table of PDF fragments through the same few calls, so a new case is usually one more row. Where
 * a setter is tested, the check reads the annotation's dictionary or its appearance stream
 * afterwards. The trace test also changes a global output and has to restore it.
 */
#include "base/numbertext.h"
#include "base/trace.h"
#include "tests/pdf/annotations/annotationfixture.h"

#include <cstring>

using namespace PDF;

namespace {

class CTrace final : public BSE::CTraceOutput {
public:
    // Keeps a reference, so the string has to outlive this output.
    explicit CTrace(std::string& messages) : m_messages(messages) {}
    [[nodiscard]] bool IsOpen() const override { return true; }
    bool Write(std::uint32_t, std::uint32_t, BSE::TraceSeverity, std::string_view, std::string_view component,
               std::string_view message) override {
        // Messages are joined without a separator, and those of other components are dropped so
        // that they can't disturb the comparison.
        if (component == "PDF Annotation") m_messages += message;
        return true;
    }

private:
    std::string& m_messages;
};

// The flags add up: 6 is print (4) and hidden (2), 36 is print and no view (32), and in 288 the
// toggle (256) turns no view around on the screen. The 1 in 5 hides only annotations of unknown
// type, so the watermark still shows.
TEST(Annotations, AreVisibleAsTheirFlagsSay) {
    const struct {
        const char* annotation;
        bool isVisible;
        bool isPrinted;
    } cases[] = {
        {"/Subtype/Square", true, false},
        {"/Subtype/Square/F 4", true, true},
        {"/Subtype/Square/F 6", false, false},
        {"/Subtype/Square/F 36", false, true},
        {"/Subtype/Square/F 288", true, false},
        {"/Subtype/Watermark/F 5", true, true},
        {"/Subtype/SomebodysOwn/F 5", false, false},
    };
    for (const auto& c : cases) {
        CFixture fixture(c.annotation);
        EXPECT_EQ(fixture.Get().IsVisible(), c.isVisible) << c.annotation;
        EXPECT_EQ(fixture.Get().IsPrinted(), c.isPrinted) << c.annotation;
    }
}

// Those of types that nothing here draws.
TEST(Annotations, TellTheTraceOfUnusualTypes) {
    std::string trace;
    // The output has to be in place before the annotations are created, since creating them is
    // what writes the messages.
    BSE::CTracer::Get().SetOutput(std::make_unique<CTrace>(trace));
    for (const char* type : {"Square", "Popup", "Sound", "Watermark", "SomebodysOwn"})
        (void)CFixture("/Subtype/" + std::string(type)).Get();
    // The tracer is global and would otherwise keep an output that refers to a string of this
    // test.
    BSE::CTracer::Get().SetOutput(nullptr);
    EXPECT_EQ(trace, "Annotation type \"Sound\"."
                     "Annotation type \"Watermark\"."
                     "Annotation type \"SomebodysOwn\".");
}

TEST(Annotations, PlaceTheirAppearance) {
    // Where the lower left and the upper right corner of the box go.
    const struct {
        // Flag 16 keeps an annotation upright on a turned page, with its upper left corner (100,
        // 220) as the pivot. At 90 degrees the lower left corner, 20 below the pivot, goes 20 to
        // its right, to (120, 220). A rotation of 630 is one of 270.
        const char* annotation;
        const char* page;
        const char* form;
        CPoint lowerLeft;
        CPoint upperRight;
    } cases[] = {
        {"", "", "/BBox[10 10 60 30]", {100, 200}, {150, 220}},
        {"", "", "/BBox[0 0 100 5]", {100, 200}, {150, 220}},
        {"", "", "", {100, 200}, {150, 220}},
        {"", "/Rotate 90", "/BBox[0 0 50 20]", {100, 200}, {150, 220}},
        {"/F 16", "/Rotate 90", "/BBox[0 0 50 20]", {120, 220}, {100, 270}},
        {"/F 16", "/Rotate -180", "/BBox[0 0 50 20]", {100, 240}, {50, 220}},
        {"/F 16", "/Rotate 630", "/BBox[0 0 50 20]", {80, 220}, {100, 170}},
        // The form itself turns its box by a quarter.
        {"", "", "/BBox[0 0 20 50]/Matrix[0 1 -1 0 7 7]", {150, 200}, {100, 220}},
        {"/F 16", "/Rotate 90", "/BBox[0 0 20 50]/Matrix[0 1 -1 0 7 7]", {120, 270}, {100, 220}},
    };
    for (const auto& c : cases) {
        // The corners of Rect are given in the wrong order on purpose; the expected places count
        // on 100 to 150 by 200 to 220.
        CFixture fixture("/Subtype/Stamp/Rect[150 220 100 200]/AP<</N 5 0 R>>" + std::string(c.annotation),
                         c.page, {"<</Length 0" + std::string(c.form) + ">>\nstream\n\nendstream"});
        const std::optional<CMatrix> placement = fixture.Get().GetAppearanceMatrix();
        ASSERT_TRUE(placement) << c.form;
        const CObjectPtr form = fixture.Get().GetAppearanceStream();
        // A form without a box is taken to be as large as the rectangle, 50 by 20, so that it is
        // moved but not scaled.
        const CRect box = form["BBox"] ? CRect(form["BBox"]) : CRect(0, 0, 50, 20);
        const auto expect = [&](CPoint corner, CPoint place) {
            // The form's own matrix comes first, and the placement fits the result into Rect. For
            // the quarter turn, (0, 0) goes to (7, 7) and (20, 50) to (-43, 27); moving by (143,
            // 193) then gives (150, 200) and (100, 220).
            corner.Transform(CMatrix(form["Matrix"]));
            corner.Transform(*placement);
            EXPECT_NEAR(corner.x, place.x, 1e-9) << c.annotation << c.page << c.form;
            EXPECT_NEAR(corner.y, place.y, 1e-9) << c.annotation << c.page << c.form;
        };
        expect({box.x1, box.y1}, c.lowerLeft);
        expect({box.x2, box.y2}, c.upperRight);
    }
    // A box without width can't be scaled to a width of 8, so there is no matrix at all.
    EXPECT_FALSE(CFixture("/Subtype/Stamp/Rect[1 1 9 9]/AP<</N 5 0 R>>", "",
                          {"<</Length 0/BBox[0 0 0 20]>>\nstream\n\nendstream"})
                     .Get()
                     .GetAppearanceMatrix());
}

TEST(Widgets, FindFieldEntriesAmongTheirAncestors) {
    // The type is found two steps up, in object 6, past the flags in object 5.
    CFixture inherited("/Subtype/Widget/Parent 5 0 R", "",
                       {"<</Parent 6 0 R/Ff 4096>>", "<</FT/Ch/Parent 5 0 R>>"}); // a ring
    EXPECT_EQ(inherited.GetWidget().GetFieldType(), FieldType::Choice);
    EXPECT_EQ(inherited.GetWidget().GetFieldFlags(), CWidgetAnnotation::eMultiline);
    // No ancestor has DA, so it comes from the AcroForm dictionary.
    EXPECT_EQ(inherited.GetWidget().GetInheritableAttribute("DA").GetString().GetBytes(), "form");
    // Q is nowhere, so this search goes all the way round the ring and has to end without a
    // result.
    EXPECT_FALSE(inherited.GetWidget().GetInheritableAttribute("Q"));
    EXPECT_EQ(inherited.GetWidget().GetDefaultResources()["Form"].GetInteger(), 1);
}

// AS wins if it is Off or names an existing appearance; otherwise the field's value V is tried. A
// value that has no appearance here, while others exist, means Off.
TEST(Widgets, ShowTheStateOfTheirButton) {
    const struct {
        const char* entries;
        const char* state;
    } cases[] = {
        {"/AS/Yes/V/Off/AP<</N<</Yes 5 0 R>>>>", "Yes"},
        {"/AS/Off/V/Yes/AP<</N<</Yes 5 0 R>>>>", "Off"},
        {"/V/Yes/AP<</N<</Yes 5 0 R>>>>", "Yes"},
        {"/AS/On/V/Yes/AP<</N<</Yes 5 0 R>>>>", "Yes"},
        {"/V/3/Ff 32768/AP<</N<</1 5 0 R>>>>", "Off"}, // another button of the group is on
        {"/AP<</N<</On 5 0 R/Off 5 0 R>>>>", "Off"},
        {"/V/Yes", "Yes"},
        {"/Parent<</V/Yes/Kids[4 0 R]>>", "Yes"},
        {"/Parent<</V/Yes/Kids[4 0 R 5 0 R]>>", "Off"}, // or is it the other one?
        {"/AS/1", "1"},
        {"/Ff 65536/V/Yes", ""},
        {"/Ff 65536/AP<</N<</ 5 0 R>>>>", ""}, // no state is no name
    };
    for (const auto& c : cases) {
        CFixture fixture("/Subtype/Widget/FT/Btn" + std::string(c.entries), "", {kForm});
        EXPECT_EQ(fixture.Get().GetAppearanceState(), c.state) << c.entries;
        const std::string shown = "/" + std::string(c.state) + " 5 0 R";
        // A stream is expected only if the entries hold the state's own reference, such as "/Yes 5
        // 0 R". The test for an empty state is needed because the last case contains "/ 5 0 R",
        // which would match it.
        EXPECT_EQ(static_cast<bool>(fixture.Get().GetAppearanceStream()),
                  *c.state && std::string_view(c.entries).find(shown) != std::string_view::npos)
            << c.entries;
    }
}

// Points are scaled with the rectangle: from 100 by 100 to 200 by 50, (50, 50) becomes (100, 25).
// Lines can only be moved: a width of 100.5 instead of 100 still passes as a move, 102 is refused.
// A text note keeps its fixed size of 18 by 20, and a rectangle without width is moved, as there
// is nothing to scale by.
TEST(Annotations, TakeTheirDrawingsAlongWhenTheyMove) {
    const struct {
        const char* annotation;
        CRect rect;
        const char* key; // where its points are afterwards
        const char* points;
    } cases[] = {
        {"Ink/Rect[0 0 100 100]/InkList[[50 50 0 0]]", {0, 0, 200, 50}, "InkList", "100 25 0 0 "},
        {"Highlight/Rect[0 0 100 100]/QuadPoints[10 20 20 20 10 10 20 10]",
         {100, 100, 200, 200},
         "QuadPoints",
         "110 120 120 120 110 110 120 110 "},
        {"Line/Rect[0 0 100 50]/L[5 5 95 45]", {10, 20, 110.5, 70}, "L", "15 25 105 65 "},
        {"Line/Rect[0 0 100 50]/L[5 5 95 45]", {0, 0, 102, 50}, "L", "(refused)"},
        {"Text/Rect[0 0 9 9]", {300, 300, 100, 100}, "Rect", "100 100 118 120 "},
        {"Ink/Rect[5 0 5 9]/InkList[[5 1 5 2]]", {10, 0, 20, 9}, "InkList", "10 1 10 2 "}, // no width
    };
    for (const auto& c : cases) {
        CFixture fixture("/Subtype/" + std::string(c.annotation));
        std::string points = fixture.Get().SetRect(c.rect) ? "" : "(refused)";
        CObjectPtr found = fixture.Get().GetObject()[c.key];
        // InkList holds one array for each path; the first is the one compared.
        if (found[0].IsArray()) found = found[0];
        char number[BSE::kNumberTextSize];
        // After a refusal the list is empty, so the text stays "(refused)" without any numbers.
        for (const CObjectPtr& value : Elements(points.empty() ? found : CObjectPtr()))
            points.append(BSE::DoubleToText(value.GetReal(), number)) += ' ';
        EXPECT_EQ(points, c.points) << c.annotation;
    }
}

TEST(Annotations, RecolourTheirAppearances) {
    const struct {
        const char* color;
        const char* content;
        // The count of components chooses the operator: one gives g, four give K.
        CColorValue newColor;
        const char* expected;
    } cases[] = {
        {"[1 0 0]", "1 w 1.0 0 0 rg 1 0 0 RG (x) Tj", {0, 0, 1, .5}, "1 w 1.0 0 0 rg 0 0 1 0.5 K (x) Tj"},
        {"[.5]", "0.5 0.5 0.5 rg f", {1}, "1 g f"},
        {"[1 0 0]", "0 g f 1 0 0 rg f", {1}, "0 g f 1 0 0 rg f"}, // the colour of something else
    };
    for (const auto& c : cases) {
        const std::string form = SpellStream("/BBox[0 0 9 9]", c.content);
        CFixture fixture("/Subtype/Square/AP<</N 5 0 R>>/C" + std::string(c.color), "", {form});
        fixture.Get().SetColor(c.newColor);
        // The annotation's own colour changes even where the drawing is left alone, as in the last
        // case.
        EXPECT_EQ(fixture.Get().GetColor(), c.newColor);
        EXPECT_EQ(ReadText(fixture.Get().GetAppearanceStream().GetDecodedStream()), c.expected);
        // The new content must not cost the form its other entries.
        EXPECT_TRUE(fixture.Get().GetAppearanceStream()["BBox"]) << c.expected;
    }
}

// The page already has a link written directly into Annots, so the new annotation has to be
// appended as entry 1 and point back to its page through P.
TEST(Annotations, CanBeAddedToAPage) {
    CDocument document;
    ASSERT_TRUE(document.Open(MakeMemory(SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]>>",
                                                    "<</Parent 2 0 R/Annots[<</Subtype/Link>>]>>"}))));
    const CPage page = document.GetPage(1);
    const CAnnotationPtr square = CAnnotation::CreateNew(document, page, "Square", {0, 0, 9, 9});
    EXPECT_TRUE(square->IsPrinted());
    EXPECT_TRUE(square->CreateAppearance());
    EXPECT_EQ(page.GetObject()["Annots"][1], square->GetObject());
    EXPECT_EQ(square->GetObject()["P"], page.GetObject());
}

} // namespace
