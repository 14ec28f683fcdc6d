/*
 * Calls the content generators and compares the operators they write. Generate drives the plain
 * generator, and GenerateEx the one that also knows a document and resources, leaves out settings
 * that change nothing and shows Unicode text. For text the tests use CWideFont, whose codes equal
 * the UTF-16 units and whose widths make positions easy to work out, and CFamily, which joins two
 * such fonts. The last test builds a whole PDF around the content and lets pdftotext read it, so
 * it needs that program and a shell.
 */
#include "recorder.h"

#include "pdf/content/contentgeneratorex.h"
#include "tests/platform/testfolder.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <fstream>
#include <functional>
#include <memory>

using namespace PDF;

namespace {

std::string Generate(const std::function<void(CContentGenerator&)>& write) {
    const auto output = BSE::MakeObject<BSE::CBufferStream>();
    CContentGenerator generator(output);
    write(generator);
    // Finish comes before the buffer is read, since it still writes what is open, such as the ET
    // of a text object.
    EXPECT_TRUE(generator.Finish());
    return {output->GetBuffer().begin(), output->GetBuffer().end()};
}

std::string GenerateEx(CTestDocument& document, const CObjectPtr& resources,
                       const std::function<void(CContentGeneratorEx&)>& write) {
    const auto output = BSE::MakeObject<BSE::CBufferStream>();
    CContentGeneratorEx generator(document, resources, output);
    write(generator);
    EXPECT_TRUE(generator.Finish());
    return {output->GetBuffer().begin(), output->GetBuffer().end()};
}

// A font for every character of the first plane: its codes are UTF-16, and its glyphs half as wide as high.
class CWideFont : public ITextFont {
public:
    [[nodiscard]] CObjectPtr GetObject() const override { return m_object; }
    [[nodiscard]] bool IsVertical() const override { return false; }
    // A code of -1 says that the font lacks the character. By default that is U+FFFF, which is no
    // character, so ordinary text is complete unless a test sets another one.
    [[nodiscard]] int FindCode(char16_t character) const override {
        return character == missing ? -1 : character;
    }
    [[nodiscard]] int FindProgramCode(char16_t code) const override { return code; }
    [[nodiscard]] std::optional<std::uint32_t> GetGlyph(int code) const override {
        return static_cast<std::uint32_t>(code);
    }
    // In units of the font size: at size 10 each glyph moves the text by 5.
    [[nodiscard]] double GetWidth(int) const override { return 0.5; }
    // High byte first, as the encoding of the font object wants it: U+2022 becomes 20 22.
    [[nodiscard]] std::string GetBytes(int code) const override {
        return {static_cast<char>(code >> 8), static_cast<char>(code)};
    }
    // Keeps order and repetitions, so tests see which font was asked for which character.
    void MarkUsed(int code) override { used += static_cast<char16_t>(code); }
    [[nodiscard]] ITextFontFamily* GetFamily() const override { return family; }

    char16_t missing = 0xFFFF;
    std::u16string used;
    // Not owned. A font without a family stands alone.
    ITextFontFamily* family = nullptr;

private:
    // No font program is embedded. The encoding is a predefined one from UTF-16, which lets
    // readers get back from codes to characters, and the default width of 500 thousandths agrees
    // with GetWidth.
    CObjectPtr m_object = ParseResources(
        "<</Type/Font/Subtype/Type0/BaseFont/Any/Encoding/UniJIS-UTF16-H/DescendantFonts[<</Type/Font"
        "/Subtype/CIDFontType0/BaseFont/Any/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 6>>"
        "/DW 500/FontDescriptor<</Type/FontDescriptor/FontName/Any/Flags 4/FontBBox[0 0 500 500]"
        "/ItalicAngle 0/Ascent 500/Descent 0/CapHeight 500/StemV 50>>>>]>>");
};

class CFamily final : public ITextFontFamily {
public:
    CFamily() {
        // The fonts point back to this object, so a family has to stay where it was built.
        for (CWideFont& font : fonts) font.family = this;
    }
    // The comparison serves as the index: 1253 gives the second font, and other code pages give
    // the first.
    ITextFont* GetFont(int codePage) override { return &fonts[codePage == 1253]; }
    [[nodiscard]] std::optional<int> GetCodePage(const ITextFont& font) const override {
        // Told apart by address, so the font has to be one of the two members.
        return &font == fonts.data() ? 1252 : 1253;
    }
    std::array<CWideFont, 2> fonts;
};

} // namespace

