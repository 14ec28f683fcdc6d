/*
 * Reads the operators of a default appearance for their font, size and colour, and finds a font
 * that can show a given text. The operators run through a content parser, and the result is shared
 * by all that refer to the same string object. FindFont then tries the form's own font, a standard
 * font and the installed ones, in this order, and CanShow has to accept each candidate for the
 * whole text. Answers about the form's fonts are kept for the document, and costly searches are
 * paid from its drawing budget, so a font may also be turned down because the budget is used up.
 */
#include "pdf/annotations/defaultappearance.h"

#include "base/streams/memory.h"
#include "base/unicode.h"
#include "common/bytes.h"
#include "fonts/programs/installedfontcollection.h"
#include "pdf/annotations/fieldtext.h"
#include "pdf/content/contentparser.h"
#include "pdf/core/library.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <span>

namespace PDF {
namespace {

BSE::CByteStreamPtr MakeStream(std::string_view text) {
    return BSE::MakeObject<BSE::CMemoryStream>(common::ToBytes(text));
}

// What the operators say in the end.
struct CLook {
    double fontSize = 0;
    CFont* font = nullptr;
    const CStandardFont* standardFont = nullptr; // for a name that the form has no font for
    CColorValue color{0};
};

// Lets the general parser do the work and only listens for fonts and fill colours. A later
// operator overwrites what an earlier one has set, so the last one counts.
class CDAParser final : public CContentParser {
public:
    CDAParser(CDocument& document, std::string_view operators)
        : CContentParser(document, MakeStream(operators), {}, 0) {}

    CLook look;
    std::string fontName;

private:
    void SetFont(std::string_view name, double size) override {
        fontName = name;
        look.fontSize = size;
        // The parser has a stand-in for fonts that are missing.
        look.font = GetContext().resources.GetResource("Font", name) ? GetState().font : nullptr;
    }
    void SetFillColor(const CColorValue& value, std::string_view) override {
        // Device colours keep their number of components, and so does a colour without a known
        // space. Others are converted to RGB, since CColorValue doesn't carry its space along.
        const CColorSpace* space = GetState().fill.space;
        look.color = !space || space->IsDevice() ? value : space->ConvertColor(value, TPixelFormat::RGB);
    }
};

const CStandardFont& FindSubstitute(const std::string& fontName) {
    // An exact short name goes first. The substitute found by the general rules is a reference, so
    // there is a standard font for whatever name was given.
    if (const CStandardFont* font = FindStandardFontByShortName(fontName)) return *font;
    return GetStandardFontSubstitute(ConvertToUnicode(fontName), 0);
}

std::shared_ptr<const CLook> ReadLook(CDocument& document, std::string_view operators) {
    // When Take refuses, the given operators aren't parsed.
    CDAParser parser(document, document.GetDrawingBudget().Take(operators.size()) ? operators : "");
    CParserContext context(document, document.GetAcroForm()["DR"]);
    (void)parser.Parse(context);
    // Set whether or not the form has the font. The constructor of CDefaultAppearance replaces it
    // with the font's own substitute if there is one.
    parser.look.standardFont = &FindSubstitute(parser.fontName);
    return std::make_shared<const CLook>(parser.look);
}

// What has been found out about a font, for all texts of the document: each answer may take a search through
// all its codes.
struct CKnownOfFont {
    const CStandardFont& substitute;
    // The maps are mutable because the object is shared as a constant one and filled as questions
    // come up. Here -1 stands for a character without a code, or one whose search the budget
    // didn't allow.
    mutable std::map<char16_t, int> codes = {};
    mutable std::map<int, std::optional<std::uint32_t>> glyphs = {};
    mutable std::map<int, std::string> bytes = {};
};

// A font that the form has already. Readers show a field's text with it, too.
class CFormFont final : public ITextFont {
public:
    // Objects made for the same font of a document share m_known, so what one has searched for the
    // others find at once. The address of the font tells the entries under the catalog apart.
    CFormFont(CDocument& document, CFont& font) : m_font(font), m_budget(document.GetDrawingBudget()) {
        const auto make = [&] {
            return std::make_shared<const CKnownOfFont>(CKnownOfFont{font.GetStandardFontSubstitute()});
        };
        // Not every font is an object of its own.
        m_known = document.GetFonts().GetSharedParts().Get<CKnownOfFont>(
            document.GetCatalog(), make, reinterpret_cast<std::uintptr_t>(&font));
    }

