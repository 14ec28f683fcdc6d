/*
 * Writes a CPFB out as a Type 1 font program: a clear text, an encrypted private part and a
 * trailer of zeros, with or without .pfb segment headers. The constructor of CProgramWriter first
 * settles which glyph name stands at which code and adds copies of much used glyphs, because the
 * encoding goes into the clear text and the glyphs into the private one. Both texts form a single
 * PostScript program: the first leaves the font dictionary on the operand stack, the second fills
 * it and defines the font. CPFB::Write then encrypts the private text and puts the sections in
 * order.
 */
#include "base/numbertext.h"
#include "common/byteorder.h"
#include "common/hexdigit.h"
#include "fonts/formats/type1.h"
#include "fonts/formats/type1cipher.h"

#include <cmath>
#include <limits>
#include <unordered_map>

namespace PFB {

namespace {

// As the format's specification prints it. Readers of embedded fonts know these procedures by number and
// don't run them; a printer does.
constexpr std::string_view kHintReplacement = R"(% Copyright (c) 1987 Adobe Systems Incorporated.
% All Rights Reserved.
% This code to be used for hint replacement only.
/OtherSubrs
[{} {} {}
{systemdict /internaldict known not
{pop 3}
{1183615869 systemdict /internaldict get exec
dup /startlock known
{/startlock get exec}
{dup /strtlck known
{/strtlck get exec}
{pop 3}
ifelse}
ifelse}
ifelse
} executeonly
] noaccess def
)";

// Names and texts come from files and hosts. In a program they may only ever be names and texts. Names of
// files stay as they are, since documents select glyphs by them; only hosts can ask for bytes that no name
// can hold.
std::string SpellName(std::string_view name) {
    std::string text;
    for (const char c : name) {
        const auto byte = static_cast<unsigned char>(c);
        // Compared as unsigned, since a byte above 127 may be a negative char and would then count
        // as a control character.
        if (byte > ' ' && std::string_view("()<>[]{}/%").find(c) == std::string_view::npos) {
            text += c;
        } else {
            // The byte's two hexadecimal digits stand behind a number sign: an opening
            // parenthesis, 0x28, becomes #28.
            text += {'#', common::kHexDigits[byte >> 4], common::kHexDigits[byte & 15]};
        }
    }
    return text;
}

std::string SpellString(std::string_view string) {
    std::string text = "(";
    for (const char c : string) {
        // Parentheses and backslashes get a backslash, so a text such as a)b becomes (a\)b) and
        // can't end the string early.
        if (c == '(' || c == ')' || c == '\\') text += '\\';
        text += c;
    }
    return text + ')';
}

// Refers to the font and to the glyph programs in it, so the font must outlive the writer and stay
// as it is meanwhile.
class CProgramWriter {
public:
    explicit CProgramWriter(const CPFB& font) : m_font(font) {
        for (const CGlyph& glyph : font.glyphs)
            m_glyphs.push_back({SpellName(glyph.name), &glyph.charstring});
        // Needs the complete list of the font's glyphs, since it tells them apart by index and
        // appends its copies behind them.
        ShareCodes();
    }

    std::string MakeClearText() {
        Put("%!FontType1-1.0: ", SpellName(m_font.fontName), " ",
            m_font.version.empty() ? "001.000" : SpellName(m_font.version), "\n");
        Put("11 dict begin\n/FontInfo 16 dict dup begin\n");
        PutText("FullName", m_font.fullName);
        PutText("FamilyName", m_font.familyName);
        PutText("Weight", m_font.weight);
        Put("/ItalicAngle ", m_font.italicAngle, " def\n/isFixedPitch ", m_font.isFixedPitch, " def\n");
        Put("/UnderlinePosition ", m_font.underlinePosition, " def\n");
        Put("/UnderlineThickness ", m_font.underlineThickness, " def\nend readonly def\n");
        if (!m_font.fontName.empty()) Put("/FontName /", SpellName(m_font.fontName), " def\n");
        PutEncoding();
        Put("/PaintType ", m_font.paintType, " def\n/FontType 1 def\n");
        Put("/FontMatrix [", m_font.fontMatrix, "] readonly def\n");
        Put("/FontBBox {", m_font.fontBBox, "} readonly def\n");
        if (m_font.uniqueId != 0) Put("/UniqueID ", m_font.uniqueId, " def\n");
        if (m_font.strokeWidth != 0) Put("/StrokeWidth ", m_font.strokeWidth, " def\n");
        // The end takes the font dictionary off the dictionary stack, but currentdict has left it
        // on the operand stack, where the private part picks it up.
        Put("currentdict end\ncurrentfile eexec\n");
        return std::move(m_text);
    }

