/*
 * Builds small PDF files in memory, saves them through the optimizer and checks what has become of
 * their fonts. The helpers spell Type 1 and Compact Font Format programs whose glyphs have known
 * names and widths, and put them into documents with two fonts, F and G, whose page text uses
 * different codes. A saver opens such a file, saves it with chosen options, reads the result back
 * and describes both fonts in one line each. The tests compare these lines or look into the saved
 * dictionaries. The expected values follow from the text on the page, so a change to a default
 * text, width or glyph list reaches many tests at once.
 */
#include "base/trace.h"
#include "base/unicode.h"
#include "fonts/programs/type1program.h"
#include "optimizer/optimizer.h"
#include "tests/fonts/formats/testfont.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

using namespace PDF;

namespace {

// A Type 1 program of .notdef, A, B, C and x, each at its own code but for one.
std::string MakeProgram(char code = 'A', const std::string& glyph = "A", int width = 90,
                        const std::vector<std::string>& names = {".notdef", "A", "B", "C", "x"}) {
    // Holds for values from -107 to 107, which take one byte in such an outline: 0 becomes 139 and
    // 90 becomes 229. Wider glyphs are mended below.
    constexpr auto n = [](int value) { return static_cast<std::uint8_t>(value + 139); };
    PFB::CPFB font;
    font.fontName = "Own";
    for (const std::string& name : names) {
        const int size = name.front();
        // The size comes from the first letter of the name, so that no two of the default glyphs
        // have the same outline: 25 for A, 26 for B, 80 for x.
        PFB::TProgram outline{n(0), n(width), 13, n(0), 22, n(size - 40), 6, n(9), 7, n(-9), 6, 9, 14};
        // A width of 600 leaves 492 after taking off 108. Its high part, 492 / 256 = 1, gives the
        // first byte 248, and the rest, 236, the second.
        if (width > 107) // which takes two bytes
            outline.insert(outline.begin() + 1, static_cast<std::uint8_t>((width - 108) / 256 + 247));
        // The insertion has moved the byte that n(width) made to index 2. It had overflowed, and
        // is overwritten here with the low byte.
        if (width > 107) outline[2] = static_cast<std::uint8_t>(width - 108);
        font.glyphs.push_back({name, std::move(outline)});
        // Names longer than one letter, such as .notdef, get no code of their own.
        if (name.size() == 1) font.encoding[static_cast<std::size_t>(size)] = name;
    }
    // This comes after the loop so that it wins over the letter's own glyph. With 'C' and "x", the
    // code 67 shows an x, while the C is still in the program, without a code. The defaults put A
    // where it is already.
    font.encoding[static_cast<std::size_t>(code)] = glyph;
    const auto program = CFontProgramType1(std::move(font)).Write();
    return std::string(program->data.begin(), program->data.end());
}

// The glyphs keep their names here, since the program isn't made CID-keyed. Simple fonts need
// that, as their encodings select glyphs by name.
std::vector<std::uint8_t> MakeNamedCompactProgram(const std::string& type1 = MakeProgram()) {
    return CFontProgram::Create({reinterpret_cast<const std::uint8_t*>(type1.data()), type1.size()})
        ->ConvertToCFF()
        ->Write()
        ->data;
}

// The same in the Compact Font Format, as a stream; its glyphs have CIDs, which are their numbers unless
// one of them is left out.
std::string MakeCompactProgram(bool isOpenType = false, std::size_t without = 0) {
    // Five glyphs in the order of the default names, so .notdef is CID 0, A is 1, B is 2, C is 3
    // and x is 4.
    const std::string type1 = MakeProgram();
    const auto program =
        CFontProgram::Create({reinterpret_cast<const std::uint8_t*>(type1.data()), type1.size()})
            ->ConvertToCFF();
    EXPECT_TRUE(program->MakeCIDKeyed());
    // Zero stands for leaving out none, so .notdef can't be left out this way.
    if (without != 0) {
        // All glyphs are marked as used and then one is unmarked. Without glyph 2 the CIDs 0, 1, 3
        // and 4 remain, and CID 3 becomes glyph 2; without glyph 4 the numbers and CIDs still
        // agree.
        program->GetUsedGlyphs().flip();
        program->GetUsedGlyphs()[without] = false;
        EXPECT_TRUE(program->Subset(kUsedByComposite));
    }
    std::vector<std::uint8_t> data = program->Write()->data;
    if (isOpenType) {
        CTestFont glyphs;
        // The tables around the outlines must speak of as many glyphs as the compact program has,
        // which may be four or five. The squares themselves have no size, as the shapes are in
        // "CFF ".
        for (int i = 0; i < program->GetGlyphCount(); ++i) glyphs.AddSquare(0);
        TTF::CTTF font = glyphs.Make();
        font.version = TTF::kOpenTypeVersion;
        font.SetTable("CFF ", data);
        font.SetTable("VORG", {0, 1, 0, 0, 3, 112, 0, 0});
        data = font.Write();
    }
    // The result is a whole stream object with its dictionary, unlike that of MakeProgram, which
    // is the bare data.
    return SpellStream(isOpenType ? "/Subtype/OpenType" : "/Subtype/CIDFontType0C",
                       std::string(data.begin(), data.end()));
}

// What a test may change in the file that MakeDocument spells. Tests name the parts they care
// about and leave the rest to these defaults, by which F shows A and B, and G shows A and C.
// Nobody shows the x, so it tells whether a program is still whole.
struct CParts {
    std::string content = "BT /F 9 Tf (AB) Tj /G 9 Tf (AC) Tj ET";
    // Goes into the catalog right behind its pages, so it must hold whole entries, such as a form
    // or a reference to object 12.
    std::string catalog = "";
    // Shared by both fonts. When it is empty, the encodings built into the programs decide what
    // the codes show.
    std::string encoding = "/Encoding/WinAnsiEncoding";
    std::string program = MakeProgram();
    // Must be declared after the program that it copies, since members are initialized in this
    // order. A test that sets only the first program thereby gives it to both fonts.
    std::string otherProgram = program;
    // Entries for the dictionaries of both program streams, such as the subtype that a compact
    // program needs.
    std::string programEntries = "";
    std::string toUnicode = "";    // object 11
    // Nothing refers to this object unless a test adds the reference to the catalog.
    std::string metadata = "null"; // object 12
};

// Replaces each occurrence, which in these documents often means the dictionaries of both fonts.
// The search goes on behind the inserted text, so a replacement may contain what it replaces, as
// when entries are added behind "/Pages 2 0 R".
std::string Replace(std::string text, const std::string& from, const std::string& to) {
    for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

// One page with the fonts /F and /G, each with a program of its own.
std::string MakeDocument(const CParts& parts = {}) {
    // The two dictionaries differ in nothing but the descriptor. Tests that want them to differ
    // edit the spelled file, often at the last occurrence, which belongs to G.
    const auto font = [&](const std::string& descriptor) {
        return "<</Type/Font/Subtype/Type1/BaseFont/Own/Name/N/FirstChar 65/LastChar 67/Widths[90 90 90]" +
               parts.encoding + "/FontDescriptor " + descriptor + " 0 R>>";
    };
    // The list of characters names A alone, whatever the program holds, so a list that is merely
    // copied into the output can be told from one that was made anew.
    const std::string descriptor = "<</Type/FontDescriptor/FontName/Own/Flags 32/CharSet(/A)/FontFile ";
    // The place in this list is the number of the object, so 5 and 6 are the fonts, 7 and 8 their
    // descriptors, and 9 and 10 the programs. An object put in between would break the references
    // here and those that tests write.
    return SpellFile({
        "<</Pages 2 0 R" + parts.catalog + ">>",
        "<</Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F 5 0 R/G 6 0 "
        "R>>>>>>",
        SpellStream("", parts.content),
        font("7"),
        font("8"),
        descriptor + "9 0 R>>",
        descriptor + "10 0 R>>",
        SpellStream(parts.programEntries, parts.program),
        SpellStream(parts.programEntries, parts.otherProgram),
        SpellStream("", parts.toUnicode),
        parts.metadata,
    });
}

// The same with composite fonts; both have one CID font.
std::string MakeCompositeDocument(const std::string& entriesOfF = "", const std::string& entriesOfG = "",
                                  const std::string& program = MakeCompactProgram(),
                                  const std::string& glyphs = "null", const std::string& metadata = "null") {
    // Both fonts take object 7 as their descendant, so what one of them shows decides what the
    // other must keep as well. With Identity-H, codes have two bytes and are the CIDs: F shows 1
    // and G shows 3.
    const std::string font = "<</Type/Font/Subtype/Type0/BaseFont/ABCDEF+Own/Encoding/Identity-H/"
                             "DescendantFonts[7 0 R]";
    // Each CID from 0 to 4 has a width of its own, 9 and then 91 to 94, so the widths in the
    // output tell which CIDs have survived. The program comes as a whole stream object, while
    // MakeDocument wraps the bare data itself.
    return SpellFile({
        "<</Pages 2 0 R/Metadata 11 0 R>>",
        "<</Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F 5 0 R/G 6 0 "
        "R>>>>>>",
        SpellStream("", "BT /F 9 Tf <0001> Tj /G 9 Tf <0003> Tj ET"),
        font + entriesOfF + ">>",
        font + entriesOfG + ">>",
        "<</Type/Font/Subtype/CIDFontType0/BaseFont/ABCDEF+Own/CIDSystemInfo<</Registry(Adobe)/Ordering"
        "(Identity)/Supplement 0>>/W[0[9 91 92 93 94]]/FontDescriptor 8 0 R>>",
        "<</Type/FontDescriptor/FontName/ABCDEF+Own/Flags 4/FontFile3 9 0 R>>",
        program,
        glyphs,
        metadata,
    });
}

// Has a TrueType program with the glyphs 0 to 3. The given bytes become object 10, a table with
// two bytes for each CID that tell the number of its glyph, high byte first.
std::string MakeMappedDocument(const std::string& glyphs, const std::string& metadata = "null") {
    CTestFont squares;
    for (const std::int16_t size : {100, 200, 300, 400}) squares.AddSquare(size);
    const std::vector<std::uint8_t> program = squares.Write();
    const std::string file =
        MakeCompositeDocument("", "", SpellStream("", std::string(program.begin(), program.end())),
                              SpellStream("", glyphs), metadata);
    // The composite document is spelled for compact programs, so the entry of the program and the
    // type of the CID font are changed afterwards, and the reference to the table is added along
    // with the type.
    return Replace(Replace(file, "/FontFile3", "/FontFile2"), "/CIDFontType0",
                   "/CIDFontType2/CIDToGIDMap 10 0 R");
}

// Keeps the source document open, so one test can save it several times with different options.
// Each call of Save replaces the output that GetFont reads.
class CSaver {
public:
    explicit CSaver(const std::string& file) { EXPECT_TRUE(m_optimizer.Open(MakeMemory(file))); }
    [[nodiscard]] COptimizer& GetOptimizer() { return m_optimizer; }

    // What became of the two fonts: the name without its tag, the entry with the program, and its glyphs.
    std::vector<std::string> Save(const std::vector<bool COptions::*>& options) {
        // The options stay in the optimizer from one call to the next. Going back to profile 0
        // first makes each save depend on nothing but the options it is given.
        m_optimizer.GetOptions().SetProfile(0);
        for (const auto option : options) m_optimizer.GetOptions().*option = true;
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        EXPECT_TRUE(m_optimizer.SaveAs(output));
        // The file is read back from its bytes, so the tests see what was written rather than what
        // the optimizer holds in memory.
        EXPECT_TRUE(m_output.Open(output));
        return {Describe("F"), Describe("G")};
    }
    // Looks into the last output, so a call of Save must come first.
    [[nodiscard]] CObjectPtr GetFont(std::string_view name) {
        return m_output.GetPage(1).GetObject()["Resources"]["Font"][name];
    }

private:
    // A subset with a program that can be read gives "+Own FontFile .notdef A B". The text ends
    // after the name where no program is embedded, and after the entry where the program can't be
    // read; the tests tell these cases apart by that.
    std::string Describe(std::string_view name) {
        const CFont* font = m_output.GetFonts().Get(GetFont(name));
        std::string text = (font->IsSubset() ? "+" : "") + BSE::ToUtf8(font->GetBaseFontName());
        if (!font->IsEmbedded()) return text;
        text += ' ' + std::string(font->GetDescriptor()->GetFontFileKey());
        if (!font->GetProgram()) return text;
        std::vector<std::string> glyphs = font->GetProgram()->GetGlyphNames();
        // Sorted, so that the order of glyphs in the program, which merging may change, doesn't
        // matter to the tests.
        std::ranges::sort(glyphs);
        for (const std::string& glyph : glyphs) text += ' ' + glyph;
        return text;
    }

    COptimizer m_optimizer{nullptr};
    CDocument m_output;
};

using TFonts = std::vector<std::string>;
// The default program with nothing taken out. There is no plus sign, since a font that keeps all
// of its glyphs gets no tag.
const std::string kWhole = "Own FontFile .notdef A B C x";

} // namespace

TEST(FontPass, KeepsOnlyWhatIsShown) {
    const auto subset = &COptions::subsetFonts;
    CSaver saver(MakeDocument());
    // The x goes from both programs, and each font loses the letter that only the other one shows,
    // because each has a program of its own.
    EXPECT_EQ(saver.Save({subset}), (TFonts{"+Own FontFile .notdef A B", "+Own FontFile .notdef A C"}));
    // The name in the font and the list in the descriptor both go. The list spoke of A alone and
    // would be wrong for the subset.
    EXPECT_FALSE(saver.GetFont("F")["Name"]);
    EXPECT_FALSE(saver.GetFont("F")["FontDescriptor"]["CharSet"]);
    EXPECT_EQ(saver.Save({subset, &COptions::convertToCFF}),
              (TFonts{"+Own FontFile3 .notdef A B", "+Own FontFile3 .notdef A C"}));
    // The third save from the same source. It would fail if an earlier one had taken glyphs out of
    // the document that is open, or if its options had stayed.
    EXPECT_EQ(saver.Save({}), (TFonts{kWhole, kWhole})); // whatever other saves did to them

    // Equal programs are one before and after.
    EXPECT_EQ(saver.Save({subset, &COptions::removeRedundantObjects}),
              (TFonts{"+Own FontFile .notdef A B C", "+Own FontFile .notdef A B C"}));
}

TEST(FontPass, ListsTheGlyphsOfSubsetsWhereAClaimNeedsIt) {
    // The first two rows with part 1 differ in which glyphs are listed: those shown when
    // subsetting, but the whole program when it is only converted. Neither list has .notdef. With
    // part 2 the list comes out empty.
    const struct {
        std::string part;
        bool COptions::*option;
        std::string font;
        std::string glyphs;
    } cases[] = {
        {"1", &COptions::subsetFonts, "F", "/A/B"},
        {"1", &COptions::convertToCFF, "F", "/A/B/C/x"},
        {"2", &COptions::convertToCFF, "F", ""},
        // It gets the program of the other font, which stays as it is.
        {"1", &COptions::mergeEmbeddedFonts, "G", "/A/B/C/x"},
        {"2", &COptions::mergeEmbeddedFonts, "G", ""},
    };
    for (const auto& test : cases) {
        const std::string file =
            MakeDocument({.catalog = "/Metadata 12 0 R", .metadata = SpellClaim(test.part)});
        // The tag makes the fonts subsets from the start, so a list is due even where the save
        // itself takes no glyphs out.
        CSaver saver(Replace(file, "/BaseFont/Own", "/BaseFont/ABCDEF+Own"));
        saver.Save({test.option});
        const CObjectPtr descriptor = saver.GetFont(test.font)["FontDescriptor"];
        EXPECT_EQ(descriptor["CharSet"].GetString().GetBytes(), test.glyphs) << test.part;
    }

    // Of composite fonts the CIDs: here all but 2, which has no glyph.
    CSaver composite(MakeMappedDocument(std::string("\0\0\0\2\0\0\0\3", 8), SpellClaim("1")));
    composite.Save({&COptions::subsetFonts});
    const CObjectPtr list = composite.GetFont("F")["DescendantFonts"][0]["FontDescriptor"]["CIDSet"];
    std::vector<unsigned char> bits;
    ASSERT_TRUE(list.GetDecodedStream()->ReadToEnd(bits));
    // One bit for each CID, the highest bit first. The CIDs 0, 1 and 3 give 1101 0000, which is
    // D0.
    EXPECT_EQ(bits, std::vector<unsigned char>{0xD0});
}

// A subset may have been made of a large font.
TEST(FontPass, ListsTheWidthsOfWhatIsShown) {
    // Writes nested arrays in brackets, so the same helper spells the flat widths of simple fonts
    // and the grouped ones of CID fonts.
    const auto spell = [](const CObjectPtr& widths) {
        std::string text;
        for (const CObjectPtr& width : Elements(widths)) {
            text += width.IsArray() ? "[ " : std::to_string(width.GetInteger()) + ' ';
            for (const CObjectPtr& inner : Elements(width)) text += std::to_string(inner.GetInteger()) + ' ';
            if (width.IsArray()) text += "] ";
        }
        return text;
    };
    CSaver simple(MakeDocument());
    simple.Save({&COptions::subsetFonts});
    // F shows nothing behind B, so the list ends at 66. G shows A and C, and a zero holds the
    // place of B, since the position in the list is what tells the code.
    EXPECT_EQ(spell(simple.GetFont("F")["Widths"]), "90 90 ");
    EXPECT_EQ(spell(simple.GetFont("G")["Widths"]), "90 0 90 ");
    EXPECT_EQ(simple.GetFont("F")["LastChar"].GetInteger(), 66);

    // Readers guess from the space where words end.
    std::string unused;
    std::string dropped;
    // There are 32 codes from 33 to 64, between the space and A. They have widths in the source
    // but aren't shown, so each 7 must turn into a 0.
    for (int code = '!'; code < 'A'; ++code) {
        unused += " 7";
        dropped += "0 ";
    }
    CSaver spaced(Replace(MakeDocument(), "/FirstChar 65/LastChar 67/Widths[",
                          "/FirstChar 32/LastChar 67/Widths[25" + unused + ' '));
    spaced.Save({&COptions::subsetFonts});
    // The text has no space, yet its width of 25 stays, and so does the first code, 32.
    EXPECT_EQ(spell(spaced.GetFont("F")["Widths"]), "25 " + dropped + "90 90 ");

    CSaver composite(MakeCompositeDocument());
    composite.Save({&COptions::subsetFonts});
    // The CID font serves both fonts, so the widths of CID 1 and CID 3 stay. The gap at 2 starts a
    // new group, and 0 and 4 are dropped.
    EXPECT_EQ(spell(composite.GetFont("F")["DescendantFonts"][0]["W"]), "1 [ 91 ] 3 [ 93 ] ");
}

// One font shows CID 1, the other CID 3. Producers list the glyphs of all CIDs.
TEST(FontPass, ListsTheGlyphsOfWhatIsShown) {
    // Gives twenty more CIDs, from 4 on, a glyph that the program doesn't have: two bytes of 1
    // make the number 257. No text uses these CIDs.
    const std::string others(40, '\1');
    const std::string moved = std::string("\0\0\0\2\0\1\0\3", 8) + others;
    const std::string isIdentity = std::string("\0\0\0\1\0\1\0\3", 8) + others;
    const std::string tooShort("\0\0\0\2\0\1", 6);
    // Returns the bytes of the table where it is a stream, or else its name, so that both outcomes
    // can be compared as text.
    const auto save = [](const std::string& file) {
        CSaver saver(file);
        saver.Save({&COptions::subsetFonts});
        const CObjectPtr table = saver.GetFont("F")["DescendantFonts"][0]["CIDToGIDMap"];
        return table.IsStream() ? ReadText(table.GetDecodedStream()) : std::string(table.GetName());
    };
    // CID 2 isn't shown and goes to glyph 0, and the table ends behind CID 3, the last one that is
    // shown.
    EXPECT_EQ(save(MakeMappedDocument(moved)), std::string("\0\0\0\2\0\0\0\3", 8));
    // The source sends CID 2 to glyph 1, so it isn't the identity as a whole. It is one for the
    // CIDs 1 and 3 that are shown, and a name can take the place of the stream.
    EXPECT_EQ(save(MakeMappedDocument(isIdentity)), "Identity");
    // Six bytes reach only to CID 2, while G shows CID 3.
    EXPECT_EQ(save(MakeMappedDocument(tooShort)), tooShort); // what lies behind its end is left to readers
    // Whoever fills in a form may need any of them.
    const std::string field = "/AcroForm<</Fields[]/DR<</Font<</F 5 0 R>>>>>>";
    EXPECT_EQ(save(Replace(MakeMappedDocument(moved), "/Pages 2 0 R", "/Pages 2 0 R" + field)), moved);
}

// Fonts of all Chinese characters come with vertical origins, of which readers of PDF files make no use.
TEST(FontPass, SubsetsOpenTypeProgramsWithVerticalOrigins) {
    // Both fonts share the program, which therefore keeps the CIDs 1 and 3 along with 0. The
    // result is the bare compact program without the OpenType tables around it.
    CSaver saver(MakeCompositeDocument("", "", MakeCompactProgram(true)));
    saver.Save({&COptions::subsetFonts});
    const CObjectPtr program = saver.GetFont("F")["DescendantFonts"][0]["FontDescriptor"]["FontFile3"];
    EXPECT_EQ(program["Subtype"].GetName(), "CIDFontType0C");
    EXPECT_EQ(CFontFile(program).GetProgram()->GetGlyphCodes(), (std::vector<std::uint16_t>{0, 1, 3}));
}

// Outlines of either kind, those in "CFF " with no more than a table of characters.
TEST(FontPass, SubsetsAnyOpenTypeProgram) {
    // Puts the font under FontFile3 as an OpenType program, whatever its outlines are. Returns the
    // description of F and the number of tables that are left.
    const auto save = [](const TTF::CTTF& font, const std::string& subtype) {
        const std::vector<std::uint8_t> data = font.Write();
        const std::string file = MakeDocument(
            {.program = std::string(data.begin(), data.end()), .programEntries = "/Subtype/OpenType"});
        CSaver saver(Replace(Replace(file, "/FontFile ", "/FontFile3 "), "/Subtype/Type1", subtype));
        const std::string description = saver.Save({&COptions::subsetFonts})[0];
        const CObjectPtr descriptor = saver.GetFont("F")["FontDescriptor"];
        // The entry is asked for rather than assumed, since a program with TrueType outlines moves
        // to FontFile2 when it is saved.
        const CObjectPtr stream = descriptor[CFontDescriptor(descriptor, nullptr).GetFontFileKey()];
        EXPECT_EQ(stream["Subtype"].IsName("OpenType"), font.version == TTF::kOpenTypeVersion);
        std::vector<unsigned char> written;
        EXPECT_TRUE(stream.GetDecodedStream()->ReadToEnd(written));
        TTF::CTTF subset;
        // The subset must still be a font file with tables. Here the OpenType wrapping stays,
        // unlike with the CID fonts above.
        EXPECT_TRUE(subset.Read(written));
        return std::pair(description, subset.GetTags().size());
    };
    TTF::CCMap cmap;
    // The codes lead to the glyphs in the order of the default names, so that glyph 1 is A in the
    // compact program and in the squares below.
    cmap.subtables.push_back({3, 1, 4, 0, {{'A', 1}, {'B', 2}, {'C', 3}, {'x', 4}}, {}});
    TTF::CTTF compact;
    compact.version = TTF::kOpenTypeVersion;
    compact.SetTable("CFF ", MakeNamedCompactProgram());
    compact.SetTable("cmap", cmap.Write());
    // The two tables are those that were put in, so the subset neither loses the table of
    // characters nor gains others.
    EXPECT_EQ(save(compact, "/Subtype/Type1"),
              std::pair(std::string("+Own FontFile3 .notdef A B"), std::size_t{2}));

    CTestFont letters;
    for (const std::int16_t size : {100, 200, 300, 400, 500}) letters.AddSquare(size);
    letters.Map(3, 1, cmap.subtables[0].mappings);
    const std::string description = save(letters.Make(), "/Subtype/TrueType").first;
    // The squares are added without names. Those in the description can only come from the table
    // of characters.
    EXPECT_EQ(description, "+Own FontFile2 .notdef A B");
}

// All of its glyphs are shown, so that it stays as it is.
TEST(FontPass, CompactProgramsStandWhereReadersExpectThem) {
    const std::vector<std::uint8_t> data = MakeNamedCompactProgram();
    // The source is wrong on purpose: a compact program under FontFile, without a subtype, in a
    // font that says TrueType. Text with all four letters rules out subsetting, so the corrections
    // must come without it.
    const std::string file = MakeDocument(
        {.content = "BT /F 9 Tf (ABCx) Tj ET", .program = std::string(data.begin(), data.end())});
    // The flag 32 marks a font as nonsymbolic and 4 as symbolic. Only the first alone turns the
    // font into Type1; 36 has both flags, and the symbolic one decides.
    const std::pair<std::string, std::string> cases[] = {{"/Flags 32", "Type1"},
                                                         {"/Flags 4", "TrueType"},
                                                         {"/Flags 36", "TrueType"}}; // some readers obey them
    for (const auto& [flags, subtype] : cases) {
        CSaver saver(Replace(Replace(file, "/Flags 32", flags), "/Subtype/Type1", "/Subtype/TrueType"));
        EXPECT_EQ(saver.Save({&COptions::subsetFonts})[0], "Own FontFile3 .notdef A B C x");
        EXPECT_EQ(saver.GetFont("F")["Subtype"].GetName(), subtype);
        EXPECT_EQ(saver.GetFont("F")["FontDescriptor"]["FontFile3"]["Subtype"].GetName(), "Type1C");
    }
}

// Some readers take CIDs for the numbers of glyphs there. One font shows CID 1, the other CID 3.
TEST(FontPass, SubsetsOpenTypeProgramsOnlyWhereReadersFindTheSameGlyphs) {
    // Four glyphs are left in each case. Without 4 the numbers are still the CIDs. Without 2, CID
    // 3 is glyph 2. Without 3, the program has no CID 3, but its glyph 3 is CID 4, which some
    // readers would show. The table in object 4 isn't the identity, so it rules out subsetting
    // too.
    const struct {
        std::size_t without;
        std::string map;
        bool isSubset;
    } cases[] = {
        {4, "", true},  {4, "/CIDToGIDMap/Identity", true},  {4, "/CIDToGIDMap 4 0 R", false},
        {2, "", false}, {2, "/CIDToGIDMap/Identity", false}, {3, "", false},
    };
    for (const auto& [without, map, isSubset] : cases) {
        SCOPED_TRACE(std::to_string(without) + map);
        CSaver saver(
            Replace(MakeCompositeDocument("", "", MakeCompactProgram(true, without)), "/W[", map + "/W["));
        saver.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts});
        const CObjectPtr font = saver.GetFont("F")["DescendantFonts"][0];
        const CObjectPtr program = font["FontDescriptor"]["FontFile3"];
        EXPECT_EQ(program["Subtype"].GetName(), isSubset ? "CIDFontType0C" : "OpenType");
        // Subsets hold .notdef and the CIDs 1 and 3. The others keep their four glyphs.
        EXPECT_EQ(CFontFile(program).GetProgram()->GetGlyphCount(), isSubset ? 3 : 4);
        // The entry goes along with the OpenType wrapping, and stays where the program stays.
        EXPECT_EQ(font["CIDToGIDMap"] != nullptr, !isSubset && !map.empty());
    }
}

