// Says what the library makes of the fonts in a PDF file, so that other programs can judge it:
//
//     pdffonttool list FILE [PASSWORD]      number, kind, embedded, subset, ToUnicode and name of each font
//     pdffonttool text FILE [PASSWORD]      the text of all pages, in the order in which it is drawn
//     pdffonttool places FILE [PASSWORD]    where each glyph of these stands, a line for each
//     pdffonttool widths FILE [PASSWORD]    codes in use that the embedded program, as FreeType reads it,
//                                           shows with another width
#include "base/unicode.h"
#include "pdf/content/contentparser.h"
#include "pdf/core/generator.h"
#include "pdf/document/document.h"
#include "tests/toolsupport.h"

#include <cmath>
#include <cstdio>
#include <ft2build.h>
#include FT_FREETYPE_H

namespace {

using namespace PDF;

// TrueType and CFF outlines occur in simple as well as composite fonts, so these two need
// isComposite to choose the label; for the other types the type alone decides. The return after
// the switch covers values outside the enumeration.
const char* GetKind(const CFont& font) {
    const bool isComposite = font.IsComposite();
    switch (font.GetType()) {
    case FontType::Type3:
        return "Type 3";
    case FontType::Unknown:
        return "CID Type 0";
    case FontType::Type1:
        return "Type 1";
    case FontType::TrueType:
        return isComposite ? "CID TrueType" : "TrueType";
    case FontType::CFF:
        return isComposite ? "CID Type 0C" : "Type 1C";
    }
    return "";
}

// Numbers start at 1, because object 0 of a PDF file is the head of the free list and never a
// font. The count is one past the last number.
void List(CDocument& document) {
    CFile& file = document.GetFile();
    const std::uint32_t count = file.GetObjectCount();
    for (std::uint32_t number = 1; number < count; ++number) {
        const CObjectPtr object = file.GetInputObject(number);
        // FontName stands in font descriptors, which would otherwise be taken for fonts.
        if (!object.IsDictionary() || object["FontName"]) continue;
        // A font without Type is still recognised by BaseFont or DescendantFonts. Type 3 fonts
        // need no BaseFont, so they depend on Type.
        if (!object["Type"].IsName("Font") && !object["BaseFont"] && !object["DescendantFonts"]) continue;
        // A CIDFont is the descendant of a composite font. Listing it next to its parent would
        // show the same font twice.
        const CFont* font = document.GetFonts().Get(object);
        if (!font || font->IsCIDFont()) continue;
        // The ToUnicode column says whether the entry is there, not whether the map in it can be
        // read.
        std::printf("%u|%s|%s|%s|%s|%s\n", number, GetKind(*font), font->IsEmbedded() ? "yes" : "no",
                    font->IsSubset() ? "yes" : "no", object["ToUnicode"] ? "yes" : "no",
                    BSE::ToUtf8(font->GetNameW()).c_str());
    }
}

// Nothing still runs through all page contents: ShowString marks the codes in use, and
// CompareWidths depends on these marks.
enum class TPrint { Nothing, Text, Places };

class CTextReader final : public CContentParser {
public:
    CTextReader(IContentDocument& document, BSE::CByteStreamPtr content, const BSE::CRect& box, TPrint print)
        : CContentParser(document, std::move(content), box, 0), m_document(document), m_print(print) {}

protected:
    // Whatever content the base class wants another parser for is read by this class too, with the
    // same print mode. With a plain parser its strings would be neither marked nor printed.
    std::unique_ptr<CContentParser> CreateParser(BSE::CByteStreamPtr content,
                                                 const BSE::CRect& box) override {
        return std::make_unique<CTextReader>(m_document, std::move(content), box, m_print);
    }

    // Marking comes before the checks of the print mode, so it happens in each mode. A string
    // shown before a font is set is ignored. The view is passed by value, so cutting it down below
    // doesn't touch the caller's.
    void ShowString(std::string_view text) override {
        CFont* font = GetState().font;
        if (!font) return;
        font->MarkUsedText(text);
        if (m_print == TPrint::Places) PrintPlaces(*font, text);
        if (m_print != TPrint::Text) return;
        while (!text.empty()) {
            // A code can be several bytes long, so the text shrinks by the length just read. The
            // loop ends only because that length is at least 1.
            const CCharacterCode code = font->ReadCode(text);
            text.remove_prefix(static_cast<std::size_t>(code.length));
            // The map is asked with the font's own code, not with the raw bytes, since maps of
            // composite fonts have CIDs as keys.
            const auto key = static_cast<std::uint16_t>(font->GetCode(code));
            std::fputs(BSE::ToUtf8(font->GetToUnicode()->GetUnicode(key)).c_str(), stdout);
        }
        std::putchar('\n');
    }

private:
    // Steps through the string on a copy of the graphics state, so that the parser's own text
    // matrix stays where it was.
    void PrintPlaces(const CFont& font, std::string_view text) const {
        CGraphicsState state = GetState();
        while (!text.empty()) {
            // Concat changes its matrix, hence a fresh copy of the ctm for each glyph. Its e and f
            // then hold the origin of the glyph after both matrices.
            BSE::CTransformMatrix place = state.ctm;
            place.Concat(state.textMatrix);
            std::printf("%.2f %.2f\n", place.e, place.f);
            const auto length = static_cast<std::size_t>(font.ReadCode(text).length);
            // Printing comes before advancing: the first line is the start of the string, and each
            // later one includes the advance of the codes before it.
            state.AdvanceText(text.substr(0, length));
            text.remove_prefix(length);
        }
    }