    std::string MakePrivateText(bool withOtherSubrs) {
        static const CPFB defaults;
        // On the operand stack are now the font dictionary twice, the name Private and the new
        // dictionary. RD, ND and NP are the short procedures that the subroutines and glyphs below
        // are read and stored with.
        Put("dup /Private 18 dict dup begin\n"
            "/RD {string currentfile exch readstring pop} executeonly def\n"
            "/ND {noaccess def} executeonly def\n"
            "/NP {noaccess put} executeonly def\n");
        if (m_font.uniqueId != 0) Put("/UniqueID ", m_font.uniqueId, " def\n");
        if (withOtherSubrs) Put(kHintReplacement);
        // Goes in even when it is empty, unlike the other lists of zones.
        PutBlues("BlueValues", m_font.blueValues);
        if (!m_font.otherBlues.empty()) PutBlues("OtherBlues", m_font.otherBlues);
        if (!m_font.familyBlues.empty()) PutBlues("FamilyBlues", m_font.familyBlues);
        if (!m_font.familyOtherBlues.empty()) PutBlues("FamilyOtherBlues", m_font.familyOtherBlues);
        // A value equal to that of a fresh CPFB is left out, since CPFB::Read keeps the same
        // default when the key is missing.
        if (m_font.blueScale != defaults.blueScale) Put("/BlueScale ", m_font.blueScale, " def\n");
        if (m_font.blueShift != defaults.blueShift) Put("/BlueShift ", m_font.blueShift, " def\n");
        if (m_font.blueFuzz != defaults.blueFuzz) Put("/BlueFuzz ", m_font.blueFuzz, " def\n");
        if (m_font.stdHW != 0) Put("/StdHW [", m_font.stdHW, "] def\n");
        if (m_font.stdVW != 0) Put("/StdVW [", m_font.stdVW, "] def\n");
        if (!m_font.stemSnapH.empty()) Put("/StemSnapH [", m_font.stemSnapH, "] def\n");
        if (!m_font.stemSnapV.empty()) Put("/StemSnapV [", m_font.stemSnapV, "] def\n");
        Put("/ForceBold ", m_font.forceBold, " def\n");
        if (m_font.languageGroup != 0)
            Put("/LanguageGroup ", m_font.languageGroup, " def\n/RndStemUp false def\n");
        // A reader that finds no lenIV assumes 4, so any other count has to be stated.
        if (GetPrefix() != 4) Put("/lenIV ", static_cast<std::int32_t>(GetPrefix()), " def\n");
        Put("/MinFeature {16 16} def\n/password 5839 def\n");
        PutSubrs();
        // Index 2 reaches past the private dictionary and its name to the font dictionary. The
        // size counts the copies that ShareCodes has added.
        Put("2 index /CharStrings ", static_cast<std::int32_t>(m_glyphs.size()), " dict dup begin\n");
        for (const TNamedProgram& glyph : m_glyphs) {
            Put("/", glyph.name, " ");
            PutProgram(*glyph.program);
            Put(" ND\n");
        }
        // The two ends close the glyph and the private dictionary, and the two puts store them in
        // the font dictionary in that order. The mark is for the cleartomark in the trailer.
        Put("end\nend\nreadonly put\nnoaccess put\ndup /FontName get exch definefont pop\n"
            "mark currentfile closefile\n");
        return std::move(m_text);
    }

private:
    struct TNamedProgram {
        std::string name;
        const TProgram* program;
    };