// It has all that the other one has, but CID 3 is its glyph 2.
TEST(FontPass, UnwrapsAnOpenTypeProgramThatStandsForAnother) {
    // The descendant and its descriptor are direct objects, so the two fonts share nothing until
    // their programs are merged.
    const auto font = [](const std::string& program) {
        return "<</Subtype/Type0/BaseFont/Own/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType0"
               "/FontDescriptor<</FontFile3 " +
               program + " 0 R>>>>]>>";
    };
    CSaver saver(SpellFile({"<</Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                            "<</Type/Page/Contents 4 0 R/Resources<</Font<</F 5 0 R/G 6 0 R>>>>>>",
                            SpellStream("", "BT /F 9 Tf <0001> Tj /G 9 Tf <0003> Tj ET"), font("7"),
                            font("8"), MakeCompactProgram(true, 2), MakeCompactProgram(false, 2)}));
    // If G were given the program of F in its wrapping, a reader that takes CIDs for glyph numbers
    // would look for CID 3 at glyph 3, which is CID 4. The bare program is read by its CIDs.
    saver.Save({&COptions::mergeEmbeddedFonts});
    EXPECT_EQ(saver.GetFont("G")["DescendantFonts"][0]["FontDescriptor"]["FontFile3"]["Subtype"].GetName(),
              "CIDFontType0C");
}

