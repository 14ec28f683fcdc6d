#include "pdf/fonts/fontbuilder.h"

#include "pdf/core/values.h"
#include "pdf/fonts/tounicode.h"
#include "pdf/fonts/widthobjects.h"

#include <algorithm>
#include <unordered_map>

namespace PDF {
namespace {

constexpr std::size_t kSimpleCodes = 256;
constexpr int kFirstCode = 32; // those below it show nothing

int Round(double width) {
    return static_cast<int>(std::clamp(width, -32768.0, 32767.0) + 0.5);
}

class CBuiltFont final : public ITextFont {
public:
    CBuiltFont(CObjectPtr object, std::size_t codes, int codeLength)
        : m_object(std::move(object)), m_codes(codes), m_codeLength(codeLength) {}

    void SetCode(std::size_t code, std::uint32_t glyph, double width) {
        m_codes[code] = {glyph, width / 1000};
    }
    // Of several codes for a character the first one counts.
    void AddCharacter(char16_t character, std::size_t code) {
        if (character != 0 && m_codes[code].glyph != 0)
            m_characters.emplace(character, static_cast<int>(code));
    }

    [[nodiscard]] CObjectPtr GetObject() const override { return m_object; }
    [[nodiscard]] bool IsVertical() const override { return false; }
    [[nodiscard]] int FindCode(char16_t character) const override {
        if (const auto found = m_characters.find(character); found != m_characters.end())
            return found->second;
        // Those that look like others and have no place in most encodings.
        if (character == u'\u00A0') return FindCode(u' ');
        return character == u'\u00AD' ? FindCode(u'-') : -1;
    }
    [[nodiscard]] int FindProgramCode(char16_t code) const override {
        return code < m_codes.size() ? code : -1;
    }
    [[nodiscard]] std::optional<std::uint32_t> GetGlyph(int code) const override {
        if (code < 0 || static_cast<std::size_t>(code) >= m_codes.size()) return std::nullopt;
        return m_codes[static_cast<std::size_t>(code)].glyph;
    }
    [[nodiscard]] double GetWidth(int code) const override {
        return GetGlyph(code) ? m_codes[static_cast<std::size_t>(code)].width : 0;
    }
    [[nodiscard]] std::string GetBytes(int code) const override {
        if (!GetGlyph(code)) return {};
        std::string bytes(1, static_cast<char>(code));
        return m_codeLength == 1 ? bytes : static_cast<char>(code >> 8) + bytes;
    }
    void MarkUsed(int) override {} // there is no program to subset

private:
    struct CCode {
        std::uint32_t glyph = 0;
        double width = 0;
    };
    CObjectPtr m_object;
    std::vector<CCode> m_codes;
    int m_codeLength;
    std::unordered_map<char16_t, int> m_characters;
};

// What an encoding has in other places than WinAnsiEncoding (ISO 32000-1, 9.6.6).
CObjectPtr MakeEncoding(const CEncoding& encoding) {
    const std::string_view name = encoding.GetName();
    if (name == "WinAnsiEncoding" || name == "MacRomanEncoding") return Make<CNameObject>(name);
    const CObjectPtr dictionary = Make<CDictionaryObject>();
    dictionary.AddEntry("Type", Make<CNameObject>("Encoding"));
    dictionary.AddEntry("Differences", ListDifferences(encoding.GetGlyphNames(), GlyphEncoding::WinAnsi));
    dictionary.AddEntry("BaseEncoding", Make<CNameObject>("WinAnsiEncoding"));
    return dictionary;
}

// Writes the dictionaries of one installed font.
class CInstalledFontBuilder {
public:
    CInstalledFontBuilder(CFile& file, const CFontProgram& program)
        : m_file(file), m_program(program), m_name(program.GetFontName()), m_metrics(program.GetMetrics()),
          m_widths(program.GetWidths()), m_unicodes(program.GetUnicodes()) {
        m_widths.resize(program.GetGlyphCount());
        m_unicodes.resize(program.GetGlyphCount());
        const double largest = m_widths.empty() ? 0 : *std::ranges::max_element(m_widths);
        m_largestWidth = Round(largest);
        m_defaultWidth = m_metrics.flags & kFixedPitch ? static_cast<int>(largest) : GetWidth(0);
    }

