/*
 * Maps one-byte codes to glyph names and characters and back, and creates the encoding that a font
 * asks for: a named table, a table with differences, the one built into the font, or a CMap. Named
 * tables are built once and shared without ownership. A simple encoding is first filled with names
 * and characters and then indexed for binary searches, so codes in an index must keep their values
 * afterwards. For differences, one pass over the names gathers evidence of how they are numbered,
 * and a second one guesses the characters that the names leave open.
 */
#include "pdf/fonts/encoding.h"

#include "fonts/formats/unicodeblocks.h"
#include "fonts/programs/standardfonts.h"
#include "pdf/fonts/cmapencoding.h"

#include <algorithm>
#include <charconv>
#include <numeric>

namespace PDF {
namespace {

// Where symbolic fonts keep their characters; the low byte is the code.
constexpr char16_t kSymbolArea = 0xF000;

// Searched in both directions, by name and by encoding.
constexpr std::pair<std::string_view, GlyphEncoding> kNames[] = {
    {"StandardEncoding", GlyphEncoding::Standard},
    {"WinAnsiEncoding", GlyphEncoding::WinAnsi},
    {"MacRomanEncoding", GlyphEncoding::MacRoman},
    {"MacExpertEncoding", GlyphEncoding::MacExpert},
    {"PDFDocEncoding", GlyphEncoding::PdfDoc},
    {"SymbolEncoding", GlyphEncoding::Symbol},
    {"ZapfDingbatsEncoding", GlyphEncoding::ZapfDingbats},
};

std::string_view GetEncodingName(GlyphEncoding encoding) {
    // The result isn't compared with the end, so each encoding that is passed needs an entry in
    // kNames.
    return std::ranges::find(kNames, encoding, &std::pair<std::string_view, GlyphEncoding>::second)->first;
}

bool IsUnnamed(std::string_view glyph) {
    return glyph.empty() || glyph == ".notdef";
}

// Nothing for glyphs that say nothing about their character.
std::optional<char16_t> FindCharacter(std::string_view glyph) {
    // The glyph list goes first. Characters above 0xFFFF are refused, since the tables hold a
    // single char16_t for each code.
    if (const auto place = FindGlyphName(glyph)) return kGlyphList[*place].character;
    if (const char32_t character = GetGlyphCharacter(glyph); character != 0 && character <= 0xFFFF)
        return static_cast<char16_t>(character);
    // "three.oldstyle" is another shape of "three", and "f_i" the ligature "fi".
    if (const std::size_t suffix = glyph.find('.'); suffix != glyph.npos && suffix != 0)
        return FindCharacter(glyph.substr(0, suffix));
    // Only names made of f, i, l and underscores go on: "f_f_i" is looked up again as "ffi".
    // Without an underscore left, that second call can't come back here.
    if (glyph.find('_') == glyph.npos || glyph.find_first_not_of("fil_") != glyph.npos) return std::nullopt;
    std::string letters(glyph);
    std::erase(letters, '_');
    return FindCharacter(letters);
}

char16_t GetStandardCharacter(int code) {
    return CSimpleEncoding::GetShared(GlyphEncoding::Standard).GetCharacter(static_cast<std::uint8_t>(code));
}

std::optional<int> ParseNumber(std::string_view digits, int base) {
    int number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number, base);
    // The whole text has to be a number: "12a" fails in base 10 and is 298 in base 16. Empty text,
    // a negative number and one that overflows fail too.
    if (error != std::errc() || end != digits.data() + digits.size() || number < 0) return std::nullopt;
    return number;
}

// Some programs name glyphs by their codes in Windows' character set.
char16_t GetWindowsCharacter(std::optional<int> code) {
    // 0 stands for no character, so callers can go on to their next guess.
    if (!code || *code > 255) return 0;
    return CSimpleEncoding::GetShared(GlyphEncoding::WinAnsi).GetCharacter(static_cast<std::uint8_t>(*code));
}

// Lives as long as the library.
std::shared_ptr<const CSimpleEncoding> ShareEncoding(GlyphEncoding encoding) {
    // The pointer shares ownership with an empty one: it isn't null, but it counts and deletes
    // nothing.
    return {std::shared_ptr<void>(), &CSimpleEncoding::GetShared(encoding)};
}

std::shared_ptr<const CSimpleEncoding> CreateBuiltInEncoding(const CEncodingFont& font) {
    // A TrueType font needs an encoding of its own only if it is symbolic, other fonts if their
    // program brings one. The rest take the table of the standard font with their name, or else
    // StandardEncoding.
    if (font.isTrueType ? font.isSymbolic : !font.programEncoding.empty())
        return CSimpleEncoding::CreateIntrinsic(font);
    const CStandardFont* standard = FindStandardFont(RemoveSubsetTag(font.name));
    return ShareEncoding(standard ? standard->encoding : GlyphEncoding::Standard);
}

std::shared_ptr<const CSimpleEncoding> CreateNamedEncoding(std::string_view name) {
    const auto found = std::ranges::find(kNames, name, &std::pair<std::string_view, GlyphEncoding>::first);
    // Unknown names give StandardEncoding, so the result is never null.
    return ShareEncoding(found != std::end(kNames) ? found->second : GlyphEncoding::Standard);
}

} // namespace

