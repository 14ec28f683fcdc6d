/*
 * Tests what an analysis pass finds out about a PDF file: which part of an image can be seen and
 * at what resolution, and which codes of a font are shown. Documents are spelled out as text,
 * opened from memory by CAnalyzed and run through CAnalysisPass, and most results come back as
 * short strings to compare. Where a file has mistakes, takes too much reading or uses content
 * outside its pages, the expected answer errs towards keeping more: all codes of a font, or an
 * image copied whole.
 */
#include "optimizer/analysispass.h"

#include "pdf/fonts/fontcache.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace PDF;

namespace {

// A page of 100 x 100 with an image /X of 20 x 10 samples under a finer mask, the fonts /A and /B, and one of
// everything that has content of its own. Each of these shows the image, and some text in /B.
std::string MakeDocument(const std::string& content, const std::string& pageEntries = "",
                         const std::string& catalogEntries = "") {
    const std::string drawn = "100 0 0 50 0 0 cm /X Do BT /B 1 Tf (b) Tj ET";
    const std::string resources = "/Resources<</XObject<</X 5 0 R>>/Font<</B 7 0 R>>>>";
    // An object's number is its place in this list, counted from 1. The tests name several, such
    // as the image 5, the fonts 6 and 7 and the forms 8, 15 and 18, so a new object belongs at the
    // end. /Bare has no resources and takes those of whatever draws it; /Outer has its own, in
    // which /B is font 6 and /X is the mask 16.
    return SpellFile({
        "<</Pages 2 0 R" + catalogEntries + ">>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/MediaBox[0 0 100 100]/Contents 4 0 R" + pageEntries +
            "/Resources<</XObject<</X 5 0 R/Form 8 0 R/Bare 9 0 R/Masked 19 0 R/Text 20 0 R/Outer 21 0 "
            "R/Boxless 22 0 R>>/Font<</A 6 0 R/B 7 0 "
            "R/Glyphs 10 0 R>>"
            "/Pattern<</Tiles 12 0 R>>/Properties<</Off 14 0 R>>"
            "/ExtGState<</Mask<</SMask<</G 13 0 R>>>>/Half<</ca .5>>/TextB<</Font[7 0 R 1]>>"
            "/NoText<</Font[<</Subtype/CIDFontType2>> 1]>>>>>>>>",
        SpellStream("", content),
        SpellStream("/Subtype/Image/Width 20/Height 10/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 16 0 R",
                    std::string(200, 'x')),
        "<</Type/Font/Subtype/TrueType/BaseFont/A>>",
        "<</Type/Font/Subtype/TrueType/BaseFont/B>>",
        SpellStream("/Subtype/Form/BBox[0 0 50 50]" + resources, drawn),
        SpellStream("/Subtype/Form/BBox[0 0 100 100]", drawn),
        "<</Type/Font/Subtype/Type3/FontMatrix[.01 0 0 .01 0 0]/FontBBox[0 0 100 100]/CharProcs<</g 11 0 R>>"
        "/Encoding<</Differences[65/g]>>/FirstChar 65/LastChar 65/Widths[100]" +
            resources + ">>",
        SpellStream("", "100 0 d0 " + drawn),
        SpellStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 100]/XStep 100/YStep 100" +
                        resources,
                    drawn),
        SpellStream("/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency>>" + resources, drawn),
        "<</Type/OCG/Name(off)>>",
        SpellStream("/Subtype/Form/BBox[0 0 100 100]" + resources, drawn),
        SpellStream("/Subtype/Image/Width 200/Height 100/ImageMask true", std::string(2500, 'x')),
        "<</Type/Template/MediaBox[0 0 100 100]/Contents 15 0 R" + resources + ">>",
        SpellStream("/Subtype/Form/BBox[0 0 100 100]" + resources, ""),
        SpellStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 5 0 R",
                    "x"),
        SpellStream("/Subtype/Form/BBox[0 0 100 100]", "BT (t) Tj ET"),
        SpellStream("/Subtype/Form/BBox[0 0 100 100]/Resources<</XObject<</Form 8 0 R/Text 20 0 R/Bare 9 0 "
                    "R/X 16 0 R>>"
                    "/Font<</B 6 0 R>>>>",
                    "/Form Do /Text Do /Bare Do"),
        SpellStream("/Subtype/Form" + resources, drawn),
    });
}