TEST(ContentGenerator, WritesOperators) {
    // Calls and what they write. A curve whose first control point is the current point becomes v,
    // and one whose second is its end becomes y. Calls that have no effect or no place write
    // nothing: a line without a beginning, a string outside a text object, the identity matrix.
    const std::pair<std::function<void(CContentGenerator&)>, std::string_view> cases[] = {
        {[](auto& g) { g.MoveTo(10, 20), g.LineTo(30, 20), g.ClosePath(), g.Stroke(); },
         "10 20 m 30 20 l s "},
        {[](auto& g) { g.Rectangle(0, 0, 100, 50), g.SetClipRule(true), g.Clip(), g.EndPath(); },
         "0 0 100 50 re W* n "},
        {[](auto& g) { g.MoveTo(1, 1), g.CurveTo(1, 1, 2, 3, 4, 5), g.CurveTo(6, 7, 8, 9, 8, 9), g.Fill(); },
         "1 1 m 2 3 4 5 v 6 7 8 9 y f "},
        {[](auto& g) {
             // The first ClosePath is written as h because the path goes on. The second one merges
             // with the painting operator into b*.
             g.SetFillRule(true);
             g.MoveTo(0, 0), g.LineTo(1, 0), g.ClosePath(), g.LineTo(5, 5), g.ClosePath(), g.FillAndStroke();
         },
         "0 0 m 1 0 l h 5 5 l b* "},
        {[](auto& g) { g.LineTo(1, 1), g.Clip(), g.Stroke(), g.ShowString("a"), g.ConcatMatrix({}); }, ""},
        {[](auto& g) { g.BeginText(), g.ShowString("a(\\)\r\n"), g.SaveGraphicsState(); },
         "BT (a\\(\\\\\\)\\r\n)Tj ET q "},
        {[](auto& g) { g.SetLineWidth(12.3456789), g.SetFlatness(0.5), g.SetMiterLimit(-0.000012345); },
         "12.3457 w .5 i -.000012345 M "},
        {[](auto& g) { g.MoveTo(1234567.891, 123456.5), g.LineTo(98765.999, 1e-17), g.Stroke(); },
         "1234567.89 123456.5 m 98766 0 l S "},
        {[](auto& g) {
             // Matrices keep more digits than coordinates do, since their errors are multiplied by
             // whatever they transform: a third has eight decimals here, while the line width
             // above is cut to 12.3457.
             g.ConcatMatrix({1.0 / 3, 0, 0, -1, 2003.339966, 0});
         },
         ".33333333 0 0 -1 2003.339966 0 cm "},
        {[](auto& g) {
             g.ConcatMatrix({2.8346456693, 0, 0, 2.8346456693, -1960460.87, -15122178.1});
         },
         "2.834645669 0 0 2.834645669 -1960460.87 -15122178.1 cm "},
        {[](auto& g) {
             // A space can't stand in a name, so it is written as #20, and the 1 of "P 1" follows
             // directly.
             g.SetDash(std::array{3.0, 2.0}, 0), g.SetStrokeColorN({0.5}, "P 1");
         },
         "[3 2]0 d .5 /P#201 SCN "},
    };
    for (const auto& [write, text] : cases) EXPECT_EQ(Generate(write), text);
}