    [[nodiscard]] const CStandardFont& GetSubstitute() const { return m_known->substitute; }
    [[nodiscard]] CObjectPtr GetObject() const override { return m_font.GetObject(); }
    [[nodiscard]] bool IsVertical() const override { return m_font.IsVertical(); }
    [[nodiscard]] int FindCode(char16_t character) const override {
        constexpr std::uint64_t kSearchCost = 200; // in bytes of the budget
        // The -1 is stored before the budget is asked. With 150 bytes left the search for a new
        // character is refused, and the -1 stays for later calls, too.
        const auto [code, isNew] = m_known->codes.try_emplace(character, -1);
        if (isNew && m_budget.Take(kSearchCost)) code->second = SearchCode(character);
        return code->second;
    }
    [[nodiscard]] int FindProgramCode(char16_t code) const override { return code; }
    [[nodiscard]] std::optional<std::uint32_t> GetGlyph(int code) const override {
        const auto [glyph, isNew] = m_known->glyphs.try_emplace(code);
        if (isNew) glyph->second = SearchGlyph(code);
        return glyph->second;
    }
    [[nodiscard]] double GetWidth(int code) const override {
        return m_font.GetWidth(static_cast<std::uint32_t>(code)) * m_font.GetGlyphScale();
    }
    [[nodiscard]] std::string GetBytes(int code) const override {
        // Without an encoding the bytes stay empty, which makes CanShow reject the code.
        const auto [bytes, isNew] = m_known->bytes.try_emplace(code);
        if (const CEncoding* encoding = m_font.GetEncoding(); isNew && encoding)
            bytes->second = encoding->GetBytes(static_cast<std::uint16_t>(code));
        return bytes->second;
    }
    void MarkUsed(int code) override { m_font.MarkUsedCode(static_cast<std::uint32_t>(code)); }

private:
    [[nodiscard]] int SearchCode(char16_t character) const {
        // The font's ToUnicode map is asked first. If it lacks the character, the encoding may
        // still know it, and -1 is left when neither does.
        const IToUnicode* unicode = m_font.GetToUnicode();
        if (unicode && unicode->HasUnicode())
            if (const auto code = unicode->GetCode(character)) return *code;
        const CEncoding* encoding = m_font.GetEncoding();
        return encoding && encoding->HasUnicode() ? encoding->FindCode(character).value_or(-1) : -1;
    }
    [[nodiscard]] std::optional<std::uint32_t> SearchGlyph(int code) const {
        // A negative code becomes a huge index here, so the checks of the size below catch it as
        // well.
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
        if (index >= names.size() || !GetSubstitute().GetWidth(names[index])) return std::nullopt;
        // There is no font program and so no glyph number. The code itself serves as a sign that
        // the character can be shown.
        return code;
    }

    CFont& m_font;
    common::Budget& m_budget;
    std::shared_ptr<const CKnownOfFont> m_known;
};

// What stands above, below or inside the letter in front of it. Programs place it as each font tells them.
bool HasMarks(std::u16string_view text) {
    constexpr std::pair<char16_t, char16_t> marks[] = {
        {0x0300, 0x036F}, {0x0483, 0x0489}, {0x0E31, 0x0E31}, {0x0E34, 0x0E3A}, {0x0E47, 0x0E4E},
        {0x0EB1, 0x0EB1}, {0x0EB4, 0x0EBC}, {0x0EC8, 0x0ECE}, {0x1100, 0x11FF}, {0x135D, 0x135F},
        {0x1DC0, 0x1DFF}, {0x20D0, 0x20FF}, {0x2CEF, 0x2CF1}, {0x2D7F, 0x2D7F}, {0x2DE0, 0x2DFF},
        {0x302A, 0x302F}, {0x3099, 0x309A}, {0xA66F, 0xA67D}, {0xA69E, 0xA69F}, {0xA6F0, 0xA6F1},
        {0xFE00, 0xFE2F},
    };
    return HasAnyOf(text, marks);
}

// True only if one font has the whole text. Line feeds are skipped, as they separate lines and
// aren't drawn. Code 0 is refused like -1, and the glyph is looked up only for codes above 0.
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
    // The string object is the key, so ReadLook runs for the first annotation that refers to it
    // and the others get the same look.
    const auto look = document.GetFonts().GetSharedParts().Get<CLook>(
        operators, [&] { return ReadLook(document, operators.GetString().GetBytes()); });
    m_fontSize = look->fontSize;
    m_color = look->color;
    m_standardFont = look->standardFont;
    if (!look->font) return;
    auto font = std::make_unique<CFormFont>(document, *look->font);
    m_standardFont = &font->GetSubstitute();
    m_font = std::move(font);
}

ITextFont* CDefaultAppearance::FindFont(std::u16string_view text) {
    // Comes before any font is tried, for these scripts fail in the layout and not for want of
    // glyphs.
    if (!CFieldText::CanLayOut(text)) return nullptr;
    if (m_font && CanShow(*m_font, text)) return m_font.get();
    ITextFont& font =
        m_document.CreateStandardFont(*m_standardFont, m_standardFont->IsSymbolic() ? "" : "PDFDocEncoding");
    return CanShow(font, text) ? &font : FindInstalledFont(text);
}

ITextFont* CDefaultAppearance::FindInstalledFont(std::u16string_view text) {
    constexpr std::uint64_t kSearchCost = 64; // in bytes of the budget, for each character
    if (m_standardFont->IsSymbolic() || HasMarks(text)) return nullptr;
    // Those that fewest fonts have stand in front.
    std::set<char16_t, std::greater<>> characters(text.begin(), text.end());
    // The set has removed duplicates already, and a line feed needs no glyph. "abba\n" leaves b
    // and a, which cost 2 * 64 = 128 bytes of the budget.
    characters.erase(u'\n');
    if (!m_document.GetDrawingBudget().Take(kSearchCost * characters.size())) return nullptr;
    const auto collection = CLibrary::GetLibrary().GetInstalledFontCollection();
    if (!collection) return nullptr;
    const std::u16string wanted(characters.begin(), characters.end());
    using TFonts = CInstalledFontCollection;
    // The substitutes for the standard font are all tried before fonts that are merely similar.
    // The collection's choice is just a proposal: the font made from it may be null, or may fail
    // CanShow.
    for (const auto find : {&TFonts::FindSubstitutes, &TFonts::FindSimilarFonts}) {
        for (const CInstalledFont* installed : (*collection.*find)(wanted, *m_standardFont)) {
            ITextFont* font = m_document.CreateFont(*installed, "Identity-H");
            if (font && CanShow(*font, text)) return font;
        }
    }
    return nullptr;
}

} // namespace PDF
