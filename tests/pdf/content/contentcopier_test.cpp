/*
 * Runs short pieces of content through CContentCopier and compares the text it writes, or the
 * resources it takes along, with what is expected. Copy does the work for the tests: it sets up a
 * source and a target document, gives the copier a dictionary and a buffer, parses, finishes and
 * returns both results. The tests cover pages, whose first graphics state is known, forms, whose
 * first state is not, deeply nested states and the choice of resources. Text is compared character
 * by character, so a change in spacing or in number format shows up here.
 */
#include "recorder.h"

#include "pdf/content/contentcopier.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

struct CCopy {
    std::string text;
    CObjectPtr resources = Make<CDictionaryObject>();
};

CCopy Copy(std::string_view content, std::string_view resources = "<<>>", bool isForm = false,
           const CVersion& version = {}) {
    CTestDocument source;
    CTestDocument target;
    target.version = version;
    CObjectCopier objects(source.GetFile(), target.GetFile());
    CContentCopier copier(source, CRecorder::MakeStream(content), {0, 0, 100, 100}, 0, target, objects);
    // Has to be said before parsing. Without it the copier takes the initial values of a page as
    // given and leaves out operators that repeat them.
    if (isForm) copier.SetForm();

    CCopy copy;
    const auto output = BSE::MakeObject<BSE::CBufferStream>();
    // The copier fills the dictionary that the result holds, so tests can look up what was copied.
    copier.SetTarget(copy.resources, output);
    CParserContext context(source, ParseResources(resources));
    EXPECT_TRUE(copier.Parse(context));
    EXPECT_TRUE(copier.Finish());
    copy.text.assign(output->GetBuffer().begin(), output->GetBuffer().end());
    return copy;
}

} // namespace

