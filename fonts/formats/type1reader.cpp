/*
 * Turns the bytes of a Type 1 font into the fields of a CPFB. Segment headers come off, the font
 * is cut at the word that starts decryption, and the clear and the deciphered part are joined into
 * one PostScript text for the parser to run. The dictionary this leaves is copied field by field,
 * the private values ahead of the glyphs, since glyph programs can be deciphered only once lenIV
 * is known. Last, the glyph programs are run just to see whether they can be followed; one that
 * can't makes the whole read fail.
 */
#include "base/streams/memory.h"
#include "base/trace.h"
#include "common/hexdigit.h"
#include "fonts/formats/glyphnames.h"
#include "fonts/formats/type1.h"
#include "fonts/formats/type1cipher.h"
#include "fonts/formats/type1parser.h"
#include "pdf/postscript/parser.h"

#include <algorithm>

namespace PFB {

namespace {

using TBytes = std::span<const std::uint8_t>;

constexpr int kLongestList = 14; // of alignment zones; no list in a font may hold more

bool IsWhiteSpace(std::uint8_t byte) {
    return byte == ' ' || byte == '\t' || byte == '\r' || byte == '\n';
}

// The font without the segment headers of a .pfb file. What follows a header that is none, or a length that
// is wrong, is taken as it stands.
std::vector<std::uint8_t> Unframe(TBytes bytes) {
    std::vector<std::uint8_t> font;
    // A header is 0x80, a type and four bytes of length, lowest first. For 80 01 0A 00 00 00 the
    // ten bytes behind it are copied and the loop goes on 16 bytes further. A length past the end
    // of the data is cut to what is there.
    while (bytes.size() >= 6 && bytes[0] == 0x80 && (bytes[1] == 1 || bytes[1] == 2)) {
        const std::size_t length = common::LoadLittleEndian<std::uint32_t>(&bytes[2]);
        const TBytes segment = bytes.subspan(6, std::min(length, bytes.size() - 6));
        font.insert(font.end(), segment.begin(), segment.end());
        bytes = bytes.subspan(6 + segment.size());
    }
    const bool isEnd = bytes.size() >= 2 && bytes[0] == 0x80 && bytes[1] == 3;
    // An end mark and what follows it are dropped. Otherwise the rest is font data, which for a
    // file without any headers is the whole of it.
    if (!isEnd) font.insert(font.end(), bytes.begin(), bytes.end());
    return font;
}

// Views into the bytes that FindSections was given, which have to outlive them. The clear part
// still holds the word eexec and the white space behind it.
struct TSections {
    TBytes clear;
    TBytes encrypted;
    TBytes trailer;
};

// Lengths that a file states are often wrong, so the marks in the data decide: the word that starts
// decryption, and the zeros behind the encrypted section.
bool FindSections(TBytes font, TSections& sections) {
    constexpr std::string_view kWord = "eexec";
    constexpr std::string_view kZeros = "000000000000000000000000000000";
    const auto word = std::search(font.begin(), font.end(), kWord.begin(), kWord.end());
    if (word == font.end()) return false;
    const auto begin = std::find_if_not(word + kWord.size(), font.end(), IsWhiteSpace);
    // Without a run of 30 zeros the search gives the end of the font: the encrypted section then
    // takes the rest and the trailer is empty.
    const auto end = std::search(begin, font.end(), kZeros.begin(), kZeros.end());
    sections = {{font.begin(), begin}, {begin, end}, {end, font.end()}};
    return true;
}

// The section may be binary or written in hexadecimal digits. One byte above the space that is no
// digit is enough to settle on binary.
std::vector<std::uint8_t> Decipher(TBytes section) {
    std::vector<std::uint8_t> digits;
    const bool isHexadecimal = std::ranges::all_of(
        section, [](std::uint8_t byte) { return byte <= ' ' || common::GetHexValue(byte) >= 0; });
    if (!isHexadecimal) return Decrypt(section, kEexecKey, 4);
    std::vector<std::uint8_t> binary;
    int high = -1;
    for (const std::uint8_t byte : section) {
        const int value = common::GetHexValue(byte);
        if (value < 0) continue;
        if (high >= 0) binary.push_back(static_cast<std::uint8_t>(high * 16 + value));
        // Digits pair up across white space: D, a line break and 9 give 13 * 16 + 9 = 217. While
        // no first digit waits, high is -1; an odd digit at the end is dropped.
        high = high >= 0 ? -1 : value;
    }
    return Decrypt(binary, kEexecKey, 4);
}

// Built on the first call and kept, so the span handed out stays good. A code without a standard
// name gets .notdef.
std::span<const std::string_view> GetStandardNames() {
    static const std::array<std::string_view, 256> names = [] {
        std::array<std::string_view, 256> table;
        for (std::size_t code = 0; code < table.size(); ++code) {
            const std::string_view name =
                PDF::GetGlyphName(PDF::GlyphEncoding::Standard, static_cast<std::uint8_t>(code));
            table[code] = name.empty() ? PS::kNotDefined : name;
        }
        return table;
    }();
    return names;
}

// Takes the dictionary apart that the font's program has built. What is missing keeps the format's default.
class CFontDictReader {
public:
    explicit CFontDictReader(CPFB& font) : m_font(font) {}

