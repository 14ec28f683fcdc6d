/*
 * Checks what a CFont makes of a font dictionary, from its type, name and widths to the subset
 * that is written back. Tests parse a dictionary from text or build one around a small embedded
 * program, and get the font from a CFontCache, which decides what equal or related fonts share.
 * For subsets the order matters: MarkUsedText collects codes, MarkUsedGlyphs turns them into
 * glyphs of the program, and only then can the font file be cut down. Many expectations take in
 * more than one glyph or use, since PDF readers disagree about the same code. File and cache are
 * new for each test.
 */
#include "base/trace.h"
#include "base/unicode.h"
#include "fonts/programs/type1program.h"
#include "pdf/fonts/fontcache.h"
#include "testobjects.h"
#include "tests/fonts/formats/testfont.h"

#include <gtest/gtest.h>

#include <string>

using namespace PDF;

namespace {

class Fonts : public testing::Test {
protected:
    Fonts() { file.Create(BSE::MakeObject<BSE::CMemoryStream>()); }

    // An object with a number of its own, to which several fonts can refer. The direct objects of
    // ParseObject can't be shared that way.
    CObjectPtr MakeIndirect(std::string_view text) {
        const CIndirectPtr object = file.NewObject();
        object->SetValueObject(ParseObject(text));
        return object;
    }
    std::string Refer(const CObjectPtr& object) { return std::to_string(object.GetObjNumber()) + " 0 R"; }

    // With a program of the glyphs .notdef, A and B; the latter is code 0x80 to those who ignore characters.
    CObjectPtr MakeEmbeddedFont(std::string_view text, std::string_view descendant = "") {
        // Glyphs are numbered in the order of the squares, from 0. Map takes the platform and
        // encoding of a character table: 1, 0 is the Macintosh's and 3, 1 is Unicode on Windows. B
        // is only in the second and 0x80 only in the first, so a test can tell which table was
        // used.
        const auto program = CTestFont()
                                 .AddSquare(100)
                                 .AddSquare(200)
                                 .AddSquare(300)
                                 .Map(1, 0, {{'A', 1}, {0x80, 2}})
                                 .Map(3, 1, {{'\r', 1}, {'A', 1}, {'B', 2}})
                                 .Write();
        const CObjectPtr font = MakeIndirect(text);
        // A simple font has the descriptor itself; in a composite one it belongs to the
        // descendant.
        const CObjectPtr holder = descendant.empty() ? font : MakeIndirect(descendant);
        // 32 marks a font of ordinary letters. Tests that need another flag or program replace the
        // entries before they ask the cache for the font.
        const CObjectPtr descriptor = MakeIndirect("<</Flags 32>>");
        descriptor.AddEntry("FontFile2", MakeFontFile(program));
        holder.AddEntry("FontDescriptor", descriptor);
        if (descendant.empty()) return font;
        font.AddEntry("DescendantFonts", Make<CArrayObject>());
        font["DescendantFonts"].Add(holder);
        return font;
    }

    CObjectPtr MakeFontFile(std::span<const std::uint8_t> program) {
        // The length is passed along because a program contains zero bytes.
        return MakeStreamObject(file, {reinterpret_cast<const char*>(program.data()), program.size()});
    }

    // Declared before the cache and therefore destroyed after it, as the fonts there were made
    // from objects of this file.
    CFile file;
    CFontCache fonts;
};

// Collects the trace while it lives.
class CListener {
public:
    // The tracer is one for the process and owns the output, which writes into this listener's
    // messages. The destructor takes the output away before the vector goes, so nothing is written
    // to a dead one.
    CListener() { BSE::CTracer::Get().SetOutput(std::make_unique<COutput>(messages)); }
    ~CListener() { BSE::CTracer::Get().SetOutput(nullptr); }

    std::vector<std::string> messages;

private:
    class COutput final : public BSE::CTraceOutput {
    public:
        explicit COutput(std::vector<std::string>& messages) : m_messages(messages) {}
        bool IsOpen() const override { return true; }
        bool Write(std::uint32_t, std::uint32_t, BSE::TraceSeverity, std::string_view,
                   std::string_view component, std::string_view message) override {
            m_messages.push_back(std::string(component) + ": " + std::string(message));
            return true;
        }

    private:
        // Refers to the listener's vector, so the listener must stay where it is while it listens.
        std::vector<std::string>& m_messages;
    };
};

} // namespace