std::shared_ptr<const CEncoding> CEncoding::Create(std::string_view name) {
    return CreateNamedEncoding(name);
}

std::shared_ptr<const CEncoding> CEncoding::CreateFromObject(const CObjectPtr& object,
                                                             const CEncodingFont& font) {
    if (object.IsName()) return Create(object.GetName());
    if (object.IsDictionary() || object.IsStream()) return CSimpleEncoding::CreateDifferences(object, font);
    // Other kinds of object give null; asking for the built-in encoding instead is left to the
    // caller.
    return nullptr;
}

std::shared_ptr<const CEncoding> CEncoding::CreateBuiltIn(const CEncodingFont& font) {
    return CreateBuiltInEncoding(font);
}

// The caller gets an object of its own and not a shared one, because SetOrdering changes it for
// one font.
std::unique_ptr<CEncoding> CEncoding::CreateCMap(const CObjectPtr& object, CSharedParts& shared) {
    if (object.IsName()) return std::make_unique<CCMapEncoding>(object.GetName());
    if (object.IsDictionary() || object.IsStream())
        return std::make_unique<CCMapEncoding>(ReadCMap(object, shared));
    return nullptr;
}

CCharacterCode CEncoding::ReadCode(std::string_view text) const {
    // The text must not be empty. The cast keeps bytes from 0x80 up from becoming negative where
    // char is signed.
    return {static_cast<std::uint8_t>(text[0]), 1};
}

std::optional<std::uint16_t> CEncoding::GetCID(CCharacterCode code) const {
    return static_cast<std::uint16_t>(code.value);
}

std::string CEncoding::GetBytes(std::uint16_t cid) const {
    // Fits codes of one byte; a larger CID would lose its high byte.
    return std::string(1, static_cast<char>(cid));
}

std::string_view CEncoding::GetGlyphName(std::uint8_t code) const {
    const auto names = GetGlyphNames();
    // An encoding that has names must have 256 of them, as the code is used as an index unchecked.
    return names.empty() ? std::string_view() : names[code];
}

std::optional<std::uint16_t> CEncoding::FindCode(char16_t character) const {
    // The exact character goes first, so that an encoding with a no-break space of its own is
    // taken at its word. Then the plain form is tried, a space for U+00A0, and last the symbol
    // area, where "A" (0x41) is looked up as U+F041.
    if (const auto code = GetCode(character)) return code;
    if (const char16_t plain = GetPlainCharacter(character); plain != character)
        if (const auto code = GetCode(plain)) return code;
    if (character < 0x20 || character > 0xFF) return std::nullopt;
    return GetCode(static_cast<char16_t>(kSymbolArea + character));
}

