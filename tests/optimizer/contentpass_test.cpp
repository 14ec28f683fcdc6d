/*
 * Saves small documents through the optimizer and checks what becomes of page content, of the
 * forms, fonts and images that it draws, and of its colours. Each test spells pages and further
 * objects as text, hands them to CSaved with a function that sets the options, and then looks at
 * the saved document through it. The further objects are numbered in the order of their list, from
 * the number of pages plus 3, so that in a document of one page 4 0 R is the first of them. An
 * object put into the middle of a list shifts the references to those behind it.
 */
#include "base/errorcodes.h"
#include "tests/optimizer/savedpages.h"

using namespace PDF;

namespace {

// Touches a single option. A test that needs others as well calls this first and then sets its
// own, as the one for appearances does with strip.
void Rewrite(COptions& options) {
    options.optimizeResources = true;
}

// Also cuts images down to what is visible. It assigns options, so whoever wants resolutions or a
// colour conversion besides sets them after this call.
void Crop(COptions& options) {
    options.optimizeResources = options.clipImages = true;
    // One bit stands for each kind of compression; with this one set, Flate is the one kind
    // allowed.
    options.continuousCompressions = 1 << eComprFlate;
}

// Of 64 x 64 samples.
std::string MakeImage() {
    // One component of 8 bits makes a sample one byte, so the data must have 64 * 64 = 4096 bytes.
    // A new width or height needs a new length.
    return SpellStream("/Subtype/Image/Width 64/Height 64/BitsPerComponent 8/ColorSpace/DeviceGray",
                       std::string(4096, 'x'));
}

} // namespace

// Pages 1 and 2 share everything, page 3 only the list of fonts.
TEST(ContentPass, KeepsOfSharedResourcesWhatAnyPageUses) {
    // Wordy lengthens the text, so that content written anew is the shorter one and gets used.
    const auto text = [](const std::string& font) { return Wordy("BT /" + font + " 9 Tf (a) Tj ET"); };
    // Object 6 holds the resources of pages 1 and 2, 7 the fonts that page 3 lists too, 8 to 10
    // the three contents, and 11 an image that no content draws.
    CSaved saved({"/Resources 6 0 R/Contents 8 0 R", "/Resources 6 0 R/Contents 9 0 R",
                  "/Resources<</Font 7 0 R/XObject<</X 11 0 R>>>>/Contents 10 0 R"},
                 {"<</Font 7 0 R/ColorSpace<</DefaultRGB[/CalRGB<<>>]/CS0[/CalRGB<<>>]>>>>",
                  "<</F1<</A 1>>/F2<</A 2>>/F3<</A 3>>/F4<</A 4>>>>", SpellStream("", text("F1")),
                  SpellStream("", text("F2")), SpellStream("", text("F3")),
                  SpellStream("/Subtype/Image", "x")},
                 Rewrite);
    EXPECT_EQ(saved.GetPage(1)["Resources"], saved.GetPage(2)["Resources"]);
    EXPECT_EQ(saved.GetPage(1)["Resources"]["Font"], saved.GetPage(3)["Resources"]["Font"]);
    // F1, F2 and F3 are used by one page each. A list trimmed for a single page would take fonts
    // from the two others. F4 is named nowhere and goes.
    EXPECT_EQ(ListNames(saved.GetPage(1)["Resources"]["Font"]), "F1 F2 F3 ");
    // No content names DefaultRGB either, but it applies to device colours without being named, so
    // it must stay while CS0 goes.
    EXPECT_EQ(ListNames(saved.GetPage(1)["Resources"]["ColorSpace"]), "DefaultRGB ");
    EXPECT_EQ(ListNames(saved.GetPage(3)["Resources"]), "Font ");
    // Content written anew loses the blank before Tj and has one after its last operator. Later
    // tests tell it from copied content by that.
    EXPECT_EQ(saved.GetContent(2), "BT /F2 9 Tf (a)Tj ET ");
}

// A form, pattern or glyph without resources draws with those of its page. Once a name has to be
// looked up there, the whole list stays: GS2 is kept too, although the drawing names GS1 alone.
TEST(ContentPass, KeepsAllResourcesForWhatHasNoneOfItsOwn) {
    struct Case {
        std::string content;
        // Becomes object 5, which the page lists as /A among its forms, patterns and fonts, and
        // which is also the mask group of GS2. The content decides in which of these parts it is
        // met.
        std::string object;
        std::string kept;
    };
    const std::string draws = "/GS1 gs 0 0 9 9 re f";
    // Nothing is kept where the form names nothing, or finds GS1 in resources of its own. Empty
    // resources do not count as such. In the last two cases the borrowed name is easy to overlook:
    // DeviceN1 is no built-in space and so may be an entry of the page, and the inline image
    // spells both keys of its width and names /C as its colour space.
    for (const auto& [content, object, kept] : {
             Case{"/A Do", Form("", draws), "GS1 GS2 "},
             Case{"/A 7 Do", Form("", draws), "GS1 GS2 "}, // which some readers draw all the same
             Case{"/A Do", Form("", "0 0 9 9 re f"), ""},
             Case{"/A Do", Form("/Resources<</ExtGState<</GS1<<>>>>>>", draws), ""},
             Case{"/Pattern cs /A scn 0 0 9 9 re f", SpellStream("/PatternType 1", draws), "GS1 GS2 "},
             Case{"BT /A 9 Tf (a) Tj ET", "<</Subtype/Type3/CharProcs<</a 6 0 R>>>>", "GS1 GS2 "},
             Case{"/A Do", Form("/Resources<</XObject<</B 7 0 R>>>>", "/B Do"), "GS1 GS2 "},
             Case{"/GS2 gs", Form("", draws), "GS1 GS2 "},
             Case{"/A Do", Form("/Resources<<>>", draws), "GS1 GS2 "},
             Case{"/A Do", Form("", "/DeviceN1 cs 0 0 9 9 re f"), "GS1 GS2 "},
             Case{"/A Do", Form("", "BI /W 1/Width 1/H 1/BPC 8/ColorSpace/C ID a EI"), "GS1 GS2 "},
         }) {
        // Object 6 is the glyph, 7 a form that draws /C, and 8 is /C. Neither form has resources,
        // so the way from /A through /B to /C ends at the page's list again.
        CSaved saved({"/Resources<</ExtGState<</GS1<<>>/GS2<</SMask<</G 5 0 R>>>>>>"
                      "/XObject<</A 5 0 R/C 8 0 R>>/Pattern<</A 5 0 R>>/Font<</A 5 0 R>>>>/Contents 4 0 R"},
                     {SpellStream("", Wordy(content)), object, SpellStream("", "0 0 d0 " + draws),
                      Form("", "/C Do"), Form("", draws)},
                     Rewrite);
        // Without this, a page that lost its content would pass the cases in which nothing is to
        // be kept.
        EXPECT_FALSE(saved.GetContent(1).empty()) << object;
        EXPECT_EQ(ListNames(saved.GetPage(1)["Resources"]["ExtGState"]), kept) << object;
    }
}