TEST_F(Fonts, AreWhatTheirProgramIsAndElseWhatTheySay) {
    const std::pair<std::string_view, FontType> cases[] = {{"<</Subtype/MMType1>>", FontType::Type1},
                                                           {"<</Subtype/TrueType>>", FontType::TrueType},
                                                           {"<</Subtype/Type3>>", FontType::Type3},
                                                           {"<</Subtype/Other/BaseFont/A>>", FontType::Type1},
                                                           {"<</Subtype/CIDFontType0>>", FontType::Unknown}};
    // An unknown subtype still counts as Type 1 if there is a BaseFont. A CID font on its own is
    // accepted, but its type is unknown.
    for (const auto& [text, type] : cases) EXPECT_EQ(fonts.Get(ParseObject(text))->GetType(), type) << text;
    EXPECT_FALSE(fonts.Get(ParseObject("<</Subtype/Other>>")));
    EXPECT_FALSE(fonts.Get(ParseObject("[1]")));
    // The embedded program is TrueType and overrules the subtype. A Type 3 font, whose glyphs are
    // content streams, stays what it says.
    EXPECT_EQ(fonts.Get(MakeEmbeddedFont("<</Subtype/Type1/BaseFont/A>>"))->GetType(), FontType::TrueType);
    EXPECT_EQ(fonts.Get(MakeEmbeddedFont("<</Subtype/Type3>>"))->GetType(), FontType::Type3);
    EXPECT_FALSE(fonts.Get(ParseObject("<</Subtype/Type1/FontDescriptor<</ 5>>>>"))->IsEmbedded());

    // A font that is its own descendant. It must not be followed for ever: the font counts as
    // composite but gets no descendant, and without a program to limit them it has all 0x10000
    // codes.
    const CObjectPtr loop = MakeIndirect("<</Subtype/TrueType/DescendantFonts[]>>");
    loop["DescendantFonts"].Add(loop);
    const CFont* font = fonts.Get(loop);
    EXPECT_TRUE(font->IsComposite());
    EXPECT_FALSE(font->GetDescendant());
    EXPECT_EQ(font->GetCodeCount(), 0x10000u);
}

TEST_F(Fonts, AreSharedByEqualDictionariesWhichChangeTogether) {
    const CObjectPtr indirect = MakeIndirect("<</Subtype/Type1/BaseFont/A>>");
    EXPECT_EQ(fonts.Get(indirect), fonts.Get(indirect));
    const CObjectPtr one = ParseObject("<</Subtype/Type1/BaseFont/A>>");
    const CObjectPtr two = ParseObject("<</Subtype/Type1/BaseFont/A>>");
    // Find only looks and makes nothing, so there is no font for the second dictionary until Get
    // is called.
    EXPECT_FALSE(fonts.Find(two));
    ASSERT_EQ(fonts.Get(one), fonts.Get(two));
    // Equal direct dictionaries share one font, so a change through it has to reach both, or they
    // would no longer describe the same font.
    fonts.Get(two)->SetEntry("BaseFont", Make<CNameObject>("B"));
    EXPECT_EQ(one["BaseFont"].GetName(), "B");
    EXPECT_EQ(two["BaseFont"].GetName(), "B");
    // These have parts that one entry can't change in both places.
    constexpr std::string_view kWhole = "<</Subtype/Type1/BaseFont/A/FontDescriptor<</Flags 32>>>>";
    // Equal text isn't enough here: the nested descriptors are separate objects, so each
    // dictionary gets its own font.
    EXPECT_NE(fonts.Get(ParseObject(kWhole)), fonts.Get(ParseObject(kWhole)));
}