char16_t GetPlainCharacter(char16_t character) {
    if (character == u'\u00A0') return u' ';
    return character == u'\u00AD' ? u'-' : character;
}

CObjectPtr ListDifferences(std::span<const std::string_view> names, GlyphEncoding base) {
    // The base has 256 names, so `names` must not be longer.
    const auto usual = CSimpleEncoding::GetShared(base).GetGlyphNames();
    CObjectPtr differences = Make<CArrayObject>();
    std::size_t next = 0;
    // Code 0 is never listed. As `next` starts with 0, the first difference always gets its
    // number.
    for (std::size_t code = 1; code < names.size(); ++code) {
        // Unnamed codes are left out too, so a reader of the array sees the base's glyph there.
        if (IsUnnamed(names[code]) || names[code] == usual[code]) continue;
        // A number is needed only where the codes don't run on: changes at 65, 66 and 70 give "65
        // /A /B 70 /C".
        if (code != next) differences.Add(Make<CIntegerObject>(static_cast<std::int64_t>(code)));
        differences.Add(Make<CNameObject>(names[code]));
        next = code + 1;
    }
    return differences;
}

CSimpleEncoding::CSimpleEncoding(GlyphEncoding encoding) : m_name(GetEncodingName(encoding)) {
    const auto& glyphs = GetGlyphEncoding(encoding);
    const auto set = [this](int code, std::string_view name, char16_t character) {
        m_names[code] = name;
        m_characters[code] = character;
    };
    for (int code = 0; code < 256; ++code)
        set(code, kGlyphList[glyphs[code]].name, kGlyphList[glyphs[code]].character);

    // These two show some glyphs under further codes, which nobody should choose for new text.
    if (encoding == GlyphEncoding::WinAnsi) {
        // Clears the further codes before indexing. The index keeps the lowest code of each
        // character, so a bullet below 149 would otherwise be chosen for new text.
        for (int code = 32; code < 256; ++code)
            if (m_names[code] == "bullet" || code == 160 || code == 173) set(code, ".notdef", 0);
        set(149, "bullet", u'\u2022');
        // The index must be built between clearing and filling: GetCode then finds the bullet at
        // 149, while code 127 still reads as a bullet.
        BuildIndex();
        // This also puts bullets at 160 and 173, so the hyphen and the space have to be set after
        // it.
        for (int code = 32; code < 256; ++code)
            if (IsUnnamed(m_names[code])) set(code, "bullet", u'\u2022');
        set(173, "hyphen", u'-');
        set(160, "space", u' ');
    } else if (encoding == GlyphEncoding::MacRoman) {
        set(202, ".notdef", 0);
        // Code 202 is filled after this, so it reads as a no-break space but GetCode doesn't offer
        // it.
        BuildIndex();
        set(202, "space", u'\u00A0');
    } else {
        BuildIndex();
    }
}

const CSimpleEncoding& CSimpleEncoding::GetShared(GlyphEncoding encoding) {
    // Built on the first call. The constructor must not lead back here, as GetStandardCharacter
    // would, because the array isn't finished by then.
    static const CSimpleEncoding kEncodings[] = {
        CSimpleEncoding(GlyphEncoding::Standard),    CSimpleEncoding(GlyphEncoding::MacRoman),
        CSimpleEncoding(GlyphEncoding::WinAnsi),     CSimpleEncoding(GlyphEncoding::PdfDoc),
        CSimpleEncoding(GlyphEncoding::MacExpert),   CSimpleEncoding(GlyphEncoding::Symbol),
        CSimpleEncoding(GlyphEncoding::ZapfDingbats)};
    // The order of the array has to match the values of GlyphEncoding.
    return kEncodings[static_cast<int>(encoding)];
}