    // Readers exist that want no glyph at more than five codes: the sixth, the eleventh … get copies of it.
    void ShareCodes() {
        std::unordered_map<std::string, std::size_t> byName;
        // Of two glyphs with the same spelled name, the first one is used, as emplace doesn't
        // replace an entry.
        for (std::size_t i = 0; i < m_glyphs.size(); ++i) byName.emplace(m_glyphs[i].name, i);
        std::vector<int> uses(m_glyphs.size());
        std::vector<std::string> copies(m_glyphs.size());
        for (std::size_t code = 0; code < m_font.encoding.size(); ++code) {
            const std::string name = SpellName(m_font.encoding[code]);
            const auto glyph = byName.find(name);
            // A code is left at .notdef if the font has no glyph of its name. An index beyond uses
            // belongs to a copy made below, whose name the font itself doesn't know as a glyph.
            if (glyph == byName.end() || glyph->second >= uses.size() || name == PS::kNotDefined) continue;
            // Taken out of the map now, because adding a name below may rehash it and make the
            // iterator invalid.
            const std::size_t number = glyph->second;
            const int use = uses[number]++;
            m_encoding[code] = name;
            if (use < 5) continue;
            std::string& copy = copies[number];
            // With a glyph A, uses 0 to 4 keep the name, use 5 makes the copy A_1 for uses 5 to 9,
            // and use 10 makes A_2.
            if (use % 5 == 0) {
                // The font may have a glyph of that name.
                int suffix = use / 5;
                // The suffix rises until a name is free, and try_emplace reserves it in the same
                // step. If the font has an A_1 of its own, the first copy is A_2 and the next one
                // A_3.
                do copy = name + '_' + std::to_string(suffix++);
                while (!byName.try_emplace(copy, m_glyphs.size()).second);
                // The copy shares the program by pointer; its bytes are doubled only in the text.
                m_glyphs.push_back({copy, m_glyphs[number].program});
            }
            m_encoding[code] = copy;
        }
    }

    void PutEncoding() {
        Put("/Encoding 256 array\n0 1 255 {1 index exch /.notdef put} for\n");
        const std::size_t start = m_text.size();
        for (std::size_t code = 0; code < m_encoding.size(); ++code)
            if (!m_encoding[code].empty())
                Put("dup ", static_cast<std::int32_t>(code), " /", m_encoding[code], " put\n");
        // Without a single used code, one harmless entry is written, so that the array has at
        // least one put line.
        if (m_text.size() == start) Put("dup 0 /.notdef put\n");
        Put("readonly def\n");
    }

    void PutSubrs() {
        if (m_font.subrs.empty()) return;
        Put("/Subrs ", static_cast<std::int32_t>(m_font.subrs.size()), " array\n");
        for (std::size_t i = 0; i < m_font.subrs.size(); ++i) {
            // The slot stays null in the array. Its index is skipped but not reused, so calls by
            // number still reach the right subroutine.
            if (m_font.subrs[i].empty()) continue;
            Put("dup ", static_cast<std::int32_t>(i), " ");
            PutProgram(m_font.subrs[i]);
            Put(" NP\n");
        }
        Put("ND\n");
    }

    void PutProgram(const TProgram& program) {
        // The count covers the filler bytes too: a program of 10 bytes with a prefix of 4 gives
        // "14 RD ". Exactly one blank may follow RD, since the bytes read begin right behind it.
        Put(static_cast<std::int32_t>(GetPrefix() + program.size()), " RD ");
        Encrypt(m_text, program, kCharstringKey, GetPrefix());
    }

    // Programs are written encrypted even if the font had them plain: a lenIV of -1 gives 4, as
    // does one above 4, while 0 to 4 stay.
    [[nodiscard]] std::size_t GetPrefix() const {
        return m_font.lenIV < 0 || m_font.lenIV > 4 ? 4 : static_cast<std::size_t>(m_font.lenIV);
    }