// Their programs don't tell how long they are before they have been read.
TEST(FontPass, SubsetsFontsOfEncryptedDocuments) {
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(MakeDocument())));
    CProtection protection;
    // Only the owner has a password, so the saver can open the file below without giving one.
    protection.ownerPassword = CTextString(u"o");
    protection.stringFilter = protection.streamFilter = "AESV2";
    const auto encrypted = BSE::MakeObject<BSE::CMemoryStream>();
    ASSERT_TRUE(optimizer.SaveAs(encrypted, protection));
    CSaver saver(ReadText(encrypted));
    EXPECT_EQ(saver.Save({&COptions::subsetFonts}),
              (TFonts{"+Own FontFile .notdef A B", "+Own FontFile .notdef A C"}));
}

TEST(FontPass, LeavesFontsWholeThatItCannotJudge) {
    const std::string field = "/AcroForm<</Fields[]/DR<</Font<</F 5 0 R>>>>>>";
    CSaver form(MakeDocument({.catalog = field}));
    // The form lists F among its resources, so any of its letters may be typed. G isn't listed and
    // is judged by the text on the page alone.
    EXPECT_EQ(form.Save({&COptions::subsetFonts}), (TFonts{kWhole, "+Own FontFile .notdef A C"}));
    // Nobody types into a form that is dropped with its signature.
    const std::pair<std::string, std::string> signedFields[] = {
        {"<</FT/Sig/V<<>>>>", "+Own FontFile .notdef A B"},
        {"<</FT/Sig/Kids[<</V<<>>>>]>>", "+Own FontFile .notdef A B"},
        {"<</FT/Sig/V<<>>/Kids[<</FT/Tx>>]>>", kWhole}, // the field below it stays
    };
    for (const auto& [fields, font] : signedFields) {
        CSaver signedForm(
            MakeDocument({.catalog = "/AcroForm<</Fields[" + fields + "]/DR<</Font<</F 5 0 R>>>>>>"}));
        EXPECT_EQ(signedForm.Save({&COptions::subsetFonts})[0], font) << fields;
    }
    // Both fonts get this beginning of a program, which can't be read. None of the three options
    // may touch it, so the descriptions end at the entry.
    CSaver damaged(MakeDocument({.program = "%!PS-AdobeFont"}));
    EXPECT_EQ(damaged.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts, &COptions::convertToCFF}),
              (TFonts{"Own FontFile", "Own FontFile"}));
}

