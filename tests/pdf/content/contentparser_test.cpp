/*
 * Feeds content to the parser and checks which operations it calls, which codes it reports and
 * which graphics state it leaves. Check runs tables of cases through a CRecorder, whose log has a
 * line for each operation, while the document gathers the codes. Other tests look at HasMistake,
 * which tells whether readers may show the content differently, or push limits with deep nesting,
 * piles of operands and forms that draw each other. Parse succeeds in nearly all of them: damaged
 * content is reported, not refused, and only an exhausted budget makes it fail.
 */
#include "base/streams/window.h"
#include "tests/pdf/content/recorder.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// The log and the codes have to match completely and in order, so an additional report fails a
// case as well.
struct Case {
    std::string_view content;
    std::string_view log;
    std::vector<std::uint32_t> codes;
};

// Shared by most tests here. Names that are absent, such as /X, /S and /P1, are absent on purpose:
// cases use them as unknown resources.
std::string_view resources = "<< /ExtGState << /G << /LW 3 /ca 0.5 /SMask /None >> >>"
                             "   /ColorSpace << /Spot [/Separation /Gold /DeviceCMYK null]"
                             "                  /Tint [/Pattern /DeviceRGB] >>"
                             "   /Properties << /Off << /Hidden true >> /On << >> >>"
                             "   /XObject << /Hidden << /Subtype /Form /OC << /Hidden true >> >> >> >>";

void Check(std::span<const Case> cases) {
    for (const Case& test : cases) {
        SCOPED_TRACE(test.content);
        // A new document for each case keeps the codes of one out of the next.
        CTestDocument document;
        CRecorder recorder(document, test.content);
        PDF::CParserContext context(document, ParseResources(resources));
        EXPECT_TRUE(recorder.Parse(context));
        EXPECT_EQ(recorder.log, test.log);
        EXPECT_EQ(document.codes, test.codes);
    }
}

TEST(ContentParser, CallsOneOperationForEachOperator) {
    // v takes the current point as its first control point, so behind a curve to 9 10 the log
    // begins with 9 10, and y repeats its end. The operator ' is logged as a new line and a
    // string. In strings \101 is octal for A, <6364> is cd, and a backslash at the end of a line
    // joins it with the next. An unknown pattern is reported, but its name is still passed on.
    const Case cases[] = {
        {"", "", {}},
        {"1 2 m 3 4 l 5 6 7 8 9 10 c 1 1 2 2 v 3 3 4 4 y h S",
         "move 1 2\nline 3 4\ncurve 5 6 7 8 9 10\ncurve 9 10 1 1 2 2\ncurve 3 3 4 4 4 4\nclose\nstroke\n",
         {}},
        // After h the current point is where the path began.
        {"1 2 m 3 4 l h 5 5 6 6 v b*",
         "move 1 2\nline 3 4\nclose\ncurve 1 2 5 5 6 6\nclose\neven-odd\nfillstroke\n",
         {}},
        {"0 0 9 9 re W* n", "rectangle 0 0 9 9\neven-odd\nclip\nend\n", {}},
        {"[3 1] 2 d[]0 d", "dash 2 2\ndash 0 0\n", {}},
        {"BT 12 TL 0 -5 TD T* (a\\)\\101) ' [(b) -250 <6364> ()] TJ ET",
         "begin\nnext 0 -5\nnext line\nnext line\nshow a)A\nshow b\nadjust -250\nshow cd\nendtext\n",
         {}},
        {"/P <</MCID 3>> BDC /Span /On BDC /Q BMC EMC EMC EMC", "mark P 4\nmark Span 1\nmark Q 0\n", {}},
        {"/G gs", "width 3\n", {}},
        {"BT (a\r\nb\\\r\nc) Tj ET", "begin\nshow a\r\nbc\nendtext\n", {}},
        {"0.1 0.2 0.3 rg /Spot cs 0.5 scn /Pattern cs /P1 scn",
         "color  0.1 0.2 0.3\ncolor  0.5\ncolor P1\n",
         {PDF_E_UNKPAT}},
    };
    Check(cases);
}