    void PutText(std::string_view key, const std::string& text) {
        if (!text.empty()) Put("/", key, " ", SpellString(text), " readonly def\n");
    }

    void PutBlues(std::string_view key, const std::vector<double>& values) {
        Put("/", key, " [");
        // Rounds to whole numbers, halves upward: 14.5 becomes 15 and -14.5 becomes -14.
        for (const double value : values) Put(std::floor(value + 0.5), " ");
        Put("] def\n");
    }

    template <typename... T>
    void Put(const T&... parts) {
        (Append(parts), ...);
    }
    void Append(std::string_view text) { m_text += text; }
    // Without this overload a literal would go to the one for bool, since a pointer converts to
    // bool more readily than to a string_view, and "true" would be written.
    void Append(const char* text) { m_text += text; }
    void Append(bool value) { m_text += value ? "true" : "false"; }
    // Sizes are cast to this type by the callers, because a std::size_t would fit the overloads
    // for bool, integer and double equally well and not compile.
    void Append(std::int32_t value) { m_text += std::to_string(value); }
    void Append(double value) {
        char buffer[BSE::kNumberTextSize];
        m_text += BSE::DoubleToText(value, buffer);
    }
    void Append(std::span<const double> values) {
        for (std::size_t i = 0; i < values.size(); ++i) Put(i == 0 ? "" : " ", values[i]);
    }
    template <std::size_t N>
    void Append(const std::array<double, N>& values) {
        Append(std::span<const double>(values));
    }
    void Append(const std::vector<double>& values) { Append(std::span<const double>(values)); }

    const CPFB& m_font;
    std::vector<TNamedProgram> m_glyphs;
    // By code; an empty name means .notdef.
    std::array<std::string, 256> m_encoding;
    std::string m_text;
};

// The values are the type bytes of the segment headers.
enum class TSegment : std::uint8_t { Text = 1, Binary = 2, End = 3 };

template <typename TText>
void AppendSegment(std::vector<std::uint8_t>& to, TSegment type, const TText& bytes, bool isFramed) {
    if (isFramed) {
        std::array<std::uint8_t, 6> header{0x80, static_cast<std::uint8_t>(type)};
        // Lowest byte first: a section of 300 bytes gives 2C 01 00 00.
        common::StoreLittleEndian(&header[2], static_cast<std::uint32_t>(bytes.size()));
        to.insert(to.end(), header.begin(), header.end());
    }
    to.insert(to.end(), bytes.begin(), bytes.end());
}

} // namespace

bool CPFB::Write(std::vector<std::uint8_t>& to, bool isFramed, TSectionLengths& lengths) const {
    // A font with weights can't be expressed by this writer. Both refusals come before the first
    // append, so on false the target and the lengths are untouched.
    if (!weights.empty()) return false;
    CProgramWriter writer(*this);
    const std::string clear = writer.MakeClearText();
    const std::string secret = writer.MakePrivateText(!isFramed);
    std::vector<std::uint8_t> encrypted;
    encrypted.reserve(secret.size() + 4);
    Encrypt(encrypted, std::span(reinterpret_cast<const std::uint8_t*>(secret.data()), secret.size()),
            kEexecKey, 4);
    std::string trailer;
    // Eight lines of 64 zeros, 512 in all. FindSections recognises the end of the encrypted
    // section by the first 30 of them.
    for (int line = 0; line < 8; ++line) trailer += std::string(64, '0') + '\n';
    trailer += "cleartomark\n";
    if (encrypted.size() > std::numeric_limits<std::int32_t>::max()) return false;

    AppendSegment(to, TSegment::Text, clear, isFramed);
    AppendSegment(to, TSegment::Binary, encrypted, isFramed);
    AppendSegment(to, TSegment::Text, trailer, isFramed);
    if (isFramed) to.insert(to.end(), {0x80, static_cast<std::uint8_t>(TSegment::End)});
    // The lengths are those of the bare sections, without the six bytes of each segment header.
    lengths = {clear.size(), encrypted.size(), trailer.size()};
    return true;
}

} // namespace PFB