TEST(FontPass, MakesOneProgramOfTwoSubsets) {
    CSaver saver(MakeDocument());
    EXPECT_EQ(saver.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts}),
              (TFonts{"+Own FontFile .notdef A B C", "+Own FontFile .notdef A B C"}));
    // Equal names of glyphs could also come from two equal programs. This shows that it is one
    // object.
    EXPECT_EQ(saver.GetFont("F")["FontDescriptor"]["FontFile"],
              saver.GetFont("G")["FontDescriptor"]["FontFile"]);

    // The programs don't agree on what a code shows. Some readers show a C in either case.
    CSaver collision(MakeDocument({.content = "BT /F 9 Tf (ABC) Tj /G 9 Tf (AC) Tj ET",
                                   .encoding = "",
                                   .otherProgram = MakeProgram('C', "x")}));
    EXPECT_EQ(collision.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts}),
              (TFonts{"+Own FontFile .notdef A B C", "+Own FontFile .notdef A C x"}));

    // One of them has never shown the C.
    CSaver blank(MakeDocument({.content = "BT /F 9 Tf (ABC) Tj /G 9 Tf (AC) Tj ET",
                               .otherProgram = MakeProgram('A', "A", 90, {".notdef", "A", "B", "x"})}));
    EXPECT_EQ(blank.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts}),
              (TFonts{"+Own FontFile .notdef A B C", "+Own FontFile .notdef A"}));

    // Under a space that its encoding lacks, the other one has an x.
    CSaver gap(MakeDocument({.content = "BT /F 9 Tf (A A) Tj /G 9 Tf (A A) Tj ET",
                             .encoding = "",
                             .otherProgram = MakeProgram(' ', "x")}));
    EXPECT_EQ(gap.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts}),
              (TFonts{"+Own FontFile .notdef A", "+Own FontFile .notdef A x"}));
}

