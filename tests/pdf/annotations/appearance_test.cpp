/*
 * These tests let annotations draw themselves and look at the content, the box and the
 * dictionaries that result. CreateAppearance has to succeed before the appearance stream can be
 * read; the helper Draw does both and gives a fixed text if it fails. The first test compares
 * exact operators, the next two check that the drawing stands in the right place and fits its box,
 * and the last two check which objects are shared, kept or replaced.
 */
#include "tests/pdf/annotations/annotationfixture.h"

using namespace PDF;

namespace {

TEST(Appearances, DrawWhatTheAnnotationSays) {
    const struct {
        // Borders are drawn half their width inside Rect: with width 2, 100 200 100 50 becomes 101
        // 201 98 48. RD moves the edges in before that, so with 5 and 10 and width 1 the square
        // starts at 105.5 210.5.
        const char* annotation;
        // The gap for a caption is half the text's width plus 4.5 on either side of the middle: 50
        // - 1.251 - 4.5 = 44.249. A slanted link is drawn inside its own sides: with width 2, the
        // corner (0, 0) moves by 1 along both of them, to (.2, 1.4).
        const char* content;
    } cases[] = {
        {"Square/BS<</W 2/S/S/D[3]>>", "2 w 0 0 0 RG 101 201 98 48 re S"},
        {"Square/IC[0 0 1]/C[.5]/RD[5 10 0 0]/Border[0 0 1[3 1]]",
         "[3 1]0 d .5 G 0 0 1 rg 105.5 210.5 94 39 re B"},
        {"Square/IC[0 0 1]/BS<</W 0>>", "0 0 0 RG 0 0 1 rg 100 200 100 50 re f"},
        {"Polygon/Vertices[0 0 10 0 10 10 7]", "0 0 0 RG 0 0 m 10 0 l 10 10 l s"},
        {"Polygon/Vertices[0 0 7]", "(can't be drawn)"},
        // Two of the points are too close to the one before.
        {"Ink/InkList[[100 100 101 100 102 100 110 100 120 100][1 1]]",
         "1 J 1 j 0 0 0 RG 100 100 m 105 100 110 100 v 115 100 120 100 y S"},
        // Leader lines to the left of the line, or to its right.
        {"Line/L[0 0 100 0]/LL 10/LLE 2/LLO 3",
         "0 0 0 RG 0 3 m 0 15 l S 100 3 m 100 15 l S 0 13 m 100 13 l S"},
        {"Line/L[0 0 0 100]/LL -10", "0 0 0 RG 0 0 m 10 0 l S 0 100 m 10 100 l S 10 0 m 10 100 l S"},
        {"Line/L[100 0 0 0]/LE[/Butt/None]", "0 0 0 RG 100 0 m 0 0 l S 100 -3 m 100 3 l S"},
        {"Line/L[0 0 100 0]/LE[/OpenArrow/Slash]/C[]",
         "1 0 m 100 0 l n 9.79423 4.5 m 2 0 l 9.79423 -4.5 l n 95.5 -7.79423 m 104.5 7.79423 l n"},
        // The line makes room for its text.
        {"Line/L[0 0 100 0]/Cap true/Contents(I)",
         "0 0 0 RG 0 0 m 44.249 0 l S 55.751 0 m 100 0 l S 1 0 0 1 50 0 cm BT /F0 9 Tf "
         "-1.251 -3.375 Td (I)Tj ET"},
        {"Line/L[0 0 100 0]/Cap true/Contents<FEFF4E00>", "(can't be drawn)"},
        {"StrikeOut/C[1 0 0]/QuadPoints[0 12 50 12 0 0 50 0]", "1 0 0 RG 0 5.33333 m 50 5.33333 l S"},
        {"Link/Border[0 0 0]", "(none)"},
        {"Link/Border[0 0 1[0 0]]", "(none)"},
        {"Link/BS<</S/D/D[0]>>", "(none)"},
        {"Line/L[0 0 100 0]/BS<</S/D/D[0]>>", "0 0 0 RG 0 0 m 100 0 l S"},
        {"Link/BS<</W 2/S/U>>", "2 w 0 0 0 RG 199 201 m 199 249 l S"}, // on a turned page
        {"Link/BS<</W 2>>", "2 w 0 0 0 RG 101 201 m 199 201 l 199 249 l 101 249 l s"},
        // Around slanted text, in both orders that programs write.
        {"Link/BS<</W 2>>/QuadPoints[0 0 80 60 74 68 -6 8]",
         "2 w 0 0 0 RG -4.6 7.8 m .2 1.4 l 78.6 60.2 l 73.8 66.6 l s"},
        {"Link/BS<</W 2>>/QuadPoints[-6 8 74 68 0 0 80 60]",
         "2 w 0 0 0 RG -4.6 7.8 m .2 1.4 l 78.6 60.2 l 73.8 66.6 l s"},
        {"Link/BS<</W 2/S/U>>/QuadPoints[0 0 -60 80 -68 74 -8 -6]", "2 w 0 0 0 RG -1.4 .2 m -60.2 78.6 l S"},
        {"Caret", "(can't be drawn)"},
        {"Stamp/Name/SomebodysOwn", "(can't be drawn)"},
    };
    for (const auto& c : cases) {
        // The page is turned for all cases, but it shows in the underlined link: its lower edge as
        // seen by the reader is the right edge of Rect, at x = 199.
        CFixture fixture("/Rect[100 200 200 250]/Subtype/" + std::string(c.annotation), "/Rotate 90");
        EXPECT_EQ(Draw(fixture.Get()), c.content) << c.annotation;
    }
}

// Wherever the drawing goes, the page shows it there.
TEST(Appearances, StandWhereTheyAreDrawn) {
    // The last two have points far outside their Rect, so it has to be fitted to the drawing.
    for (const char* annotation :
         {"Square", "Square/CA .5", "Line/L[500 600 700 800]/CA .5", "Ink/InkList[[1 2 3 4]]"}) {
        CFixture fixture("/Rect[100 200 200 250]/Subtype/" + std::string(annotation), "/Rotate 90");
        ASSERT_TRUE(fixture.Get().CreateAppearance()) << annotation;
        const std::optional<CMatrix> placement = fixture.Get().GetAppearanceMatrix();
        // Identity means that the form's box and Rect agree, so what is drawn at a point of the
        // form appears at the same point of the page.
        EXPECT_TRUE(placement && placement->IsIdentity()) << annotation;
    }
}

// Curves leave the box around their points, and so do the corners of wide lines.
TEST(Appearances, AreNotCutOff) {
    const struct {
        const char* annotation;
        // A point that the ink touches. The ink's points end at y = 100, but the smoothed curve
        // and half the line width reach 120.7, and the box has to include that.
        CPoint drawn;
    } cases[] = {
        {"Ink/BS<</W 4>>/InkList[[0 0 0 100 100 100 100 0]]", {50, 120.7}},
        {"Ink/BS<</W 4>>/InkList[[0 0 0 100 100 100 100 0]]", {-13.1, 70}},
        // A corner of the arrowhead lies right of the line's end.
        {"Line/BS<</W 10>>/L[-433 -250 0 0]/LE[/None/RClosedArrow]", {107, 0}},
    };
    for (const auto& [annotation, drawn] : cases) {
        // Rect is far too small on purpose: the box must come from the drawing and not from it.
        CFixture fixture("/Rect[0 0 9 9]/Subtype/" + std::string(annotation));
        ASSERT_TRUE(fixture.Get().CreateAppearance()) << annotation;
        const CRect box(fixture.Get().GetAppearanceStream()["BBox"]);
        EXPECT_TRUE(box.x1 <= drawn.x && drawn.x <= box.x2 && box.y1 <= drawn.y && drawn.y <= box.y2)
            << annotation << ' ' << box.x1 << ' ' << box.y1 << ' ' << box.x2 << ' ' << box.y2;
    }
}

// A document may have thousands of notes.
TEST(Appearances, ShareTheFormsOfIcons) {
    for (const char* annotation : {"Text/Name/Comment", "FileAttachment/C[1 0 0]", "Stamp/Name/SBDraft"}) {
        CFixture fixture("/Rect[100 200 200 250]/Subtype/" + std::string(annotation));
        ASSERT_TRUE(fixture.Get().CreateAppearance()) << annotation;
        const CObjectPtr first = fixture.Get().GetAppearanceStream();
        // Whatever size the icon has, the top edge stays where it was.
        EXPECT_EQ(CRect(fixture.Get().GetObject()["Rect"]).y2, 250) << annotation;
        ASSERT_TRUE(fixture.Get().CreateAppearance()) << annotation;
        // The second call has to find the form of the first one again; a new form with equal
        // content would fail here.
        EXPECT_EQ(fixture.Get().GetAppearanceStream(), first) << annotation;
    }
}

TEST(Appearances, ReplaceOnlyTheirOwnState) {
    CFixture fixture("/Rect[0 0 9 9]/Subtype/Square/AS/On/AP 5 0 R", "",
                     {"<</N<</Off 6 0 R>>/D 6 0 R>>", kForm});
    // Taken before the drawing, because afterwards the annotation's AP is another object. The old
    // one stands for a dictionary that other annotations may use too.
    const CObjectPtr shared = fixture.Get().GetObject()["AP"];
    ASSERT_TRUE(fixture.Get().CreateAppearance());
    EXPECT_FALSE(shared["N"]["On"]);
    const CObjectPtr own = fixture.Get().GetObject()["AP"];
    // The annotation's own copy has the new state On and still has Off and D from the old
    // dictionary.
    EXPECT_TRUE(own["N"]["On"].IsStream() && own["N"]["Off"].IsStream() && own["D"].IsStream());
}

} // namespace