// What is wrong does no harm to what follows.
TEST(ContentParser, GoesOnBehindMistakes) {
    // A value out of range is moved to the nearest limit where there is one: "-1 w" gives 0 and
    // "150 i" gives 100. Where there is none, as for "3 J", the operator is ignored. Of too many
    // operands the last ones count, so "1 2 w" sets 2. Inside a number a stray minus is skipped,
    // and "1.-5" reads as 1.5. An array that is still open when an operator comes doesn't swallow
    // what follows.
    const Case cases[] = {
        // Words that are no operators, whole or in part; outside BX and EX they are reported.
        {"1 2 Qq 5 w", "width 5\n", {PDF_E_OPERATOR}},
        {"1 2 Qq3 ) 5 w", "width 5\n", {PDF_E_OPERATOR, PDF_E_TOKEN}},
        {"BX 1 2 private EX 5 w", "width 5\n", {}},
        {"1 0 R 5 w", "width 5\n", {PDF_E_OPERATOR}},
        {"ID 5 w EI", "width 5\n", {PDF_E_OPERATOR, PDF_E_OPERATOR}},
        // Operators stick to numbers, numbers have too many signs.
        {"0 0 5 --6re .5w", "rectangle 0 0 5 -6\nwidth 0.5\nend\n", {PDF_I_UNUSEDPATH}},
        {"1.-5 w", "width 1.5\n", {}},
        // Missing or wrong operands; too many don't matter.
        {"w (a) w /N w 1 2 w 7",
         "width 2\n",
         {PDF_E_OPERANDS, PDF_E_OPERANDS, PDF_E_OPERANDS, PDF_E_OPERANDS}},
        {"3 J -1 w 150 i 1 J",
         "width 0\nflatness 100\ncap 1\n",
         {PDF_E_OPNDVALUE, PDF_E_OPNDVALUE, PDF_E_OPNDVALUE}},
        {"5 ] 0 d << 1 ] TJ 5 w", "width 5\n", {PDF_E_TOKEN, PDF_E_OPERANDS, PDF_E_TOKEN, PDF_E_OPERANDS}},
        {"BT [(a) Tj 1 0 R )(b)] TJ ET",
         "begin\nshow a\nadjust 1\nadjust 0\nshow b\nendtext\n",
         {PDF_E_OPERATOR, PDF_E_OPERATOR, PDF_E_TOKEN}},
        {"BT [(a) TJ ET 5 w", "begin\nendtext\nwidth 5\n", {PDF_E_OPERATOR, PDF_E_TOKEN}},
        {"/P << /A 1 BDC [ 5 w", "width 5\n", {PDF_E_TOKEN, PDF_E_OPNDDICT, PDF_E_TOKEN}},
        // Paths without a beginning are nobody's.
        {"10 20 l h S", "stroke\n", {PDF_E_BEGINPATH, PDF_W_BEGINPATH, PDF_I_EMPTYPATH}},
        {"0 0 m 5 w 10 10 l S", "move 0 0\nwidth 5\nline 10 10\nstroke\n", {}},
        // Paths and text objects don't disturb each other.
        {"BT 1 2 Td 0 0 9 9 re f (x) Tj ET",
         "begin\nnext 1 2\nrectangle 0 0 9 9\nnon-zero\nfill\nshow x\nendtext\n",
         {PDF_E_ENDTEXT, PDF_E_ENDTEXT}},
        {"(x) Tj BT BT ET ET",
         "resume\nshow x\nbegin\nbegin\nendtext\n",
         {PDF_E_BEGINTEXT, PDF_E_ENDTEXT, PDF_E_ENDTEXT, PDF_E_BEGINTEXT}},
        // Resources that aren't there.
        {"/X Do /X gs /X cs 1 2 scn /X sh",
         "color  1 2\nshading X\n",
         {PDF_E_UNKXOBJ, PDF_E_UNKGS, PDF_E_UNKCOLORSPACE}},
        {"Q 1 w", "width 1\n", {PDF_E_GSSTACK}},
    };
    Check(cases);
}

