/*
 * Makes the two kinds of fonts that new text is written with: standard ones, which need just a
 * dictionary, and installed ones, whose program goes into the file. CInstalledFontBuilder reads
 * names, widths and characters from a program, writes the dictionaries and hands the program over
 * to a CEmbeddedFont. Text is then written by turning characters into codes with FindCode and
 * codes into bytes with GetBytes, and MarkUsed notes what was shown. Finish comes last: it cuts
 * the program down to the marked glyphs, embeds it and completes the dictionaries, so marks that
 * are to count must come before it.
 */
#include "pdf/fonts/fontbuilder.h"

#include "pdf/core/values.h"
#include "pdf/fonts/fontdescriptor.h"
#include "pdf/fonts/tounicode.h"
#include "pdf/fonts/widthobjects.h"

#include <algorithm>
#include <unordered_map>

namespace PDF {
namespace {

constexpr std::size_t kSimpleCodes = 256;
constexpr int kFirstCode = 32; // those below it show nothing

// Rounds widths from zero up to the nearest integer: 499.5 becomes 500 and 499.4 becomes 499. The
// limits come first because converting a double that an int can't hold is undefined; 40000 gives
// 32767.
int Round(double width) {
    return static_cast<int>(std::clamp(width, -32768.0, 32767.0) + 0.5);
}

// A table from codes to glyphs and widths, and a map from characters back to codes. On its own it
// serves fonts without a program.
class CBuiltFont : public ITextFont {
public:
    CBuiltFont(CObjectPtr object, std::size_t codes, int codeLength)
        : m_object(std::move(object)), m_codes(codes), m_codeLength(codeLength) {}

    // Widths arrive in thousandths of the font size and are kept as fractions of it, so 556
    // becomes 0.556. The code has to be below the count given to the constructor.
    void SetCode(std::size_t code, std::uint32_t glyph, double width) {
        m_codes[code] = {glyph, width / 1000};
    }
    // Of several codes for a character the first one counts.
    void AddCharacter(char16_t character, std::size_t code) {
        // Needs SetCode for this code first: until then its glyph is 0, the sign for missing
        // glyphs, and the character is dropped. So a character that would only show that sign gets
        // no code.
        if (character != 0 && m_codes[code].glyph != 0)
            m_characters.emplace(character, static_cast<int>(code));
    }

    [[nodiscard]] CObjectPtr GetObject() const override { return m_object; }
    [[nodiscard]] bool IsVertical() const override { return false; }
    // Exact entries go first, so a font with its own no-break space uses it. The calls for the
    // space and the hyphen are virtual and reach an override, which notes the plain character as
    // the text of the code. They go one level deep, since neither substitute has a substitute
    // itself. -1 means that there is no code.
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
    // Null is for codes outside the table, while 0 is an answer: the code exists but shows the
    // sign for missing glyphs.
    [[nodiscard]] std::optional<std::uint32_t> GetGlyph(int code) const override {
        if (code < 0 || static_cast<std::size_t>(code) >= m_codes.size()) return std::nullopt;
        return m_codes[static_cast<std::size_t>(code)].glyph;
    }
    [[nodiscard]] double GetWidth(int code) const override {
        // GetGlyph serves as the range check. An optional that holds 0 is still true, so codes
        // that show the sign for missing glyphs keep the width that SetCode gave them.
        return GetGlyph(code) ? m_codes[static_cast<std::size_t>(code)].width : 0;
    }
    [[nodiscard]] std::string GetBytes(int code) const override {
        if (!GetGlyph(code)) return {};
        std::string bytes(1, static_cast<char>(code));
        // Two-byte codes go out with the high byte first, as Identity-H reads them: code 0x0141
        // gives the bytes 01 and 41.
        return m_codeLength == 1 ? bytes : static_cast<char>(code >> 8) + bytes;
    }
    void MarkUsed(int) override {} // there is no program to subset

protected:
    struct CCode {
        std::uint32_t glyph = 0;
        double width = 0;
    };
    CObjectPtr m_object;
    // Indexed by code. Entries that SetCode hasn't filled keep glyph 0 and width 0.
    std::vector<CCode> m_codes;
    int m_codeLength;

private:
    std::unordered_map<char16_t, int> m_characters;
};

// Embeds the glyphs of a program that its text has shown.
class CEmbeddedFont final : public CBuiltFont {
public:
    CEmbeddedFont(CFile& file, CObjectPtr object, std::size_t codes, int codeLength,
                  std::unique_ptr<CFontProgram> program)
        : CBuiltFont(std::move(object), codes, codeLength), m_file(file), m_program(file.NewObject()),
          m_shown(codes), m_isUsed(codes) {
        // SetProgram also marks the file as loaded, so that GetProgram doesn't try to decode a
        // stream that hasn't been written yet.
        m_program.SetProgram(std::move(program));
    }