TEST_F(Fonts, KnowTheWidthsOfCodes) {
    struct TCase {
        std::string_view font;
        std::uint32_t code;
        double width;
    };
    // Widths counts from FirstChar: with 65, code 66 is entry 1, and 67 is past the end and gets
    // MissingWidth. With -1, code 0 is entry 1. W mixes two forms: 10 20 900 is one width for CIDs
    // 10 to 20 inclusive, and 1[500 600] lists them from CID 1. Other CIDs get DW, or 1000 without
    // it. A range up to 99999 still holds for 65535.
    const TCase cases[] = {
        {"<</Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>", 'A', 667},
        {"<</Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>", 1, 278},
        {"<</Subtype/TrueType/BaseFont/Unknown-Bold/Encoding/WinAnsiEncoding>>", 'A', 722},
        {"<</Subtype/Type1/FirstChar 65/Widths[500 600]/FontDescriptor<</MissingWidth 9>>>>", 66, 600},
        {"<</Subtype/Type1/FirstChar 65/Widths[500 600]/FontDescriptor<</MissingWidth 9>>>>", 67, 9},
        {"<</Subtype/Type1/FirstChar -1/Widths[500 600]>>", 0, 600},
        {"<</Subtype/CIDFontType2/W[10 20 900 1[500 600]]>>", 2, 600},
        {"<</Subtype/CIDFontType2/W[10 20 900 1[500 600]]>>", 20, 900},
        {"<</Subtype/CIDFontType2/W[10 20 900 1[500 600]]/DW 7>>", 9, 7},
        {"<</Subtype/CIDFontType2/W[10 20 900 1[500 600]]>>", 65535, 1000},
        {"<</Subtype/CIDFontType2/W[-5 99999 3 20 10 4]>>", 65535, 3},
        // Wrong, but where all readers place the text.
        {"<</Subtype/CIDFontType2/W[32[500]0 99 700]>>", 31, 700},
        {"<</Subtype/CIDFontType2/W[32[500]0 99 700]>>", 33, 1000},
    };
    for (const auto& [text, code, width] : cases)
        EXPECT_EQ(fonts.Get(ParseObject(text))->GetWidth(code), width) << text << code;

    // W2 has three numbers for a CID: its vertical width and the two coordinates of its origin.
    // 5[...] therefore covers CIDs 5 and 6, and 10 20 gives the same three to a whole range. DW2
    // has the height of the origin first, then the width.
    const CFont* vertical = fonts.Get(
        ParseObject("<</Subtype/CIDFontType0/DW2[900 -900]/W2[5[-1 500 880 -2 400 870]10 20 -3 300 860]>>"));
    using TVertical = std::tuple<std::uint32_t, double, BSE::CPoint>;
    for (const auto& [cid, width, origin] :
         {TVertical{5, -1, {500, 880}}, {6, -2, {400, 870}}, {7, -900, {350, 900}}, {20, -3, {300, 860}}}) {
        EXPECT_EQ(vertical->GetVerticalWidth(cid), width) << cid;
        // CID 7 is in neither part of W2, so its origin lies at half of the horizontal width
        // passed in, 700 / 2 = 350, and at the 900 of DW2.
        EXPECT_EQ(vertical->GetVerticalOrigin(cid, 700), origin) << cid;
    }
}

// Thousands of fonts can refer to one large CMap or program.
TEST_F(Fonts, ReadWhatTheyShareOnce) {
    const CObjectPtr cmap = MakeStreamObject(file, "1 begincidrange <0000> <00FF> 3 endcidrange");
    const CObjectPtr text = MakeStreamObject(file, "1 beginbfrange <0000> <00FF> <0041> endbfrange");
    const CObjectPtr widths = MakeIndirect("[4[700 800]]");
    // Each call makes a new font and a new descendant, which refer to the same three objects. The
    // different DW keeps the fonts apart.
    const auto make = [&](std::string_view below) {
        const CObjectPtr font = MakeIndirect("<</Subtype/Type0/DescendantFonts[]>>");
        font["DescendantFonts"].Add(MakeIndirect(below));
        font["DescendantFonts"][0].AddEntry("W", widths);
        font.AddEntry("Encoding", cmap);
        font.AddEntry("ToUnicode", text);
        return fonts.Get(font);
    };
    const CFont* one = make("<</Subtype/CIDFontType2/DW 400>>");
    // The CMap starts at 3, so CID 4 is code 1, and ToUnicode makes code 1 the character 0x41 + 1,
    // which is B.
    EXPECT_EQ(one->GetUnicode(4), u'B');
    EXPECT_EQ(one->GetWidth(4), 700);
    // The shared objects are emptied once the first font has read them. If the second font read
    // them again it would find nothing, so its right answers prove that the cache kept the
    // results.
    for (const CObjectPtr& part : {cmap, text, widths}) part.GetIndirect()->SetValueObject({});
    const CFont* other = make("<</Subtype/CIDFontType2/DW 500>>");
    EXPECT_EQ(other->GetCode({1, 2}), 4u);
    EXPECT_EQ(other->GetUnicode(4), u'B');
    EXPECT_EQ(other->GetWidth(4), 700);
    EXPECT_EQ(other->GetWidth(9), 500); // what isn't shared

    const CObjectPtr simple = MakeEmbeddedFont("<</Subtype/TrueType/Encoding/WinAnsiEncoding>>");
    const CObjectPtr sibling = MakeIndirect("<</Subtype/TrueType/Encoding/MacRomanEncoding>>");
    sibling.AddEntry("FontDescriptor", simple["FontDescriptor"]);
    // The descriptor is one object, so the program is shared too, although the encodings differ.
    EXPECT_EQ(fonts.Get(simple)->GetProgram(), fonts.Get(sibling)->GetProgram());
}