// What readers take in different ways is left to them. Much of what writers do wrong isn't.
TEST(ContentParser, TellsMistakesFromHabits) {
    // Several streams reach the parser as one, like the Contents array of a page, so a test can
    // place the seam between them. Parsing has to succeed either way; the answer lies in
    // HasMistake.
    const auto hasMistake = [](const std::vector<std::string>& streams) {
        CTestDocument document;
        const auto content = BSE::MakeObject<BSE::CCompoundStream>(" ");
        for (const std::string& stream : streams) content->Add(CRecorder::MakeStream(stream));
        PDF::CContentParser parser(document, content, {}, 0);
        PDF::CParserContext context(document, ParseResources(resources));
        EXPECT_TRUE(parser.Parse(context));
        return parser.HasMistake();
    };
    // Put behind each sample, because a mistake counts only if something visible follows that it
    // could change. The space in front keeps it apart from the last token.
    const std::string painting = " 0 0 9 9 re f";
    // Some samples rest on numbers. 4294967346 is 2 to the power of 32 plus 50, so a reader that
    // keeps 32 bits would see 50. A gray image of 2 by 2 needs 4 bytes and gets 2, one of 2 by 1
    // needs 2 and gets 4. /W and /Width contradict each other here, but agree in the list of
    // habits below.
    for (const std::string mistake : {
             // tokens
             "BT (a :))Tj ET",
             "BT <61 Tj <62> Tj ET",
             "BT (a) } Tj ET",
             "/X#4 Do",
             "4294967346 w",
             "--5 w",
             "+-5 w",
             "1.2.3 w",
             "1.-5 w",
             "1e5 w",
             "5w",
             "BT ETBT ET",
             "5 foo",
             "5 null w",
             // operands
             "w",
             "/F1 Tf",
             "11 Tf",
             "7 /F1 9 Tf",
             "/F1 (x) Tf",
             "1 0 0 1 5 cm",
             "1 0 0 1 5 5 7 cm",
             "0 1 rg",
             "0 1 sc",
             "(x) sc",
             "/P0 sc",
             "/P0 scn",
             "/Pattern cs 1 /P0 scn",
             "/Unknown cs",
             "/RGB cs",
             "-3 w",
             "3 J",
             "1.5 j",
             "8 Tr",
             "[(x) 5]0 d",
             "BT (a) 7 Tj ET",
             "BT [(a)/X]TJ ET",
             "/A /G gs",
             "/X 5 5 m 9 9 l S",
             "5 5 m (x) 9 9 l S",
             "true 50 Tz",
             "null 1 0 0 RG",
             "/X 1 0 0 rg",
             "[] 0 0 0 1 K",
             "<< >> 0 0 0 1 k",
             "BT 3 Tr 7 9 9 Td (a) Tj ET",
             "BT 1 0 0 1 9 4294967346 Tm (a) Tj ET",
             // brackets
             "BT [(a) TJ ET",
             "BT (a)] TJ ET",
             "[ 5 w",
             "/P << /A 1 BDC EMC",
             // places
             "9 9 l S",
             "/F1 9 Tf (a) Tj",
             "Q 0 0 9 9 re f",
             "q BT 9 9 Td (a) Tj ET 2 w Q 2 w Q 3 w",
             // inline images
             "BI /W 2 /H 2 /BPC 8 /CS /G ID ab EI",
             "BI /W 2 /H 1 /BPC 8 /CS /G ID abcd EI",
             "BI /W 2 5 w",
             "BI /W 1 /Width 2 /H 1 /BPC 8 /CS /G ID a EI",
             "BI /W 2 /H 1 /BPC 8 /CS /G ID\r\na EI",
             "BI /W 1 /H 1 /BPC 8 /CS /G ID a EI/P BMC",
         })
        EXPECT_TRUE(hasMistake({mistake + painting})) << mistake;
    // Many of these are near relatives of samples above that make no difference to the picture. "7
    // 9 9 Td" has an operand too many, but no text follows it. The image of 2 by 1 with /AHx has
    // 6162, which decodes to the 2 bytes it needs.
    for (const std::string habit : {
             "+5 w 5. w .5 w -.5 0 m",
             "BT(a)Tj<6 2>Tj/F1 9 Tf[(a)5(b)]TJ ET",
             "5 S",
             "7 /G gs 7 /Span /MC0 BDC EMC BT 7 (a) Tj ET",
             "/X 1 g (x) 5 w null 5 5 9 9 re true 1 0 0 1 5 5 cm",
             "BT 7 9 9 Td ET",
             "BT 1 0 0 1 0 17976931348623157081 Tm () Tj 3 Tr (a) Tj 1 0 0 1 0 0 Tm 0 Tr (a) Tj ET",
             "BT .000001 0 0 .000001 0 17976931348623157081 Tm (a) Tj ET",
             "/P << /Id 17976931348623157081 /A --5 /B <0x> >> BDC EMC",
             "W n",
             "f",
             "h 0 0 9 9 re f",
             "q 2 w",
             "BT ET ET",
             "BT BT",
             "- w . w -. w",
             "BT (a\\\rb\r\n) Tj ET",
             "/X#41 Do /X# Do /X#4g Do",
             "/Pattern cs /P0 scn /Spot cs 1 scn",
             "/Tint cs 1 0 0 /P0 scn /P1 scn",
             "EMC",
             "BT q 1 0 0 1 5 5 cm Q ET",
             "/P BMC",
             "BX 5 foo EX",
             "/Unknown Do",
             "0 0 9 9 re",
             "BI /W 2 /H 1 /BPC 8 /CS /G ID ab\nEI",
             "BI /W 2 /H 1 /BPC 8 /CS /G /F /AHx ID 6162> EI",
             "BI /W 1 /Width 1 /H 1 /BPC 8 /CS /G ID a EI",
             "BI /W 9 /H 9 /BPC 8 /CS /G /F [/AHx /DCT] ID 6162> EI",
             "BI /W 2 /H 1 /BPC 8 /CS /G /F /A85 ID @:B~\n> EI",
         })
        EXPECT_FALSE(hasMistake({habit + painting})) << habit;
    // Nothing that readers could show otherwise stands behind these.
    for (const std::string end : {"5", "/F1", "[(a) 5", "BT (a Tj ET", "BT <61 Tj ET", "\x1A", "endstream",
                                  "Q", "Q q Q 0 g", "/P BMC q Q Q EMC", "4 J"})
        EXPECT_FALSE(hasMistake({painting + " " + end})) << end;
    // Streams may be divided between tokens, not within them. A string that goes on in the next
    // stream may be read as one or as two broken ones.
    EXPECT_TRUE(hasMistake({"BT (a", "b) Tj ET"}));
    EXPECT_TRUE(hasMistake({"BT (a\\", "(b) Tj (c) Tj ET" + painting})); // all of it one string, to some
    EXPECT_TRUE(hasMistake({"BT <61", "62> Tj ET"}));
    // The seam may part 1 and 2 or make them 12, and b would move by a different distance.
    EXPECT_TRUE(hasMistake({"BT [(a)1", "2(b)] TJ ET"}));
    // Divided between tokens throughout, even between an operand and its operator.
    EXPECT_FALSE(hasMistake({"BT [(a)1", "(b)] TJ", "ET q", "q 1", " w 1", "w" + painting}));
    // Reports whose every row leaves a state behind, until none can be kept.
    std::string rows;
    // Two q and one Q leave one more level open in each row, 5000 in the end, each moved by
    // another 9 9.
    for (int i = 0; i < 5000; ++i) rows += "q 1 0 0 1 9 9 cm q 0 0 9 9 re f Q ";
    EXPECT_TRUE(hasMistake({rows}));
}