    // Several characters may share a glyph, whose text is the first one that was asked for.
    [[nodiscard]] int FindCode(char16_t character) const override {
        // For U+00A0 the base class may come back here for the space. That inner call has then
        // filled the entry, and the space stays the text of this code.
        const int code = CBuiltFont::FindCode(character);
        if (code < 0 || m_shown[static_cast<std::size_t>(code)].character != 0) return code;
        const auto glyph = static_cast<std::uint16_t>(m_codes[static_cast<std::size_t>(code)].glyph);
        // The outline is looked up at the first question for a code, so glyphs that nobody asks
        // for cost nothing. A letter without an outline is noted as unsound, but characters that
        // are blank by nature pass.
        m_shown[static_cast<std::size_t>(code)] = {character,
                                                   IsBlank(character) || GetProgram().HasOutline(glyph)};
        return code;
    }
    // Some fonts have blank glyphs for what they can't show, and some are damaged.
    [[nodiscard]] std::optional<std::uint32_t> GetGlyph(int code) const override {
        const auto glyph = CBuiltFont::GetGlyph(code);
        // Glyph 0 takes the place of an unsound one, so the caller sees that the character can't
        // be shown. m_shown is as long as m_codes, so a glyph that isn't null proves that the
        // index fits.
        return glyph && !m_shown[static_cast<std::size_t>(code)].isSound ? 0 : glyph;
    }
    // The code must be one for which GetGlyph isn't null. Finish takes glyphs, widths and the text
    // map from these marks.
    void MarkUsed(int code) override { m_isUsed[static_cast<std::size_t>(code)] = true; }

    // The order matters: glyphs are marked before Subset, the name is set before Write stores the
    // program, and GetProgramKey reads the Subtype that Write leaves. When Write fails, the font's
    // dictionaries stay as they were built.
    [[nodiscard]] bool Finish() override {
        const bool isComposite = m_codeLength > 1;
        const unsigned use = isComposite ? kUsedByComposite : kUsedBySimple | kUsedBySymbolic;
        std::u16string name = GetProgram().GetFontName();
        MarkGlyphs();
        (void)m_program.Subset(use); // unless all its glyphs are needed
        GetProgram().Optimize(use);
        const CObjectPtr descendant = m_object["DescendantFonts"][0];
        const CObjectPtr descriptor = (isComposite ? descendant : m_object)["FontDescriptor"];
        // PDF marks a subset by a tag before the name, such as ABCDEF+Name. The program and the
        // descriptor get the same string.
        name = GetProgram().GetSubsetTag() + u'+' + name;
        GetProgram().SetFontName(name);
        if (!m_program.Write()) return false;

        descriptor.AddEntry("FontName", Make<CNameObject>(name));
        descriptor.AddEntry(GetProgramKey(), m_program.GetObject());
        // A composite font is named after its descendant with the encoding behind it, as in
        // ABCDEF+Name-Identity-H.
        m_object.AddEntry("BaseFont", Make<CNameObject>(isComposite ? name + u"-Identity-H" : name));
        if (!isComposite) return true;
        descendant.AddEntry("BaseFont", Make<CNameObject>(name));
        descendant.AddEntry("W", ListUnusualWidths(descendant["DW"].GetInteger()));
        m_object.AddEntry("ToUnicode", MakeToUnicode(name));
        return true;
    }

private:
    // What FindCode has learned about a code. A character of 0 means that nobody has asked for it
    // yet, and such a code counts as sound.
    struct CShown {
        char16_t character = 0;
        bool isSound = true;
    };

    // Besides control characters and single spaces this covers U+2000 to U+200F, which holds
    // spaces of various widths, zero-width characters and direction marks. An empty glyph is right
    // for them and no sign of damage.
    [[nodiscard]] static bool IsBlank(char16_t character) {
        return character <= u' ' || character == u'\u00A0' || character == u'\u3000' ||
               (character >= u'\u2000' && character <= u'\u200F');
    }
    [[nodiscard]] CFontProgram& GetProgram() const { return *m_program.GetProgram(); }

