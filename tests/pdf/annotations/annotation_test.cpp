#include "tests/pdf/annotations/annotationfixture.h"

using namespace PDF;

namespace {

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

TEST(Annotations, PlaceTheirAppearance) {
    // Where the lower left and the upper right corner of the box go.
    const struct {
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
        CFixture fixture("/Subtype/Stamp/Rect[150 220 100 200]/AP<</N 5 0 R>>" + std::string(c.annotation),
                         c.page, {"<</Length 0" + std::string(c.form) + ">>\nstream\n\nendstream"});
        const std::optional<CMatrix> placement = fixture.Get().GetAppearanceMatrix();
        ASSERT_TRUE(placement) << c.form;
        const CObjectPtr form = fixture.Get().GetAppearanceStream();
        const CRect box = form["BBox"] ? CRect(form["BBox"]) : CRect(0, 0, 50, 20);
        const auto expect = [&](CPoint corner, CPoint place) {
            corner.Transform(CMatrix(form["Matrix"]));
            corner.Transform(*placement);
            EXPECT_NEAR(corner.x, place.x, 1e-9) << c.annotation << c.page << c.form;
            EXPECT_NEAR(corner.y, place.y, 1e-9) << c.annotation << c.page << c.form;
        };
        expect({box.x1, box.y1}, c.lowerLeft);
        expect({box.x2, box.y2}, c.upperRight);
    }
    EXPECT_FALSE(CFixture("/Subtype/Stamp/Rect[1 1 9 9]/AP<</N 5 0 R>>", "",
                          {"<</Length 0/BBox[0 0 0 20]>>\nstream\n\nendstream"})
                     .Get()
                     .GetAppearanceMatrix());
}

TEST(Widgets, FindFieldEntriesAmongTheirAncestors) {
    CFixture inherited("/Subtype/Widget/Parent 5 0 R", "",
                       {"<</Parent 6 0 R/Ff 4096>>", "<</FT/Ch/Parent 5 0 R>>"}); // a ring
    EXPECT_EQ(inherited.GetWidget().GetFieldType(), FieldType::Choice);
    EXPECT_EQ(inherited.GetWidget().GetFieldFlags(), CWidgetAnnotation::eMultiline);
    EXPECT_EQ(inherited.GetWidget().GetInheritableAttribute("DA").GetString().GetBytes(), "form");
    EXPECT_FALSE(inherited.GetWidget().GetInheritableAttribute("Q"));
    EXPECT_EQ(inherited.GetWidget().GetDefaultResources()["Form"].GetInteger(), 1);
}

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
        {"/V/Yes", "Yes"},
        {"/AS/1", "1"},
        {"/Ff 65536/V/Yes", ""},
    };
    for (const auto& c : cases) {
        CFixture fixture("/Subtype/Widget/FT/Btn" + std::string(c.entries), "", {kForm});
        EXPECT_EQ(fixture.Get().GetAppearanceState(), c.state) << c.entries;
        EXPECT_EQ(static_cast<bool>(fixture.Get().GetAppearanceStream()),
                  std::string_view(c.state) == "Yes" &&
                      std::string_view(c.entries).find("AP") != std::string_view::npos)
            << c.entries;
    }
}

} // namespace