// Finds out which characters the names in a Differences array mean. Where names say nothing, text must still
// be found and copied: many programs number their glyphs, and what is left keeps the character that its code
// has without the change.
class CDifferenceReader {
public:
    CDifferenceReader(const CObjectPtr& dictionary, const CEncodingFont& font)
        : m_font(font), m_base(dictionary["BaseEncoding"].IsName()
                                   ? CreateNamedEncoding(dictionary["BaseEncoding"].GetName())
                                   : CreateBuiltInEncoding(font)),
          m_result(new CSimpleEncoding("DifferenceEncoding")) {
        // SetName is used instead of a plain copy because the base may go away with this reader;
        // names outside the glyph list are then kept by the result itself.
        for (int code = 0; code < 256; ++code) m_result->SetName(code, m_base->m_names[code]);
        m_result->m_characters = m_base->m_characters;
        ForEachDifference(dictionary["Differences"], [this](std::size_t code, std::string_view name) {
            m_result->SetName(static_cast<int>(code), GetNameText(name));
            // Marks the codes whose names count as evidence; names taken over from the base say
            // nothing about how this font numbers its glyphs.
            m_isChanged.set(code);
        });
    }

    // Gives the result away, so it can be called only once.
    std::unique_ptr<CSimpleEncoding> Read() {
        std::bitset<256> isKnown;
        for (int code = 0; code < 256; ++code) {
            const std::string_view name = m_result->m_names[code];
            // Unnamed codes keep the character of the base.
            if (IsUnnamed(name)) continue;
            const auto character = FindCharacter(name);
            isKnown[code] = character.has_value();
            if (character) m_result->m_characters[code] = *character;
            if (m_isChanged[code]) Observe(name, character.has_value());
        }
        // Guessing waits for the end of the first pass, since a single late name can change how
        // the numbers in all others are read. TrueType fonts keep the base's characters for
        // unknown names.
        if (!m_font.isTrueType && !m_areAllKnown) {
            for (int code = 0; code < 256; ++code)
                if (!IsUnnamed(m_result->m_names[code])) Guess(code, isKnown[code]);
        }
        m_result->Complete();
        return std::move(m_result);
    }

private:
    void Observe(std::string_view name, bool isKnown) {
        if (name.size() != 2) m_haveAllTwoLetters = false;
        if (isKnown) return;
        m_areAllKnown = false;
        if (!IsNumbered(name) || !ParseNumber(name.substr(1), 16)) return;
        m_hasNumbers = true;
        // One name that is a number only in base 16 decides for all: beside "C4A", "C65" is read
        // as 0x65, "e". Without it, 65 is decimal and means "A".
        if (!ParseNumber(name.substr(1), 10)) m_areNumbersDecimal = false;
    }

    void Guess(int code, bool isKnown) {
        char16_t& character = m_result->m_characters[code];
        const char16_t baseCharacter = m_base->m_characters[code];
        if (isKnown) {
            // Two letters for every glyph is a numbering too, where "fi" is no ligature.
            if (m_haveAllTwoLetters) character = baseCharacter;
            return;
        }
        // From the most telling source to the least: the name, the base, the standard table unless
        // the font is symbolic, and then the symbol area. That one is different for each code, 7
        // becoming U+F007, so the character never stays 0.
        character = ReadNumberedName(m_result->m_names[code]);
        if (character == 0) character = baseCharacter;
        if (character == 0 && !m_font.isSymbolic) character = GetStandardCharacter(code);
        if (character == 0) character = static_cast<char16_t>(kSymbolArea + code);
    }