// The page itself draws nothing.
TEST(ContentPass, KeepsWhatAppearancesBorrowFromTheirPage) {
    const struct {
        std::string appearance;
        std::uint32_t strip;
        std::string kept;
    } cases[] = {
        {Form("", "/A Do"), 0, "A "},
        {Form("", "/A Do"), eStripAnnots, "A "},
        {Form("/Resources<</XObject<</B 6 0 R>>>>", "/B Do"), 0, "A "},
        {Form("", "0 0 9 9 re f"), 0, ""},
    };
    for (const auto& c : cases) {
        // Object 4 is the appearance, 5 the page's /A, and 6 the form /B, which has no resources
        // and draws /A. So the third case borrows from the page although the appearance itself has
        // resources.
        CSaved saved(
            {"/Resources<</XObject<</A 5 0 R>>>>/Annots[<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 4 0 R>>>>]"},
            {c.appearance, Form("", "0 0 9 9 re f"), Form("", "/A Do")}, [&](COptions& options) {
                Rewrite(options);
                options.strip = c.strip;
            });
        CObjectPtr objects = saved.GetPage(1)["Resources"]["XObject"];
        // Stripping draws the appearance into the page as the form X0. What it borrowed has to
        // move along, so /A is now looked for in the resources of that form.
        if (c.strip != 0) objects = objects["X0"]["Resources"]["XObject"];
        EXPECT_EQ(ListNames(objects), c.kept) << c.appearance << c.strip;
    }
}

TEST(ContentPass, WritesFormsOnceAndLeavesOutWhatDrawsNothing) {
    // All five forms use object 5 as their resources, and it lists every one of them, so following
    // resources leads round in circles even where nothing is drawn twice.
    CSaved saved({"/Resources 5 0 R/Contents 4 0 R"},
                 {SpellStream("", Wordy("/Full Do /Full Do /Empty Do /Self Do /Ring Do")),
                  "<</XObject<</Full 6 0 R/Empty 7 0 R/Self 8 0 R/Ring 9 0 R/Back 10 0 R>>>>",
                  Form("/Resources 5 0 R", Wordy("0 0 9 9 re f Q")), Form("/Resources 5 0 R", "/Tx BMC EMC"),
                  Form("/Resources 5 0 R", "/Self Do"), Form("/Resources 5 0 R", "0 0 9 9 re f /Back Do"),
                  Form("/Resources 5 0 R", "/Ring Do /Full Do")},
                 Rewrite);
    // /Empty has marked content with nothing inside, and /Self draws nothing but itself, so both
    // calls go. /Ring also leads back to itself, through /Back, but paints a rectangle on the way
    // and must stay.
    EXPECT_EQ(saved.GetContent(1), "/Full Do /Full Do /Ring Do ");
    const CObjectPtr objects = saved.GetPage(1)["Resources"]["XObject"];
    // The Q at its end had no q before it and is left out.
    EXPECT_EQ(ReadText(objects["Full"].GetDecodedStream()), "0 0 9 9 re f ");
    // /Back is not drawn by the page, so its name leaves this list, while the list of /Ring below
    // still has it.
    EXPECT_EQ(ListNames(objects), "Full Ring ");
    // Where a circle ends depends on where it is entered.
    const CObjectPtr back = objects["Ring"]["Resources"]["XObject"]["Back"];
    // There is no blank at the end: this form was copied as it stood, not written anew.
    EXPECT_EQ(ReadText(back.GetDecodedStream()), "/Ring Do /Full Do");
}

// A map in degrees, whose form says nothing of its scale.
TEST(ContentPass, WritesAsManyDigitsOfAFormAsItsLargestPlaceShows) {
    // Six digits are enough at an ordinary size, so 11.5674123 becomes 11.5674. At a scale of
    // 40000 the last of them stands for .0001 * 40000 = 4 units, which shows. Two digits more
    // bring that down to .04.
    const std::string map = "11.5674123 48.1390004 m 11.5684123 48.134 l S";
    const std::string rounded = "11.5674 48.139 m 11.5684 48.134 l S ";
    const std::string exact = "11.567412 48.139 m 11.568412 48.134 l S ";
    const struct {
        std::string page;
        std::string matrix;
        std::string written;
    } cases[] = {
        {"/Outer Do", "", rounded},
        {"/Outer Do", "/Matrix[40000 0 0 40000 0 0]", exact},
        {"q .001 0 0 .001 0 0 cm /Outer Do Q /Outer Do", "/Matrix[40000 0 0 40000 0 0]", exact},
        {"/Outer Do q 0 40000 -9 0 0 0 cm /Outer Do Q .5 0 0 .5 0 0 cm /Outer Do", "", exact},
        {"q .25 0 0 .25 0 0 cm /Map Do Q q .5 0 0 .5 0 0 cm /Outer Do Q /Outer Do",
         "/Matrix[30000 0 0 30000 0 0]", exact},
        {"Q q /Outer Do", "", rounded}, // nobody knows where that is
    };
    // The scale is the product of what the page, the forms and their matrices say, and the largest
    // place decides, wherever it comes in the content. In the fifth case the map is met at .25 *
    // 30000 = 7500, then at .5 * 30000 = 15000 and at last at 30000. The fourth turns the form by
    // a right angle, so its scale of 40000 is not on the diagonal of the matrix.
    for (const auto& c : cases) {
        CSaved saved({"/Resources<</XObject<</Outer 4 0 R/Map 5 0 R>>>>/Contents 6 0 R"},
                     {Form("/Resources<</XObject<</Map 5 0 R>>>>", "/Map Do"),
                      Form("/Resources<<>>" + c.matrix, Wordy(map)), SpellStream("", c.page)},
                     Rewrite);
        const CObjectPtr outer = saved.GetPage(1)["Resources"]["XObject"]["Outer"];
        EXPECT_EQ(ReadText(outer["Resources"]["XObject"]["Map"].GetDecodedStream()), c.written) << c.page;
    }
}

// Each stamp may put all that was there into one more form.
TEST(ContentPass, WritesNoMoreDigitsOfFormsThatLieDeeper) {
    // Objects 4 to 15 are twelve forms, each drawing the next, with the lines in the deepest. The
    // page's content follows as object 4 + 12 = 16, so another depth needs another number in the
    // page below.
    constexpr int depth = 12;
    std::vector<std::string> objects;
    for (int number = 5; number < 4 + depth; ++number)
        objects.push_back(Form("/Resources<</XObject<</X " + std::to_string(number) + " 0 R>>>>", "/X Do"));
    objects.push_back(Form("/Resources<<>>", Wordy("123.456789 9 m 9 9 l S")));
    objects.push_back(SpellStream("", "/X Do"));
    CSaved saved({"/Resources<</XObject<</X 4 0 R>>>>/Contents 16 0 R"}, objects, Rewrite);
    CObjectPtr form = saved.GetPage(1);
    for (int i = 0; i < depth; ++i) form = form["Resources"]["XObject"]["X"];
    // These are six digits, as for a form right on the page. If every level asked for some more,
    // twelve of them would write the number out in full.
    EXPECT_EQ(ReadText(form.GetDecodedStream()), "123.457 9 m 9 9 l S ");
}