TEST_F(Fonts, EstimateTheSpaceBetweenWords) {
    // Without a space to measure, the average of the widths serves, leaving out zeros: 400 and 600
    // give 500. In W ranges count by their length: (3 * 100 + 500) / 4 = 200. Flag 1, a fixed
    // pitch, gives 600. For Type 3 fonts 0.278 is divided by the scale of the matrix: .01 gives
    // 27.8, a scale of 0 is replaced by .001, and no matrix leaves 0.278.
    const std::pair<std::string_view, double> cases[] = {
        {"<</Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>", 278},
        {"<</Subtype/Type1/Widths[0 400 600]>>", 500},
        {"<</Subtype/Type1/Widths[0]/FontDescriptor<</Flags 1>>>>", 600},
        {"<</Subtype/Type3/FontMatrix[.01 0 0 .01 0 0]/Widths[0]>>", 27.8},
        {"<</Subtype/Type3/FontMatrix[0 1 1 0 0 0]/Widths[0]>>", 278},
        {"<</Subtype/Type3/Widths[0]>>", 0.278},
        {"<</Subtype/CIDFontType2/DW 500>>", 500},
        {"<</Subtype/CIDFontType2/W[1 3 100 4[500]]>>", 200},
        {"<</Subtype/Type0/Encoding/Identity-V>>", 1000},
    };
    for (const auto& [text, width] : cases)
        EXPECT_DOUBLE_EQ(fonts.Get(ParseObject(text))->GetSpaceWidth(), width) << text;
}

TEST_F(Fonts, AreSymbolicByFlagsNameOrEncoding) {
    // 36 is 32 + 4, flags that contradict each other, and the font then counts as not symbolic. An
    // encoding outweighs flag 4 in a TrueType font but not in a Type 1 font. Without a descriptor
    // the name decides: Symbol is symbolic and Helvetica isn't, while an unknown name is symbolic
    // unless there is an encoding.
    const std::pair<std::string_view, bool> cases[] = {
        {"<</Subtype/TrueType/FontDescriptor<</Flags 36>>>>", false},
        {"<</Subtype/TrueType/FontDescriptor<</Flags 4>>>>", true},
        {"<</Subtype/TrueType/FontDescriptor<</Flags 4>>/Encoding/MacRomanEncoding>>", false},
        {"<</Subtype/Type1/FontDescriptor<</Flags 4>>/Encoding/WinAnsiEncoding>>", true},
        {"<</Subtype/Type1/BaseFont/ABCDEF+Symbol>>", true},
        {"<</Subtype/Type1/BaseFont/Helvetica>>", false},
        {"<</Subtype/Type1/BaseFont/Own>>", true},
        {"<</Subtype/Type1/BaseFont/Own/Encoding/WinAnsiEncoding>>", false},
    };
    for (const auto& [text, isSymbolic] : cases)
        EXPECT_EQ(fonts.Get(ParseObject(text))->IsSymbolic(), isSymbolic) << text;
}

TEST_F(Fonts, DecodeTheNamesOfEastAsianFonts) {
    struct TCase {
        std::string_view name;
        std::string_view ordering;
        std::u16string_view text;
    };
    // The escapes are bytes of an old East Asian code page, not Unicode. If the ordering is
    // Identity or empty, the code page has to be guessed from the bytes themselves. The last name
    // is two bytes that could be read in several ways; here each is a half-width katakana.
    const TCase cases[] = {
        {"#96#be#92#a9", "Japan1", u"明朝"},
        {"#CB#CE#CC#E5", "Identity", u"宋体"},
        {"#B7s#B2#D3#A9#FA#C5#E9", "", u"新細明體"},
        {"#B1#BC#B8#B2,Bold", "", u"굴림,Bold"},
        {"#96#be#92#a9", "", u"明朝"},
        {"#C4#C4", "", u"ﾄﾄ"},
    };
    for (const auto& [name, ordering, text] : cases) {
        const CObjectPtr font = ParseObject(
            "<</Subtype/Type0/DescendantFonts[<</Subtype/CIDFontType0/BaseFont/" + std::string(name) +
            "/CIDSystemInfo<</Ordering(" + std::string(ordering) + ")>>>>]>>");
        EXPECT_EQ(fonts.Get(font)->GetNameW(), text) << name;
    }
    // Simple fonts have no ordering at all. A lone E7 between Latin letters remains a ç and isn't
    // joined with the next letter.
    const std::pair<std::string_view, std::u16string_view> simple[] = {{"#CB#CE#CC#E5", u"宋体"},
                                                                       {"Fran#E7ais", u"Français"}};
    for (const auto& [name, text] : simple)
        EXPECT_EQ(
            fonts.Get(ParseObject("<</Subtype/TrueType/BaseFont/" + std::string(name) + ">>"))->GetNameW(),
            text);
}