    [[nodiscard]] char16_t ReadNumberedName(std::string_view name) const {
        if (m_hasNumbers && IsNumbered(name)) {
            std::string_view digits = name.substr(1);
            // Observe doesn't take names with this ending for numbers; they are read as such only
            // if another name has set m_hasNumbers.
            if (digits.ends_with("._")) digits.remove_suffix(2);
            // A number above 255 gives 0 here, and Guess goes on with the base without the search
            // by name below.
            if (const auto number = ParseNumber(digits, m_areNumbersDecimal ? 10 : 16))
                return GetWindowsCharacter(number);
        }
        // The code itself serves as the character: a name that the base has at code 0x41 gives
        // "A".
        return m_base->GetCodeOfGlyphName(name).value_or(0);
    }

    static bool IsNumbered(std::string_view name) {
        // The name must not be empty. Read has skipped unnamed codes before it gets here.
        return std::string_view("CGcg").find(name[0]) != std::string_view::npos;
    }

    // Only a reference, so the font data must outlive the reader.
    const CEncodingFont& m_font;
    std::shared_ptr<const CSimpleEncoding> m_base;
    std::unique_ptr<CSimpleEncoding> m_result;
    std::bitset<256> m_isChanged;
    // What Observe has learned from the changed names. Three of these are assumptions that a
    // single name can refute. If nothing was changed, m_areAllKnown stays true and no guess is
    // made.
    bool m_areAllKnown = true;
    bool m_haveAllTwoLetters = true;
    bool m_hasNumbers = false;
    bool m_areNumbersDecimal = true;
};

std::unique_ptr<CSimpleEncoding> CSimpleEncoding::CreateDifferences(const CObjectPtr& dictionary,
                                                                    const CEncodingFont& font) {
    // The reader is a temporary; the result has to own whatever names it needs, which SetName sees
    // to.
    return CDifferenceReader(dictionary, font).Read();
}

std::unique_ptr<CSimpleEncoding> CSimpleEncoding::CreateIntrinsic(const CEncodingFont& font) {
    std::unique_ptr<CSimpleEncoding> encoding(new CSimpleEncoding("IntrinsicEncoding"));
    const CStandardFont* standard = FindStandardFont(RemoveSubsetTag(font.name));
    if (!font.isTrueType) {
        encoding->UseProgramNames(font.programEncoding);
    } else if (standard && standard->IsSymbolic()) {
        const CSimpleEncoding& known = GetShared(standard->encoding);
        // Copying the names is enough, since those of the shared encodings last as long as the
        // library.
        encoding->m_names = known.m_names;
        encoding->m_characters = known.m_characters;
    } else {
        encoding->UseSymbolArea();
    }
    // Has to come last, because it sorts the tables as they are now.
    encoding->Complete();
    return encoding;
}

void CSimpleEncoding::UseSymbolArea() {
    m_names[0] = ".notdef";
    for (int code = 1; code < 256; ++code) {
        constexpr char kDigits[] = "0123456789ABCDEF";
        // Code 0x41 becomes "uniF041", the name that belongs to its character U+F041.
        SetName(code, std::string("uniF0") + kDigits[code >> 4] + kDigits[code & 15]);
        m_characters[code] = static_cast<char16_t>(kSymbolArea + code);
    }
}

void CSimpleEncoding::UseProgramNames(const std::vector<std::string>& names) {
    // Names behind the first 256 are ignored, and codes without one keep their initial values.
    for (int code = 0; code < static_cast<int>(std::min<std::size_t>(names.size(), 256)); ++code) {
        const std::string_view name = names[code];
        SetName(code, name);
        char16_t& character = m_characters[code];
        if (const auto known = FindCharacter(name)) {
            character = *known;
            continue;
        }
        const auto number = ParseNumber(name.substr(1), 10);
        // Numbers are decimal here. "G65" goes through Windows' character set and gives "A", while
        // ".8364" is the character U+20AC itself.
        if (name[0] == 'G' || name[0] == 'C') character = GetWindowsCharacter(number);
        if (name[0] == '.' && number && *number <= 0xFFFF) character = static_cast<char16_t>(*number);
        if (character == 0) character = GetStandardCharacter(code);
        // Code 0 may stay without a character, unlike the others.
        if (character == 0 && code != 0) character = static_cast<char16_t>(kSymbolArea + code);
    }
}

