// Text in the fonts that a document makes for it, as other programs read it.
#include "fonts/programs/standardfonts.h"
#include "pdf/content/contentgeneratorex.h"
#include "pdf/core/library.h"
#include "pdf/document/document.h"
#include "tests/fonts/programs/ownfonts.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace PDF;

namespace {

// Made at the first call and kept until the process ends. The tests share it, and each writes its
// text.pdf over the one before, so they can't run at the same time within it.
const TestFolder& GetFolder() {
    static const TestFolder folder;
    return folder;
}

class TextFonts : public testing::Test {
protected:
    TextFonts() {
        // The library is one object for the whole process. The services must be there before a
        // test asks for an installed font, and the destructor sets empty ones again so that later
        // tests don't find the squares.
        CLibrary::GetLibrary().SetServices({.createFontCollection = &InstallSquares});
        m_document.Create(m_output);
    }
    ~TextFonts() override { CLibrary::GetLibrary().SetServices({}); }

    // What pdftotext finds on a page with that text.
    std::string WriteAndRead(ITextFont& font, std::u16string_view text) {
        const CIndirectPtr page = m_document.GetFile().NewObject();
        page.AddEntry("Type", Make<CNameObject>("Page"));
        page.AddEntry("MediaBox", CRect(0, 0, 400, 100).ToObject());
        // The page and the generator hold the same dictionary, so a font that the generator enters
        // while it writes is found from the page.
        const CObjectPtr resources = Make<CDictionaryObject>();
        page.AddEntry("Resources", resources);
        const CIndirectPtr content = m_document.GetFile().NewObject();
        CContentGeneratorEx generator(m_document, resources, content.GetEncodeFilter("FlateDecode"));
        generator.SetFont(font, 20);
        generator.SetTextPosition(10, 50);
        EXPECT_TRUE(generator.ShowText(text));
        EXPECT_TRUE(generator.Finish());
        page.AddEntry("Contents", content);
        EXPECT_TRUE(m_document.GetPageTree()->AddPage(page));
        // Closing completes the file in m_output, so it has to come before the bytes are read. It
        // also means that a test can call this method once.
        EXPECT_TRUE(m_document.Close());

        GetFolder().Write("text.pdf", ReadText(m_output));
        const std::string path = GetFolder().Bytes("text");
        // The shell runs pdftotext only if qpdf accepts the file, so 0 means that both succeeded.
        // Without a name for its output pdftotext writes text.txt beside the PDF.
        EXPECT_EQ(
            std::system(("qpdf --check " + path + ".pdf > /dev/null && pdftotext " + path + ".pdf").c_str()),
            0);
        const std::string found = GetFolder().Read("text.txt");
        // The first line is enough, as the page shows one. Without a line break find returns npos,
        // and the whole text is returned.
        return found.substr(0, found.find('\n'));
    }

    CDocument m_document;
    const CMemory m_output = BSE::MakeObject<BSE::CMemoryStream>();
};

} // namespace

TEST_F(TextFonts, EmbedTheInstalledGlyphsThatTheyShow) {
    ITextFont* font = m_document.CreateFont(u"squares(OWN)", "Identity-H");
    ASSERT_TRUE(font);
    // Names are compared without regard to case, and a second request for the same name and
    // encoding gives the same object rather than another font in the file.
    EXPECT_EQ(m_document.CreateFont(u"Squares(own)", "Identity-H"), font);
    EXPECT_FALSE(m_document.CreateFont(u"Circles", "Identity-H"));
    EXPECT_EQ(font->FindCode(u'\u0418'), -1);
    EXPECT_EQ(WriteAndRead(*font, u"A\u0416\u0417\u00E9"), "A\u0416\u0417\u00E9");

    CDocument copy;
    ASSERT_TRUE(copy.Open(m_output));
    const CObjectPtr dictionary = copy.GetPage(1).GetResources()["Font"]["F0"];
    const CObjectPtr widths = dictionary["DescendantFonts"][0]["W"];
    // Two runs of a first glyph and an array of widths: glyph 2 alone, then three glyphs in a row.
    // That makes the four characters shown.
    EXPECT_EQ(widths.GetSize(), 4);
    EXPECT_EQ(widths[0].GetInteger(), 2);
    EXPECT_EQ(widths[3].GetSize(), 3);
    const CFont* written = copy.GetFonts().Get(dictionary);
    ASSERT_TRUE(written && written->GetProgram());
    EXPECT_TRUE(written->IsSubset());
    // Glyphs that weren't shown lose their outline but keep their number, so the codes in the
    // page's content stay valid.
    for (std::uint16_t glyph = 1; glyph <= kSquares.size(); ++glyph)
        EXPECT_EQ(written->GetProgram()->HasOutline(glyph), glyph == 2 || glyph >= 5) << glyph;
}

TEST_F(TextFonts, ShowInstalledGlyphsByWinAnsiCodes) {
    ITextFont* font = m_document.CreateFont(u"Squares(own)", "WinAnsiEncoding");
    ASSERT_TRUE(font);
    EXPECT_EQ(font->FindCode(u'D'), -1) << "in the encoding, but not in the font";
    // Widths begins at code 32, so B, which is code 66, is entry 34.
    EXPECT_EQ(font->GetObject()["Widths"]['B' - 32].GetInteger(), 503);
    EXPECT_EQ(WriteAndRead(*font, u"AB \u00E9"), "AB \u00E9");
}

TEST_F(TextFonts, GiveStandardFontsOtherEncodings) {
    const CStandardFont& helvetica = *FindStandardFont(u"Helvetica");
    ITextFont& font = m_document.CreateStandardFont(helvetica, "PDFDocEncoding");
    EXPECT_EQ(&m_document.CreateStandardFont(helvetica, "PDFDocEncoding"), &font);
    EXPECT_NE(&m_document.CreateStandardFont(helvetica, "WinAnsiEncoding"), &font);
    // A number in Differences is the code of the first name after it, and the next names count on
    // from there: breve is 24 and caron 25.
    const CObjectPtr differences = font.GetObject()["Encoding"]["Differences"];
    EXPECT_EQ(differences[0].GetInteger(), 24);
    EXPECT_TRUE(differences[1].IsName("breve") && differences[2].IsName("caron"));
    // Widths are given here as parts of the font size, so the 944 thousandths of Helvetica's W are
    // 0.944.
    EXPECT_EQ(font.GetWidth(font.FindCode(u'W')), 0.944);
    EXPECT_EQ(WriteAndRead(font, u"W\u0142\u20AC\u00A0x"), "W\u0142\u20AC x");
}