TEST_F(Fonts, RememberTheCodesOfShownText) {
    CFont* simple = fonts.Get(ParseObject("<</Subtype/Type1/BaseFont/A>>"));
    simple->MarkUsedText("b");
    EXPECT_TRUE(simple->GetUsedCodes()['b']);

    CFont* composite =
        fonts.Get(MakeEmbeddedFont("<</Subtype/Type0/Encoding/UniJIS-UTF16-H>>",
                                   "<</Subtype/CIDFontType2/CIDSystemInfo<</Ordering(Japan1)>>>>"));
    EXPECT_EQ(composite->GetCodeCount(), 3u); // as many as the program has glyphs
    // The length is explicit because the text begins with a zero byte. In UTF-16 it is A, which is
    // CID 34 in Japan1.
    composite->MarkUsedText({"\0A", 2});
    // CID 34 lies beyond the three codes that the program accounts for. The list of used codes
    // grows for it, and so do the widths, to 34 + 1 = 35.
    EXPECT_TRUE(composite->GetUsedCodes().at(34));
    EXPECT_EQ(composite->GetWidths().size(), 35u);
    EXPECT_FALSE(composite->AreAllCodesUsed());
    EXPECT_FALSE(composite->GetUsedCodes()[0]);
    composite->MarkUsedText({"\0\t", 2}); // CID 1 for those who know it, and 0 for others
    EXPECT_TRUE(composite->GetUsedCodes()[0] && composite->GetUsedCodes()[1]);
    EXPECT_FALSE(composite->AreAllCodesUsed());
    composite->MarkUsedText("\x32\xFF"); // a character that is younger than our Japan1
    // Without a CID the font can't tell which glyph is shown. It gives up and counts all codes as
    // used, and MarkUsedGlyphs then fails, so that no subset drops a glyph that is needed.
    EXPECT_TRUE(composite->AreAllCodesUsed());
    EXPECT_FALSE(composite->MarkUsedGlyphs());

    CFont* unknown =
        fonts.Get(MakeEmbeddedFont("<</Subtype/Type0/Encoding/Unheard-H>>", "<</Subtype/CIDFontType2>>"));
    unknown->MarkUsedText({"\0A", 2});
    // An encoding that nobody knows gives no CIDs either, with the same result.
    EXPECT_TRUE(unknown->AreAllCodesUsed());

    // Some readers take these for CIDs.
    const CObjectPtr font = MakeEmbeddedFont("<</Subtype/Type0>>", "<</Subtype/CIDFontType2>>");
    // The stream maps the code by beginbfchar, which is meant for characters, instead of
    // begincidchar. Whether 0x41 means CID 1 depends on the reader, so again all codes count as
    // used.
    font.AddEntry("Encoding", MakeStreamObject(file, "1 begincodespacerange <00> <FF> endcodespacerange "
                                                     "1 beginbfchar <41> <0001> endbfchar"));
    fonts.Get(font)->MarkUsedText("A");
    EXPECT_TRUE(fonts.Get(font)->AreAllCodesUsed());
}