TEST(ContentCopier, WritesTheSamePicture) {
    using namespace std::string_view_literals;
    // Content and its copy. Settings are written when something is painted with them, so in "q 5 w
    // Q" the width vanishes. Positions are worked out anew: from 9 90 to 19 78.5 is "10 -11.5 Td",
    // and a step down by the leading of 12 becomes "0 -12 TD", which sets the leading for a later
    // ' as well. Decimals depend on the matrix: scaled by 40000, 11.5674123 keeps six of them as
    // 11.567412, and after Q four are enough.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"0 0 m 10 10 l S", "0 0 m 10 10 l S "},
        {"0 0 10 10 re W n", "0 0 10 10 re W n "},
        // A clip without a path doesn't wait for the next one.
        {"W n 0 0 9 9 re f", "0 0 9 9 re f "},
        {"Q q Q", "q Q "},
        // A colour space brings its initial colour.
        {"0 0 1 rg 0 0 9 9 re f /DeviceGray cs 0 0 9 9 re f", "0 0 1 rg 0 0 9 9 re f 0 g 0 0 9 9 re f "},
        {"/CS0 cs .5 scn 0 0 9 9 re f /CS0 cs 0 0 9 9 re f",
         "/CS0 cs .5 scn 0 0 9 9 re f /CS0 cs 0 0 9 9 re f "},
        {"/DeviceCMYK cs 0 0 9 9 re f", "/DeviceCMYK cs 0 0 9 9 re f "}, // white in some readers
        // What an extended graphics state sets isn't what was written before.
        {"/GS1 gs 1 w 0 0 m 1 1 l S", "/GS1 gs 1 w 0 0 m 1 1 l S "},
        // The group of a soft mask begins with what is set where the mask is.
        {"1 g /Mask gs 0 g 0 0 9 9 re f", "1 g /Mask gs 0 g 0 0 9 9 re f "},
        {"1 w 0 J 0 g 0 G q 5 w Q 0 0 m 1 1 l S", "q Q 0 0 m 1 1 l S "},
        {"2 w q 3 w 0 0 m 1 1 l S Q 2 w 0 0 m 1 1 l S", "2 w q 3 w 0 0 m 1 1 l S Q 0 0 m 1 1 l S "},
        // The place of text that other operators interrupt is known to the reader alone.
        {"BT 5 5 Td (a) Tj 0 0 9 9 re f (b) Tj q 1 0 0 1 2 2 cm (c) Tj Q ET",
         "BT 5 5 Td (a)Tj 0 0 9 9 re f (b)Tj q 1 0 0 1 2 2 cm (c)Tj Q ET "},
        // With Q, many readers take the text back to where it was at q.
        {"BT 5 50 Td q (a) Tj 0 -9 Td Q 0 -20 Td (b) Tj ET",
         "BT 5 50 Td q (a)Tj 0 -9 TD Q 0 -20 TD (b)Tj ET "},
        {"BT 5 50 Td ET q Q", "BT ET q Q "},
        {"BT 12 TL 9 90 Td (a) Tj T* (b) Tj (c) ' 0 0 Td (d) Tj ET",
         "BT 9 90 Td (a)Tj 0 -12 TD (b)Tj (c)' 0 0 TD (d)Tj ET "},
        {"BT 1 0 0 1 9 90 Tm (a) Tj 1 0 0 1 19 78.5 Tm (b) Tj 2 0 0 2 0 0 Tm (c) Tj ET",
         "BT 9 90 Td (a)Tj 10 -11.5 Td (b)Tj 2 0 0 2 0 0 Tm (c)Tj ET "},
        {"BT [(a) 0 -120 -50 (b) (c)] TJ ET", "BT [(a)-120 -50(b)(c)]TJ ET "},
        {"/Span <</MCID 3 /L (x) /A [1 .5 /N]>> BDC /Artifact BMC EMC /T /Pr0 DP EMC",
         "/Span<</MCID 3/L(x)/A[1 .5/N]>>BDC /Artifact BMC EMC /T/Pr0 DP EMC "},
        {"BI /W 2 /H 2 /BPC 8 /CS /G /I true ID abEI EI 0 0 m 1 1 l S",
         "BI /W 2\n/H 2\n/BPC 8\n/CS /G\n/I true\nID abEI\nEI 0 0 m 1 1 l S \n"},
        // A map in degrees.
        {"q 40000 0 0 40000 -462630 -1925310 cm 11.5674123 48.134 m 11.567 48.1390004 l S "
         "BT 11.5674 48.1344 Td (a) Tj ET Q 11.5674123 1234.5678 m 1 1 l S",
         "q 40000 0 0 40000 -462630 -1925310 cm 11.567412 48.134 m 11.567 48.139 l S "
         "BT 11.5674 48.1344 Td (a)Tj ET Q 11.5674 1234.57 m 1 1 l S "},
        // A site plan in metres.
        {"1 0 0 1 -1960460.87 -15122178.1 cm 2.8346456693 0 0 2.8346456693 0 0 cm 691608 5334780 m 1 1 l S",
         "1 0 0 1 -1960460.87 -15122178.1 cm 2.834645669 0 0 2.834645669 0 0 cm 691608 5334780 m 1 1 l S "},
        {"/Fm0 Do /Sh0 sh Qq 1 0 0 rg 0 0 9 9 re f*", "/Fm0 Do /Sh0 sh 1 0 0 rg 0 0 9 9 re f* "},
    };
    // GS1 sets a width of 5, so the "1 w" behind it must be written although 1 is the initial
    // width.
    const std::string_view resources =
        "<</ExtGState<</GS1<</LW "
        "5>>/Mask<</SMask<</S/Luminosity>>>>>>/ColorSpace<</CS0[/Separation/A/DeviceGray"
        "<</FunctionType 2/N 1>>]>>>>";
    for (const auto& [content, text] : cases) EXPECT_EQ(Copy(content, resources).text, text) << content;

    // PDF/A forbids interpolated images, so the flag that an inline image keeps in the cases above
    // has to go.
    CVersion archive;
    archive.SetPDFA(2, CVersion::Conformance::B);
    const std::string image = Copy("BI /W 1 /H 1 /BPC 8 /CS /G /I true ID a EI", "<<>>", false, archive).text;
    EXPECT_EQ(image.find("/I true"), std::string::npos);
}