    // Readers take the codes of simple fonts as they are where names lead nowhere.
    void MarkGlyphs() {
        // The reference leads into the program itself, so the marks are there when Subset runs.
        std::vector<bool>& glyphs = GetProgram().GetUsedGlyphs();
        const auto encoded = GetProgram().GetEncodedGlyphs();
        for (std::size_t code = 0; code < m_isUsed.size(); ++code) {
            if (!m_isUsed[code]) continue;
            // The glyph comes from m_codes and not from GetGlyph, so an unsound one is kept under
            // its own number.
            glyphs[m_codes[code].glyph] = true;
            // The program's own encoding may lead the code to another glyph, which is then kept as
            // well. Numbers past the last glyph are passed over.
            if (m_codeLength == 1 && encoded[code] < glyphs.size()) glyphs[encoded[code]] = true;
        }
    }

    [[nodiscard]] std::string_view GetProgramKey() const {
        // Needs Write to have run, since that sets or removes Subtype. A stream with a Subtype
        // belongs under FontFile3; without one the outline format decides.
        if (m_program.GetObject()["Subtype"]) return "FontFile3";
        return GetProgram().GetOutlineFormat() == OutlineFormat::TrueType ? "FontFile2" : "FontFile";
    }

    // Turns the stored fractions back into thousandths and lists them for used codes where they
    // differ from DW, which readers assume for the rest. With a DW of 1000, a used code of width
    // 0.5 is listed with 500, and one of width 1 stays out. Round also evens out what dividing and
    // multiplying has lost.
    [[nodiscard]] CObjectPtr ListUnusualWidths(int usualWidth) const {
        std::vector<std::optional<double>> widths(m_codes.size());
        for (std::size_t code = 0; code < widths.size(); ++code)
            if (const int width = Round(m_codes[code].width * 1000); m_isUsed[code] && width != usualWidth)
                widths[code] = width;
        return MakeCIDWidths(widths);
    }

    // Gives used codes the character that FindCode noted, so that text can be searched and copied.
    // A code that was marked without passing through FindCode has 0 there.
    [[nodiscard]] CObjectPtr MakeToUnicode(std::u16string_view name) const {
        const CCMapEncoding encoding("Identity-H");
        CToUnicode map(encoding);
        for (std::size_t code = 0; code < m_isUsed.size(); ++code)
            if (m_isUsed[code]) map.SetUnicode(static_cast<std::uint16_t>(code), m_shown[code].character);
        return m_file.NewStream(WriteToUnicode(map, encoding, name, m_isUsed));
    }

    CFile& m_file;
    // Mutable because CFontFile::GetProgram isn't const, as it loads on demand.
    mutable CFontFile m_program;
    mutable std::vector<CShown> m_shown; // by code, as far as somebody has asked
    std::vector<bool> m_isUsed;
};

// What an encoding has in other places than WinAnsiEncoding (ISO 32000-1, 9.6.6).
CObjectPtr MakeEncoding(const CEncoding& encoding) {
    const std::string_view name = encoding.GetName();
    if (name == "WinAnsiEncoding" || name == "MacRomanEncoding") return Make<CNameObject>(name);
    const CObjectPtr dictionary = Make<CDictionaryObject>();
    dictionary.AddEntry("Type", Make<CNameObject>("Encoding"));
    dictionary.AddEntry("Differences", ListDifferences(encoding.GetGlyphNames(), GlyphEncoding::WinAnsi));
    // Differences count from this base, so it has to be the encoding that ListDifferences compared
    // with.
    dictionary.AddEntry("BaseEncoding", Make<CNameObject>("WinAnsiEncoding"));
    return dictionary;
}

// Writes the dictionaries of one installed font.
class CInstalledFontBuilder {
public:
    // The lists are read before ConvertToCFF may replace the program, and kept here because the
    // Build methods still need them after moving the program into the font. m_program has to be
    // declared before the members that are read from it, as members are initialized in that order.
    CInstalledFontBuilder(CFile& file, std::unique_ptr<CFontProgram> program)
        : m_file(file), m_program(std::move(program)), m_name(m_program->GetFontName()),
          m_metrics(m_program->GetMetrics()), m_widths(m_program->GetWidths()),
          m_unicodes(m_program->GetUnicodes()), m_ranges(m_program->GetCharacterRanges()) {
        // Both lists get one entry for each glyph, so that a glyph number can index them. Added
        // entries are 0: no width, and no character that AddCharacter would take.
        m_widths.resize(m_program->GetGlyphCount());
        m_unicodes.resize(m_program->GetGlyphCount());
        // Not all readers understand outlines that are wrapped as OpenType.
        if (auto compact = m_program->ConvertToCFF()) m_program = std::move(compact);
        // For an empty list max_element returns the end, which can't be read.
        const double largest = m_widths.empty() ? 0 : *std::ranges::max_element(m_widths);
        m_largestWidth = Round(largest);
        m_defaultWidth = m_metrics.flags & kFixedPitch ? static_cast<int>(largest) : GetWidth(0);
    }