    IContentDocument& m_document;
    TPrint m_print;
};

// Pages count from 1. In the printing modes each page ends with a form feed, even one without
// content, so that pages of the output can be matched with those of the file.
void ReadText(CDocument& document, TPrint print) {
    for (int number = 1; number <= document.GetPageCount(); ++number) {
        const CPage page = document.GetPage(number);
        const BSE::CByteStreamPtr content = page.GetContentStream();
        CTextReader reader(document, content, page.GetMediaBox(), print);
        CParserContext context(document, page.GetResources());
        if (content) reader.Parse(context);
        if (print != TPrint::Nothing) std::putchar('\f');
    }
}

// In thousandths of an em; negative when there is no such glyph.
double GetWidth(FT_Face face, const CFontProgram& program, std::uint16_t glyph) {
    // Unless one of the cases below applies, glyph numbers of the program and of FreeType agree.
    FT_UInt index = glyph;
    if (program.GetOutlineFormat() == OutlineFormat::Type1) {
        std::string name = program.GetGlyphNames()[glyph]; // FreeType counts these glyphs in its own way
        index = FT_Get_Name_Index(face, name.data());
    } else if (FT_IS_CID_KEYED(face) && !FT_IS_SFNT(face)) {
        index = program.GetGlyphCodes()[glyph]; // and these by CID
    }
    // Without scaling no size has to be set first, and the advance is in font units. An advance of
    // 1024 at 2048 units per em gives 500.
    if (FT_Load_Glyph(face, index, FT_LOAD_NO_SCALE) != 0) return -1;
    return face->glyph->metrics.horiAdvance * 1000.0 / face->units_per_EM;
}

// The pages must be read first, as only this marks the codes in use. Each font with a program then
// gets one line, even if nothing differs.
void CompareWidths(CDocument& document, FT_Library library) {
    ReadText(document, TPrint::Nothing);
    for (const auto& font : document.GetFonts().GetFonts()) {
        const CFontProgram* program = font->IsCIDFont() ? nullptr : font->GetProgram();
        if (!program) continue;
        // FreeType doesn't copy the bytes given to FT_New_Memory_Face, so this vector has to
        // outlive the face.
        std::vector<unsigned char> data;
        const BSE::CByteStreamPtr stream = font->GetFontFile()->GetObject().GetDecodedStream();
        FT_Face face;
        // The conditions run in this order because each needs the one before. If one fails there
        // is no face, so nothing has to be released before going on.
        if (!stream.IsValid() || !stream->ReadToEnd(data) ||
            FT_New_Memory_Face(library, data.data(), static_cast<FT_Long>(data.size()), 0, &face) != 0)
            continue;
        int compared = 0;
        int different = 0;
        std::string example;
        const auto glyphs = font->GetGlyphMap();
        for (std::uint32_t code = 0; code < glyphs.size(); ++code) {
            // Codes that no page shows, and glyph numbers beyond the end of the program, count
            // neither as compared nor as different.
            if (!font->GetUsedCodes()[code] || glyphs[code] >= program->GetGlyphCount()) continue;
            const double expected = GetWidth(face, *program, glyphs[code]);
            ++compared;
            // The tolerance lets rounded widths pass: 1229 of 2048 units are 600.1, which a file
            // may give as 600. A glyph that can't be loaded has -1 here and so differs from a
            // width of 600.
            if (std::abs(expected - font->GetWidth(code)) <= 1.5) continue;
            // The increment comes after the comparison, so only the first difference is kept as
            // the example.
            if (different++ == 0)
                example = Format("code %d glyph %d: %f, program %f", static_cast<int>(code),
                                 int{glyphs[code]}, font->GetWidth(code), expected);
        }
        std::printf("%u|%s|%d|%d|%s\n", font->GetObject().GetObjNumber(), GetKind(*font), compared, different,
                    example.c_str());
        FT_Done_Face(face);
    }
}

} // namespace

// Returns 2 for wrong usage and 1 if the file can't be opened. Differences in widths don't change
// the result; they are only printed.
int main(int count, char** arguments) {
    const std::string_view command = count > 2 ? arguments[1] : "";
    if (command != "list" && command != "text" && command != "places" && command != "widths") {
        std::fputs("usage: pdffonttool list|text|places|widths FILE [PASSWORD]\n", stderr);
        return 2;
    }
    CDocument document;
    const CTextString password(BSE::ToUtf16(count > 3 ? arguments[3] : ""));
    if (!document.Open(OpenFile(arguments[2], BSE::FileMode::Read), password)) return 1;
    if (command == "list") List(document);
    if (command == "text") ReadText(document, TPrint::Text);
    if (command == "places") ReadText(document, TPrint::Places);
    FT_Library library;
    // FreeType is started for this command alone, and ended once CompareWidths has released its
    // faces.
    if (command == "widths" && FT_Init_FreeType(&library) == 0) {
        CompareWidths(document, library);
        FT_Done_FreeType(library);
    }
    return 0;
}