// What a form doesn't set comes from whoever draws it, and stays that way.
TEST(ContentCopier, LeavesToFormsWhatTheyInherit) {
    // "0 g" stays, as black can't be taken for granted here. T* stays as long as the leading is
    // unknown, and ' is split into T* and Tj. Within q, "12 TL" makes the leading known and T*
    // becomes "0 -12 TD"; behind Q it is unknown again. A clip that is still waiting at the end is
    // kept even where its own unpainted path is dropped.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"0 g 0 0 9 9 re f", "0 g 0 0 9 9 re f "},
        {".1 .2 .3 sc 0 0 9 9 re f", ".1 .2 .3 scn 0 0 9 9 re f "},
        {"BT 0 90 Td (a) Tj T* (b) Tj (c) ' 0 -5 Td (d) Tj T* 1 0 0 1 2 3 Tm (e) Tj ET",
         "BT 0 90 Td (a)Tj T* (b)Tj T* (c)Tj 0 -5 Td (d)Tj T* 1 0 0 1 2 3 Tm (e)Tj ET "},
        // The next path that its page paints clips.
        {"0 0 9 9 re f W*", "0 0 9 9 re f W* "},
        {"0 0 9 9 re f 1 1 2 2 re W", "0 0 9 9 re f W "},
        {"0 0 9 9 re f W n", "0 0 9 9 re f "},
        {"q BT 12 TL (a) Tj T* (b) Tj T* (c) Tj ET Q BT T* (d) Tj ET",
         "q BT (a)Tj 0 -12 TD (b)Tj (c)' ET Q BT T* (d)Tj ET "},
    };
    for (const auto& [content, text] : cases) EXPECT_EQ(Copy(content, "<<>>", true).text, text) << content;
}

TEST(ContentCopier, KeepsStatesApartHoweverDeepTheyNest) {
    std::string content;
    std::string expected;
    // Widths start at 2, because 1 is the initial width and would be left out of the copy. The
    // loop opens 300 levels, the last with width 301.
    for (int width = 2; width < 302; ++width) content += "q " + std::to_string(width) + " w 0 0 m 1 1 l S ";
    expected = content;
    for (int width = 300; width > 250; --width) {
        // The first Q goes back to the level of width 300, where "300 w" changes nothing. The copy
        // can leave it out only if it still knows the state of that level.
        content += "Q " + std::to_string(width) + " w 0 0 m 1 1 l S ";
        expected += "Q 0 0 m 1 1 l S ";
    }
    EXPECT_EQ(Copy(content).text, expected);
}

// Each resource carries a number under /A, by which its copy is recognised.
TEST(ContentCopier, CopiesTheResourcesThatAreUsed) {
    const CCopy copy =
        Copy("/GS0 gs /P0 scn /Pattern cs /P0 scn 0 0 9 9 re f BT /F1 9 Tf (a) Tj /F2 9 Tf (b) Tj ET "
             "/OC /MC0 BDC EMC /Sh0 sh /CS0 CS /DeviceSpot cs",
             "<</Font<</F1<</A 1>>/F3<</A 3>>>>/Pattern<</P0<</A 4>>>>/Properties<</MC0<</A 5>>>>"
             "/Shading<</Sh0<</A 6>>>>/ExtGState<</GS0<</A 7>>>>/ColorSpace<</CS0[/Pattern]"
             "/DeviceSpot[/Separation/A/DeviceGray null]>>>>");
    EXPECT_EQ(copy.resources["Font"]["F1"]["A"].GetInteger(), 1);
    // F1 alone: F3 isn't used, and F2 is used but not defined, so its name stays in the text
    // without an entry.
    EXPECT_EQ(copy.resources["Font"].GetSize(), 1);
    EXPECT_EQ(copy.resources["Pattern"]["P0"]["A"].GetInteger(), 4);
    EXPECT_EQ(copy.resources["Properties"]["MC0"]["A"].GetInteger(), 5);
    EXPECT_EQ(copy.resources["Shading"]["Sh0"]["A"].GetInteger(), 6);
    EXPECT_EQ(copy.resources["ExtGState"]["GS0"]["A"].GetInteger(), 7);
    // CS0 and DeviceSpot. The latter begins like a device space but is a resource, while /Pattern
    // is built in and needs no entry.
    EXPECT_EQ(copy.resources["ColorSpace"].GetSize(), 2);
    EXPECT_NE(copy.text.find("/F2 9 Tf"), std::string::npos);

    // An inline image may name a space of the resources directly or as the base of an indexed one.
    // Both ways A has to be copied, and B, which nothing uses, left behind.
    for (const std::string space : {"/A", "[/I /A 0 <00>]"}) {
        const CCopy image = Copy("BI /W 1 /H 1 /BPC 8 /CS " + space + " ID a EI",
                                 "<</ColorSpace<</A/DeviceGray/B/DeviceGray>>>>");
        EXPECT_EQ(image.resources["ColorSpace"].GetSize(), 1) << space;
    }
}