TEST(ContentParser, PaintsNothingInHiddenLayers) {
    // In a hidden layer paths are still built but end without being painted, and text is moved but
    // not shown, so that the state is right for what comes after. A visible layer inside a hidden
    // one stays hidden: the text and the shading within /On are missing from the log, and painting
    // resumes behind the second EMC. A form whose own /OC is hidden isn't drawn and not reported.
    const Case cases[] = {
        {"/OC /Off BDC 0 0 1 1 re B /OC /On BDC BT (x) Tj 1 1 Td ET /S sh EMC EMC 0 0 1 1 re f",
         "mark OC 1\nrectangle 0 0 1 1\nnon-zero\nend\nmark OC 1\nbegin\nnext 1 1\nendtext\n"
         "rectangle 0 0 1 1\nnon-zero\nfill\n",
         {}},
        {"/OC <</Hidden true>> BDC S EMC /Hidden Do", "mark OC 4\nstroke\n", {PDF_I_EMPTYPATH}},
    };
    Check(cases);
}

TEST(ContentParser, KeepsTheGraphicsState) {
    CTestDocument document;
    std::string content = "0.5 g /Spot cs 2 w /G gs ";
    // The widths run from 0 to 149, one for each level. The 149 Q below leave the first level
    // open, whose width is 0.
    for (int i = 0; i < 150; ++i) content += "q " + std::to_string(i) + " w ";
    for (int i = 0; i < 149; ++i) content += "Q ";
    CRecorder recorder(document, content);
    PDF::CParserContext context(document, ParseResources(resources));
    ASSERT_TRUE(recorder.Parse(context));
    EXPECT_EQ(recorder.lastState.lineWidth, 0); // the first level's
    // Set by /G before the first q and handed down through all levels.
    EXPECT_EQ(recorder.lastState.GetRare().fillAlpha, 0.5);
    EXPECT_EQ(recorder.lastState.fill.color, PDF::CColorValue({1}));      // what cs selects for a separation
    EXPECT_EQ(document.codes, std::vector<std::uint32_t>{PDF_E_GSSTACK}); // beyond 100
}