TEST_F(Fonts, MarkTheGlyphsOfUsedCodes) {
    CFont* font = fonts.Get(MakeEmbeddedFont("<</Subtype/TrueType/Encoding/WinAnsiEncoding>>"));
    font->MarkUsedText("B");
    EXPECT_TRUE(font->MarkUsedGlyphs());
    // One entry for each glyph, with .notdef at 0. B is glyph 2.
    EXPECT_EQ(font->GetProgram()->GetUsedGlyphs(), (std::vector<bool>{false, false, true}));
    font->MarkUsedText("\r"); // which has no name, but a glyph in the program
    EXPECT_TRUE(font->MarkUsedGlyphs());
    // Marks add up: the glyph of B is still there when that of the carriage return is added.
    EXPECT_EQ(font->GetProgram()->GetUsedGlyphs(), (std::vector<bool>{false, true, true}));
    font->MarkUsedText("C"); // which the program hasn't, as far as we can tell
    EXPECT_FALSE(font->MarkUsedGlyphs());

    // Readers disagree on such codes.
    CFont* disputed = fonts.Get(MakeEmbeddedFont("<</Subtype/TrueType>>"));
    // 0x80 has no glyph in the Windows table but leads to glyph 2 in the Macintosh one. With no
    // encoding to settle it, the program must serve readers that take the font for a simple one
    // and those that take it for a symbolic one.
    disputed->MarkUsedText("\x80");
    EXPECT_TRUE(disputed->MarkUsedGlyphs());
    EXPECT_EQ(disputed->GetProgram()->GetUsedGlyphs(), (std::vector<bool>{false, false, true}));
    EXPECT_EQ(disputed->GetUse(), unsigned{kUsedBySimple | kUsedBySymbolic});

    // Readers look for another glyph of the character, or for what the code is in the program or elsewhere.
    PFB::CPFB letters;
    letters.fontName = "Letters";
    const PFB::TProgram blank{139, 139, 13, 14};
    letters.glyphs = {{".notdef", blank}, {"Omega", blank}, {"A", blank}, {"B", blank}, {"C", blank}};
    // The program has a glyph of its own for code 65, C, which is neither the letter A nor what
    // Differences says.
    letters.encoding['A'] = "C";
    const auto written = CFontProgramType1(std::move(letters)).Write();
    const CObjectPtr renamed = MakeEmbeddedFont("<</Subtype/Type1/Encoding<</Differences[65/Ohm]>>>>");
    // Replaces the TrueType program of MakeEmbeddedFont. This has to happen before the first Get,
    // which reads the font.
    renamed["FontDescriptor"].AddEntry(
        "FontFile2",
        MakeStreamObject(file, {reinterpret_cast<const char*>(written->data.data()), written->data.size()}));
    fonts.Get(renamed)->MarkUsedText("A");
    EXPECT_TRUE(fonts.Get(renamed)->MarkUsedGlyphs());
    // Ohm isn't in the program, but Omega shows the same character. A is what code 65 usually is,
    // and C is what the program has there. B has no claim and stays unmarked.
    EXPECT_EQ(fonts.Get(renamed)->GetProgram()->GetUsedGlyphs(),
              (std::vector<bool>{false, true, true, false, true}));

    const CObjectPtr mapped =
        MakeEmbeddedFont("<</Subtype/Type0/Encoding/Identity-H>>", "<</Subtype/CIDFontType2>>");
    // Two bytes for each CID, the high one first: CID 0 is glyph 0, CID 1 is glyph 2, and CID 2 is
    // glyph 0x100 = 256. The seventh byte is half an entry and is ignored.
    mapped["DescendantFonts"][0].AddEntry("CIDToGIDMap", MakeStreamObject(file, {"\0\0\0\2\1\0\0", 7}));
    CFont* composite = fonts.Get(mapped);
    EXPECT_EQ(composite->GetCodeCount(), 3u);
    EXPECT_EQ(composite->GetGlyphMap()[1], 2);
    EXPECT_EQ(composite->GetGlyphMap()[2], 0); // there is no glyph 256
    EXPECT_EQ(composite->GetUse(), unsigned{kUsedByComposite | kUsedForText});
    // Once the font has a ToUnicode of its own, readers needn't ask the program for the
    // characters, so it is no longer needed for text.
    composite->SetEntry("ToUnicode", Make<CNameObject>("Identity-H"));
    EXPECT_EQ(composite->GetUse(), unsigned{kUsedByComposite});

    const CObjectPtr cut = MakeEmbeddedFont("<</Subtype/Type0>>", "<</Subtype/CIDFontType2>>");
    cut["DescendantFonts"][0].AddEntry("CIDToGIDMap", MakeStreamObject(file, {"\0\0", 2}));
    fonts.Get(cut)->MarkUsedText({"\0\2", 2});
    // The map ends after CID 0. A CID beyond its end is its own glyph, so 2 remains 2.
    EXPECT_EQ(fonts.Get(cut)->GetGlyphMap()[2], 2);
}