    // Damages in the sign for missing glyphs, which stays in any case, are the only ones that matter yet.
    [[nodiscard]] bool CanSubset() {
        // Has to run before the Build methods, since they move the program away.
        m_program->GetUsedGlyphs()[0] = true;
        return m_program->AddComponentGlyphs();
    }

    // Makes a Type0 font with one descendant, whose two-byte codes Identity-H takes as CIDs
    // unchanged. Programs without TrueType outlines must become CID-keyed first; if that fails,
    // null is returned before any object has been added to the file.
    std::unique_ptr<ITextFont> BuildComposite() {
        const bool isTrueType = m_program->GetOutlineFormat() == OutlineFormat::TrueType;
        if (!isTrueType && !m_program->MakeCIDKeyed()) return nullptr;
        const CObjectPtr info = m_file.NewObject();
        info.AddEntry("Registry", Make<CStringObject>("Adobe"));
        info.AddEntry("Ordering", Make<CStringObject>("Identity"));
        info.AddEntry("Supplement", Make<CIntegerObject>(0));

        const CObjectPtr descendant = MakeFont(isTrueType ? "CIDFontType2" : "CIDFontType0");
        descendant.AddEntry("CIDSystemInfo", info);
        descendant.AddEntry("FontDescriptor", MakeDescriptor());
        descendant.AddEntry("DW", Make<CIntegerObject>(m_defaultWidth));
        // Says that a CID is the number of its glyph. PDF has this entry for CIDFontType2 alone.
        if (isTrueType) descendant.AddEntry("CIDToGIDMap", Make<CNameObject>("Identity"));

        const CObjectPtr font = MakeFont("Type0");
        font.AddEntry("Encoding", Make<CNameObject>("Identity-H"));
        const CObjectPtr descendants = Make<CArrayObject>();
        descendants.Add(descendant);
        font.AddEntry("DescendantFonts", descendants);

        // Codes are the numbers of the glyphs, unless the program has others for them.
        const std::vector<std::uint16_t> codes =
            isTrueType ? std::vector<std::uint16_t>() : m_program->GetGlyphCodes();
        // Without a list, glyph 36 has code 36 and the bytes 00 24. With one, its code is
        // codes[36].
        const auto getCode = [&codes](std::size_t glyph) { return codes.empty() ? glyph : codes[glyph]; };
        // Codes may reach beyond the number of glyphs, so the program is asked for the size of the
        // table. This must happen before the next statement moves the program away.
        const std::size_t count = codes.empty() ? m_widths.size() : m_program->GetCodeCount({});
        auto built = std::make_unique<CEmbeddedFont>(m_file, font, count, 2, std::move(m_program));
        for (std::size_t glyph = 0; glyph < m_widths.size(); ++glyph) {
            built->SetCode(getCode(glyph), static_cast<std::uint32_t>(glyph), GetWidth(glyph));
            // Comes after SetCode, whose glyph it tests. A character that the ranges below name
            // again keeps the code from here. In a range glyphs count up with the characters: if
            // U+0041 has glyph 36, U+0042 has 37.
            built->AddCharacter(m_unicodes[glyph], getCode(glyph));
        }
        // Further characters that share a glyph with the one that it is known by.
        for (const CCharacterRange& range : m_ranges)
            for (std::uint32_t i = 0; i <= static_cast<std::uint32_t>(range.last - range.first); ++i)
                built->AddCharacter(static_cast<char16_t>(range.first + i), getCode(range.glyph + i));
        return built;
    }