// There are as many Q as q, so the width at the end has to be that from before the first q. Levels
// that are too deep to be kept must therefore still be counted, or the Q would go out of step with
// the q and the state would be wrong.
TEST(ContentParser, EndsNestingSomewhere) {
    CTestDocument document;
    std::string content = "1 w ";
    for (int i = 0; i < 100000; ++i) content += "q ";
    content += "2 w ";
    for (int i = 0; i < 100000; ++i) content += "Q ";
    CRecorder recorder(document, content);
    PDF::CParserContext context(document, {});
    ASSERT_TRUE(recorder.Parse(context));
    EXPECT_EQ(recorder.lastState.lineWidth, 1);
}

// Thousands of pages may share such content.
TEST(ContentParser, CountsTheRoomOfManyOperands) {
    for (const bool hasMany : {false, true}) {
        CTestDocument document;
        // Replaces the budget of the document with a small one, so that the limit is reached
        // quickly.
        document.contentBudget = common::Budget(1'000'000);
        std::string content;
        // Both contents have the same length. In one each w uses up its operand, in the other
        // 200000 numbers pile up before the single operator at the end, and parsing has to give
        // up.
        for (int i = 0; i < 100000; ++i) content += hasMany ? "1 1 " : "1 w ";
        CRecorder recorder(document, content + "2 w");
        PDF::CParserContext context(document, {});
        EXPECT_EQ(recorder.Parse(context), !hasMany);
    }
}