// Analyses a document as soon as it is made, and keeps it beside the results because the helpers
// look up objects and fonts in it. Options other than strip keep their defaults.
struct CAnalyzed {
    explicit CAnalyzed(const std::string& file, std::uint32_t strip = 0) {
        EXPECT_TRUE(document.Open(MakeMemory(file)));
        COptions options;
        options.strip = strip;
        const CAnalysisPurpose purpose(options);
        CRedundantObjectOptimizer none;
        results = CAnalysisPass(document, purpose, none, nullptr).Run();
    }
    // As "columns rows resolution", with "copied", "uncut" or "blended" behind it.
    std::string DescribeImage() {
        const CImageRecord* const record = results.FindImage(document.GetFile().GetObject(5));
        if (!record) return "none";
        std::ostringstream text;
        text << record->x0 << '-' << record->x1 << ' ' << record->y0 << '-' << record->y1 << ' '
             << record->resolutionX << 'x' << record->resolutionY;
        // Only the first flag that applies is named, so "copied" may hide the other two.
        if (record->isDrawnByCopies)
            text << " copied";
        else if (record->isUncut)
            text << " uncut";
        else if (record->isBlended)
            text << " blended";
        return text.str();
    }
    // The codes that are shown in the font of that number.
    std::string GetUsedCodes(std::uint32_t number) {
        CFont* const font = document.GetFonts().Find(document.GetFile().GetObject(number));
        // "none" means that the font cache has no such font, while an empty string means that it
        // is there but none of its codes was shown.
        if (!font) return "none";
        if (font->AreAllCodesUsed()) return "all";
        std::string codes;
        for (std::size_t i = 0; i < font->GetUsedCodes().size(); ++i)
            if (font->GetUsedCodes()[i]) codes += static_cast<char>(i);
        return codes;
    }

    CDocument document;
    CAnalysis results;
};

} // namespace

// A chain of 120 forms leads from object 7 to a last one, 127, which shows the image and the
// letter b. The analysis is expected to stop on the way and keep everything.
TEST(Analysis, KeepsAllWhenFormsNestTooDeeply) {
    constexpr int kForms = 120;
    const std::string resources = "/Resources<</XObject<</X 5 0 R/F 7 0 R>>/Font<</A 6 0 R>>>>";
    std::vector<std::string> objects{
        "<</Pages 2 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/MediaBox[0 0 100 100]/Contents 4 0 R" + resources + ">>",
        SpellStream("", "BT /A 1 Tf (a) Tj ET /F Do 200 0 0 200 0 0 cm /X Do"),
        SpellStream("/Subtype/Image/Width 20/Height 10/BitsPerComponent 8/ColorSpace/DeviceGray",
                    std::string(200, 'x')),
        "<</Type/Font/Subtype/TrueType/BaseFont/A>>",
    };
    for (int i = 0; i < kForms; ++i) {
        const std::string inner = std::to_string(8 + i) + " 0 R";
        objects.push_back(SpellStream(
            "/Subtype/Form/BBox[0 0 100 100]/Resources<</XObject<</F " + inner + ">>>>", "/F Do"));
    }
    objects.push_back(SpellStream("/Subtype/Form/BBox[0 0 100 100]" + resources,
                                  "BT /A 1 Tf (b) Tj ET 9 0 0 9 0 0 cm /X Do"));
    CAnalyzed analyzed(SpellFile(objects));
    // The range comes from the page alone: 20 columns over 200 points are 20 / (200 / 72) = 7.2 to
    // the inch, and half of them fit on the page. Had the last form been measured, the range would
    // cover the whole image.
    EXPECT_EQ(analyzed.DescribeImage(), "0-10 0-5 7.2x3.6 copied");
    EXPECT_EQ(analyzed.GetUsedCodes(6), "all");
}

