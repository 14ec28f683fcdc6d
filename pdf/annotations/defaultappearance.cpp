#include "pdf/annotations/defaultappearance.h"

#include "base/streams/memory.h"
#include "base/unicode.h"
#include "common/bytes.h"
#include "fonts/programs/standardfonts.h"
#include "pdf/annotations/fieldtext.h"
#include "pdf/content/contentparser.h"

#include <algorithm>
#include <span>

namespace PDF {
namespace {

BSE::CByteStreamPtr MakeStream(std::string_view text) {
    return BSE::MakeObject<BSE::CMemoryStream>(common::ToBytes(text));
}

// What the operators say in the end.
struct CLook {
    std::string fontName;
    double fontSize = 0;
    CFont* font = nullptr;
    CColorValue color{0};
};

class CDAParser final : public CContentParser {
public:
    CDAParser(CDocument& document, std::string_view operators)
        : CContentParser(document, MakeStream(operators), {}, 0) {}

    CLook look;

private:
    void SetFont(std::string_view name, double size) override {
        look.fontName = name;
        look.fontSize = size;
        // The parser has a stand-in for fonts that are missing.
        look.font = GetContext().resources.GetResource("Font", name) ? GetState().font : nullptr;
    }
    void SetFillColor(const CColorValue& value, std::string_view) override {
        const CColorSpace* space = GetState().fill.space;
        look.color = !space || space->IsDevice() ? value : space->ConvertColor(value, TPixelFormat::RGB);
    }
};

std::shared_ptr<const CLook> ReadLook(CDocument& document, std::string_view operators) {
    if (!document.GetDrawingBudget().Take(operators.size())) return std::make_shared<const CLook>();
    CDAParser parser(document, operators);
    CParserContext context(document, document.GetAcroForm()["DR"]);
    (void)parser.Parse(context);
    return std::make_shared<const CLook>(std::move(parser.look));
}

// A font that the form has already. Readers show a field's text with it, too.
class CFormFont final : public ITextFont {
public:
    explicit CFormFont(CFont& font) : m_font(font) {}

    [[nodiscard]] CObjectPtr GetObject() const override { return m_font.GetObject(); }
    [[nodiscard]] bool IsVertical() const override { return m_font.IsVertical(); }
    [[nodiscard]] int FindCode(char16_t character) const override {
        const IToUnicode* unicode = m_font.GetToUnicode();
        if (unicode && unicode->HasUnicode())
            if (const auto code = unicode->GetCode(character)) return *code;
        const CEncoding* encoding = m_font.GetEncoding();
        return encoding && encoding->HasUnicode() ? encoding->FindCode(character).value_or(-1) : -1;
    }
    [[nodiscard]] int FindProgramCode(char16_t code) const override { return code; }
    [[nodiscard]] std::optional<std::uint32_t> GetGlyph(int code) const override {
        const auto index = static_cast<std::size_t>(code);
        if (m_font.IsEmbedded()) {
            const std::span<const std::uint16_t> glyphs = m_font.GetGlyphMap();
            if (index >= glyphs.size() || glyphs[index] == kNoGlyph) return std::nullopt;
            // Subsets keep the places of glyphs that they have lost.
            const bool isBlank = m_font.GetUnicode(static_cast<std::uint32_t>(code)) <= u' ';
            return isBlank || m_font.GetProgram()->HasOutline(glyphs[index]) ? glyphs[index] : 0;
        }
        // What other readers put in its place has the characters of the standard fonts, at least.
        const std::span<const std::string_view> names = m_font.GetGlyphNames();
        if (index >= names.size() || !m_font.GetStandardFontSubstitute().GetWidth(names[index]))
            return std::nullopt;
        return code;
    }
    [[nodiscard]] double GetWidth(int code) const override {
        return m_font.GetWidth(static_cast<std::uint32_t>(code)) * m_font.GetGlyphScale();
    }
    [[nodiscard]] std::string GetBytes(int code) const override {
        const CEncoding* encoding = m_font.GetEncoding();
        return encoding ? encoding->GetBytes(static_cast<std::uint16_t>(code)) : std::string();
    }
    void MarkUsed(int code) override { m_font.MarkUsedCode(static_cast<std::uint32_t>(code)); }

private:
    CFont& m_font;
};

const CStandardFont& FindStandardFont(const CLook& look) {
    if (look.font) return look.font->GetStandardFontSubstitute();
    if (const CStandardFont* font = FindStandardFontByShortName(look.fontName)) return *font;
    return GetStandardFontSubstitute(ConvertToUnicode(look.fontName), 0);
}

bool CanShow(const ITextFont& font, std::u16string_view text) {
    return !font.IsVertical() && std::ranges::all_of(text, [&](char16_t character) {
        if (character == u'\n') return true;
        const int code = font.FindCode(character);
        return code > 0 && font.GetGlyph(code).value_or(0) != 0 && !font.GetBytes(code).empty();
    });
}

} // namespace

CDefaultAppearance::CDefaultAppearance(CDocument& document, const CObjectPtr& operators)
    : m_document(document) {
    const auto look = document.GetFonts().GetSharedParts().Get<CLook>(
        operators, [&] { return ReadLook(document, operators.GetString().GetBytes()); });
    m_fontSize = look->fontSize;
    m_color = look->color;
    m_standardFont = &FindStandardFont(*look);
    if (look->font) m_font = std::make_unique<CFormFont>(*look->font);
}

ITextFont* CDefaultAppearance::FindFont(std::u16string_view text) {
    if (!CFieldText::CanLayOut(text)) return nullptr;
    if (m_font && CanShow(*m_font, text)) return m_font.get();
    ITextFont& font =
        m_document.CreateStandardFont(*m_standardFont, m_standardFont->IsSymbolic() ? "" : "PDFDocEncoding");
    return CanShow(font, text) ? &font : nullptr;
}

} // namespace PDF