    std::unique_ptr<ITextFont> BuildComposite(std::string_view encodingName) {
        const CObjectPtr info = m_file.NewObject();
        info.AddEntry("Registry", Make<CStringObject>("Adobe"));
        info.AddEntry("Ordering", Make<CStringObject>("Identity"));
        info.AddEntry("Supplement", Make<CIntegerObject>(0));

        const bool isTrueType = m_program.GetOutlineFormat() == OutlineFormat::TrueType;
        const CObjectPtr descendant = MakeFont(isTrueType ? "CIDFontType2" : "CIDFontType0", m_name);
        descendant.AddEntry("CIDSystemInfo", info);
        descendant.AddEntry("FontDescriptor", MakeDescriptor());
        descendant.AddEntry("DW", Make<CIntegerObject>(m_defaultWidth));
        descendant.AddEntry("W", ListUnusualWidths());

        const std::u16string suffix(encodingName.begin(), encodingName.end());
        const CObjectPtr font = MakeFont("Type0", m_name + u'-' + suffix);
        font.AddEntry("Encoding", Make<CNameObject>(encodingName));
        const CObjectPtr descendants = Make<CArrayObject>();
        descendants.Add(descendant);
        font.AddEntry("DescendantFonts", descendants);
        font.AddEntry("ToUnicode", MakeToUnicode(encodingName));

        auto built = std::make_unique<CBuiltFont>(font, m_widths.size(), 2);
        for (std::size_t glyph = 0; glyph < m_widths.size(); ++glyph) {
            built->SetCode(glyph, static_cast<std::uint32_t>(glyph), GetWidth(glyph));
            built->AddCharacter(m_unicodes[glyph], glyph);
        }
        // Further characters that share a glyph with the one that it is known by.
        for (const CCharacterRange& range : m_program.GetCharacterRanges())
            for (std::uint32_t i = 0; i <= static_cast<std::uint32_t>(range.last - range.first); ++i)
                built->AddCharacter(static_cast<char16_t>(range.first + i), range.glyph + i);
        return built;
    }

    std::unique_ptr<ITextFont> BuildSimple(std::string_view encodingName) {
        const bool isTrueType = m_program.GetOutlineFormat() == OutlineFormat::TrueType;
        const CObjectPtr font = MakeFont(isTrueType ? "TrueType" : "Type1", m_name);
        font.AddEntry("FontDescriptor", MakeDescriptor());
        const bool isSymbolic = (m_metrics.flags & kSymbolic) != 0;
        const auto encoding = isSymbolic ? nullptr : CEncoding::Create(encodingName);
        if (encoding) font.AddEntry("Encoding", MakeEncoding(*encoding));

        std::vector<std::uint16_t> glyphs = m_program.GetCodeGlyphMap(
            kSimpleCodes, isSymbolic,
            encoding ? encoding->GetGlyphNames() : std::span<const std::string_view>());
        glyphs.resize(kSimpleCodes, kNoGlyph);
        std::vector<char16_t> characters(kSimpleCodes);
        if (encoding) encoding->GetUnicodes(characters);
        // Glyphs without names.
        for (const CCharacterRange& range : m_program.GetCharacterRanges())
            for (std::size_t code = kFirstCode; code < kSimpleCodes; ++code)
                if (glyphs[code] == kNoGlyph && characters[code] >= range.first &&
                    characters[code] <= range.last)
                    glyphs[code] = static_cast<std::uint16_t>(range.glyph + (characters[code] - range.first));

        auto built = std::make_unique<CBuiltFont>(font, kSimpleCodes, 1);
        const CObjectPtr widths = Make<CArrayObject>();
        for (std::size_t code = kFirstCode; code < kSimpleCodes; ++code) {
            const std::size_t glyph = glyphs[code] < m_widths.size() ? glyphs[code] : 0;
            widths.Add(Make<CIntegerObject>(GetWidth(glyph)));
            built->SetCode(code, static_cast<std::uint32_t>(glyph), GetWidth(glyph));
            built->AddCharacter(encoding ? characters[code] : m_unicodes[glyph], code);
        }
        font.AddEntry("FirstChar", Make<CIntegerObject>(kFirstCode));
        font.AddEntry("LastChar", Make<CIntegerObject>(kSimpleCodes - 1));
        font.AddEntry("Widths", widths);
        return built;
    }

private:
    [[nodiscard]] int GetWidth(std::size_t glyph) const {
        return glyph < m_widths.size() ? Round(m_widths[glyph]) : 0;
    }

    CObjectPtr MakeFont(std::string_view subtype, std::u16string_view name) {
        const CObjectPtr font = m_file.NewObject();
        font.AddEntry("Type", Make<CNameObject>("Font"));
        font.AddEntry("Subtype", Make<CNameObject>(subtype));
        font.AddEntry("BaseFont", Make<CNameObject>(name));
        return font;
    }