void CSimpleEncoding::SetName(int code, std::string_view name) {
    const auto place = FindGlyphName(name);
    // The text of `name` may be gone after the call, as that of the string UseSymbolArea builds,
    // so names outside the glyph list are copied. Strings in m_ownNames must stay where they are
    // while m_names refers to them.
    m_names[code] = place ? kGlyphList[*place].name : m_ownNames.emplace_front(name);
}

void CSimpleEncoding::BuildIndex() {
    const auto sortCodes = [](const auto& values) {
        const auto getValue = [&](std::uint8_t code) { return values[code]; };
        std::array<std::uint8_t, 256> codes;
        std::iota(codes.begin(), codes.end(), std::uint8_t{0});
        // Stable sorting keeps equal values in the order of their codes, and unique then leaves
        // the first: if 65 and 200 both mean "A", the index holds 65.
        std::ranges::stable_sort(codes, {}, getValue);
        const auto areEqual = [&](std::uint8_t a, std::uint8_t b) { return values[a] == values[b]; };
        return std::vector<std::uint8_t>(codes.begin(), std::unique(codes.begin(), codes.end(), areEqual));
    };
    m_codesByName = sortCodes(m_names);
    // Leaves unnamed codes out of the index by name only; the one by character keeps a code for 0.
    std::erase_if(m_codesByName, [this](std::uint8_t code) { return IsUnnamed(m_names[code]); });
    m_codesByCharacter = sortCodes(m_characters);
}

void CSimpleEncoding::Complete() {
    BuildIndex();
    // Characters from U+F000 to U+F0FF merely repeat the code and don't count as Unicode.
    m_hasUnicode = std::ranges::any_of(m_characters, [](char16_t character) {
        return character != 0 && (character < kSymbolArea || character > kSymbolArea + 0xFF);
    });
}

std::u16string CSimpleEncoding::GetUnicode(std::uint16_t code) const {
    // Only the low byte counts, so the index stays within the table.
    const char16_t character = m_characters[code & 0xFF];
    return character != 0 ? std::u16string(1, character) : std::u16string();
}

bool CSimpleEncoding::GetUnicodes(std::span<char16_t> unicodes) const {
    // In a span longer than 256 the rest is left as it was.
    std::copy_n(m_characters.begin(), std::min<std::size_t>(unicodes.size(), 256), unicodes.begin());
    return true;
}

std::bitset<128> CSimpleEncoding::GetUnicodeRanges() const {
    std::bitset<128> ranges;
    for (const char16_t character : m_characters)
        if (character != 0) AddUnicodeRangeBits(character, character, ranges);
    return ranges;
}

std::optional<std::uint16_t> CSimpleEncoding::GetCode(char16_t character) const {
    const auto getCharacter = [this](std::uint8_t code) { return m_characters[code]; };
    // Searches codes by the characters they stand for, in the order BuildIndex sorted them. The
    // result is the first that isn't smaller, so it still has to be compared.
    const auto found = std::ranges::lower_bound(m_codesByCharacter, character, {}, getCharacter);
    if (found == m_codesByCharacter.end() || getCharacter(*found) != character) return std::nullopt;
    return *found;
}

std::optional<std::uint8_t> CSimpleEncoding::GetCodeOfGlyphName(std::string_view name) const {
    const auto getName = [this](std::uint8_t code) { return m_names[code]; };
    // Answered before the search, which would fail because the index has no unnamed codes.
    if (name == ".notdef") return 0; // whatever codes have it
    const auto found = std::ranges::lower_bound(m_codesByName, name, {}, getName);
    if (found == m_codesByName.end() || getName(*found) != name) return std::nullopt;
    return *found;
}

} // namespace PDF