// Readers differ in where they look for the glyphs of a code.
TEST_F(Fonts, MarkWhatAnyReaderShows) {
    const std::string mac = "/Encoding/MacRomanEncoding";
    const std::string windows = "/Encoding/WinAnsiEncoding";
    const auto make = [] { return CTestFont().AddSquare(100).AddSquare(200).AddSquare(300); };
    const unsigned both = kUsedBySimple | kUsedBySymbolic;
    // Each program starts with three glyphs and no character table, and the case adds the tables
    // that matter. Flag 4 means symbols and 32 letters. The expected glyphs are those that one
    // reader or another would show for the code, and the use says for which kinds of readers the
    // program is kept.
    const struct {
        CTestFont program;
        std::string encoding;
        int flags;
        std::string code;
        std::vector<bool> glyphs;
        unsigned use;
    } cases[] = {
        // A bullet that the encoding doesn't know, in a table of symbols.
        {make().Map(3, 0, {{0xF0B7, 1}}), mac, 4, "\xB7", {false, true, false}, both},
        {make().Map(3, 0, {{0xF1B7, 1}}), mac, 32, "\xB7", {false, true, false}, kUsedBySimple},
        // The letter has the code 0x81 on the Macintosh, and the character 0xC5.
        {make().Map(3, 0, {{0xF081, 1}, {0xF0C5, 2}}), mac, 32, "\x81", {false, true, true}, kUsedBySimple},
        // Characters that the Macintosh has and the encoding hasn't, and the reverse.
        {make().Map(3, 1, {{0x2264, 1}}), mac, 32, "\xB2", {false, true, false}, kUsedBySimple},
        {make().Map(1, 0, {{0xDB, 1}}), windows, 32, "\xA4", {false, true, false}, kUsedBySimple},
        // A named encoding in a font of symbols, which some readers heed.
        {make().Map(1, 0, {{0x80, 1}, {0xDB, 2}}), windows, 4, "\x80", {false, true, true}, both},
        {make().Map(1, 0, {{'h', 1}}).Name({".notdef", "H", "h"}), mac, 4, "h", {false, true, true}, both},
        // No name is no name to find glyphs by.
        {make().Map(1, 0, {{'h', 1}}), "", 4, std::string(1, '\0'), {true, false, false}, both},
        // Flags against the encoding.
        {make().Map(3, 1, {{0xC4, 1}, {0x192, 2}}), mac, 4, "\xC4", {false, true, true}, both},
    };
    // For example, 0x80 is the Euro in WinAnsiEncoding. Some readers look up 0x80 itself and find
    // glyph 1; others seek the Euro by its Macintosh code, 0xDB, and find glyph 2. Both have to
    // stay.
    for (const auto& test : cases) {
        SCOPED_TRACE(test.encoding + std::to_string(test.flags) + test.code);
        const CObjectPtr object = MakeEmbeddedFont("<</Subtype/TrueType" + test.encoding + ">>");
        object["FontDescriptor"].AddEntry("Flags", Make<CIntegerObject>(test.flags));
        // Set before the font is asked for, so that Get reads the program of the case and not that
        // of MakeEmbeddedFont.
        object["FontDescriptor"].AddEntry("FontFile2", MakeFontFile(test.program.Write()));
        CFont* font = fonts.Get(object);
        font->MarkUsedText(test.code);
        EXPECT_TRUE(font->MarkUsedGlyphs());
        EXPECT_EQ(font->GetProgram()->GetUsedGlyphs(), test.glyphs);
        EXPECT_EQ(font->GetUse(), test.use);
    }

    // Without an encoding some ask the program, others presume one.
    PFB::CPFB letters;
    letters.fontName = "Letters";
    const PFB::TProgram blank{139, 139, 13, 14};
    letters.glyphs = {{".notdef", blank}, {"A", blank}, {"B", blank}, {"C", blank}};
    letters.encoding['A'] = "C";
    const CObjectPtr object = MakeEmbeddedFont("<</Subtype/Type1>>");
    object["FontDescriptor"].AddEntry("FontFile2",
                                      MakeFontFile(CFontProgramType1(std::move(letters)).Write()->data));
    fonts.Get(object)->MarkUsedText("A");
    EXPECT_TRUE(fonts.Get(object)->MarkUsedGlyphs());
    // The presumed encoding makes code 65 the glyph A, and the program's own makes it C. Both are
    // marked, and B isn't.
    EXPECT_EQ(fonts.Get(object)->GetProgram()->GetUsedGlyphs(),
              (std::vector<bool>{false, true, false, true}));
}

TEST_F(Fonts, TraceWhatTheyDoNotKnow) {
    const CFont* font = fonts.Get(
        MakeEmbeddedFont("<</Subtype/Type0/Encoding/Identity-H>>",
                         "<</Subtype/CIDFontType2/BaseFont/#83#81/CIDSystemInfo<</Ordering(Own)>>>>"));
    // Listens only after the font was made, so the list holds just the messages of the two calls
    // below.
    const CListener listener;
    EXPECT_FALSE(font->GetNameW().empty());
    // 0 means that no character is known; the reason is found in the trace alone.
    EXPECT_EQ(font->GetUnicode(7), 0);
    EXPECT_EQ(listener.messages, (std::vector<std::string>{"PDF Font: Unknown ordering Own.",
                                                           "Font Encoding: Unicode for CID 7 not found."}));
}

TEST_F(Fonts, OfOneProgramHoldEqualGlyphMapsOnce) {
    const auto make = [&] {
        return MakeEmbeddedFont("<</Subtype/Type0/Encoding/Identity-H>>", "<</Subtype/CIDFontType2>>");
    };
    const CObjectPtr first = make(), equal = make(), other = make();
    // One descriptor for the three fonts means one program, and equal glyph maps are shared among
    // the fonts of one program.
    for (const CObjectPtr& font : {equal, other})
        font["DescendantFonts"][0].AddEntry("FontDescriptor", first["DescendantFonts"][0]["FontDescriptor"]);
    other["DescendantFonts"][0].AddEntry("CIDToGIDMap", MakeStreamObject(file, {"\0\0\0\2\0\1", 6}));
    // The addresses are compared and not the contents: the two fonts must hold the very same
    // array.
    EXPECT_EQ(fonts.Get(first)->GetGlyphMap().data(), fonts.Get(equal)->GetGlyphMap().data());
    EXPECT_EQ(fonts.Get(other)->GetGlyphMap()[1], 2);
    // The map of the third font, which swaps glyphs 1 and 2, must not have changed the one that
    // the first two share.
    EXPECT_EQ(fonts.Get(first)->GetGlyphMap()[1], 1);
}