// Page 2 draws /B, that draws /A, and that a quarter of an image. The copy meets them earlier, in resources
// that merely list them.
TEST(ContentPass, TreatsFormsAlikeByWhateverWayTheyAreReached) {
    struct Case {
        // Further entries for page 1.
        std::string page;
        std::string content;
        // Goes into /A ahead of its image.
        std::string inA;
        bool isCropped;
        // The number of additional forms that the shared resources list.
        int siblingCount = 0;
    };
    const std::string pattern = "/Pattern cs /P scn 0 0 9 9 re f ";
    const std::string glyph = "BT /T 9 Tf (a) Tj ET ";
    // In the cropped cases page 1 or /A draws something that has the shared resources, but draws
    // neither /A nor /B by it. To find the two in that list must not count as a place where the
    // image is seen whole.
    for (const auto& [page, content, inA, isCropped, siblingCount] : {
             Case{"/Annots[<</Subtype/Stamp/AP<</N 12 0 R>>>>]", "", "", true},
             Case{"", pattern, "", true},
             Case{"", glyph, "", true},
             Case{"", "/0 Do", "", true, 40},
             Case{"", "/A Do", pattern, true},
             Case{"", "/A Do", glyph, true},
             // Here something that is copied draws them, or may do so.
             Case{"/Annots[<</Subtype/Stamp/AP<</N 9 0 R>>>>]", "", "", false},
             Case{"/Annots[<</AP<</N 9 0 R>>>>]", "", "", false},
             Case{"", "/Unread Do", "", false},
         }) {
        SCOPED_TRACE(page + content + inA);
        const std::string shared = "/Resources 7 0 R";
        // With two pages the list starts at object 5. So 8 is /A, 9 is /B, 10 the image, 11 the
        // pattern /P, 12 a plain form, 13 the one with an unknown filter, 14 and 15 the fonts /T
        // and /U, and 16 the glyph of /U.
        std::vector<std::string> objects{
            SpellStream("", content),
            SpellStream("", "/B Do"),
            "", // the resources
            Form(shared, inA + "18 0 0 18 0 0 cm /I Do"),
            Form(shared, Wordy("0 0 1 1 re f /A Do")),
            MakeImage(),
            SpellStream("/PatternType 1" + shared, "0 0 1 1 re f"),
            Form(shared, "0 0 1 1 re f"),
            Form("/Filter/Unknown" + shared, "anything"),
            "<</Subtype/Type3/CharProcs<<>>" + shared + ">>",
            "<</Subtype/Type3/CharProcs<</a 16 0 R>>>>",
            SpellStream("", "0 0 d0 " + pattern),
        };
        std::string siblings; // the glyph of /U borrows their resources, so each leads to all others
        for (int i = 0; i < siblingCount; ++i) {
            // This is the number of the form that the next line appends. Twelve objects stand
            // before the first sibling, which gives 12 + 5 = 17. After push_back the sum would be
            // one too high.
            siblings += "/" + std::to_string(i) + " " + std::to_string(objects.size() + 5) + " 0 R";
            objects.push_back(Form(shared, "BT /U 9 Tf (" + std::to_string(i) + ") Tj ET"));
        }
        // Index 2 is object 7. It can be spelt only now, as it has to name the siblings.
        objects[2] = "<</XObject<<" + siblings +
                     "/A 8 0 R/B 9 0 R/I 10 0 R/Unread 13 0 R>>/Pattern<</P 11 0 R>>/Font<</T 14 0 R"
                     "/U 15 0 R>>>>";
        // Object 5 is the content of page 1, and object 6, which draws /B, that of page 2.
        CSaved saved({shared + "/Contents 5 0 R" + page, shared + "/Contents 6 0 R"}, objects, Crop);

        const CObjectPtr b = saved.GetPage(2)["Resources"]["XObject"]["B"];
        EXPECT_NE(ReadText(b.GetDecodedStream()).find("/A Do"), std::string::npos);
        const CObjectPtr a = b["Resources"]["XObject"]["A"];
        // A quarter of the image is half of each side: 64 / 2 = 32 samples.
        EXPECT_EQ(a["Resources"]["XObject"]["I"]["Width"].GetInteger(), isCropped ? 32 : 64);
        // What is left of the image must also cover less, 18 * .5 = 9 units. Without the
        // additional matrix the quarter would be stretched over the place of the whole.
        EXPECT_EQ(ReadText(a.GetDecodedStream()).find(".5 0 0 .5 0 0 cm") != std::string::npos, isCropped);
    }
}

// The page shows a quarter of the image /I. Object 5 names it as well, and readers differ in where they look.
TEST(ContentPass, KeepsWholeWhatAnyReaderFindsUnderAName) {
    struct Case {
        std::string content;
        std::string page;
        std::string object;
        bool isCropped;
    };
    // Lists /Bare but not /I, so a reader that finds no /I here may go on to the page.
    const std::string own = "/Resources<</XObject<</Bare 7 0 R>>>>";
    const std::string listed = "/Resources<</XObject<</I 6 0 R>>>>";
    const std::string glyph = "BT /T 9 Tf (a) Tj ET";
    const std::string stamp = "/Annots[<</Subtype/Stamp/AP<</N 5 0 R>>>>]";
    std::string manyNames;
    // The name that matters comes behind 2000 others that nothing lists. A search that gives up
    // before it gets there has to leave the image whole.
    for (int i = 0; i < 2000; ++i) manyNames += "/" + std::to_string(i) + " Do ";
    // No list has /Nowhere, so the first case may cut. In the others some way leads to /I: by the
    // content of object 5 itself, by /Bare, which has no resources, by /Lent, which the page alone
    // lists, or by a glyph.
    for (const auto& [content, page, object, isCropped] : {
             Case{"/A Do", "", Form(own, "/Nowhere Do"), true},
             Case{"/A Do", "", Form(own, "/I Do"), false},
             Case{"/A Do", "", Form(own, manyNames + "/I Do"), false},
             Case{"/A Do", "", Form("/Resources[]", "/I Do"), false},
             Case{"/A Do", "", Form(own, "/Bare Do"), false},
             Case{"/A Do", "", Form(own, "/Lent Do"), false},
             Case{"/Pattern cs /A scn", "", SpellStream("/PatternType 1" + own, "/I Do"), false},
             Case{"", stamp, Form(own, "/I Do"), false},
             Case{"", stamp, Form("", "/I Do"), false},
             Case{glyph, "", "<</Subtype/Type3/CharProcs<</a 7 0 R>>" + own + ">>", false},
             // The glyph has been read for another font, or has resources of its own.
             Case{"BT /U 9 Tf (a) Tj ET " + glyph, "",
                  "<</Subtype/Type3/CharProcs<</a 7 0 R>>" + listed + ">>", false},
             Case{glyph, "", "<</Subtype/Type3/CharProcs<</a 10 0 R>>/Resources 9 0 R>>", false},
         }) {
        SCOPED_TRACE(content + page + object.substr(0, 100));
        // Object 6 is the image in question and 11 another one, to which the resources in 9 lead.
        // Object 7 draws /I without resources and serves as /Bare, as /Lent and as a glyph. Object
        // 10 is a glyph that brings its own list: whoever uses that sees 6, whoever uses the
        // font's sees 11.
        CSaved saved({"/Resources<</XObject<</A 5 0 R/I 6 0 R/Lent 7 0 R>>/Pattern<</A 5 0 R>>"
                      "/Font<</T 5 0 R/U 8 0 R>>>>/Contents 4 0 R" +
                      page},
                     {SpellStream("", content + " 198 0 0 198 0 0 cm /I Do"), object, MakeImage(),
                      Form("", "/I Do"), "<</Subtype/Type3/CharProcs<</a 7 0 R>>/Resources 9 0 R>>",
                      "<</XObject<</I 11 0 R>>>>", SpellStream(listed, "/I Do"), MakeImage()},
                     Crop, "/AcroForm<</DR<<>>>>");
        const CObjectPtr objects = saved.GetPage(1)["Resources"]["XObject"];
        EXPECT_EQ(objects["I"]["Width"].GetInteger(), isCropped ? 32 : 64);
        // Elsewhere /A is not drawn as a form, and where the image is cut, the one name in /A
        // leads nowhere.
        if (content != "/A Do" || isCropped) continue;
        // A call whose name is not in the form's own list must not be dropped, since some reader
        // may find it.
        EXPECT_NE(ReadText(objects["A"].GetDecodedStream()).find(" Do"), std::string::npos);
    }
}