// A stream of 100 KB that a page lists 400 times.
TEST(Analysis, KeepsAllWhenContentIsOutOfProportion) {
    // Reading the second page in full would mean 400 times 100 KB, or 40 MB, from a file of little
    // more than 100 KB. The text that it shows comes after all of that.
    std::string many;
    for (int i = 0; i < 400; ++i) many += "6 0 R ";
    const std::string page = "<</Type/Page/MediaBox[0 0 9 9]/Resources<</Font<</A 7 0 R>>>>/Contents";
    CAnalyzed analyzed(SpellFile({
        "<</Pages 2 0 R>>",
        "<</Kids[3 0 R 4 0 R]>>",
        page + " 5 0 R>>",
        page + "[" + many + "5 0 R]>>",
        SpellStream("", "BT /A 1 Tf (a) Tj ET"),
        SpellStream("", std::string(100'000, '\n')),
        "<</Type/Font/Subtype/TrueType/BaseFont/A>>",
    }));
    EXPECT_EQ(analyzed.GetUsedCodes(7), "all");
}

// Short content has one long list gone through again and again: that of the glyphs of 2000 fonts, which are
// all the same glyph, or the dashes of a graphics state.
TEST(Analysis, ChargesForWhatContentRefersTo) {
    // 2000 fonts that share a list of 2000 glyphs make 4 million entries to go through. The other
    // content sets its state 6000 times, each with 10'000 dashes, which makes 60 million numbers.
    std::string glyphs, fonts, text, dashes, states;
    for (int i = 0; i < 2000; ++i) {
        const std::string name = "/" + std::to_string(i);
        glyphs += name + " 6 0 R";
        fonts += name + "<</Subtype/Type3/CharProcs 5 0 R/BaseFont" + name + ">>";
        text += name + " 1 Tf (a) Tj ";
        dashes += "1 1 1 1 1 ";
        states += "/G gs /G gs /G gs ";
    }
    const std::string page = "<</Type/Page/Resources<</Font<<" + fonts + ">>/ExtGState<</G<</D[[" + dashes +
                             "]0]>>>>>>/Contents 4 0 R>>";
    for (const std::string& content : {text, states}) {
        CAnalyzed analyzed(SpellFile({"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>", page, SpellStream("", content),
                                      "<<" + glyphs + ">>", SpellStream("", "0 0 d0")}));
        EXPECT_TRUE(analyzed.results.isIncomplete) << content.substr(0, 12);
    }
}

// A letterhead of 100 KB under 600 letters.
TEST(Analysis, ReadsAFormAgainOnlyForWhatItMayTell) {
    // Read anew for each letter, the letterhead would come to 600 times 100 KB, or 60 MB, more
    // than the 40 MB that are too much in a test above. So the analysis has to know when a form
    // can tell nothing new.
    struct Case {
        std::string entries;
        std::string letterhead;
        std::string before; // each time that it is drawn
    };
    const std::string resources =
        "/Resources<</XObject<</L 3 0 R/X 4 0 R>>/Font<</A<</Subtype/TrueType>>>>>>";
    // What changes from letter to letter has no bearing on the form: the scale where it shows only
    // text; the place, clip and font where it shows only an image; and the scale again where it
    // shows neither. The clip is at least 1 wide, enough for an image of one unit.
    for (const auto& [entries, letterhead, before] : {
             Case{resources, "BT /A 1 Tf (a) Tj ET", "# 0 0 # 0 0 cm"},
             Case{resources, "/X Do", "1 0 0 1 # 0 cm 0 0 # 9 re W n /Own 1 Tf"},
             Case{"", "0 0 9 9 re f", "# 0 0 # 0 0 cm"},
         }) {
        std::vector<std::string> objects{
            "<</Pages 2 0 R>>", "",
            SpellStream("/Subtype/Form/BBox[0 0 9 9]" + entries, std::string(100'000, '\n') + letterhead),
            SpellStream("/Subtype/Image/Width 1/Height 1/ImageMask true", "x")};
        std::string kids;
        for (int i = 1; i <= 600; ++i) {
            const std::string number = std::to_string(i);
            std::string content = before;
            // Each # becomes the number of the letter, which has no # itself, so the search comes
            // to an end.
            for (std::size_t at = 0; (at = content.find('#')) != std::string::npos;)
                content.replace(at, 1, number);
            objects.push_back(SpellStream("", content + " /L Do"));
            // The content has just been added, so size() is its number: 5 for the first letter,
            // after the four objects above. Once the page is added as well, size() is the number
            // of the page.
            objects.push_back(
                "<</Type/Page/Resources<</XObject<</L 3 0 R>>/Font<</Own<</Subtype/TrueType/BaseFont/F" +
                number + ">>>>>>/Contents " + std::to_string(objects.size()) + " 0 R>>");
            kids += std::to_string(objects.size()) + " 0 R ";
        }
        objects[1] = "<</Kids[" + kids + "]>>";
        EXPECT_FALSE(CAnalyzed(SpellFile(objects)).results.isIncomplete) << letterhead;
    }
}

TEST(Analysis, MeasuresWhatCanBeSeenOfAnImage) {
    // 20 samples over 100 points are 20 / (100 / 72) = 14.4 to the inch, and 10 over 50 points are
    // the same.
    const std::string whole = "0-20 0-10 14.4x14.4";
    const std::string draw = " 100 0 0 50 0 0 cm /X Do ";
    // A range spans all parts that are seen, and the resolution is the lowest on each axis. Rows
    // count from the bottom: the clip 10 0 40 20 leaves x from 10 to 50 of 100 points, or columns
    // 2-10, and y from 0 to 20 of 50, or rows 0-4. The triangle clips as the box around it. A clip
    // on the page doesn't narrow /Form, which keeps columns 0-10 by its own box. Where a mistake
    // leaves the place unknown, the resolution falls almost to zero.
    for (const auto& [content, expected] : std::vector<std::pair<std::string, std::string>>{
             {"", "none"},
             {draw, whole},
             {"200 0 0 200 0 0 cm /X Do", "0-10 0-5 7.2x3.6"},
             {"0 100 -50 0 50 0 cm /X Do", whole},
             {"/OC /Off BDC" + draw + "EMC", whole},
             // Outside of the page.
             {"100 0 0 50 200 0 cm /X Do", "0-0 0-10 14.4x14.4"},
             // Every place counts.
             {"q 200 0 0 50 -100 0 cm /X Do Q" + draw, "0-20 0-10 7.2x14.4"},
             {"q 0 0 10 5 re W n" + draw + "Q 50 0 0 50 0 0 cm 1 0 0 1 0 0 cm /X Do", "0-20 0-10 14.4x14.4"},
             // Clipping begins with the painting operator and ends with Q; a lone Q ends nothing.
             {draw + "Q", whole},
             {"10 0 40 20 re W n" + draw, "2-10 0-4 14.4x14.4"},
             {"q 10 0 40 20 re W n Q" + draw, whole},
             {"10 0 40 20 re n" + draw, whole},
             {"q 10 10 40 20 re W n 20 0 m 30 50 l 20 50 l h W* n" + draw + "Q", "4-6 2-6 14.4x14.4"},
             {"/Form Do", "0-10 0-10 14.4x14.4"},
             {"0 0 20 100 re W n 2 0 0 2 0 0 cm /Form Do", "0-10 0-10 7.2x7.2"},
             // A form that has been read may still tell something new.
             {"/Form Do 2 0 0 2 0 0 cm /Form Do", "0-10 0-10 7.2x7.2"},
             {"/Form Do /Outer Do 2 0 0 2 0 0 cm /Outer Do", "0-10 0-10 7.2x7.2"},
             {"/Form Do /Half gs /Form Do", "0-10 0-10 14.4x14.4 blended"},
             {"q 0 0 10 50 re W n /Boxless Do Q /Boxless Do", whole},
             // Readers disagree about this path, and about where the images are.
             {"q 10 0 40 re 10 0 40 20 re W n" + draw + "Q", "2-10 0-4 14.4x14.4 uncut"},
             {"1 0 0 1 5 cm" + draw, "0-1 0-1 1.44e-29x1.44e-29 uncut"},
             {"q 1 0 0 1 5 cm /Form Do Q" + draw, "0-20 0-10 1.44e-29x1.44e-29 uncut"},
             {"Q" + draw, "0-1 0-1 1.44e-29x1.44e-29 uncut"},
             {draw + "/X 7 Do", whole + " uncut"},
             // Copied as they are, these need the whole image.
             {"/Bare Do", whole + " copied"},
             {"/Pattern cs /Tiles scn", whole + " copied"},
             {"/Mask gs", whole + " copied"},
             {draw + "/Masked Do", whole + " copied"},
         })
        EXPECT_EQ(CAnalyzed(MakeDocument(content)).DescribeImage(), expected) << content;
    // A thumbnail and a movie's poster use the image outside of page content, so all of it is
    // needed, whatever the page shows.
    EXPECT_EQ(CAnalyzed(MakeDocument(draw, "/Thumb 5 0 R")).DescribeImage(), whole + " copied");
    const std::string movie = "/Annots[<</Subtype/Movie/Movie<</Poster 5 0 R>>>>]";
    EXPECT_EQ(CAnalyzed(MakeDocument(draw, movie)).DescribeImage(), whole + " copied");
    // With two points to the unit, the same 100 units are 200 points, which halves the resolution.
    EXPECT_EQ(CAnalyzed(MakeDocument(draw, "/UserUnit 2")).DescribeImage(), "0-20 0-10 7.2x7.2");
}

TEST(Analysis, FindsTextWhereverItIsShown) {
    struct Case {
        std::string content;
        std::string usedOfA;
        std::string usedOfB;
    };
    // A font that is selected but shows nothing gives an empty string, not "none". Text counts
    // even with 3 Tr or inside /Off. The surplus operand in (x) 7 Tj makes both fonts keep all,
    // even /B, which shows nothing. /Text selects no font and shows its t in that of its caller.
    // Within /Outer the b of /Bare goes to object 6, while the b of /Form stays with object 7.
    for (const auto& [content, usedOfA, usedOfB] : {
             Case{"BT /A 1 Tf (xy) Tj [(z) 5 (y)] TJ /B 1 Tf ET", "xyz", ""},
             Case{"BT /A 1 Tf /TextB gs /NoText gs (x) Tj ET", "", "x"},
             Case{"BT /A 1 Tf q /B 1 Tf (x) Tj Q (y) Tj ET", "y", "x"},
             Case{"BT /A 1 Tf (x) 7 Tj /B 1 Tf ET", "all", "all"}, // in some readers
             Case{"/OC /Off BDC BT /A 1 Tf 3 Tr (x) Tj ET EMC", "x", "none"},
             Case{"/Form Do", "none", "b"},
             Case{"/A 1 Tf /Text Do /B 1 Tf /Text Do", "t", "t"},
             Case{"/A 1 Tf /Text Do /Outer Do /B 1 Tf /Outer Do", "bt", "bt"},
             Case{"/Bare Do /Outer Do", "b", "b"},
             Case{"/Pattern CS /Tiles SCN", "none", "b"},
             Case{"/Mask gs", "none", "b"},
             Case{"BT /Glyphs 1 Tf (A) Tj ET", "none", "b"},
         }) {
        CAnalyzed analyzed(MakeDocument(content));
        EXPECT_EQ(analyzed.GetUsedCodes(6), usedOfA) << content;
        EXPECT_EQ(analyzed.GetUsedCodes(7), usedOfB) << content;
    }
}

// Some readers show text that a mistake hides from others.
TEST(Analysis, KeepsFontsOfGraphicsStatesBesideMistakes) {
    // The page lists no fonts of its own; only the graphics state names one, and the 7 before Tj
    // is an operand too many.
    CAnalyzed analyzed(SpellFile({
        "<</Pages 2 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</ExtGState<</G<</Font[5 0 R 1]>>>>>>>>",
        SpellStream("", "BT /G gs (x) 7 Tj ET"),
        "<</Type/Font/Subtype/TrueType/BaseFont/A>>",
    }));
    EXPECT_EQ(analyzed.GetUsedCodes(5), "all");
}

// Scripts make pages and buttons of what stands there under a name.
TEST(Analysis, KeepsWhatNamedContentNeeds) {
    // The content hangs in three places: straight in the tree of names, one level further down
    // under Kids, and in an annotation of a template. Each leads to a form that shows b, while the
    // page shows a.
    for (const std::string names :
         {"/AP<</Names[(icon)15 0 R]>>", "/Templates<</Kids[<</Names[(extra)17 0 R]>>]>>",
          "/Templates<</Names[(extra)<</Annots[<</Subtype/Stamp/AP<</N 15 0 R>>>>]>>]>>"}) {
        CAnalyzed analyzed(
            MakeDocument("100 0 0 50 50 0 cm /X Do BT /B 1 Tf (a) Tj ET", "", "/Names<<" + names + ">>"));
        EXPECT_EQ(analyzed.GetUsedCodes(7), "ab") << names;
        EXPECT_TRUE(analyzed.DescribeImage().ends_with("copied")) << names;
    }
}

// Annotations that stay show any of their appearances, and fields what their users type.
TEST(Analysis, KeepsWhatAnnotationsNeed) {
    const std::string field = "/Subtype/Widget/T(t)/Rect[0 0 9 9]";
    // The form lists /A as a font for its fields, so object 6 keeps all codes as long as the form
    // stays.
    const std::string form = "/AcroForm<</Fields[]/DR<</Font<</A 6 0 R>>>>>>";
    struct Case {
        std::string annotation;
        std::uint32_t strip;
        std::string usedOfA;
        std::string usedOfB;
    };
    // With /FT/Btn the font /B keeps only the b of the appearance, but in a field with /FT/Tx any
    // letter may be typed, so it keeps all unless forms are stripped. An appearance counts under
    // /R, /RO or a named state of /D as well, even with /F 2.
    for (const auto& [annotation, strip, usedOfA, usedOfB] : {
             Case{"/Subtype/Stamp/AP<</R 15 0 R>>", 0, "all", "b"},
             Case{"/Subtype/Redact/RO 15 0 R", 0, "all", "b"},
             Case{"/Subtype/Stamp/F 2/AP<</D<</a<<>>/b 15 0 R>>>>", 0, "all", "b"},
             Case{"/Subtype/Stamp/Rect[0 0 9 9]/AP<</N 8 0 R/R 15 0 R>>", eStripAnnots | eStripForms, "none",
                  "b"},
             Case{field + "/FT/Btn/AP<</N 15 0 R>>", 0, "all", "b"},
             Case{field + "/FT/Tx/AP<</N 15 0 R>>", 0, "all", "all"},
             Case{field + "/FT/Tx/AP<</N 15 0 R>>", eStripForms, "none", "b"},
         }) {
        // The null in front of the annotation has to be passed over.
        CAnalyzed analyzed(MakeDocument("", "/Annots[null<<" + annotation + ">>]", form), strip);
        EXPECT_EQ(analyzed.GetUsedCodes(6), usedOfA) << annotation;
        EXPECT_EQ(analyzed.GetUsedCodes(7), usedOfB) << annotation;
        // Compares two conditions: the image is copied whole in exactly those cases that strip
        // nothing.
        EXPECT_EQ(analyzed.DescribeImage().ends_with("copied"), strip == 0) << annotation;
    }
}

// Each may be drawn in several sizes.
TEST(Analysis, MeasuresImagesInAppearancesThatBecomePartOfTheirPage) {
    // /Form has a box of 50 units, which a Rect of 9 scales by 0.18. The image is then 18 points
    // wide, and 20 / (18 / 72) is 80. A Rect of 25 halves the form, which gives 28.8, and the
    // lowest value wins in whatever order they come.
    const std::string small = "<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 8 0 R>>>>";
    const std::string large = "<</Subtype/Stamp/Rect[0 0 25 25]/AP<</N 8 0 R>>>>";
    // A link keeps its appearance in spite of eStripAnnots, so the image has to stay whole for it.
    const std::string live = "<</Subtype/Link/Rect[0 0 9 9]/AP<</N 8 0 R>>>>";
    for (const auto& [annotations, expected] : std::vector<std::pair<std::string, std::string>>{
             {"/Annots[" + small + "]", "0-10 0-10 80x80"},
             {"/Annots[" + small + large + small + "]", "0-10 0-10 28.8x28.8"},
             {"/UserUnit 2/Annots[" + small + "]", "0-10 0-10 40x40"},
             {"/Annots[" + small + live + "]", "0-10 0-10 80x80 copied"},
         })
        EXPECT_EQ(CAnalyzed(MakeDocument("", annotations), eStripAnnots).DescribeImage(), expected)
            << annotations;
}

// The form itself doesn't know their fonts.
TEST(Analysis, KeepsTheFontsOfEmptyFields) {
    // First /B is found in the resources of an appearance that draws nothing, then in the /DR of
    // the field. The page shows only b, so it is the field, whose /DA names /B, that makes the
    // font keep all.
    for (const std::string resources : {"/AP<</N 18 0 R>>", "/DR<</Font<</B 7 0 R>>>>"}) {
        CAnalyzed analyzed(MakeDocument(
            "BT /B 1 Tf (b) Tj ET", "/Annots[<</Subtype/Widget/FT/Tx/T(t)/DA(/B 9 Tf)" + resources + ">>]",
            "/AcroForm<</Fields[]>>"));
        EXPECT_EQ(analyzed.GetUsedCodes(7), "all") << resources;
    }
}