TEST_F(Fonts, MergeTheirPrograms) {
    // Each call embeds a program of its own, so the two fonts start with separate font files.
    // Subset relies on the marks and comes after MarkUsedGlyphs.
    const auto makeSubset = [&](std::string_view letters) {
        CFont* font = fonts.Get(MakeEmbeddedFont("<</Subtype/TrueType/Encoding/WinAnsiEncoding>>"));
        font->MarkUsedText(letters);
        EXPECT_TRUE(font->MarkUsedGlyphs());
        EXPECT_TRUE(font->GetFontFile()->Subset(kUsedBySimple));
        return font;
    };
    CFont* whole = makeSubset("AB");
    CFont* part = makeSubset("A");
    // Glyph 2, the B, was cut from this program. It can come back only from the other font, which
    // is what the merge has to show.
    ASSERT_FALSE(part->GetProgram()->HasOutline(2));
    ASSERT_TRUE(part->MergeFontProgram(*whole, kUsedBySimple));
    // After the merge both fonts hold the same font file, so one program serves them and a second
    // merge has nothing to do.
    EXPECT_EQ(whole->GetFontFile(), part->GetFontFile());
    EXPECT_TRUE(part->GetProgram()->HasOutline(whole->GetGlyphMap()['B']));
    EXPECT_FALSE(part->MergeFontProgram(*whole, kUsedBySimple)); // they have one already
}

TEST_F(Fonts, AreNamedAfterTheirSubset) {
    // The name has two prefixes already. Both are replaced by a single new one, or each round of
    // writing would make the name longer.
    CFont* simple = fonts.Get(MakeEmbeddedFont("<</Subtype/TrueType/BaseFont/ABCDEF+GHIJKL+Own>>"));
    simple->SetName(simple->GetSubsetName());
    const std::string name(simple->GetObject()["BaseFont"].GetName());
    // The first six characters are the new tag, which the test leaves open; the seventh is the
    // plus sign.
    EXPECT_EQ(name.substr(6), "+Own");
    EXPECT_EQ(simple->GetDescriptor()->GetObject()["FontName"].GetName(), name);
    EXPECT_TRUE(simple->IsSubset());

    for (const std::string subtype : {"CIDFontType0", "CIDFontType2"}) {
        CFont* font = fonts.Get(MakeEmbeddedFont("<</Subtype/Type0/Encoding/Identity-H/BaseFont/Own>>",
                                                 "<</BaseFont/Own/Subtype/" + subtype + ">>"));
        font->SetName(font->GetSubsetName());
        const std::string below(font->GetDescendant()->GetObject()["BaseFont"].GetName());
        EXPECT_EQ(below.substr(6), "+Own");
        // With a CIDFontType0 below, the composite font's name is the descendant's followed by a
        // hyphen and the name of the CMap. With a CIDFontType2 both names are the same.
        EXPECT_EQ(font->GetObject()["BaseFont"].GetName(),
                  subtype == "CIDFontType0" ? below + "-Identity-H" : below);
    }
}

TEST_F(Fonts, WriteTheirProgramBack) {
    CFont* font = fonts.Get(MakeEmbeddedFont("<</Subtype/TrueType/BaseFont/A>>"));
    CFontFile* program = font->GetFontFile();
    // Length2 gives the length of a part that only Type 1 programs have. Write must remove this
    // leftover and set Length1 for the TrueType program.
    program->GetObject().AddEntry("Length2", Make<CIntegerObject>(1));
    program->GetProgram()->SetFontName(u"Renamed");
    ASSERT_TRUE(program->Write());
    EXPECT_FALSE(program->GetObject()["Length2"]);
    EXPECT_GT(program->GetObject()["Length1"].GetInteger(), 0);

    CFontFile damaged(MakeStreamObject(file, "no font"));
    // What can't be read as a font isn't written either. The stream keeps its 7 bytes, so a
    // damaged program passes through unchanged instead of being lost.
    EXPECT_FALSE(damaged.Write());
    EXPECT_EQ(damaged.GetObject().GetStream()->GetLength(), 7);
}