// One reader shows the B of the program under a code that the encoding lacks, but only in compact programs.
TEST(FontPass, LeavesGapsInEncodingsBlank) {
    // The program holds the glyph B, but its encoding sends code 66 to .notdef, so the letter is
    // there and must not be seen.
    const std::string program = MakeProgram('B', ".notdef");
    const auto save = [&](const std::string& content, const std::string& encoding) {
        CSaver saver(MakeDocument({.content = content, .encoding = encoding, .program = program}));
        return saver.Save({&COptions::convertToCFF})[0];
    };
    const std::string gap = "BT /F 9 Tf (AB) Tj ET";
    // Left as it is, because the text uses the blank code. The next two are converted: the first
    // because its encoding names the B, the second because its text avoids the code.
    EXPECT_EQ(save(gap, ""), "Own FontFile .notdef A B C x");
    EXPECT_EQ(save(gap, "/Encoding/WinAnsiEncoding"), "Own FontFile3 .notdef A B C x");
    EXPECT_EQ(save("BT /F 9 Tf (AC) Tj ET", ""), "Own FontFile3 .notdef A B C x");

    // That B must not come from another subset either.
    const auto compact = [](const std::string& type1) {
        const std::vector<std::uint8_t> data = MakeNamedCompactProgram(type1);
        return std::string(data.begin(), data.end());
    };
    // This program has no B at all, so code 66 is blank in F. The other one has the glyph, hidden
    // behind its encoding, and could bring it into F if they were merged.
    const std::string other = MakeProgram('A', "A", 90, {".notdef", "A", "C"});
    CSaver subsets(MakeDocument({.content = gap + " BT /G 9 Tf (AC) Tj ET",
                                 .encoding = "",
                                 .program = compact(other),
                                 .otherProgram = compact(program),
                                 .programEntries = "/Subtype/Type1C"}));
    EXPECT_EQ(subsets.Save({&COptions::mergeEmbeddedFonts}),
              (TFonts{"Own FontFile3 .notdef A C", "Own FontFile3 .notdef A B C x"}));
    // In other programs, readers show it where the font isn't symbolic.
    CSaver type1(MakeDocument({.content = gap + " BT /G 9 Tf (AC) Tj ET",
                               .encoding = "",
                               .program = other,
                               .otherProgram = program}));
    EXPECT_EQ(type1.Save({&COptions::mergeEmbeddedFonts}),
              (TFonts{"Own FontFile .notdef A C", "Own FontFile .notdef A B C x"}));
}

TEST(FontPass, TracesWhichProgramsWentIntoOthers) {
    // Collects what follows "was: " in each message and skips messages without it, so other traces
    // don't disturb the comparison.
    struct COutput final : BSE::CTraceOutput {
        explicit COutput(std::string& text) : text(text) {}
        [[nodiscard]] bool IsOpen() const override { return true; }
        bool Write(std::uint32_t, std::uint32_t, BSE::TraceSeverity, std::string_view, std::string_view,
                   std::string_view message) override {
            if (const std::size_t at = message.find("was: "); at != message.npos)
                (text += message.substr(at + 5)) += '\n';
            return true;
        }
        std::string& text;
    };
    std::string changes;
    CSaver saver(MakeDocument());
    // The tracer is shared by the whole process, and the output refers to a local string. It must
    // be taken out again before the test ends, or later messages would be written to a string that
    // is gone.
    BSE::CTracer::Get().SetOutput(std::make_unique<COutput>(changes));
    saver.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts});
    BSE::CTracer::Get().SetOutput(nullptr);
    // There is one line for each of the two programs, and only the second is marked as a
    // duplicate.
    EXPECT_EQ(changes, "subsetted, merged fp, \nsubsetted, merged fp (dup), \n");
}