TEST(ContentGeneratorEx, WritesOnlyWhatDiffers) {
    CTestDocument document;
    const CObjectPtr resources = Make<CDictionaryObject>();
    const auto fill = [](CContentGeneratorEx& g) { g.Rectangle(0, 0, 9, 9), g.Fill(); };
    // Settings wait for the next painting, so a width that goes from 2 to 1 and back leaves no
    // trace. After ResetStates nothing is known of the state, and even the initial width of 1 is
    // written.
    const std::pair<std::function<void(CContentGeneratorEx&)>, std::string_view> cases[] = {
        {[&](auto& g) { g.SetLineWidth(2), fill(g), g.SetLineWidth(1), g.SetLineWidth(2), fill(g); },
         "2 w 0 0 9 9 re f 0 0 9 9 re f "},
        {[&](auto& g) {
             g.SetFillColorSpace("DeviceRGB"), g.SetFillColor({1, 0, 0}, {}), fill(g);
         },
         "1 0 0 rg 0 0 9 9 re f "},
        {[&](auto& g) { g.ResetStates(), fill(g), g.SetLineWidth(1), fill(g); },
         "0 0 9 9 re f 1 w 0 0 9 9 re f "},
        // The text goes on where the rectangle interrupted it.
        {[&](auto& g) {
             // A new text object starts at the origin, so the first move behind the rectangle is
             // written as the whole position: 50 less 12 gives "5 38 Td". The next one can be
             // relative again.
             g.BeginText(), g.MoveText(5, 50), g.ShowString("a"), fill(g);
             g.MoveText(0, -12), g.ShowString("b"), g.MoveText(0, -12), g.ShowString("c");
         },
         "BT 5 50 Td (a)Tj ET 0 0 9 9 re f BT 5 38 Td (b)Tj 0 -12 TD (c)Tj ET "},
        {[&](auto& g) {
             // The dash has an operator of its own and becomes d. The opacity has none, so it
             // needs an entry in the resources, GS0, which is looked up below.
             g.SetGraphicsStateParameter("D", ParseResources("[[3 1] 2]"));
             g.SetGraphicsStateParameter("ca", Make<CRealObject>(0.5)), fill(g), fill(g);
         },
         "/GS0 gs [3 1]2 d 0 0 9 9 re f 0 0 9 9 re f "},
    };
    for (const auto& [write, text] : cases) EXPECT_EQ(GenerateEx(document, resources, write), text);
    EXPECT_EQ(resources["ExtGState"]["GS0"]["ca"].GetReal(), 0.5);
}

TEST(ContentGeneratorEx, ShowsCharacters) {
    CTestDocument document;
    const CObjectPtr resources = Make<CDictionaryObject>();
    CWideFont font;
    // For this character the generator has to find a substitute.
    font.missing = u'x';
    const auto show = [&](std::u16string_view text, std::vector<double> advances, bool isComplete) {
        return GenerateEx(document, resources, [&](CContentGeneratorEx& g) {
            g.SetFont(font, 10);
            EXPECT_EQ(g.ShowText(text, advances), isComplete);
        });
    };
    using namespace std::string_literals;
    // The suffix s matters in these strings: without it they would end at their first zero byte.
    EXPECT_EQ(show(u"ab", {}, true), "/F0 10 Tf BT (\0a\0b)Tj ET "s);
    // An advance of 7 is 2 more than the glyph's 5. TJ counts thousandths of the font size and
    // subtracts them, so 2 at size 10 is -200. The second advance equals the width and needs no
    // number.
    EXPECT_EQ(show(u"ab", {7, 5}, true), "/F0 10 Tf BT [(\0a)-200(\0b)]TJ ET "s);
    // A bullet, U+2022, takes the place of the missing character, and the result tells that the
    // text isn't complete.
    EXPECT_EQ(show(u"x", {}, false), "/F0 10 Tf BT (\x20\x22)Tj ET "s);
    EXPECT_EQ(font.used, u"abab\u2022");

    document.version.SetPDFA(2, CVersion::Conformance::B);
    // In PDF/A the character zero is replaced by a bullet as well. Each advance equals the glyph
    // width, so the string stays in one piece.
    EXPECT_EQ(show(u"a\0b"s, {5, 5, 5}, false), "/F0 10 Tf BT (\0a\x20\x22\0b)Tj ET "s);

    const std::string text = GenerateEx(document, resources, [&](CContentGeneratorEx& g) {
        g.SetFont(font, 10), g.SetTextPosition(50, 90), g.ShowText(u"ab");
        g.Rectangle(0, 0, 9, 9), g.Fill();
        g.ShowText(u"c"), g.MoveText(0, -12), g.ShowText(u"d");
    });
    // Two glyphs of 5 lead from 50 to 60, where the text goes on behind the rectangle. MoveText
    // counts from the start of the line, still at 50, but Tm has begun a line at 60, hence -10 in
    // the next Td.
    EXPECT_EQ(text, "/F0 10 Tf BT 50 90 Td (\0a\0b)Tj ET 0 0 9 9 re f "
                    "BT 1 0 0 1 60 90 Tm (\0c)Tj -10 -12 Td (\0d)Tj ET "s);

    CFamily family;
    // Both fonts have all of these characters, so the code page decides. Alpha belongs to 1253 and
    // switches to the second font, which then keeps the space and the b, as it can show them too.
    GenerateEx(document, resources, [&](CContentGeneratorEx& g) {
        g.SetFont(family.fonts[0], 10);
        EXPECT_TRUE(g.ShowTextWithFont(u"a \u03B1 b"));
    });
    EXPECT_EQ(family.fonts[0].used, u"a ");
    EXPECT_EQ(family.fonts[1].used, u"\u03B1 b");
}

