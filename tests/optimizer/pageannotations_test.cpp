/*
 * These tests turn the annotations of small PDFs into page content and check what is left of the
 * annotations, the form and the structure. Each test hands CSaved the entries of its pages,
 * further objects, a function that sets the options and, where needed, entries of the catalog,
 * then asks it for pages, content, document or last code. The references in the strings depend on
 * numbering: pages start at object 3 and the further objects follow, so the first of these is 4
 * with one page and 5 with two. Adding a page or an object in the middle shifts those numbers.
 */
#include "base/errorcodes.h"
#include "pdf/core/library.h"
#include "tests/fonts/programs/ownfonts.h"
#include "tests/optimizer/savedpages.h"

using namespace PDF;

namespace {

// Strip values are bits that combine with |. The first test sets them singly and in pairs to show
// which kind each covers; tests that use this mask needn't care which bit a subtype falls under.
constexpr std::uint32_t kAllAnnotations = eStripForms | eStripLinks | eStripAnnots;

} // namespace

// A widget answers to eStripForms, a link to eStripLinks and a stamp to eStripAnnots, so pairs of
// cases set first the two other bits, then the one that counts. An annotation with an embedded
// file, sound, film or 3D data would lose it as a picture, so it is kept and reported. A signed
// signature in a form doesn't wait for a strip bit.
TEST(PageAnnotations, BecomePartOfThePageWhenTheirKindIsStripped) {
    struct Case {
        std::string annotation;
        std::uint32_t strip;
        std::string_view fate; // kept, drawn or gone
        // Zero stands for a document about which nothing was reported.
        std::uint32_t code = 0;
        bool drawsSignatures = false;
        // Lists the annotation, object 4, as a field. An empty string means no form: a signed
        // widget is then kept unless signatures are drawn, but the code is reported all the same.
        std::string catalog = "/AcroForm<</Fields[4 0 R]>>";
    };
    const std::string text = "/Subtype/Widget/FT/Tx";
    const std::string unsignedField = "/Subtype/Widget/FT/Sig";
    // Type and value stand in the parent, so the cases pass only if both are inherited.
    const std::string signedField = "/Subtype/Widget/Parent<</FT/Sig/V<</Filter/F>>>>";
    // EF makes the file an embedded one. The cases with F(elsewhere) merely name a file, so
    // nothing is lost and they are drawn.
    const std::string file = "<</F(a)/EF<</F 5 0 R>>>>";
    const std::string clip = "<</S/MCD/D" + file + ">>";
    const std::string film = "<</S/Rendition/AN 4 0 R/R<</S/MR/C" + clip + ">>>>";
    // The embedded file lies behind a selector rendition, a media rendition and a clip section; a
    // look at the first level wouldn't find it.
    const std::string section = "<</S/Rendition/R<</S/SR/R[<</S/MR/C<</S/MCS/D" + clip + ">>>>]>>>>";
    // The screen cases expect media to be found in A, in AA and along Next, while a GoTo action or
    // no action leaves nothing to lose. In the last two rows, a UR3 entry in Perms is reported
    // like a removed signature though the text field stays; an empty Perms isn't.
    for (const auto& [annotation, strip, fate, code, drawsSignatures, catalog] : {
             Case{text, eStripLinks | eStripAnnots, "kept"},
             Case{text, eStripForms, "drawn"},
             Case{"/Subtype/Link", eStripForms | eStripAnnots, "kept"},
             Case{"/Subtype/Link", eStripLinks, "drawn"},
             Case{"/Subtype/Stamp", eStripForms | eStripLinks, "kept"},
             Case{"/Subtype/Stamp", eStripAnnots, "drawn"},
             Case{"/Subtype/Stamp/F 2", eStripForms | eStripLinks, "kept"}, // hidden
             Case{"/Subtype/Stamp/F 36", eStripForms, "kept"},              // on paper only
             Case{"/Subtype/Stamp/F 2", eStripAnnots, "gone"},
             Case{"/Subtype/FileAttachment/FS" + file, eStripAnnots, "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/FileAttachment/FS<</F(elsewhere)>>", eStripAnnots, "drawn"},
             Case{"/Subtype/Movie/Movie<</F" + file + ">>", eStripAnnots, "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/Movie/Movie<</F<</F(elsewhere)>>>>", eStripAnnots, "drawn"},
             Case{"/Subtype/Sound/Sound 5 0 R", eStripAnnots, "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/3D/3DD 5 0 R", eStripAnnots, "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/RichMedia/RichMediaContent<</Assets<</Names[(a)" + file + "]>>>>", eStripAnnots,
                  "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/Screen/A" + film, eStripAnnots, "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/Screen/AA<</PV" + section + ">>", eStripAnnots, "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/Screen/A<</S/JavaScript/Next[" + film + "]>>", eStripAnnots, "kept",
                  PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/Screen/A<</S/Sound/Sound 5 0 R>>", eStripAnnots, "kept", PDF_OPT_E_ANNOTAPPEAR},
             Case{"/Subtype/Screen/A<</S/GoTo/D[3 0 R/Fit]>>", eStripAnnots, "drawn"},
             Case{"/Subtype/Screen", eStripAnnots, "drawn"},
             Case{unsignedField, 0, "kept"},
             Case{unsignedField, eStripForms, "gone"},
             Case{signedField, 0, "gone", PDF_OPT_W_RMSIGANNOT},
             Case{signedField, eStripForms, "gone", PDF_OPT_W_RMSIGANNOT},
             Case{signedField, 0, "drawn", PDF_OPT_W_RMSIGANNOT, true},
             Case{unsignedField, 0, "kept", 0, true},
             Case{unsignedField, eStripForms, "drawn", 0, true},
             Case{signedField, 0, "kept", PDF_OPT_W_RMSIGANNOT, false, ""},
             Case{signedField, 0, "drawn", PDF_OPT_W_RMSIGANNOT, true, ""},
             Case{text, 0, "kept", PDF_OPT_W_RMSIGANNOT, false, "/Perms<</UR3<</Filter/F>>>>"},
             Case{text, 0, "kept", 0, false, "/Perms<<>>"},
         }) {
        // The null in front of the annotation must neither count as one nor hide the entry behind
        // it.
        CSaved saved(
            {"/Resources<<>>/Contents 5 0 R/Annots[null 4 0 R]"},
            {"<</Rect[10 20 19 29]/AP<</N 6 0 R>>" + annotation + ">>", SpellStream("", "1 w"),
             Form("", "0 0 9 9 re f")},
            [strip = strip, drawsSignatures = drawsSignatures](COptions& options) {
                options.strip = strip;
                options.flattenSignatureFields = drawsSignatures;
            },
            catalog);
        // Rect[10 20 19 29] is as large as the 9 by 9 form, so the matrix only moves it: scale 1,
        // offset 10 and 20.
        const bool isDrawn = saved.GetContent(1).find("1 0 0 1 10 20 cm /X0 Do") != std::string::npos;
        const int count = static_cast<int>(saved.GetPage(1)["Annots"].GetSize());
        // A drawing takes precedence over what is left in the array, so this check alone would
        // accept an annotation that is both drawn and kept. The next one rules that out, and it
        // also demands that an array without entries disappears.
        EXPECT_EQ(isDrawn ? "drawn" : count > 0 ? "kept" : "gone", fate) << annotation << strip;
        EXPECT_EQ(saved.GetPage(1)["Annots"] != nullptr, fate == "kept") << annotation << strip;
        EXPECT_EQ(saved.GetLastCode(), code) << annotation << strip;
    }
}

// Whatever the content has left open, or the layer that the annotation belongs to.
TEST(PageAnnotations, AreDrawnWhereTheyWere) {
    // Rect starts at 0 0 and has the size of the form, so nothing has to be moved or scaled and
    // the expected drawing has no cm.
    const std::string annotation =
        "<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 5 0 R>>/OC<</Type/OCG/Name(layer)>>>>";
    // BDC names the layer through the page's Properties, so MC0 has to be entered there; the last
    // check follows it to the layer's Name.
    const std::string drawing = "/OC/MC0 BDC /X0 Do EMC";
    struct Case {
        std::string content;
        std::string expected;
    };
    // Balanced content is left as it is between an added q and Q. The line break before that Q
    // matters if the content ends with a comment: the % would swallow the Q. Other content is
    // written anew: a Td with one operand is dropped, and an open BMC and q are closed inside out,
    // EMC first, before the enclosing Q. Where content scales by 2, that has ended when the
    // annotation is drawn.
    for (const auto& [content, expected] : {
             Case{"q 2 0 0 2 0 0 cm Q", "q  q 2 0 0 2 0 0 cm Q \nQ " + drawing},
             Case{"q 2 0 0 2 0 0 cm Q %", "q  q 2 0 0 2 0 0 cm Q % \nQ " + drawing},
             Case{"BT 9 Td ET", "q BT ET Q " + drawing}, // where a reader stops
             Case{"q 2 0 0 2 0 0 cm /A BMC 0 0 1 1 re f",
                  "q q 2 0 0 2 0 0 cm /A BMC 0 0 1 1 re f EMC Q Q " + drawing},
             Case{"2 0 0 2 0 0 cm 0 0 1 1 re f Q", "q 2 0 0 2 0 0 cm 0 0 1 1 re f Q " + drawing},
         }) {
        CSaved saved({"/Contents 4 0 R/Annots[" + annotation + "]"},
                     {SpellStream("", content), Form("", "0 0 9 9 re f")},
                     [](COptions& options) { options.strip = kAllAnnotations; });
        std::string found = saved.GetContent(1);
        // Compares the beginning only, since the content may go on behind the drawing, if just
        // with white space.
        EXPECT_EQ(found.substr(0, expected.size()), expected) << content;
        EXPECT_TRUE(saved.GetPage(1)["Resources"]["Properties"]["MC0"]["Name"]);
    }
}

// The image is 18 by 9 units large in the form. Rect is 36 wide, four times the form's 9, so on
// the page the image measures 72 by 36 points: 64 pixels per inch both ways. Half of its width
// lies outside the form's box. Cropping leaves 32 by 32 pixels, and going from 64 to 16 DPI leaves
// 8 by 8. The numbers come out only if the scale of the annotation is counted in.
TEST(PageAnnotations, BringImagesThatAreCroppedAndScaledLikeOthers) {
    // One byte per pixel: 64 * 32 = 2048.
    const std::string image = SpellStream(
        "/Subtype/Image/Width 64/Height 32/BitsPerComponent 8/ColorSpace/DeviceGray", std::string(2048, 'x'));
    CSaved saved({"/Annots[<</Subtype/Stamp/Rect[0 0 36 36]/AP<</N 4 0 R>>>>]"},
                 {Form("/Resources<</XObject<</I 5 0 R>>>>", "18 0 0 9 0 0 cm /I Do"), image},
                 [](COptions& options) {
                     options.strip = kAllAnnotations;
                     options.clipImages = true;
                     // Threshold and target are the same, so an image of 64 DPI is above the one
                     // and is reduced to the other.
                     options.monochromeThresholdDPI = options.monochromeResolutionDPI = 16;
                     options.continuousCompressions = 1 << eComprFlate;
                 });
    const CObjectPtr form = saved.GetPage(1)["Resources"]["XObject"]["X0"];
    const CObjectPtr copy = form["Resources"]["XObject"]["I"];
    EXPECT_EQ(copy["Width"].GetInteger(), 8);
    EXPECT_EQ(copy["Height"].GetInteger(), 8);
    // The left half that remains must cover half of the old width. Without the factor .5 it would
    // be stretched over all 18 units.
    EXPECT_NE(ReadText(form.GetDecodedStream()).find(".5 0 0 1 0 0 cm"), std::string::npos);
}

// The array of contents belongs to both pages; only one has an annotation.
TEST(PageAnnotations, LeaveOtherPagesAlone) {
    std::string picture;
    // The first coordinate differs in each line (0, 919, 838 and so on), because 7919 and 1000
    // have no common factor and i stays below 1000.
    for (int i = 0; i < 300; ++i) picture += std::to_string(i * 7919 % 1000) + " 0 m 9 9 l S\n";
    CSaved saved(
        {"/Contents 5 0 R/Annots[<</Subtype/Link/Rect[0 0 9 9]/AP<</N 7 0 R>>>>]", "/Contents 5 0 R"},
        {"[6 0 R]", SpellStream("", picture), Form("", "0 0 9 9 re f")},
        [](COptions& options) { options.strip = kAllAnnotations; });
    // Page 1 gets an array of its own: a stream that saves the state, the shared picture, and a
    // stream that restores the state and draws the link. Adding to the shared array would show the
    // link on page 2 as well.
    EXPECT_EQ(saved.GetPage(1)["Contents"].GetSize(), 3);
    EXPECT_EQ(saved.GetPage(2)["Contents"].GetSize(), 1);
    // Both pages must still refer to one and the same stream, so the picture isn't stored twice.
    EXPECT_EQ(saved.GetPage(1)["Contents"][1], saved.GetPage(2)["Contents"][0]);
}

// The text field, object 5, stays and points at the stamp, object 4, through Kin. If that
// reference survived, writing the field would write the stamp along with it, though it is already
// part of the page.
TEST(PageAnnotations, AreNotBroughtAlongByWhatRefersToThem) {
    CSaved saved(
        {"/Annots[4 0 R 5 0 R]"},
        {"<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 6 0 R>>>>",
         "<</Subtype/Widget/FT/Tx/T(t)/Rect[0 0 9 9]/Kin 4 0 R/AP<</N 6 0 R>>>>", Form("", "0 0 9 9 re f")},
        [](COptions& options) { options.strip = eStripAnnots; }, "/AcroForm<</Fields[5 0 R]>>");
    EXPECT_EQ(saved.GetPage(1)["Annots"].GetSize(), 1);
    EXPECT_FALSE(saved.GetPage(1)["Annots"][0]["Kin"]);
    EXPECT_TRUE(saved.GetDocument().GetAcroForm()["Fields"][0]["T"]);
}

// What the standard fonts lack comes from a font of this machine. Others may not have it, so it is embedded:
// once, with the letters of all these texts.
TEST(PageAnnotations, ShareTheInstalledFontThatHasTheirLetters) {
    // The services belong to the library as a whole, not to one document. They must be set before
    // the document is saved and are reset before the first check, so that a failing ASSERT can't
    // leave them to other tests.
    CLibrary::GetLibrary().SetServices({.createFontCollection = &InstallSquares});
    CSaved saved(
        {"/Annots[4 0 R 5 0 R 6 0 R 7 0 R]"},
        {"<</Subtype/Widget/FT/Tx/V<FEFF0416>/Rect[0 0 99 9]>>",
         "<</Subtype/FreeText/DA(/Helv 9 Tf)/Contents<FEFF04170041>/Rect[0 20 99 29]>>",
         "<</Subtype/Widget/FT/Tx/V<FEFF04160418>/Rect[0 40 99 49]>>",  // one letter is missing
         "<</Subtype/Widget/FT/Tx/V<FEFF04160301>/Rect[0 60 99 69]>>"}, // an accent, to be placed
        [](COptions& options) { options.strip = kAllAnnotations; },
        "/AcroForm<</Fields[4 0 R 6 0 R 7 0 R]>>");
    CLibrary::GetLibrary().SetServices({});
    // The first two are drawn. The others stay as a whole instead of losing a letter or getting a
    // misplaced accent, and the code tells of them.
    EXPECT_EQ(saved.GetPage(1)["Annots"].GetSize(), 2);
    EXPECT_EQ(saved.GetLastCode(), PDF_OPT_E_ANNOTAPPEAR);
    const CObjectPtr forms = saved.GetPage(1)["Resources"]["XObject"];
    const CObjectPtr dictionary = forms["X0"]["Resources"]["Font"]["F0"];
    // The two drawings know the font by different names, F0 and F1, but both lead to one
    // dictionary.
    EXPECT_EQ(dictionary, forms["X1"]["Resources"]["Font"]["F1"]);
    const CFont* font = saved.GetDocument().GetFonts().Get(dictionary);
    ASSERT_TRUE(font && font->GetProgram());
    // Glyph number g belongs to kSquares[g - 1]; glyph 0 is not looked at. The embedded program
    // keeps these numbers, so a letter that no drawing uses shows as a glyph without outline and
    // without its character. The used ones come from both drawings: U+0416 from the first, A and
    // U+0417 from the second.
    for (std::uint16_t glyph = 1; glyph <= kSquares.size(); ++glyph) {
        const char16_t character = kSquares[glyph - 1u];
        const bool isShown = character == u'A' || character >= u'\u0416';
        EXPECT_EQ(font->GetProgram()->HasOutline(glyph), isShown) << glyph;
        EXPECT_EQ(font->GetUnicode(glyph) == character, isShown) << glyph;
    }
}

// A form whose values are no text, and a film. What is left of the form keeps them working.
TEST(PageAnnotations, StayAliveWhenNothingDrawsThem) {
    // Object 7 has two kids: 5 has an appearance and is drawn, 4 has a number as its value and
    // stays. Object 8 is a field whose widget stands on no page, so it goes. With the film, two
    // annotations remain.
    CSaved saved(
        {"/Annots[4 0 R 5 0 R<</Subtype/Movie/Rect[0 0 9 9]>>]"},
        {"<</Subtype/Widget/Parent 7 0 R/V 1/Rect[0 0 9 9]>>",
         "<</Subtype/Widget/Parent 7 0 R/Rect[0 0 9 9]/AP<</N 6 0 R>>>>", Form("", "0 0 9 9 re f"),
         "<</FT/Tx/T(both)/Kids[5 0 R 4 0 R]>>", "<</Subtype/Widget/FT/Tx/T(elsewhere)>>"},
        [](COptions& options) { options.strip = kAllAnnotations; },
        "/AcroForm<</Fields[7 0 R 8 0 R]/XFA(x)>>");
    EXPECT_EQ(saved.GetLastCode(), PDF_OPT_E_ANNOTAPPEAR);
    EXPECT_EQ(saved.GetPage(1)["Annots"].GetSize(), 2);
    const CObjectPtr form = saved.GetDocument().GetAcroForm();
    EXPECT_EQ(form["Fields"].GetSize(), 1);
    EXPECT_EQ(form["Fields"][0]["Kids"].GetSize(), 1);
    // The kid has to be the very object that the page lists; a copy would separate the field from
    // its widget.
    EXPECT_EQ(form["Fields"][0]["Kids"][0], saved.GetPage(1)["Annots"][0]);
    EXPECT_FALSE(form["XFA"]);
}

// The same field and its check box stand on a page with a mistake and on a sound one.
TEST(PageAnnotations, KeepTheFieldsAboveThemAlive) {
    // The box, object 7, and its field, object 6, are tied by Kids downwards, Parent upwards and
    // Fields from the form. Each case after the first breaks one of these links, and the field
    // must keep its value wherever another still leads to it.
    const struct {
        std::string_view kids;
        std::string_view parent;
        std::string_view fields;
    } cases[] = {
        {"/Kids[7 0 R]", "/Parent 6 0 R", "6 0 R"},
        {"/Kids[7 0 R]", "", "6 0 R"},
        {"/Kids[9 0 R]", "/Parent 6 0 R", "6 0 R"}, // another one
        {"/Kids[7 0 R]", "/Parent 6 0 R", ""},
    };
    for (const auto& [kids, parent, fields] : cases) {
        // The first page has a Q without a q and a re with three operands instead of four, so
        // nothing is drawn there. The second has no content to go wrong: its box is drawn and its
        // array disappears.
        CSaved saved(
            {"/Contents 5 0 R/Annots[6 0 R 7 0 R]", "/Annots[6 0 R 7 0 R]"},
            {SpellStream("", "1 w Q 7 0 0 re f"),
             "<</Subtype/Widget/FT/Btn/T(t)/V/b/Rect[0 0 0 0]" + std::string(kids) + ">>",
             "<</Subtype/Widget/AS/b/Rect[0 0 9 9]/AP<</N<</b 8 0 R>>>>" + std::string(parent) + ">>",
             Form("", "0 0 9 9 re f"), "<</Subtype/Widget/Parent 6 0 R/Rect[0 0 9 9]>>"},
            [](COptions& options) { options.strip = eStripForms; },
            "/AcroForm<</Fields[" + std::string(fields) + "]>>");
        const CObjectPtr annotations = saved.GetPage(1)["Annots"];
        // The field is listed as an annotation too, but its empty Rect shows nothing, so only the
        // box stays.
        ASSERT_EQ(annotations.GetSize(), 1) << kids << parent << fields;
        EXPECT_TRUE(annotations[0]["AP"]) << kids << parent << fields;
        // The value is looked up through Parent, so it can be found only if the box names one.
        // Without it, the lookup simply finds nothing.
        EXPECT_EQ(annotations[0]["Parent"]["V"].IsName("b"), !parent.empty()) << kids << parent << fields;
        const CObjectPtr field = saved.GetDocument().GetAcroForm()["Fields"][0];
        EXPECT_EQ(field["V"].IsName("b"), !fields.empty()) << kids << parent << fields;
        EXPECT_FALSE(saved.GetPage(2)["Annots"]) << kids << parent << fields;
    }
}

// Some readers show nothing behind a mistake, and with a q in front of the page a stray Q would undo more. So
// the picture of a signature becomes a note, which the structure doesn't know.
TEST(PageAnnotations, StayAliveOnPagesWithMistakes) {
    const std::string content = "2 w Q 7 0 0 re f";
    CSaved saved(
        {"/Contents 4 0 R/Annots[5 0 R 6 0 R]"},
        {SpellStream("", content), "<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 7 0 R>>>>",
         "<</Subtype/Widget/FT/Sig/V<<>>/Rect[1 0 9 9]/AP<</N 7 0 R>>>>", Form("", "0 0 9 9 re f"),
         SpellStream("/Type/Metadata/Subtype/XML",
                     "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
                     "<rdf:Description xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' "
                     "pdfaid:part='1' pdfaid:conformance='A'/></rdf:RDF>")},
        [](COptions& options) {
            options.strip = kAllAnnotations;
            options.flattenSignatureFields = true;
        },
        "/StructTreeRoot<</K[]>>/Metadata 8 0 R");
    // Level A demands tagged content. The new note isn't in the structure, so the claim drops to
    // level B instead of being given up.
    EXPECT_EQ(saved.GetDocument().GetVersion().GetName(), "pdfa-1b");
    EXPECT_EQ(saved.GetContent(1), content);
    const CObjectPtr annotations = saved.GetPage(1)["Annots"];
    ASSERT_EQ(annotations.GetSize(), 2);
    // The first was a stamp before. The second was a signature field: its appearance is carried
    // over, its type and value are not.
    for (const CObjectPtr& annotation : Elements(annotations)) {
        EXPECT_TRUE(annotation["Subtype"].IsName("Stamp"));
        EXPECT_TRUE(annotation["AP"]["N"].IsStream());
        EXPECT_FALSE(annotation["V"]);
    }
}

// Those that came without a drawing get one by the rules for any PDF.
TEST(PageAnnotations, EndAClaimOfPDFAThatTheirDrawingsBreak) {
    const std::string square = "/Subtype/Square/C";
    // A link without Border gets a visible line, whose colour no profile covers here; Border[0 0
    // 0] draws nothing and breaks nothing. The link with an appearance of its own keeps the claim,
    // although that appearance uses rg without an RGB profile: it was there before.
    const struct {
        std::string annotation;
        // Four characters, as the header of an ICC profile has them, hence the space behind RGB.
        std::string intent;
        // Also decides which version is left without the claim: 1.4 for part 1, 1.7 for part 2.
        std::string part;
        std::string_view version;
        std::int32_t conversion = eConvNone;
    } cases[] = {
        {"/Subtype/Link", "", "2", "pdf1.7"},
        {"/Subtype/Link/Border[0 0 0]", "", "2", "pdfa-2b"},
        {"/Subtype/Link/AP<</N 6 0 R>>", "", "2", "pdfa-2b"},
        {square + "[1 0 0]", "RGB ", "2", "pdfa-2b"},
        {square + "[1 0 0]", "CMYK", "2", "pdf1.7"},
        {square + "[1 0 0]", "CMYK", "2", "pdfa-2b", eConvCMYK},
        {square + "[0]", "CMYK", "2", "pdfa-2b"},
        {square + "[0]/CA .5", "RGB ", "2", "pdfa-2b"},
        {square + "[0]/CA .5", "RGB ", "1", "pdf1.4"},
        {"/Subtype/FreeText/Contents(a)", "RGB ", "2", "pdf1.7"}, // in a font that isn't embedded
    };
    // C[1 0 0] is RGB: an RGB profile covers it, a CMYK profile doesn't unless the colours are
    // converted as well. C[0] is gray, which passes with either profile. CA .5 needs transparency,
    // which part 2 allows and part 1 doesn't.
    for (const auto& test : cases) {
        CSaved saved(
            {"/Annots[<</Rect[0 0 99 9]" + test.annotation + ">>]"},
            {SpellClaim(test.part), SpellStream("", SpellProfileHead(test.intent)),
             Form("", "1 0 0 rg 0 0 9 9 re f")},
            [&](COptions& options) {
                options.strip = kAllAnnotations;
                options.colorConversion = test.conversion;
            },
            "/Metadata 4 0 R/OutputIntents[<</S/GTS_PDFA1/DestOutputProfile 5 0 R>>]");
        EXPECT_EQ(saved.GetDocument().GetVersion().GetName(), test.version)
            << test.annotation << test.intent << test.part;
    }
}

// The words of such a comment stand in Contents or RC, and a drawing of its icon doesn't show
// them. Blanks don't count as words, and a FreeText or a Line with Cap shows its words itself. A
// hidden comment isn't missed, but a hidden reply is, since IRT ties it to another comment. A
// reply that only sets a state is no loss.
TEST(PageAnnotations, TellOfCommentsThatLoseTheirWords) {
    const struct {
        std::string annotation;
        bool isLost;
    } cases[] = {
        {"/Subtype/Text/Contents(word)", true},
        {"/Subtype/Text/Contents( )", false},
        {"/Subtype/Text/RC(<p>word</p>)", true},
        {"/Subtype/Text/RC(<p> </p>)", false},
        {"/Subtype/Highlight/Contents(word)", true},
        {"/Subtype/Text/Contents(word)/F 2", false}, // nobody sees it
        {"/Subtype/Text/Contents(word)/F 2/IRT 4 0 R", true},
        {"/Subtype/Text/Contents(Accepted)/IRT 4 0 R/StateModel(Review)", false},
        {"/Subtype/Square/Contents(word)/IRT 4 0 R/RT/Group", false}, // the first one speaks for all
        {"/Subtype/FreeText/Contents(word)", false},
        {"/Subtype/Line/L[0 0 99 0]/Cap true/Contents(word)", false},
        {"/Subtype/Popup/Contents(word)", false},
        {"/Subtype/Link/Contents(word)", false},
        {"/Subtype/Caret/Contents(word)", false}, // stays: nothing draws it
    };
    for (const auto& test : cases) {
        // With eStripLinks the comments stay, so no loss may be reported. The braces give both
        // values one type, which the list needs.
        for (const std::uint32_t strip : {std::uint32_t{eStripAnnots}, std::uint32_t{eStripLinks}}) {
            // Object 4 is only the target of IRT. The page doesn't list it, so it is no comment of
            // the page itself.
            CSaved saved({"/Annots[<</Rect[0 0 99 9]" + test.annotation + ">>]"},
                         {"<</Subtype/Text/Rect[0 0 9 9]>>"},
                         [&](COptions& options) { options.strip = strip; });
            // Looks for this one code. Any other, such as one about the caret that stays, counts
            // as nothing lost.
            EXPECT_EQ(saved.GetLastCode() == PDF_OPT_W_RMCOMMENTS, test.isLost && strip == eStripAnnots)
                << test.annotation;
        }
    }
}

// Nobody misses them, also where nothing can be drawn.
TEST(PageAnnotations, LeaveNoTraceOnPagesWithMistakesIfTheyShowNothing) {
    const std::string text = "/Subtype/Widget/FT/Tx/T(t)/Rect[0 0 9 9]";
    const std::string signature = "/Subtype/Widget/FT/Sig/T(s)/V<<>>";
    // Nothing is shown without an appearance or a value, with states but no AS, with form 7, whose
    // marked content is empty, or in a Rect without area. That leaves two cases with something to
    // lose: a signature with a drawing while signatures are to be drawn, and a typed value.
    const struct {
        std::string annotation;
        bool drawsSignatures;
        bool isKept;
    } cases[] = {
        {signature + "/Rect[0 0 9 9]", true, false},
        {signature + "/Rect[0 0 9 9]/AP<</N<</On 6 0 R>>>>", true, false}, // no state is chosen
        {signature + "/Rect[0 0 9 9]/AP<</N 7 0 R>>", true, false},
        {signature + "/Rect[0 0 0 0]/AP<</N 6 0 R>>", true, false},
        {signature + "/Rect[0 0 9 9]/AP<</N 6 0 R>>", true, true},
        {signature + "/Rect[0 0 9 9]/AP<</N 6 0 R>>", false, false}, // as on any page
        {text, false, false},
        {text + "/AP<</N 7 0 R>>", false, false},
        {text + "/V(typed)", false, true},
        {"/Subtype/Link/Border[0 0 0]/Rect[0 0 9 9]", false, false},
        {"/Subtype/Popup/Rect[0 0 9 9]", false, false},
    };
    for (const auto& c : cases) {
        // The annotation stands on the page twice, written out in the array and as object 5, which
        // is also the field of the form. So the rule is tested for direct and indirect ones, and
        // the count must be 0 or 2.
        CSaved saved(
            {"/Contents 4 0 R/Annots[<<" + c.annotation + ">>5 0 R]"},
            {SpellStream("", "1 w Q 7 0 0 re f"), "<<" + c.annotation + ">>", Form("", "0 0 9 9 re f"),
             Form("", "/Tx BMC EMC")},
            [&](COptions& options) {
                options.strip = kAllAnnotations;
                options.flattenSignatureFields = c.drawsSignatures;
            },
            "/AcroForm<</Fields[5 0 R]>>");
        const CObjectPtr annotations = saved.GetPage(1)["Annots"];
        const bool isField = c.annotation.starts_with(text);
        EXPECT_EQ(annotations.GetSize(), c.isKept ? 2 : 0) << c.annotation;
        for (const CObjectPtr& annotation : Elements(annotations)) {
            // A signature that stays has become a note, with appearance and without value. A text
            // field that stays is the reverse.
            EXPECT_EQ(annotation["V"] != nullptr, isField) << c.annotation;
            EXPECT_EQ(annotation["AP"] != nullptr, !isField) << c.annotation; // readers draw it as before
        }
        // Notes need no form, so it survives only with a text field. They aren't reported as
        // failures either, since their picture is still there.
        EXPECT_EQ(saved.GetDocument().GetAcroForm() != nullptr, c.isKept && isField) << c.annotation;
        EXPECT_EQ(saved.GetLastCode() == PDF_OPT_E_ANNOTAPPEAR, c.isKept && isField) << c.annotation;
    }
}

// The structure knows nothing of the new drawing, so it is marked as an artifact. If the structure
// itself is stripped, the mark is left out.
TEST(PageAnnotations, LeaveNothingUntaggedInATaggedDocument) {
    // The u matters: a plain 0 would make the first pair one of int, and a list can't hold pairs
    // of different types.
    for (const auto& [strip, content] : {std::pair(0u, "Q /Artifact BMC /X0 Do EMC "),
                                         std::pair(std::uint32_t{eStripStructTree}, "Q /X0 Do ")}) {
        CSaved saved(
            {"/Annots[<</Subtype/Widget/FT/Sig/V<<>>/Rect[0 0 9 9]/AP<</N 4 0 R>>>>]"},
            {Form("", "0 0 9 9 re f")},
            [strip = strip](COptions& options) {
                options.strip = strip;
                options.flattenSignatureFields = true;
            },
            "/StructTreeRoot<</K[]>>");
        EXPECT_TRUE(saved.GetContent(1).ends_with(content)) << saved.GetContent(1);
    }
}

// Fields is empty, so the form is worth keeping only for DA and the fonts in DR, which a text
// needs when it is laid out again. It goes once no annotation is left that could use them; a link
// never does.
TEST(PageAnnotations, KeepAFormWithoutFieldsWhileTheyNeedIt) {
    // The free text with an appearance tells the settings apart. Without stripping, the form stays
    // for it; with eStripForms, only an annotation that lacks an appearance still holds the form.
    // A field that is drawn, or hidden and removed, no longer holds it.
    const struct {
        std::string annotation;
        std::uint32_t strip;
        bool isKept;
    } cases[] = {
        {"/Subtype/Widget/FT/Tx/V(typed)", 0, true},
        {"/Subtype/Widget/FT/Tx/V(typed)", eStripForms, false},
        {"/Subtype/Widget/FT/Tx/V 1", eStripForms, true}, // nothing draws it
        {"/Subtype/Widget/FT/Tx/F 2", eStripForms, false},
        {"/Subtype/FreeText/AP<</N 4 0 R>>", 0, true},
        {"/Subtype/FreeText/AP<</N 4 0 R>>", eStripForms, false},
        {"/Subtype/FreeText/Contents(note)", eStripForms, true},
        {"/Subtype/FreeText/Contents(note)", eStripAnnots, false},
        {"/Subtype/Link", 0, false},
    };
    for (const auto& c : cases) {
        CSaved saved(
            {"/Annots[<</Rect[0 0 99 9]" + c.annotation + ">>]"}, {Form("", "0 0 9 9 re f")},
            [&](COptions& options) { options.strip = c.strip; },
            "/AcroForm<</Fields[]/DA(/F 9 Tf)/DR<</Font<</F<</Subtype/Type1/BaseFont/Courier>>>>>>>>");
        EXPECT_EQ(saved.GetDocument().GetAcroForm()["DR"]["Font"]["F"] != nullptr, c.isKept)
            << c.annotation << c.strip;
    }
}

// If NeedsRendering is true and there is XFA, the reader lays out the pages itself, so fields must
// stay even with eStripForms. The third and fourth cases each lack one condition and are stripped.
// The code is expected only if stripping the form was asked for and refused.
TEST(PageAnnotations, StayWithAFormThatOnlyReadersCanLayOut) {
    const struct {
        std::string catalog;
        std::uint32_t strip;
        bool isKept;
        std::uint32_t code;
    } cases[] = {
        {"/NeedsRendering true/AcroForm<</Fields[4 0 R]/XFA(x)>>", eStripForms, true,
         PDF_E_XFANEEDSRENDERING},
        {"/NeedsRendering true/AcroForm<</Fields[4 0 R]/XFA(x)>>", eStripAnnots, true, 0},
        {"/NeedsRendering false/AcroForm<</Fields[4 0 R]/XFA(x)>>", eStripForms, false, 0},
        {"/NeedsRendering true/AcroForm<</Fields[4 0 R]>>", eStripForms, false, 0},
    };
    for (const auto& c : cases) {
        CSaved saved(
            {"/Annots[4 0 R]"}, {"<</Subtype/Widget/FT/Tx/Rect[0 0 9 9]>>"},
            [&](COptions& options) { options.strip = c.strip; }, c.catalog);
        // The last case never had XFA, so there only the check of the page's array tells whether
        // the form was stripped.
        EXPECT_EQ(saved.GetDocument().GetAcroForm()["XFA"] != nullptr, c.isKept) << c.catalog;
        EXPECT_EQ(saved.GetPage(1)["Annots"] != nullptr, c.isKept) << c.catalog;
        EXPECT_EQ(saved.GetLastCode(), c.code) << c.catalog;
    }
}

// A small file can ask for the same work thousands of times. What many annotations share is read once; how
// much they draw has a limit, and the others stay as they are.
TEST(PageAnnotations, AreDrawnInProportionToTheFile) {
    const auto repeat = [](int count, std::string_view text) {
        std::string all;
        for (int i = 0; i < count; ++i) all += text;
        return all;
    };
    // 6000 times 5 characters make 30,000. The 200 free texts that share them would draw six
    // million, though the file holds them once.
    const std::string text = "(" + repeat(6000, "word ") + ")";
    const std::string blanks = "(" + repeat(100'000, " ") + ")";
    // The shared text is object 4. The first cases would draw far too much from it; those below
    // the comment take much reading for little drawing. Both kinds must reach the limit. The last
    // case is the counterpart: its DA is long, but 40 short fields share it, and all of them are
    // drawn.
    const struct {
        std::string annotation;
        int count;
        std::string shared;
        bool areAllDrawn;
    } cases[] = {
        {"/Subtype/Squiggly/QuadPoints 4 0 R", 3, "[" + repeat(60, "0 1 9000000 1 0 0 9000000 0 ") + "]",
         false},
        {"/Subtype/Widget/MK<</BC[0]>>/Parent 4 0 R", 40, "<</FT/Tx/Ff 16777216/MaxLen 99999999/V(x)>>",
         false},
        {"/Subtype/Widget/FT/Ch/Ff 131072/V(x)/Opt 4 0 R", 40, "[" + repeat(200'000, "(a)") + "]", false},
        {"/Subtype/FreeText/DA(/Helv 9 Tf)/Contents 4 0 R", 200, text, false},
        // Much is read, little is drawn.
        {"/Subtype/Ink/InkList 4 0 R", 60, "[[0 0 9 9]" + repeat(100'000, "[]") + "]", false},
        {"/Subtype/Square/BS<</S/D/D 4 0 R>>", 60, "[" + repeat(100'000, "0 ") + "]", false},
        {"/Subtype/Link/Border[0 0 0 4 0 R]", 60, "[" + repeat(100'000, "1 ") + "]", false},
        {"/Subtype/Widget/FT/Btn/Ff 65536/MK<</CA 4 0 R>>", 60, blanks, false},
        {"/Subtype/Widget/FT/Btn/AS/On/MK<</CA 4 0 R>>", 60, blanks, false},
        {"/Subtype/Widget/FT/Ch/Ff 131072/V 4 0 R/Opt[" + repeat(4000, "[]") + "]", 1, blanks, false},
        {"/Subtype/Square/AP 4 0 R", 60, "<</" + repeat(100'000, "a") + " 1>>", false},
        {"/Subtype/Widget/FT/Tx/V(x)/DA 4 0 R", 40, "(/Helv 9 Tf " + repeat(50'000, "0 0 1 rg ") + ")", true},
    };
    for (const auto& c : cases) {
        CSaved saved(
            {"/Annots[" + repeat(c.count, "<</Rect[0 0 99 9]" + c.annotation + ">>") + "]"}, {c.shared},
            [](COptions& options) { options.strip = kAllAnnotations; }, "/AcroForm<</Fields[4 0 R]>>");
        const int alive = saved.GetPage(1)["Annots"].GetSize();
        // Some may be drawn before the limit is reached, so the test asks whether any is left, not
        // how many.
        EXPECT_EQ(alive == 0, c.areAllDrawn) << c.annotation << ' ' << alive;
        EXPECT_EQ(saved.GetLastCode() == PDF_OPT_E_ANNOTAPPEAR, !c.areAllDrawn) << c.annotation;
        // The bound holds for all cases, so what is drawn before the limit must not swell the file
        // either.
        EXPECT_LT(saved.GetSize(), 5'000'000) << c.annotation;
    }
}

// Nobody looks that far up for its type and its value.
TEST(PageAnnotations, StayAliveWithTheirFieldsBelowTooManyOfThem) {
    // Objects 4 to 149 are fields, one inside the other, and 150 is the widget. Its type and value
    // stand in object 4, 146 steps up.
    constexpr int kWidget = 150;
    std::vector<std::string> objects{"<</FT/Tx/T(t)/V(x)/Kids[5 0 R]>>"};
    // Each field names its neighbours by number, object 5 for instance 4 and 6, so they have to be
    // added in this order.
    for (int number = 5; number < kWidget; ++number)
        objects.push_back("<</Parent " + std::to_string(number - 1) + " 0 R/Kids[" +
                          std::to_string(number + 1) + " 0 R]>>");
    objects.push_back("<</Subtype/Widget/Rect[0 0 99 9]/Parent 149 0 R>>");
    CSaved saved(
        {"/Annots[150 0 R]"}, objects, [](COptions& options) { options.strip = eStripForms; },
        "/AcroForm<</Fields[4 0 R]>>");
    // Climbs from the widget to the field without a parent. If a level had been dropped, V could
    // not be reached.
    CObjectPtr field = saved.GetPage(1)["Annots"][0];
    while (field["Parent"]) field = field["Parent"];
    EXPECT_TRUE(field["V"]);
    EXPECT_EQ(saved.GetLastCode(), PDF_OPT_E_ANNOTAPPEAR);
}

// The form says that appearances may be outdated. Those that aren't are better than what would be drawn.
TEST(PageAnnotations, KeepAppearancesThatShowTheValue) {
    struct Case {
        std::string value;
        std::string shown;
        bool isKept;
    };
    // The strings that an appearance shows are compared with the value. The move by Td between two
    // strings stands for the blank; the same digits in another order don't match, nor does an
    // empty text. In the font of object 6, 65 is alef (U+05D0) and 66 is bet (U+05D1). Hebrew runs
    // from right to left, so the value alef, bet is drawn as BA.
    for (const auto& [value, shown, isKept] : {
             Case{"(two words)", "(two)Tj 9 0 Td(words)Tj", true}, Case{"(12)", "(21)Tj", false},
             Case{"(12)", "", false}, Case{"<FEFF05D005D1>", "(BA)Tj", true}, // seen from left to right
         }) {
        CSaved saved(
            {"/Annots[4 0 R]"},
            {"<</Subtype/Widget/FT/Tx/T(t)/V" + value + "/Rect[0 0 99 9]/AP<</N 5 0 R>>>>",
             Form("/Resources<</Font<</F 6 0 R>>>>", "77 w BT /F 9 Tf " + shown + " ET 0 0 1 1 re S"),
             "<</Type/Font/Subtype/Type1/BaseFont/F/Encoding<</Differences[65/afii57664/afii57665]>>>>"},
            [](COptions& options) { options.strip = eStripForms; },
            "/AcroForm<</NeedAppearances true/Fields[4 0 R]>>");
        const CObjectPtr drawn = saved.GetPage(1)["Resources"]["XObject"]["X0"];
        ASSERT_TRUE(drawn) << value;
        // The line width 77 serves as a mark: it stands in the given appearance and wouldn't
        // appear in a newly drawn one.
        EXPECT_EQ(ReadText(drawn.GetDecodedStream()).find("77 w") != std::string::npos, isKept) << value;
    }
}

// Neither the structure nor the form leads to fields that are gone, and signatures go wherever they stand.
TEST(PageAnnotations, TakeTheirFieldsAlong) {
    // The action leads to the structure before its time.
    const std::string page = "/Annots[4 0 R 5 0 R 6 0 R]/AA<</O<</S/GoTo/SD[11 0 R]>>>>";
    const std::string catalog = "/AcroForm<</Fields[7 0 R 8 0 R]/CO[7 0 R 5 0 R]>>/StructTreeRoot 9 0 R";
    // Field 7 goes with its only widget, 4, which has no value to draw. Field 8 keeps widget 5 and
    // loses 6, a signed signature, in both runs. Element 10 leads to widget 4 and, through Ref, to
    // field 7. Element 11 leads to 4 as well, by way of object 12, and to 5 and 6.
    const std::vector<std::string> objects = {
        "<</Subtype/Widget/Parent 7 0 R/Rect[0 0 9 9]/StructParent 1>>",
        "<</Subtype/Widget/Parent 8 0 R/FT/Tx/T(t)/V 1/Rect[0 0 9 9]/StructParent 2>>", // nothing draws it
        "<</Subtype/Widget/Parent 8 0 R/FT/Sig/T(s)/V<</Filter/F>>/Rect[0 0 9 9]>>",
        "<</FT/Tx/T(gone)/Kids[4 0 R]>>",
        "<</T(both)/Kids[5 0 R 6 0 R]>>",
        "<</Type/StructTreeRoot/K[10 0 R 11 0 R]/ParentTree<</Nums[1 10 0 R 2 11 0 R]>>>>",
        "<</S/Form/P 9 0 R/K<</Type/OBJR/Obj 4 0 R>>/Ref[7 0 R]>>",
        "<</S/Form/P 9 0 R/K[12 0 R<</Type/OBJR/Obj 5 0 R>><</Type/OBJR/Obj 6 0 R>>]>>",
        "<</Type/OBJR/Obj 4 0 R>>"};
    for (const std::uint32_t strip : {0U, std::uint32_t{eStripForms}}) {
        CSaved saved(
            {page}, objects, [&](COptions& options) { options.strip = strip; }, catalog);
        const bool isStripped = strip != 0;
        const CObjectPtr form = saved.GetDocument().GetAcroForm();
        // With field 7 gone, field 8 moves up from index 1 to 0.
        const CObjectPtr both = form["Fields"][isStripped ? 0 : 1];
        EXPECT_EQ(form["Fields"].GetSize(), isStripped ? 1 : 2);
        EXPECT_EQ(form["CO"].GetSize(), isStripped ? 1 : 2);
        ASSERT_EQ(both["Kids"].GetSize(), 1);
        EXPECT_TRUE(both["Kids"][0]["FT"].IsName("Tx"));
        const CObjectPtr elements = saved.GetDocument().GetCatalog()["StructTreeRoot"]["K"];
        // K was a single reference, so the key itself goes; Ref was an array and runs empty.
        EXPECT_EQ(elements[0]["K"] == nullptr, isStripped);
        EXPECT_EQ(elements[0]["Ref"].GetSize(), isStripped ? 0 : 1);
        // The reference to the signature goes in both runs, the one to widget 4 only if forms are
        // stripped. So 2 or 1 remain, and the one to widget 5 stands at index 1 or 0.
        EXPECT_EQ(elements[1]["K"].GetSize(), isStripped ? 1 : 2);
        EXPECT_EQ(elements[1]["K"][isStripped ? 0 : 1]["Obj"], both["Kids"][0]);
    }
}

// A small file can list millions, though it has but one.
TEST(PageAnnotations, StayWhereThereAreTooManyToRead) {
    // The pages take objects 3 to 1002, so this list is 1003, the stamp 1004 and its form 1005.
    // 1000 pages with 1000 references each make a million annotations.
    std::string list = "[";
    for (int i = 0; i < 1000; ++i) list += "1004 0 R ";
    CSaved saved(std::vector<std::string>(1000, "/Resources<<>>/Annots 1003 0 R"),
                 {list + "]", "<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 1005 0 R>>>>", Form("", "0 0 9 9 re f")},
                 [](COptions& options) { options.strip = kAllAnnotations; });
    // The first page counts as much as the last: giving up halfway would leave early pages drawn
    // and later ones not. The pages had no content, and they must not get any.
    for (const int page : {1, 1000}) {
        EXPECT_EQ(saved.GetPage(page)["Annots"].GetSize(), 1000) << page;
        EXPECT_EQ(saved.GetContent(page), "(none)") << page;
    }
    EXPECT_EQ(saved.GetLastCode(), PDF_OPT_W_TOOCOSTLY);
}