TEST(FontPass, TidiesDictionariesWhateverTheOptions) {
    // Both differences repeat what WinAnsiEncoding has at 65 and 120, so the dictionary says no
    // more than the name alone and gives way to it, even though no option is set.
    CSaver same(
        MakeDocument({.encoding = "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/A 120/x]>>"}));
    same.Save({});
    EXPECT_TRUE(same.GetFont("F")["Encoding"].IsName("WinAnsiEncoding"));
    EXPECT_FALSE(same.GetFont("F")["Name"]);
    CSaver other(MakeDocument({.encoding = "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/B]>>"}));
    // Code 65 shows a B by the difference and code 66 by the base encoding. The text "AB" thus
    // needs one letter, and the A can go.
    EXPECT_EQ(other.Save({&COptions::subsetFonts})[0], "+Own FontFile .notdef B");
    EXPECT_TRUE(other.GetFont("F")["Encoding"].IsDictionary());
}

TEST(FontPass, TakesOutProgramsThatReadersCanDoWithout) {
    CSaver saver(MakeDocument());
    // Changes of names and programs are kept in the optimizer, not among the options that Save
    // resets, so they add up over the saves of this test.
    EXPECT_TRUE(saver.GetOptimizer().RenameFont(u"Own", u"Other"));
    EXPECT_EQ(saver.Save({}), (TFonts{kWhole, kWhole})); // embedded ones keep their names
    EXPECT_TRUE(saver.GetOptimizer().UnembedFont(u"*"));
    // Now that the programs are gone, the name asked for earlier takes effect, in the font and in
    // its descriptor.
    EXPECT_EQ(saver.Save({}), (TFonts{"Other", "Other"}));
    EXPECT_EQ(saver.GetFont("F")["FontDescriptor"]["FontName"].GetName(), "Other");
    EXPECT_TRUE(saver.GetFont("F")["Encoding"].IsName("WinAnsiEncoding"));
    // A name of 128 characters is turned down.
    EXPECT_FALSE(saver.GetOptimizer().UnembedFont(std::u16string(128, u'x')));

    // The characters of its codes must be known, whatever their codes.
    const std::string encoding = "/Encoding<</Differences[66/";
    CSaver known(MakeDocument({.encoding = encoding + "Omega]>>"}));
    EXPECT_TRUE(known.GetOptimizer().UnembedFont(u"Own"));
    EXPECT_EQ(known.Save({})[0], "Own");
    // The text uses code 66, which is an Omega here. The difference must stay, since without the
    // program nothing else would tell readers.
    EXPECT_TRUE(known.GetFont("F")["Encoding"]["Differences"][1].IsName("Omega"));
    for (const std::string text : {"", "/ToUnicode 11 0 R"}) { // which says nothing of that code
        // The name g12 says nothing about its character, and the map speaks only of code 65. What
        // code 66 shows is thus known from the program alone, so the program stays.
        CSaver unknown(MakeDocument({.encoding = encoding + "g12]/BaseEncoding/WinAnsiEncoding>>" + text,
                                     .toUnicode = "1 beginbfchar <41> <0041> endbfchar"}));
        EXPECT_TRUE(unknown.GetOptimizer().UnembedFont(u"Own"));
        EXPECT_TRUE(unknown.Save({})[0].starts_with("Own FontFile")) << text;
    }

    // Fonts with one CID font have one program, and one name. What U+E003 looks like no other font knows.
    const std::string characters = "/ToUnicode/Identity-H";
    const struct {
        std::string ofG;
        std::string code;
        bool isUnembedded;
    } cases[] = {{characters, "<0003>", true}, {"", "<0003>", false}, {characters, "<E003>", false}};
    // F and G share a descendant and thereby the program, so it can go only if the characters are
    // known for both. Where G has no map, F must keep the program as well.
    for (const auto& [ofG, code, isUnembedded] : cases) {
        CSaver composite(Replace(MakeCompositeDocument(characters, ofG), "<0003>", code));
        // The fonts are found by their name without the tag, since the file calls them ABCDEF+Own.
        EXPECT_TRUE(composite.GetOptimizer().RenameFont(u"Own", u"Other"));
        EXPECT_TRUE(composite.GetOptimizer().UnembedFont(u"Own"));
        const TFonts fonts = composite.Save({&COptions::subsetFonts});
        EXPECT_EQ(fonts == (TFonts{"Other", "Other"}), isUnembedded);
        EXPECT_EQ(fonts[1].starts_with("+Own FontFile3"), !isUnembedded) << fonts[1];
    }
}

// Codes of such fonts select glyphs in ways that differ from reader to reader. An A umlaut of Windows is an f
// with a hook on the Macintosh and a tilde without an encoding.
TEST(FontPass, KeepsTrueTypeProgramsThatAloneTellWhatCodesShow) {
    // One glyph stands under both codes of a Macintosh table, so the program has something to show
    // for each text below. What differs from case to case is only how sure the character is.
    CTestFont program;
    program.AddSquare(0).AddSquare(9).Map(1, 0, {{'A', 1}, {0xC4, 1}});
    const std::vector<std::uint8_t> data = program.Write();
    const std::string nonsymbolic = "/Flags 32";
    const std::string symbolic = "/Flags 4";
    const std::string windows = "/Encoding/WinAnsiEncoding";
    const std::string text = "/ToUnicode 11 0 R";
    // An A is the same in these encodings, but code 196 isn't. A nonsymbolic font passes if its
    // encoding settles the code that is shown: a difference at 196 or the Windows encoding does, a
    // difference at 65 doesn't. For a symbolic font no encoding will do, and only the map from
    // code 65 to its character frees it.
    const struct {
        std::string flags;
        std::string encoding;
        std::string shown;
        bool isUnembedded;
    } cases[] = {
        {nonsymbolic, "", "A", true},
        {nonsymbolic, "", "\xC4", false},
        {nonsymbolic, "/Encoding/StandardEncoding", "\xC4", false},
        {nonsymbolic, "/Encoding<</Differences[196/Adieresis]>>", "\xC4", true},
        {nonsymbolic, "/Encoding<</Differences[65/B]>>", "\xC4", false},
        {nonsymbolic, windows, "\xC4", true},
        {symbolic, "/Encoding<</Differences[65/A]>>", "\xC4", false},
        {symbolic, windows, "A", false},
        {symbolic, windows + text, "A", true},
    };
    for (const auto& test : cases) {
        const std::string file = MakeDocument({.content = "BT /F 9 Tf (" + test.shown + ") Tj ET",
                                               .encoding = test.encoding,
                                               .program = std::string(data.begin(), data.end()),
                                               .toUnicode = "1 beginbfchar <41> <0041> endbfchar"});
        CSaver saver(Replace(
            Replace(Replace(file, "/FontFile ", "/FontFile2 "), "/Subtype/Type1", "/Subtype/TrueType"),
            "/Flags 32", test.flags));
        EXPECT_TRUE(saver.GetOptimizer().UnembedFont(u"*"));
        EXPECT_EQ(saver.Save({})[0] == "Own", test.isUnembedded) << test.flags << test.encoding << test.shown;
    }
}

TEST(FontPass, ClaimsGoWithTheEmbeddedFontsThatTheyRestOn) {
    const std::string packet =
        SpellPacket("xmlns:x='http://www.npes.org/pdfx/ns/id/' x:GTS_PDFXVersion='PDF/X-4' "
                    "xmlns:pdfuaid='http://www.aiim.org/pdfua/ns/id/' pdfuaid:part='1'");
    // No font is called Other, so that round changes nothing and shows that both claims survive a
    // plain save. The call succeeds all the same.
    for (const bool isUnembedded : {false, true}) {
        COptimizer optimizer(nullptr);
        ASSERT_TRUE(
            optimizer.Open(MakeMemory(MakeDocument({.catalog = "/Metadata 12 0 R", .metadata = packet}))));
        EXPECT_TRUE(optimizer.UnembedFont(isUnembedded ? u"Own" : u"Other"));
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        ASSERT_TRUE(optimizer.SaveAs(output));
        for (const char* claim : {"GTS_PDFXVersion", "pdfuaid:part"})
            EXPECT_EQ(ReadText(output).find(claim) == std::string::npos, isUnembedded) << claim;
    }
}