    // ReadPrivate has to run before ReadCharStrings, which deciphers with lenIV. It also comes
    // after the UniqueID here, so the one in the private dictionary wins if both exist.
    void Read(const PDF::CObjectPtr& dictionary) {
        m_font.fontName = dictionary["FontName"].GetName();
        const PDF::CObjectPtr encoding = dictionary["Encoding"];
        for (int code = 0; code < std::min(encoding.GetSize(), 256); ++code) {
            const std::string_view name = encoding[code].GetName();
            if (name != PS::kNotDefined) m_font.encoding[static_cast<std::size_t>(code)] = name;
        }
        Get(dictionary, "PaintType", m_font.paintType);
        GetArray(dictionary, "FontMatrix", m_font.fontMatrix);
        GetArray(dictionary, "FontBBox", m_font.fontBBox);
        Get(dictionary, "UniqueID", m_font.uniqueId);
        Get(dictionary, "StrokeWidth", m_font.strokeWidth);
        ReadInfo(dictionary["FontInfo"]);
        ReadPrivate(dictionary["Private"]);
        ReadCharStrings(dictionary["CharStrings"]);
        // A WeightVector counts only beside a Blend dictionary. Weights that get in here make
        // CPFB::Write refuse the font.
        if (dictionary["Blend"].IsDictionary()) {
            const PDF::CObjectPtr weights = dictionary["WeightVector"];
            for (int i = 0; i < weights.GetSize(); ++i) m_font.weights.push_back(weights[i].GetReal());
        }
    }

private:
    // The field's present value is passed as the fallback, which is how a default survives a
    // missing key.
    static void Get(const PDF::CObjectPtr& from, std::string_view key, std::int32_t& value) {
        value = from[key].GetInteger(value);
    }
    static void Get(const PDF::CObjectPtr& from, std::string_view key, double& value) {
        value = from[key].GetReal(value);
    }
    static void Get(const PDF::CObjectPtr& from, std::string_view key, bool& value) {
        value = from[key].GetBoolean(value);
    }
    static void Get(const PDF::CObjectPtr& from, std::string_view key, std::string& value) {
        value = from[key].GetString().GetBytes();
    }
    // Appends, so the list has to be empty before. Entries past the fourteenth are ignored.
    static void Get(const PDF::CObjectPtr& from, std::string_view key, std::vector<double>& values) {
        const PDF::CObjectPtr array = from[key];
        for (int i = 0; i < std::min(array.GetSize(), kLongestList); ++i)
            values.push_back(array[i].GetReal());
    }
    // All or nothing: five numbers for a list of six change none of them, so defaults and read
    // values don't mix. Entries beyond N are ignored.
    template <std::size_t N>
    static void GetArray(const PDF::CObjectPtr& from, std::string_view key, std::array<double, N>& values) {
        const PDF::CObjectPtr array = from[key];
        if (array.GetSize() < static_cast<int>(N)) return;
        for (std::size_t i = 0; i < N; ++i) values[i] = array[static_cast<int>(i)].GetReal();
    }

    void ReadInfo(const PDF::CObjectPtr& info) {
        Get(info, "version", m_font.version);
        Get(info, "Notice", m_font.notice);
        Get(info, "Copyright", m_font.copyright);
        Get(info, "FullName", m_font.fullName);
        Get(info, "FamilyName", m_font.familyName);
        Get(info, "Weight", m_font.weight);
        Get(info, "ItalicAngle", m_font.italicAngle);
        Get(info, "isFixedPitch", m_font.isFixedPitch);
        Get(info, "UnderlinePosition", m_font.underlinePosition);
        Get(info, "UnderlineThickness", m_font.underlineThickness);
    }