    CObjectPtr MakeDescriptor() {
        const CObjectPtr descriptor = m_file.NewObject();
        const auto addReal = [&](std::string_view key, double value) {
            descriptor.AddEntry(key, Make<CRealObject>(value));
        };
        const auto addKnown = [&](std::string_view key, double value) {
            if (value != 0) addReal(key, value);
        };
        const BSE::CRect& box = m_metrics.box;
        descriptor.AddEntry("Type", Make<CNameObject>("FontDescriptor"));
        descriptor.AddEntry("FontName", Make<CNameObject>(m_name));
        descriptor.AddEntry("FontWeight", Make<CIntegerObject>(m_metrics.weight));
        descriptor.AddEntry("Flags", Make<CIntegerObject>(static_cast<int>(m_metrics.flags)));
        descriptor.AddEntry("FontBBox", CRect(box.x1, box.y1, box.x2, box.y2).ToObject());
        addReal("ItalicAngle", m_metrics.italicAngle);
        addReal("Ascent", m_metrics.ascent);
        addReal("Descent", m_metrics.descent);
        addKnown("Leading", m_metrics.leading);
        addReal("CapHeight", m_metrics.capHeight);
        addKnown("XHeight", m_metrics.xHeight);
        addReal("StemV", m_metrics.stemV);
        addKnown("StemH", m_metrics.stemH);
        descriptor.AddEntry("MaxWidth", Make<CIntegerObject>(m_largestWidth));
        descriptor.AddEntry("MissingWidth", Make<CIntegerObject>(m_defaultWidth));
        return descriptor;
    }

    [[nodiscard]] CObjectPtr ListUnusualWidths() const {
        std::vector<std::optional<double>> widths(m_widths.size());
        for (std::size_t glyph = 0; glyph < widths.size(); ++glyph)
            if (GetWidth(glyph) != m_defaultWidth) widths[glyph] = GetWidth(glyph);
        return MakeCIDWidths(widths);
    }

    CObjectPtr MakeToUnicode(std::string_view encodingName) {
        const CCMapEncoding encoding(encodingName);
        CToUnicode map(encoding);
        for (std::size_t glyph = 0; glyph < m_unicodes.size(); ++glyph) {
            const auto code = static_cast<std::uint16_t>(glyph);
            if (m_unicodes[glyph] != 0) map.AddRange(code, code, std::u16string_view(&m_unicodes[glyph], 1));
        }
        map.Normalize();
        const std::string text =
            WriteToUnicode(map, encoding, m_name, {}, static_cast<std::uint32_t>(m_unicodes.size()));
        return m_file.NewStream(text);
    }

    CFile& m_file;
    const CFontProgram& m_program;
    std::u16string m_name;
    CFontMetrics m_metrics;
    std::vector<double> m_widths;
    std::vector<char16_t> m_unicodes;
    int m_largestWidth = 0;
    int m_defaultWidth = 0;
};

} // namespace

std::unique_ptr<ITextFont> MakeStandardFont(CFile& file, const CStandardFont& font,
                                            std::string_view encodingName) {
    const CObjectPtr dictionary = file.NewObject();
    dictionary.AddEntry("Type", Make<CNameObject>("Font"));
    dictionary.AddEntry("Subtype", Make<CNameObject>("Type1"));
    dictionary.AddEntry("BaseFont", Make<CNameObject>(font.name));
    const auto named = encodingName.empty() ? nullptr : CEncoding::Create(encodingName);
    if (named) dictionary.AddEntry("Encoding", MakeEncoding(*named));

    const CEncoding& encoding =
        named ? *named : static_cast<const CEncoding&>(CSimpleEncoding::GetShared(font.encoding));
    std::vector<char16_t> characters(kSimpleCodes);
    encoding.GetUnicodes(characters);
    auto built = std::make_unique<CBuiltFont>(dictionary, kSimpleCodes, 1);
    for (std::size_t code = 1; code < kSimpleCodes; ++code) {
        const auto glyph = FindGlyphName(encoding.GetGlyphName(static_cast<std::uint8_t>(code)));
        const auto width = glyph ? font.GetWidth(*glyph) : std::nullopt;
        if (!width) continue;
        built->SetCode(code, *glyph, *width);
        built->AddCharacter(characters[code], code);
    }
    return built;
}

std::unique_ptr<ITextFont> MakeInstalledFont(CFile& file, const CFontProgram& program,
                                             std::string_view encoding) {
    CInstalledFontBuilder builder(file, program);
    if (encoding != "Identity-H") return builder.BuildSimple(encoding);
    return program.GetOutlineFormat() == OutlineFormat::Type1 ? builder.BuildSimple("WinAnsiEncoding")
                                                              : builder.BuildComposite(encoding);
}

} // namespace PDF