TEST(FontPass, ReplacesStandardFontsByOneForEachEncoding) {
    const auto save = [](const std::string& encoding, const std::string& otherEncoding,
                         const std::string& widths = "667 667 722") {
        std::string file =
            MakeDocument({.encoding = encoding, .toUnicode = "1 beginbfchar <42> <00A0> endbfchar"});
        file = Replace(Replace(file, "90 90 90", widths), "/BaseFont/Own", "/BaseFont/Arial");
        // The last occurrence belongs to G, so F keeps the first encoding. The test can thus give
        // the two fonts different ones.
        const std::size_t second = file.rfind(encoding);
        file.replace(second, encoding.size(), otherEncoding);
        // Returned along with the descriptions, since the tests go on to look into its output. The
        // move is only a cast here; the pair takes the pointer when Save has already returned.
        auto saver = std::make_unique<CSaver>(file);
        return std::pair(saver->Save({&COptions::removeStandardFonts}), std::move(saver));
    };
    const std::string plain = "/Encoding/WinAnsiEncoding";
    // The encodings are written differently but show the same letters with the same widths, so one
    // dictionary is enough for both.
    const auto [same, one] = save(plain, "/Encoding<</Differences[65/A]>>");
    EXPECT_EQ(same, (TFonts{"Helvetica", "Helvetica"}));
    EXPECT_EQ(one->GetFont("F"), one->GetFont("G"));
    // The first width is now 722, which fits a C but not an A. F shows an A at code 65 and keeps
    // its program; G shows a C there and can be replaced.
    const auto [different, two] = save(plain, "/Encoding<</Differences[65/C]>>", "722 667 722");
    EXPECT_EQ(different, (TFonts{"Arial FontFile .notdef A B C x", "Helvetica"}));
    EXPECT_TRUE(two->GetFont("G")["Encoding"]["Differences"][1].IsName("C"));

    // The second text has no B; where a name and the text of a code are two letters, one of them is wrong.
    const std::string text = "/ToUnicode 11 0 R";
    // The map says that code 66 is a no-break space, while the encoding says B. Only F shows this
    // code.
    const auto [contradicted, three] = save(plain + text, plain + text);
    EXPECT_EQ(contradicted, (TFonts{"Arial FontFile .notdef A B C x", "Helvetica"}));
    // A no-break space looks like a space, and stays one for those who copy it.
    const std::string space = "/Encoding<</Differences[66/space]>>" + text;
    const auto [spaced, four] = save(space, space, "667 278 722");
    EXPECT_EQ(spaced, (TFonts{"Helvetica", "Helvetica"}));
    // The map still tells the no-break space from a space for F. The text of G doesn't use code
    // 66, so it needs no map.
    EXPECT_TRUE(four->GetFont("F")["ToUnicode"]);
    EXPECT_FALSE(four->GetFont("G")["ToUnicode"]);
}

// People type what they like.
TEST(FontPass, ReplacesStandardFontsOfFieldsWhereNoLetterGetsLost) {
    const std::string form = "/AcroForm<</Fields[]/XFA(x)/DR<</Font<</F 5 0 R>>>>>>";
    // Code 200 isn't in the text of the page, but F is a font of the form and someone may type it.
    // Helvetica has the Lslash and lacks the Cyrillic letter, so only the first lets F be
    // replaced.
    const struct {
        std::string catalog;
        std::string difference;
        std::string font;
    } cases[] = {
        {form, "Lslash", "Helvetica"},
        {form, "afii10017", "Arial FontFile .notdef A B C x"}, // Cyrillic
        {form + "/NeedsRendering true", "Lslash",
         "Arial FontFile .notdef A B C x"}, // nobody has read its pages
    };
    for (const auto& test : cases) {
        const std::string encoding =
            "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[200/" + test.difference + "]>>";
        const std::string file = MakeDocument({.catalog = test.catalog, .encoding = encoding});
        CSaver saver(Replace(Replace(file, "90 90 90", "667 667 722"), "/BaseFont/Own", "/BaseFont/Arial"));
        EXPECT_EQ(saver.Save({&COptions::removeStandardFonts}), (TFonts{test.font, "Helvetica"}))
            << test.catalog << test.difference;
        // Whether F was replaced or kept, code 200 must still have the name from the source.
        const CObjectPtr typed = saver.GetFont("F")["Encoding"]["Differences"][1];
        EXPECT_EQ(typed.GetName(), test.difference);
    }
}

// Which is how readers find them while the font has its name.
TEST(FontPass, ListsTheWidthsOfStandardFontsThatGetAnotherName) {
    // The widths are taken out of the dictionaries, as they may be for a standard font, which
    // leaves those of the program and those known for Courier. A width of 600 agrees with Courier,
    // and 90 doesn't.
    const auto make = [](int width) {
        const std::string file = MakeDocument({.program = MakeProgram('A', "A", width)});
        return Replace(Replace(file, "/FirstChar 65/LastChar 67/Widths[90 90 90]", ""), "/BaseFont/Own",
                       "/BaseFont/Courier");
    };
    CSaver saver(make(600));
    EXPECT_EQ(saver.Save({&COptions::subsetFonts})[0], "+Courier FontFile .notdef A B");
    // The list starts at the space, so A is at index 65 - 32 = 33.
    EXPECT_EQ(saver.GetFont("F")["Widths"]['A' - ' '].GetInteger(), 600);
    // Some readers take these widths, some those of the program.
    CSaver disputed(make(90));
    // The glyphs are taken out, but the font gets no tag. With its name kept, each reader goes on
    // using the widths that it used before.
    EXPECT_EQ(disputed.Save({&COptions::subsetFonts})[0], "Courier FontFile .notdef A B");
    EXPECT_FALSE(disputed.GetFont("F")["Widths"]);

    // Another name for the entry leaves the font without a program, so that the new name takes
    // effect at once. The list starts at code 0 here, so A is at index 65.
    CSaver renamed(Replace(make(600), "/FontFile ", "/Other "));
    EXPECT_TRUE(renamed.GetOptimizer().RenameFont(u"Courier", u"Other"));
    EXPECT_EQ(renamed.Save({})[0], "Other");
    EXPECT_EQ(renamed.GetFont("F")["Widths"]['A'].GetInteger(), 600);
}