    // Makes a font with one-byte codes. The glyph of a code comes from the program's map for the
    // encoding, else from the character ranges, and else it is glyph 0. Null for CID-keyed CFF
    // programs, whose glyphs have no names that an encoding could refer to.
    std::unique_ptr<ITextFont> BuildSimple(std::string_view encodingName) {
        if (m_program->GetOutlineFormat() == OutlineFormat::CFF && m_program->IsCIDKeyed()) return nullptr;
        const bool isTrueType = m_program->GetOutlineFormat() == OutlineFormat::TrueType;
        const CObjectPtr font = MakeFont(isTrueType ? "TrueType" : "Type1");
        font.AddEntry("FontDescriptor", MakeDescriptor());
        const bool isSymbolic = (m_metrics.flags & kSymbolic) != 0;
        // Without an encoding the dictionary gets no Encoding entry, and the characters come from
        // m_unicodes in the last loop.
        const auto encoding = isSymbolic ? nullptr : CEncoding::Create(encodingName);
        if (encoding) font.AddEntry("Encoding", MakeEncoding(*encoding));

        std::vector<std::uint16_t> glyphs = m_program->GetCodeGlyphMap(
            kSimpleCodes, isSymbolic,
            encoding ? encoding->GetGlyphNames() : std::span<const std::string_view>());
        glyphs.resize(kSimpleCodes, kNoGlyph);
        std::vector<char16_t> characters(kSimpleCodes);
        // These characters also find glyphs for codes that the map left out. In WinAnsiEncoding
        // code 233 is U+00E9, so a range that starts at U+00C0 with glyph 100 gives it glyph 100 +
        // 41 = 141.
        if (encoding) encoding->GetUnicodes(characters);
        // Glyphs without names.
        for (const CCharacterRange& range : m_ranges)
            for (std::size_t code = kFirstCode; code < kSimpleCodes; ++code)
                if (glyphs[code] == kNoGlyph && characters[code] >= range.first &&
                    characters[code] <= range.last)
                    glyphs[code] = static_cast<std::uint16_t>(range.glyph + (characters[code] - range.first));

        auto built = std::make_unique<CEmbeddedFont>(m_file, font, kSimpleCodes, 1, std::move(m_program));
        const CObjectPtr widths = Make<CArrayObject>();
        // The first entry of Widths belongs to FirstChar, so the loop must start with that code.
        // The 224 entries reach from 32 to 255.
        for (std::size_t code = kFirstCode; code < kSimpleCodes; ++code) {
            // Numbers past the last glyph become glyph 0. Its width is listed, but AddCharacter
            // drops the character, so FindCode doesn't offer the code.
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
    // Whole thousandths, so that the dictionaries and SetCode get the same number.
    [[nodiscard]] int GetWidth(std::size_t glyph) const {
        return glyph < m_widths.size() ? Round(m_widths[glyph]) : 0;
    }

    // BaseFont holds the plain name until Finish sets the tagged one.
    CObjectPtr MakeFont(std::string_view subtype) {
        const CObjectPtr font = m_file.NewObject();
        font.AddEntry("Type", Make<CNameObject>("Font"));
        font.AddEntry("Subtype", Make<CNameObject>(subtype));
        font.AddEntry("BaseFont", Make<CNameObject>(m_name));
        return font;
    }

    CObjectPtr MakeDescriptor() {
        const CObjectPtr descriptor = m_file.NewObject();
        const auto addReal = [&](std::string_view key, double value) {
            descriptor.AddEntry(key, Make<CRealObject>(value));
        };
        // Leading, XHeight and StemH are optional and 0 by default, so a zero would tell readers
        // nothing. The entries from addReal are written even when they are 0.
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
        // Readers take it for codes outside FirstChar to LastChar.
        descriptor.AddEntry("MissingWidth", Make<CIntegerObject>(m_defaultWidth));
        return descriptor;
    }

    CFile& m_file;
    // Null once a Build method has moved it into the font.
    std::unique_ptr<CFontProgram> m_program;
    std::u16string m_name;
    CFontMetrics m_metrics;
    std::vector<double> m_widths;
    std::vector<char16_t> m_unicodes;
    std::vector<CCharacterRange> m_ranges;
    int m_largestWidth = 0;
    int m_defaultWidth = 0;
};

} // namespace

// Codes find their glyphs and widths through the glyph names of the encoding. If no encoding is
// made from the name, the dictionary has no Encoding entry and the font's own encoding fills the
// table, which is what readers then use too.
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
        // A name that is unknown, or for which this font has no width, leaves the code with glyph
        // 0 and without a character.
        if (!width) continue;
        built->SetCode(code, *glyph, *width);
        built->AddCharacter(characters[code], code);
    }
    return built;
}

std::unique_ptr<ITextFont> MakeInstalledFont(CFile& file, std::unique_ptr<CFontProgram> program,
                                             std::string_view encoding) {
    // Asked before the program is moved, and before the builder may turn it into CFF, after which
    // its format would be another one.
    const bool isType1 = program->GetOutlineFormat() == OutlineFormat::Type1;
    CInstalledFontBuilder builder(file, std::move(program));
    // The builder has added nothing to the file up to here, so a refusal leaves no loose objects
    // behind.
    if (!builder.CanSubset()) return nullptr;
    if (encoding != "Identity-H") return builder.BuildSimple(encoding);
    return isType1 ? builder.BuildSimple("WinAnsiEncoding") : builder.BuildComposite();
}

} // namespace PDF