    void ReadPrivate(const PDF::CObjectPtr& from) {
        // Has to come first, since GetProgram uses it for the subroutines right below.
        Get(from, "lenIV", m_font.lenIV);
        const PDF::CObjectPtr subrs = from["Subrs"];
        // Programs call subroutines by index, so one that comes out empty still takes its place.
        for (int i = 0; i < subrs.GetSize(); ++i) m_font.subrs.push_back(GetProgram(subrs[i]));
        Get(from, "UniqueID", m_font.uniqueId);
        Get(from, "BlueValues", m_font.blueValues);
        Get(from, "OtherBlues", m_font.otherBlues);
        Get(from, "FamilyBlues", m_font.familyBlues);
        Get(from, "FamilyOtherBlues", m_font.familyOtherBlues);
        Get(from, "BlueScale", m_font.blueScale);
        Get(from, "BlueShift", m_font.blueShift);
        Get(from, "BlueFuzz", m_font.blueFuzz);
        m_font.stdHW = from["StdHW"][0].GetReal();
        m_font.stdVW = from["StdVW"][0].GetReal();
        Get(from, "StemSnapH", m_font.stemSnapH);
        Get(from, "StemSnapV", m_font.stemSnapV);
        Get(from, "ForceBold", m_font.forceBold);
        Get(from, "LanguageGroup", m_font.languageGroup);
        Get(from, "ExpansionFactor", m_font.expansionFactor);
    }

    void ReadCharStrings(const PDF::CObjectPtr& from) {
        // Glyph 0 is .notdef wherever the dictionary has it, and exists even without a CharStrings
        // dictionary. The others follow in the order of the entries.
        m_font.glyphs.resize(1);
        m_font.glyphs[0].name = PS::kNotDefined;
        if (!from.IsDictionary()) return;
        for (const auto& [name, charstring] : PDF::Entries(from)) {
            TProgram program = GetProgram(charstring);
            if (name == PS::kNotDefined) {
                m_font.glyphs[0].charstring = std::move(program);
            } else {
                m_font.glyphs.push_back({name, std::move(program)});
            }
        }
        if (!from[PS::kNotDefined]) m_font.glyphs[0].charstring = {14}; // endchar
    }

    [[nodiscard]] TProgram GetProgram(const PDF::CObjectPtr& string) const {
        const std::string_view text = string.GetString().GetBytes();
        const TBytes bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
        if (m_font.lenIV < 0) return {bytes.begin(), bytes.end()}; // stored as it is
        // A program is stored with lenIV filler bytes in front, which are dropped here: with a
        // lenIV of 4, a string of 14 bytes gives a program of 10.
        return Decrypt(bytes, kCharstringKey, static_cast<std::size_t>(m_font.lenIV));
    }

    CPFB& m_font;
};

} // namespace

bool CPFB::Read(TBytes bytes, const PS::TSteps& itsSteps) {
    *this = CPFB();
    // Set after the reset, which would wipe it, and before the glyph parser below, which makes its
    // limit from it.
    steps = itsSteps;
    const std::vector<std::uint8_t> font = Unframe(bytes);
    TSections sections;
    if (!FindSections(font, sections)) {
        BSE::Trace(BSE::TraceSeverity::Error, "PFB", "EOF encountered.");
        return false;
    }
    std::vector<std::uint8_t> text(sections.clear.begin(), sections.clear.end());
    const std::vector<std::uint8_t> secret = Decipher(sections.encrypted);
    // The deciphered text follows straight on the word eexec and its white space, as the program
    // expects. The trailer is left out.
    text.insert(text.end(), secret.begin(), secret.end());

    PS::CParser parser(BSE::MakeObject<BSE::CMemoryStream>(text), GetStandardNames());
    if (!parser.Parse() || !parser.GetFont().IsDictionary()) {
        BSE::Trace(BSE::TraceSeverity::Error, "PFB", "Error while parsing PostScript.");
        return false;
    }
    CFontDictReader(*this).Read(parser.GetFont());
    BSE::Trace(BSE::TraceSeverity::Information, "PFB", "Reading Type1 font \"%s\"...", fullName);

    PS::CGlyphSink sink;
    CType1CharStringParser glyphParser(*this);
    // Stops at the first glyph that fails. The fields stay filled then, though the result is
    // false.
    return std::ranges::all_of(
        glyphs, [&](const CGlyph& glyph) { return glyphParser.ParseGlyph(glyph.charstring, sink); });
}

// A linear search that gives the first glyph of that name. The pointer leads into glyphs and is
// good only until that vector changes.
const CGlyph* CPFB::FindGlyph(std::string_view name) const {
    const auto glyph = std::ranges::find(glyphs, name, &CGlyph::name);
    return glyph == glyphs.end() ? nullptr : &*glyph;
}

} // namespace PFB