TEST(FontPass, MakesOneFontOfTwoThatAgree) {
    const std::vector<bool COptions::*> options = {&COptions::subsetFonts, &COptions::mergeEmbeddedFonts,
                                                   &COptions::mergeFontDictionaries};
    // Fonts that hold the codes of their part alone.
    const auto change = [](const std::string& from, const std::string& to) {
        std::string file = MakeDocument();
        return file.replace(file.rfind(from), from.size(), to);
    };
    // G doesn't show B, so its width of 0 there is no contradiction, and neither is the C of F,
    // which F doesn't show. The common list takes B from the one and C from the other.
    CSaver saver(change("[90 90 90]", "[90  0 95]"));
    saver.Save(options);
    EXPECT_EQ(saver.GetFont("F"), saver.GetFont("G"));
    EXPECT_EQ(saver.GetFont("F")["Widths"][1].GetInteger(), 90);
    EXPECT_EQ(saver.GetFont("F")["Widths"][2].GetInteger(), 95);
    // What only one descriptor says isn't a conflict, and must not get lost with the font that is
    // given up.
    CSaver described(change("/Flags 32", "/Flags 32/XHeight 7"));
    described.Save(options);
    EXPECT_EQ(described.GetFont("F")["FontDescriptor"]["XHeight"].GetInteger(), 7);
    // Both texts show an A, with a width of 90 in one font and 70 in the other, so no list of
    // widths would fit both.
    CSaver collision(change("[90 90 90]", "[70 90 90]"));
    collision.Save(options);
    EXPECT_NE(collision.GetFont("F"), collision.GetFont("G"));

    // What users type into fields may need any code, those included that nobody has used yet.
    const std::string form = "/AcroForm<</Fields[]/DR<</Font<</F 5 0 R/G 6 0 R>>>>>>";
    std::string file = MakeDocument({.catalog = form});
    // The fonts disagree only on B, which G doesn't show. Without the form they would be merged,
    // as in the first case above.
    CSaver typed(file.replace(file.rfind("[90 90 90]"), 10, "[90 70 90]"));
    typed.Save(options);
    EXPECT_NE(typed.GetFont("F"), typed.GetFont("G"));
}

// Nobody knows the text of the second glyph. A search may take it for a B, but readers mustn't copy one.
TEST(FontPass, WritesNoTextThatIsOnlyGuessed) {
    // Cuts out the part from the first mapping up to the end of the map, so the comparison doesn't
    // depend on the lines before it.
    const auto readMap = [](CSaver& saver) {
        std::vector<unsigned char> map;
        EXPECT_TRUE(saver.GetFont("F")["ToUnicode"].GetDecodedStream()->ReadToEnd(map));
        const std::string text(map.begin(), map.end());
        const std::size_t begin = text.find("beginbfchar");
        return text.substr(begin, text.find("endcmap") - begin);
    };
    const std::string text = "/ToUnicode 11 0 R";
    std::string file = MakeDocument({.content = "BT /F 9 Tf (AB) Tj /G 9 Tf (BC) Tj ET",
                                     .encoding = "/Encoding<</Differences[65/A/hyphendbl/C]>>" + text,
                                     .program = MakeProgram('B', "hyphendbl"),
                                     .toUnicode = "1 beginbfchar <41> <0058> endbfchar"});
    // Only the map of F stays, so what is known of code 65 comes from F, and what is known of code
    // 67 from the name of the glyph in G.
    CSaver merged(file.replace(file.rfind(text), text.size(), ""));
    merged.Save({&COptions::subsetFonts, &COptions::mergeEmbeddedFonts, &COptions::mergeFontDictionaries});
    EXPECT_EQ(merged.GetFont("F"), merged.GetFont("G"));
    // Code 65 keeps the X that its map gave it, although its glyph is called A. Code 67 gets a C
    // by its name. Code 66 is shown by both fonts but gets no line, since a guess would look like
    // knowledge to whoever copies the text.
    EXPECT_EQ(readMap(merged), "beginbfchar\n<41> <0058>\n<43> <0043>\nendbfchar\n");

    // The name a10 has a known character in this font and gets a line in a new map, while the
    // other name again gets none.
    CSaver renamed(Replace(MakeDocument({.encoding = "/Encoding<</Differences[65/a10/hyphendbl]>>"}),
                           "/BaseFont/Own", "/BaseFont/ZapfDingbats"));
    renamed.Save({&COptions::subsetFonts});
    EXPECT_EQ(readMap(renamed), "beginbfchar\n<41> <2721>\nendbfchar\n");
}

// Text across and text down, each in two fonts; one CID font serves both and takes over the glyphs of two
// others.
TEST(FontPass, KeepsTheGlyphsOfAllFontsThatOneStandsFor) {
    const auto font = [](const std::string& encoding, const std::string& descendant) {
        return "<</Type/Font/Subtype/Type0/BaseFont/Own/Encoding/Identity-" + encoding + "/DescendantFonts[" +
               descendant + " 0 R]>>";
    };
    const auto descendant = [](const std::string& glyphs) {
        return "<</Type/Font/Subtype/CIDFontType2/BaseFont/Own/CIDSystemInfo<</Registry(Adobe)/Ordering"
               "(Identity)/Supplement 0>>/FontDescriptor 12 0 R/CIDToGIDMap " +
               glyphs + " 0 R>>";
    };
    const std::string file = SpellFile({
        "<</Pages 2 0 R>>",
        "<</Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F 5 0 R/G 6 0 R"
        "/H 7 0 R/I 8 0 R>>>>>>",
        SpellStream("", "BT /F 9 Tf <0001> Tj /G 9 Tf <0001> Tj /H 9 Tf <0002> Tj /I 9 Tf <0003> Tj ET"),
        font("H", "9"),
        font("V", "9"),
        font("H", "10"),
        font("V", "11"),
        descendant("14"),
        descendant("15"),
        descendant("16"),
        "<</Type/FontDescriptor/FontName/Own/Flags 4/FontFile3 13 0 R>>",
        MakeCompactProgram(),
        SpellStream("", std::string("\0\0\0\1\0\0\0\0", 8)),
        SpellStream("", std::string("\0\0\0\0\0\3\0\0", 8)),
        SpellStream("", std::string("\0\0\0\0\0\0\0\2", 8)),
    });
    CSaver saver(file);
    saver.Save({&COptions::subsetFonts, &COptions::mergeFontDictionaries});
    // Fonts are joined only with those of the same direction, F with H and G with I. Both pairs
    // still rely on one descendant.
    EXPECT_EQ(saver.GetFont("F"), saver.GetFont("H"));
    EXPECT_EQ(saver.GetFont("G"), saver.GetFont("I"));
    std::vector<unsigned char> glyphs;
    const CObjectPtr table = saver.GetFont("F")["DescendantFonts"][0]["CIDToGIDMap"];
    ASSERT_TRUE(table.GetDecodedStream()->ReadToEnd(glyphs));
    // The four CIDs from 0 to 3 are enough to compare, whatever length the table was written with.
    glyphs.resize(8);
    // The entries of all three tables are in the common one. If only the fonts of one pair had
    // been considered, the glyph of CID 2 or CID 3 would be missing.
    EXPECT_EQ(glyphs, (std::vector<unsigned char>{0, 0, 0, 1, 0, 3, 0, 2}));

    // The last font places its glyphs otherwise.
    CSaver moved(Replace(file, "16 0 R>>", "16 0 R/DW2[700 -1000]>>"));
    moved.Save({&COptions::subsetFonts, &COptions::mergeFontDictionaries});
    EXPECT_NE(moved.GetFont("G"), moved.GetFont("I"));

    // The descriptor is common to all of these fonts. With a list of CIDs in it, F and H remain
    // two.
    CSaver listed(Replace(file, "/FontFile3", "/CIDSet 14 0 R/FontFile3"));
    listed.Save({&COptions::subsetFonts, &COptions::mergeFontDictionaries});
    EXPECT_NE(listed.GetFont("F"), listed.GetFont("H"));

    // Readers heed the tables of such fonts too, but not all of them do.
    CSaver compact(Replace(file, "CIDFontType2", "CIDFontType0"));
    compact.Save({&COptions::subsetFonts, &COptions::mergeFontDictionaries});
    EXPECT_NE(compact.GetFont("F"), compact.GetFont("H"));
}