// A form keeps the name of a graphics state that only its page lists. What it shows has been read: the image
// gets smaller, but no part of it may go.
TEST(ContentPass, ReducesWhatAFormShowsThatBorrowsAName) {
    // The mask has object 5 as its group, which is the very form that sets this state.
    for (const std::string state : {"/ca .5", "/SMask<</S/Alpha/G 5 0 R>>"}) {
        CSaved saved({"/Resources<</XObject<</A 5 0 R>>/ExtGState<</GS0<<" + state + ">>>>>>/Contents 4 0 R"},
                     {SpellStream("", "/A Do"),
                      Form("/Resources<</XObject<</I 6 0 R>>>>", Wordy("/GS0 gs 18 0 0 18 0 0 cm /I Do")),
                      MakeImage()},
                     [](COptions& options) {
                         Crop(options);
                         // The image has 64 samples on 18 units, that is on 18 / 72 = .25 inch,
                         // which makes 256 to the inch. A limit of 128 leaves 32 of them. So here
                         // the 32 below comes from the lower resolution and not from a cut.
                         options.monochromeThresholdDPI = options.monochromeResolutionDPI = 128;
                     });
        const CObjectPtr form = saved.GetPage(1)["Resources"]["XObject"]["A"];
        EXPECT_NE(ReadText(form.GetDecodedStream()).find("/GS0 gs"), std::string::npos);
        // A soft mask has content of its own, which may show the image in any size.
        EXPECT_EQ(form["Resources"]["XObject"]["I"]["Width"].GetInteger(), state == "/ca .5" ? 32 : 64);
    }
}

// Each reader makes something else of it. All that it may name stays, and no image is cut; but what it shows
// still gets smaller.
TEST(ContentPass, CopiesContentWithMistakesAsItStands) {
    // The mistake is the 9 (x) in front of the rectangle: re takes four operands and finds six.
    const std::string content = Wordy("q 18 0 0 18 90 0 cm /I Do Q 9 (x) 0 0 9 9 re f /A Do");
    const std::string resources = "/Resources<</XObject<</I 4 0 R/A 5 0 R>>/ExtGState<</Unused<</LW 2>>>>>>";
    const std::string sound = Wordy("0 0 0 0 k 0 0 9 9 re f");
    for (const bool isForm : {false, true}) {
        // Object 6 serves both rounds, first as the content of the page itself and then as the
        // form /F, which object 7 draws.
        CSaved saved(
            {isForm ? "/Resources<</XObject<</F 6 0 R>>>>/Contents 7 0 R" : resources + "/Contents 6 0 R"},
            {MakeImage(), Form("/Resources<<>>", sound), Form(resources, content),
             SpellStream("", sound + " /F Do")},
            [](COptions& options) {
                Crop(options);
                options.colorConversion = eConvRGB;
                options.monochromeThresholdDPI = options.monochromeResolutionDPI = 128;
            });
        CObjectPtr owner = saved.GetPage(1);
        if (isForm) {
            // A form with mistakes does not keep the page around it from being written anew. No
            // ink at all, 0 0 0 0 k, is white.
            EXPECT_EQ(saved.GetContent(1), "1 1 1 rg 0 0 9 9 re f /F Do ");
            owner = owner["Resources"]["XObject"]["F"];
        }
        // The comparison includes what Wordy added, so even that has to come through untouched.
        EXPECT_EQ(isForm ? ReadText(owner.GetDecodedStream()) : saved.GetContent(1), content);
        const CObjectPtr kept = owner["Resources"];
        EXPECT_EQ(kept["XObject"]["I"]["Width"].GetInteger(), 32);
        // /A has no mistakes, so its colours are converted although the content that draws it is
        // copied.
        EXPECT_EQ(ReadText(kept["XObject"]["A"].GetDecodedStream()), "1 1 1 rg 0 0 9 9 re f ");
        EXPECT_TRUE(kept["ExtGState"]["Unused"]);
    }
}

// Some readers decode any two bytes behind a number sign, and find only what is spelt alike.
TEST(ContentPass, SpellsNumberSignsInContentAndResourcesAsBefore) {
    // The code #23 spells the number sign itself, so /A#23zq and /A#zq may be one name or two,
    // depending on how a reader takes the z and q, which are no hexadecimal digits. Where both
    // sides are spelt alike the content can be written anew; where they differ it is copied.
    for (const auto& [used, listed, isCopied] : {
             std::tuple{"/A#zq", "/A#zq", false},
             std::tuple{"/A#23zq", "/A#23zq", false},
             std::tuple{"/A#zq", "/A#23zq", true},
             std::tuple{"/A#23zq", "/A#zq", true},
         })
        for (const std::string mistake : {"", "--5 w "}) {
            const std::string draw = used + std::string(" Do");
            CSaved saved({std::string("/Resources<</XObject<<") + listed + " 4 0 R>>>>/Contents 5 0 R"},
                         {MakeImage(), SpellStream("", Wordy(mistake + draw))}, Rewrite);
            const std::string content = saved.GetContent(1);
            EXPECT_NE(content.find(draw), content.npos) << content;
            // With what Wordy adds, the content has more than 400 characters, and written anew it
            // has little more than the call. So its length tells whether it was copied.
            EXPECT_EQ(content.size() > 400, isCopied || !mistake.empty()) << used << listed;
            const CObjectPtr images = saved.GetPage(1)["Resources"]["XObject"];
            // The image must not turn up a second time under the other spelling.
            ASSERT_EQ(images.GetSize(), 1) << used << listed;
            for (const auto& [name, image] : Entries(images)) EXPECT_EQ(FormatName(name), listed);
        }
}