TEST(ContentGeneratorEx, WritesTextThatReadersFind) {
    CTestDocument document;
    const CObjectPtr resources = Make<CDictionaryObject>();
    CWideFont font;
    const std::string content = GenerateEx(document, resources, [&](CContentGeneratorEx& g) {
        g.SetFont(font, 20);
        for (const std::u16string_view line :
             {u"Latin", u"\u0395\u03BB\u03BB\u03AC\u03B4\u03B1", u"\u65E5\u672C\u8A9E"}) {
            // The first move goes to the top of the page, the others 50 down from the line before.
            g.MoveText(line == u"Latin" ? 50 : 0, line == u"Latin" ? 700 : -50);
            g.ShowText(line);
        }
    });
    const auto output = BSE::MakeObject<BSE::CBufferStream>();
    CGenerator generator(output);
    generator.WriteObject(resources);
    // Without Flush the end of the resources might not have reached the buffer yet.
    generator.Flush();
    const std::string written(output->GetBuffer().begin(), output->GetBuffer().end());

    const TestFolder folder;
    const std::string path = folder.Bytes("showtext.pdf");
    // The stream is a temporary and closes the file at the end of this statement, before pdftotext
    // opens it. There is no cross-reference table, so the reader has to find the objects by
    // itself.
    std::ofstream(path, std::ios::binary)
        << "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
        << "2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]>>endobj\n"
        << "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R/Resources " << written
        << ">>endobj\n4 0 obj<</Length " << content.size() << ">>stream\n"
        << content << "\nendstream endobj\ntrailer<</Root 1 0 R>>\n";
    // The path stands between single quotes and must not contain one. The messages of pdftotext
    // are discarded; if it can't be run, the text is empty and the checks below fail.
    const std::unique_ptr<FILE, int (*)(FILE*)> pipe(
        popen(("pdftotext -enc UTF-8 '" + path + "' - 2>/dev/null").c_str(), "r"), pclose);
    std::string text(1000, '\0');
    // Cut to what was read, at most 1000 bytes, which is plenty for three short lines.
    text.resize(std::fread(text.data(), 1, text.size(), pipe.get()));
    for (const std::string_view line :
         {"Latin", "\u0395\u03BB\u03BB\u03AC\u03B4\u03B1", "\u65E5\u672C\u8A9E"})
        EXPECT_NE(text.find(line), std::string::npos) << text;
}