TEST(ContentParser, ChecksNumbersForContentThatIsWrittenAgain) {
    for (const bool isArchive : {false, true}) {
        CTestDocument document;
        if (isArchive) document.version.SetPDFA(1, PDF::CVersion::Conformance::B);
        CRecorder recorder(document, "40000 w 10000000000 w");
        // Has to be called before parsing. It concerns the numbers as they are read.
        recorder.CheckNumbers();
        PDF::CParserContext context(document, {});
        ASSERT_TRUE(recorder.Parse(context));
        // Twelve characters are the first line of the log: 40000 passes unchanged.
        EXPECT_EQ(recorder.log.substr(0, 12), "width 40000\n");
        // 10000000000 doesn't fit into 32 bits and is cut to the largest signed value, 2 to the
        // power of 31 less 1.
        EXPECT_EQ(recorder.lastState.lineWidth, 2147483647);
        // PDF/A-1 has a warning of its own, so the first code depends on the version.
        EXPECT_EQ(document.codes.front(), isArchive ? PDF_W_NUMBERVAL : PDF_W_NUMBERVAL2);
    }
}

PDF::CObjectPtr MakeForm(std::string_view content) {
    const PDF::CObjectPtr form = PDF::Make<PDF::CIndirectObject>(PDF::CObjectId(), nullptr, true);
    // Dictionary and stream are set directly and the object counts as loaded, so no file is needed
    // to resolve it.
    form.GetIndirect()->SetLoaded(ParseResources("<< /Subtype /Form >>"),
                                  PDF::Make<PDF::CStreamObject>(CRecorder::MakeStream(content)));
    return form;
}

// Every form draws the next one twice, the last one all of them.
TEST(ContentParser, SurvivesFormsThatDrawThemselves) {
    CTestDocument document;
    const PDF::CObjectPtr xobjects = PDF::Make<PDF::CDictionaryObject>();
    // Followed to the end, doubling at each of 40 forms would mean about 2 to the power of 40
    // drawings, and /F0 in each form closes a circle as well. The last form asks for F40, which
    // doesn't exist.
    for (int i = 0; i < 40; ++i) {
        const std::string next = "/F" + std::to_string(i + 1) + " Do ";
        xobjects.AddEntry("F" + std::to_string(i), MakeForm(next + next + "/F0 Do 0 0 1 1 re f"));
    }
    const PDF::CObjectPtr dictionary = PDF::Make<PDF::CDictionaryObject>();
    dictionary.AddEntry("XObject", xobjects);
    CRecorder recorder(document, "/F0 Do 5 w");
    PDF::CParserContext context(document, dictionary);
    ASSERT_TRUE(recorder.Parse(context));
    // The rectangles lie inside the forms, so painting there has to count for the content that
    // draws them.
    EXPECT_TRUE(recorder.HasPainted());
    // The log holds the outermost form alone, and "5 w" shows that parsing goes on behind it.
    EXPECT_EQ(recorder.log, "form 0 0 100 100\nwidth 5\n");
}

// The image asks for 62 million bytes and has none.
TEST(ContentParser, LimitsWhatFormsCostTogether) {
    CTestDocument document;
    const PDF::CObjectPtr dictionary = ParseResources("<< /XObject << >> >>");
    // 7900 by 7900 at one byte each is 62410000 bytes. Drawn 2000 times, the form would ask for
    // some 125 billion if each drawing got its own allowance. Qq is no operator and gives a report
    // whenever the form is parsed that far.
    dictionary["XObject"].AddEntry("F", MakeForm("BI /W 7900 /H 7900 /BPC 8 /CS /G ID EI Qq"));
    std::string content;
    for (int i = 0; i < 2000; ++i) content += "/F Do ";
    CRecorder recorder(document, content);
    PDF::CParserContext context(document, dictionary);
    ASSERT_TRUE(recorder.Parse(context));
    // After a few attempts the images have to stop, as all drawings of the form share one limit.
    EXPECT_LE(std::ranges::count(document.codes, PDF_E_IMAGEDATA), 5);
    // The number of reports is limited too: it ends at 1000 although the form is drawn 2000 times.
    EXPECT_EQ(document.codes.size(), 1000U);
}

} // namespace