// As a form it shows a quarter of an image. Other pages keep it as their content, with another image.
TEST(ContentPass, LeavesAFormAloneThatIsTheContentOfAPage) {
    std::string content = "q 18 0 0 18 0 0 cm /I Do Q ";
    // 7919 and 1000 have no common factor, so these 500 numbers all differ and the text is hard to
    // shorten.
    for (int i = 0; i < 500; ++i) content += std::to_string(i * 7919 % 1000) + " 0 m 9 9 l S\n";
    // Pages 1 to 8 have object 12 as their content and find image 14 under /I. Page 9 draws the
    // same object as a form, whose own resources lead to image 13.
    std::vector<std::string> pages(8, "/Resources<</XObject<</I 14 0 R>>>>/Contents 12 0 R");
    pages.push_back("/Resources<</XObject<</A 12 0 R>>>>/Contents 15 0 R");
    CSaved saved(pages,
                 {Form("/Resources<</XObject<</I 13 0 R>>>>", content), MakeImage(), MakeImage(),
                  SpellStream("", "/A Do")},
                 Crop);
    EXPECT_EQ(saved.GetContent(1), content);
    const CObjectPtr form = saved.GetPage(9)["Resources"]["XObject"]["A"];
    // A cut would need a smaller matrix in front of the call. The stream is the same for the first
    // eight pages, where that matrix would shrink image 14, which is not cut.
    EXPECT_EQ(form["Resources"]["XObject"]["I"]["Width"].GetInteger(), 64);
}

// Page 1 draws the image beside itself. Page 2 is too much to read, or damaged; it may show the image, as
// page 3 does.
TEST(ContentPass, LosesNothingToContentThatWasNotRead) {
    std::string many;
    // Object 10 consists of 100,000 line feeds, so 400 references make 40,000,000 characters out
    // of very little.
    for (int i = 0; i < 400; ++i) many += "10 0 R ";
    std::string parts; // that take far longer to open than to read
    for (int i = 0; i < 80'000; ++i) parts += "8 0 R ";
    std::string inlineImages; // of 64 MB each, which nobody has stored
    // 8000 * 8000 samples of one byte are 64,000,000 bytes for each image, and 320,000,000 for the
    // five.
    for (int i = 0; i < 5; ++i) inlineImages += "BI /W 8000/H 8000/BPC 8/CS/G/F/Fl ID x EI ";
    // The second and third strings follow directly behind /Contents, so a plain reference has to
    // begin with a blank, or its digits would become part of the name.
    const auto save = [&](const std::string& second, const std::string& third,
                          void (*setOptions)(COptions&)) {
        const std::string page = "/Resources 6 0 R/Contents";
        return CSaved({page + " 7 0 R", page + second, page + third},
                      {"<</XObject<</I 9 0 R>>>>", SpellStream("", "9 0 0 9 200 0 cm /I Do"),
                       SpellStream("", "9 0 0 9 0 0 cm /I Do"), MakeImage(),
                       SpellStream("", std::string(100'000, '\n')),
                       SpellStream("/Filter/Unknown", "anything"), SpellStream("", inlineImages)},
                      setOptions);
    };
    // In the second pair page 3 has the costly stream in front of its own call, which has to
    // survive all the same.
    const std::pair<std::string, std::string> contents[] = {
        {"[" + many + "]", " 8 0 R"}, {" 12 0 R", "[12 0 R 8 0 R]"}, {"[" + parts + "]", " 8 0 R"}};
    for (const auto& [second, third] : contents) {
        CSaved costly = save(second, third, Crop);
        EXPECT_NE(costly.GetContent(3).find("/I Do"), std::string::npos);
        // Going by page 1, nothing of the image would be needed. Page 3 shows it whole, so it
        // keeps its 64 samples.
        EXPECT_EQ(costly.GetPage(3)["Resources"]["XObject"]["I"]["Width"].GetInteger(), 64);
        EXPECT_EQ(costly.GetLastCode(), PDF_OPT_W_TOOCOSTLY);
    }
    // Without any option the content need not be read, so there is nothing to warn of. Extracting
    // fonts does need it and gives the warning, even though nothing is rewritten.
    EXPECT_EQ(save("[" + many + "]", " 8 0 R", [](COptions&) {}).GetLastCode(), 0U);
    const auto extract = [](COptions& options) { options.extractFonts = true; };
    EXPECT_EQ(save("[" + many + "]", " 8 0 R", extract).GetLastCode(), PDF_OPT_W_TOOCOSTLY);

    // Page 3 is empty this time, so the unreadable part of page 2 is all that may still show the
    // image.
    CSaved damaged = save("[7 0 R 11 0 R]", "[]", Crop);
    // Both parts stay separate. One text made of what could be read would lose the other part.
    EXPECT_EQ(damaged.GetPage(2)["Contents"].GetSize(), 2);
    EXPECT_EQ(damaged.GetPage(2)["Resources"]["XObject"]["I"]["Width"].GetInteger(), 64);
}

// Content that many pages share would be written for each of them.
TEST(ContentPass, NeverMakesContentLonger) {
    const std::string page = "/Resources<<>>/Contents[11 0 R 12 0 R]";
    std::string shared;
    // 500 lines of at most 16 characters make just under 8000.
    for (int i = 0; i < 500; ++i) shared += std::to_string(i * 7919 % 1000) + " 0 m 9 9 l S\n";
    CSaved saved(std::vector(8, page), {SpellStream("", shared), SpellStream("", "1 0 0 rg 0 0 9 9 re f")},
                 [](COptions& options) {
                     options.optimizeResources = true;
                     options.colorConversion = eConvRGB; // which they are
                 });
    EXPECT_EQ(saved.GetPage(1)["Contents"].GetSize(), 2);
    EXPECT_EQ(saved.GetPage(1)["Contents"][0], saved.GetPage(3)["Contents"][0]);
    // This leaves room for the text once and 3000 bytes for everything else. A second copy of
    // nearly 8000 would go beyond it.
    EXPECT_LT(saved.GetSize(), static_cast<std::int64_t>(shared.size()) + 3000);

    // The readable part does not use the font, but the other may, so the entry stays. It is a
    // plain number here, as nothing needs to look into it.
    CSaved damaged({"/Resources<</Font<</F 1>>>>/Contents[4 0 R 5 0 R]"},
                   {SpellStream("", Wordy("0 0 9 9 re f")), SpellStream("/Filter/Unknown", "anything")},
                   Rewrite);
    EXPECT_EQ(damaged.GetPage(1)["Contents"].GetSize(), 2);
    EXPECT_TRUE(damaged.GetPage(1)["Resources"]["Font"]["F"]);
    CSaved unreadable({"/Resources<</Font<</F 1>>>>/Contents 4 0 R"},
                      {SpellStream("/Filter/Unknown", "anything")}, Rewrite);
    // GetStream returns the data undecoded, which is all that can be compared under an unknown
    // filter.
    EXPECT_EQ(ReadText(unreadable.GetPage(1)["Contents"].GetStream()), "anything");
    EXPECT_TRUE(unreadable.GetPage(1)["Resources"]["Font"]["F"]);
}

TEST(ContentPass, ConvertsColorsButNoPatterns) {
    // The first colour is for strokes, the next two are entries 1 and .5 of a table of two
    // colours, and the last is a shading pattern.
    const std::string content =
        "1 0 0 RG /CS0 cs 0 0 9 9 re B .5 sc 0 0 9 9 re f /Pattern cs /P scn 0 0 9 9 re f";
    CSaved saved({"/Resources<</ColorSpace<</CS0[/Indexed/DeviceRGB "
                  "1<000000FFFFFF>]>>/Pattern<</P<</PatternType 2>>>>>>"
                  "/Contents 4 0 R"},
                 {SpellStream("", content)}, [](COptions& options) {
                     options.optimizeResources = true;
                     options.colorConversion = eConvCMYK;
                 });
    EXPECT_EQ(saved.GetContent(1).find("RG"), std::string::npos) << saved.GetContent(1);
    // Colours from the table are written as plain inks, so /CS0 is no longer needed. /P is not
    // converted and is still found by its name.
    EXPECT_EQ(ListNames(saved.GetPage(1)["Resources"]), "Pattern ");
}

// It needs black ink alone, and every reader shows it as before. What is made of inks already stays as it is.
TEST(ContentPass, GrayStaysGrayInPrint) {
    // Gray given as RGB or as a tint with a gray alternate is written with g. What is in four inks
    // keeps its numbers and is written with k, whether it was set in DeviceCMYK or by way of
    // /Inks.
    const std::pair<std::string, std::string> cases[] = {
        {".2 g ", ".2 g "},
        {".2 .2 .2 rg ", ".2 g "},
        {".137 .122 .125 rg ", ".122 g "}, // what black ink looks like on a screen
        {"/Gray cs .5 sc ", ".5 g "},
        {"0 0 0 .5 k ", "0 0 0 .5 k "},
        {".1 .1 .1 0 k ", ".1 .1 .1 0 k "},
        {"/Inks cs 0 0 0 .5 sc ", "0 0 0 .5 k "},
        {"/Black cs .5 sc ", "0 0 0 .5 k "},
        {"/Screen cs 1 sc ", "0 0 0 1 k "},
    };
    const std::string area = "0 0 9 9 re f ";
    for (const auto& [color, expected] : cases) {
        // /Gray turns .5 into 1 - .5 = .5 by function 5. /Black turns it into 0 0 0 .5 by function
        // 7. /Screen turns 1 into .137 .122 .125 by function 8, but as it is the ink called Black,
        // full black ink is expected and not that colour.
        CSaved saved({"/Resources<</ColorSpace<</Gray[/Separation/Black/DeviceGray 5 0 R]/Inks[/ICCBased 6 0 "
                      "R]/Black[/Separation/Black[/ICCBased 6 0 R]7 0 R]"
                      "/Screen[/Separation/Black/DeviceRGB 8 0 R]>>>>/Contents 4 0 R"},
                     {SpellStream("", Wordy(color + area)), "<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>",
                      SpellStream("/N 4", "a profile"),
                      "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 0 0 1]/N 1>>",
                      "<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[.137 .122 .125]/N 1>>"},
                     [](COptions& options) {
                         options.optimizeResources = true;
                         options.colorConversion = eConvCMYK;
                     });
        EXPECT_EQ(saved.GetContent(1), expected + area) << color;
    }
}

// In overprint mode 1, colours in DeviceCMYK let the ground through where they have no ink. Those of other
// spaces never did.
TEST(ContentPass, ConvertedColorsStillCoverTheGround) {
    struct Case {
        std::string content;
        std::string converted;
        // Empty where the page does not draw /F.
        std::string form = {};
        std::string convertedForm = {};
    };
    const std::string area = "0 0 9 9 re f ";
    // The first colour has no cyan. Set in /Inks it covers cyan that is there already. The same
    // numbers with k would let it through in mode 1, and the red on it would turn dark.
    const std::string red = "/Inks cs 0 1 1 0 sc " + area, cyan = "1 0 0 0 k " + area;
    const std::string redInk = "0 1 1 0 k " + area;
    // /GS1 goes in front of a converted colour that is painted with, and /GS2 in front of one that
    // was in DeviceCMYK from the start and may need the old mode. The gray between them needs no
    // change back. Nor does Q or another /On gs, since either brings the mode back by itself.
    const Case cases[] = {
        {red + cyan, redInk + cyan},
        {"/Off gs " + red + cyan, "/Off gs " + redInk + cyan},
        {"/On gs " + cyan + "1 g " + area, "/On gs " + cyan + "1 g " + area},
        {"/On gs " + red + "1 g " + area + cyan,
         "/On gs /GS1 gs " + redInk + "1 g " + area + "/GS2 gs " + cyan},
        {"/On gs q " + red + "Q " + cyan, "/On gs q /GS1 gs " + redInk + "Q " + cyan},
        {"/On gs " + red + "/On gs " + cyan, "/On gs /GS1 gs " + redInk + "/On gs " + cyan},
        // Only what is painted with counts.
        {"/On gs /Inks CS 0 1 1 0 SC " + cyan + "0 0 9 9 re S",
         "/On gs 0 1 1 0 K " + cyan + "/GS1 gs 0 0 9 9 re S "},
        {"/On gs /Inks CS 0 1 1 0 SC BT 1 Tr (a) Tj ET", "/On gs BT /GS1 gs 0 1 1 0 K 1 Tr (a)Tj ET "},
        // Forms begin in the mode that they find.
        {"/On gs " + red + "/F Do", "/On gs /GS1 gs " + redInk + "/GS2 gs /F Do ", red + cyan,
         "/GS0 gs " + redInk + "/GS1 gs " + cyan},
        {"/Off gs /F Do", "/Off gs /F Do ", red + cyan, redInk + cyan},
        {"/On gs /Other Do /Zero gs /F Do", "/On gs /Other Do /Zero gs /F Do ", red + cyan, redInk + cyan},
    };
    for (const Case& test : cases) {
        // Under /On overprinting takes place in mode 1. /Off has the mode but does not overprint,
        // and /Zero overprints in mode 0, so neither asks for additional states. In the last case
        // it is the mode at /F that counts, not the one at /Other before it.
        CSaved saved({"/Resources 5 0 R/Contents 4 0 R"},
                     {SpellStream("", Wordy(test.content)),
                      "<</ColorSpace<</Inks[/ICCBased 7 0 R]>>/ExtGState<</On<</OP true/op true/OPM 1>>"
                      "/Off<</OP false/op false/OPM 1>>/Zero<</OP true/op true/OPM 0>>/Other<<>>>>"
                      "/XObject<</F 6 0 R/Other 8 0 R>>>>",
                      Form("/Resources 5 0 R", Wordy(test.form)), SpellStream("/N 4", "a profile"),
                      Form("/Resources<<>>", area)},
                     [](COptions& options) {
                         options.optimizeResources = true;
                         options.colorConversion = eConvCMYK;
                     });
        EXPECT_EQ(saved.GetContent(1), test.converted) << test.content;
        const CObjectPtr resources = saved.GetPage(1)["Resources"];
        const CObjectPtr form = resources["XObject"]["F"];
        // A form that is not drawn has lost its entry, and then there is no text to read.
        EXPECT_EQ(form ? ReadText(form.GetDecodedStream()) : "", test.convertedForm) << test.content;
    }
}

// Pages that nobody writes anew keep their colours, and so do those that a note is drawn into.
TEST(ContentPass, LeavesColorsAloneWithoutNewContent) {
    const std::string red = "1 0 0 rg 0 0 9 9 re f";
    CSaved saved({"/Contents 4 0 R/Annots[<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 5 0 R>>>>]"},
                 {SpellStream("", red), Form("", red)}, [](COptions& options) {
                     // The stamp is drawn into the page by additions to its content, so the old
                     // text is looked for within the new one.
                     options.optimizeResources = options.clipImages = false;
                     options.strip = eStripAnnots;
                     options.colorConversion = eConvGray;
                 });
    EXPECT_NE(saved.GetContent(1).find(red), std::string::npos) << saved.GetContent(1);
    for (const auto& [name, form] : Entries(saved.GetPage(1)["Resources"]["XObject"]))
        EXPECT_EQ(ReadText(form.GetDecodedStream()), red);
}

// Numbers mean nothing without a colour space. Some forms set colours in the one that they find.
TEST(ContentPass, WritesColorsTogetherWithTheirSpace) {
    struct Case {
        std::string content;
        std::string form;
        std::string converted;
        std::string convertedForm;
    };
    const std::string area = "0 0 9 9 re f ";
    // Half a tint of /CS0 is the gray 1 - .5 = .5, which gives .5 .5 .5 rg.
    const std::string spot = "/CS0 cs .5 sc ";
    // After a conversion the current space is DeviceRGB, in which a form's .2 scn has too few
    // numbers. So the old space and colour are set again between q and Q around such a call, and
    // behind it the page goes on in the converted colour. A form that draws /G before setting a
    // space inherits the need from it. One that sets its own, like the first and the last /F, is
    // called as before.
    const Case cases[] = {
        {"1 sc " + area, "", "1 1 1 rg " + area, ""},
        {"1 SC 0 0 m 9 9 l S", "", "1 1 1 RG 0 0 m 9 9 l S ", ""},
        {spot + area + "/F Do " + area, "0 0 0 0 k " + area, ".5 .5 .5 rg " + area + "/F Do " + area,
         "1 1 1 rg " + area},
        {spot + area + "/F Do " + area, ".2 scn " + area + "0 g " + area,
         ".5 .5 .5 rg " + area + "q /CS0 cs .5 scn /F Do Q " + area, ".2 scn " + area + "0 g " + area},
        {spot + area + "/F Do " + area, "q /G Do Q 0 g " + area,
         ".5 .5 .5 rg " + area + "q /CS0 cs .5 scn /F Do Q " + area, "q /G Do Q 0 g " + area},
        {"/G Do " + spot + area + "/F Do", "/G Do",
         "q /G Do Q .5 .5 .5 rg " + area + "q /CS0 cs .5 scn /F Do Q ", "/G Do"},
        {spot + area + "/F Do", spot + "0 G /G Do", ".5 .5 .5 rg " + area + "/F Do ",
         "0 0 0 RG .5 .5 .5 rg q 0 G /CS0 cs .5 scn /G Do Q "},
    };
    for (const Case& test : cases) {
        // /G paints with 1 sc. That is white in DeviceGray, but black in /CS0, whose function
        // gives 1 - 1 = 0. So what it shows depends on the space that it finds.
        CSaved saved({"/Resources 5 0 R/Contents 4 0 R"},
                     {SpellStream("", test.content),
                      "<</ColorSpace<</CS0[/Separation/A/DeviceGray 8 0 R]>>/XObject<</F 6 0 R/G 7 0 R>>>>",
                      Form("/Resources 5 0 R", test.form), Form("/Resources 5 0 R", "1 sc " + area),
                      "<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>"},
                     [](COptions& options) {
                         options.optimizeResources = true;
                         options.colorConversion = eConvRGB;
                     });
        EXPECT_EQ(saved.GetContent(1), test.converted) << test.content << test.form;
        const CObjectPtr form = saved.GetPage(1)["Resources"]["XObject"]["F"];
        EXPECT_EQ(form ? ReadText(form.GetDecodedStream()) : "", test.convertedForm) << test.form;
    }
}

// Transfer functions change the components of a colour one by one. What masks and glyphs inherit is up to the
// reader.
TEST(ContentPass, KeepsTheColorsThatSomethingReliesOn) {
    // A conversion to gray would put one value through a function that was meant for red, green
    // and blue. Identity and Default alter nothing. The mask in object 6 uses the space that it
    // inherits, while the one in 7 sets its own with 1 g.
    const std::pair<std::string, bool> cases[] = {
        {"/TR/Identity/TR2/Default", false},        {"/TR 5 0 R", true},
        {"/TR2[5 0 R 5 0 R 5 0 R 5 0 R]", true},    {"/SMask<</S/Luminosity/G 6 0 R>>", true},
        {"/SMask<</S/Luminosity/G 7 0 R>>", false},
    };
    for (const auto& [entries, isKept] : cases) {
        // Red is set before /GS and is still current for the second rectangle, so what comes later
        // decides whether it may be converted.
        CSaved saved({"/Resources<</ExtGState<</GS<<" + entries + ">>>>>>/Contents 4 0 R"},
                     {SpellStream("", "1 0 0 rg 0 0 9 9 re f /GS gs 0 0 9 9 re f"),
                      "<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>", Form("", "1 sc 0 0 9 9 re f"),
                      Form("", "1 g 0 0 9 9 re f")},
                     [](COptions& options) {
                         options.optimizeResources = true;
                         options.colorConversion = eConvGray;
                     });
        EXPECT_EQ(saved.GetContent(1).find("1 0 0 rg") != std::string::npos, isKept) << entries;
    }
}

// Default colour spaces change what is drawn in device colours, converted ones included. Those that mean the
// device's own colours, as most do, make no difference.
TEST(ContentPass, KeepsColorsWhereDefaultSpacesChangeThem) {
    struct Case {
        std::string page;
        std::string form;
        std::string pattern;
        bool isKept;
    };
    const std::string white = "<</WhitePoint[.9505 1 1.089]";
    const std::string primaries = "/Matrix[.4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505]>>]";
    // Without an entry the gamma is 1, so this space is linear. The next has the same primaries
    // with 2.2, which is close enough to the device's own colours.
    const std::string linear = "/DefaultRGB[/CalRGB" + white + primaries;
    const std::string usual = "/DefaultRGB[/CalRGB" + white + "/Gamma[2.2 2.2 2.2]" + primaries;
    for (const auto& [page, form, pattern, isKept] : {
             Case{"", "", "", false}, Case{linear, "", "", true}, Case{usual, "", "", false},
             Case{"/DefaultRGB/DeviceRGB", "", "", false},
             Case{"/DefaultGray[/CalGray" + white + ">>]", "", "", true},
             Case{"/DefaultCMYK[/DeviceN[/A/B/C/D]/DeviceGray 8 0 R]", "", "", true},
             Case{"", linear, "", true}, Case{"", "", linear, false}, // which is copied as it is
         }) {
        const auto resources = [](const std::string& spaces) {
            return "/Resources<<" + (spaces.empty() ? "" : "/ColorSpace<<" + spaces + ">>") + ">>";
        };
        const std::string area = "0 0 9 9 re f ";
        // All three components of each sample in the image are equal, in rows of 100 * 3 = 300
        // bytes, so without a default space in the way it can be stored as gray.
        CSaved saved({"/Resources<</ColorSpace<<" + page +
                      ">>/XObject<</F 5 0 R/I 6 0 R>>/Pattern<</P 7 0 R>>>>/Contents 4 0 R"},
                     {SpellStream("", Wordy(".5 g " + area + "/F Do /I Do /Pattern cs /P scn " + area)),
                      Form(resources(form), Wordy(".5 g " + area)),
                      SpellStream("/Subtype/Image/Width 100/Height 3/BitsPerComponent 8/ColorSpace/DeviceRGB",
                                  std::string(300, '1') + std::string(300, '2') + std::string(300, '3')),
                      SpellStream("/PatternType 1/PaintType 1/BBox[0 0 9 9]" + resources(pattern), area),
                      SpellStream("/FunctionType 4/Domain[0 1 0 1 0 1 0 1]/Range[0 1]", "{pop pop pop}")},
                     [](COptions& options) {
                         options.optimizeResources = options.reduceColorComplexity = true;
                         options.continuousCompressions = 1 << eComprFlate;
                         options.colorConversion = eConvRGB;
                     });
        // One space that matters, on the page or in the form, is enough to keep the colours of
        // both and the image too.
        const std::string gray = isKept ? ".5 g " : ".5 .5 .5 rg ";
        EXPECT_EQ(saved.GetContent(1).substr(0, gray.size()), gray) << page << form << pattern;
        const CObjectPtr objects = saved.GetPage(1)["Resources"]["XObject"];
        EXPECT_EQ(ReadText(objects["F"].GetDecodedStream()), gray + area) << page << form << pattern;
        EXPECT_EQ(objects["I"]["ColorSpace"].GetName(), isKept ? "DeviceRGB" : "DeviceGray") << page << form;
        // Without any of its own the form would draw with the page's default spaces.
        EXPECT_EQ(objects["F"]["Resources"].IsDictionary(), isKept) << page << form << pattern;
    }
}

// An output intent does, whatever its colours are, or a default colour space.
TEST(ContentPass, ClaimsPDFAOnlyWhereSomethingSaysWhatGrayIs) {
    const std::string white = "<</WhitePoint[.9505 1 1.089]/Gamma";
    const std::string rgb = "/DefaultRGB[/CalRGB" + white +
                            "[2.2 2.2 2.2]/Matrix[.4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505]>>]";
    const std::string both = rgb + "/DefaultGray[/CalGray" + white + " 2.2>>]";
    const struct {
        std::string part; // of PDF/A
        std::string spaces;
        std::string intent;
        std::int32_t conversion;
        std::string_view image;
        std::string_view version;
    } cases[] = {
        {"2", rgb, "", eConvNone, "DeviceRGB", "pdfa-2b"},
        {"2", both, "", eConvNone, "DeviceGray", "pdfa-2b"},
        {"2", rgb, "CMYK", eConvNone, "DeviceGray", "pdfa-2b"},
        {"", rgb, "", eConvNone, "DeviceGray", "pdf1.7"},
        {"2", rgb, "", eConvGray, "DeviceGray", "pdf1.7"},
        {"2", rgb, "CMYK", eConvGray, "DeviceGray", "pdfa-2b"},
    };
    // The image could be stored as gray, as its components are equal. A document that claims PDF/A
    // must then say what gray is, by an intent or by DefaultGray, or else the image stays in RGB.
    // Where a conversion to gray is asked for and nothing says so, the colours are converted and
    // the claim goes, which leaves pdf1.7.
    for (const auto& test : cases) {
        // Gives the index of the case. That works because test is a reference into the array; a
        // copy would have an address of its own.
        SCOPED_TRACE(&test - cases);
        CSaved saved(
            {"/Resources<</ColorSpace<<" + test.spaces + ">>/XObject<</I 5 0 R>>>>/Contents 4 0 R"},
            {SpellStream("", "/I Do"),
             SpellStream("/Subtype/Image/Width 100/Height 3/BitsPerComponent 8/ColorSpace/DeviceRGB",
                         std::string(300, '1') + std::string(300, '2') + std::string(300, '3')),
             SpellClaim(test.part), SpellStream("", SpellProfileHead(test.intent))},
            [&](COptions& options) {
                options.reduceColorComplexity = true;
                options.continuousCompressions = 1 << eComprFlate;
                options.colorConversion = test.conversion;
            },
            "/Metadata 6 0 R/OutputIntents[<</S/GTS_PDFA1/DestOutputProfile 7 0 R>>]");
        const CObjectPtr image = saved.GetPage(1)["Resources"]["XObject"]["I"];
        EXPECT_EQ(image["ColorSpace"].GetName(), test.image);
        EXPECT_EQ(saved.GetDocument().GetVersion().GetName(), test.version);
    }
}

// What other programs install must not change colours: some bring a profile whose black ink is gray.
TEST(ContentPass, KeepsBlackInkBlack) {
    CSaved saved({"/Contents 4 0 R"}, {SpellStream("", "0 0 0 1 k 0 0 9 9 re f")}, [](COptions& options) {
        options.optimizeResources = true;
        options.colorConversion = eConvRGB;
    });
    // Full black ink is expected as a very dark colour, such as the .137 .122 .125 used for it in
    // GrayStaysGrayInPrint. The three characters compared rule out a middle gray and leave the
    // further digits open.
    EXPECT_EQ(saved.GetContent(1).substr(0, 3), ".13") << saved.GetContent(1);
}
