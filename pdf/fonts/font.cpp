/*
 * Makes the font object for a font dictionary and finds which glyphs and which text its codes
 * stand for. Create picks the class and the type from the dictionary and the embedded program;
 * answers that cost more are found on request and kept in mutable members. Shown text passes
 * through ReadCode and GetCode into the used codes, which MarkUsedGlyphs turns into used glyphs of
 * the program, so text has to be marked before that call. Where readers of PDF disagree about a
 * code, the glyphs of several readings are marked rather than one.
 */
#include "pdf/fonts/font.h"

#include "base/trace.h"
#include "base/unicode.h"
#include "fonts/programs/truetypeprogram.h"
#include "pdf/fonts/compositefont.h"
#include "pdf/fonts/fontcache.h"
#include "pdf/fonts/fontname.h"
#include "pdf/fonts/simplefont.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <set>

namespace PDF {
namespace {

// A dictionary with descendants of its own doesn't count, whatever its subtype, so Create never
// puts one composite font below another.
bool IsCIDFontDictionary(const CObjectPtr& dictionary) {
    const CObjectPtr subtype = dictionary["Subtype"];
    return !dictionary["DescendantFonts"] &&
           (subtype.IsName("CIDFontType0") || subtype.IsName("CIDFontType2"));
}

// Nothing and FontType::Unknown are different answers: Unknown belongs to a CIDFontType0, which is
// a font all the same, while nothing lets Create look for other signs of a font.
std::optional<FontType> GetTypeBySubtype(const CObjectPtr& dictionary) {
    constexpr std::pair<std::string_view, FontType> kSubtypes[] = {
        {"Type1", FontType::Type1}, {"MMType1", FontType::Type1},        {"TrueType", FontType::TrueType},
        {"Type3", FontType::Type3}, {"CIDFontType0", FontType::Unknown}, {"CIDFontType2", FontType::TrueType},
    };
    const std::string_view subtype = dictionary["Subtype"].GetName();
    for (const auto& [name, type] : kSubtypes)
        if (name == subtype) return type;
    BSE::Trace(BSE::TraceSeverity::Error, "PDF Font", "Unimplemented font type %s", subtype);
    return std::nullopt;
}

// Many dictionaries say "Type1" of TrueType programs, and the reverse.
std::optional<OutlineFormat> FindEmbeddedFormat(const CObjectPtr& descriptor) {
    // The first key that holds a stream decides. When that stream can't be decoded or has fewer
    // than four bytes, the answer is nothing, and the later keys aren't tried.
    for (const std::string_view key : {"FontFile2", "FontFile3", "FontFile"}) {
        const CObjectPtr file = descriptor[key];
        if (!file.IsStream()) continue;
        const BSE::CByteStreamPtr data = file.GetDecodedStream();
        std::array<unsigned char, 4> start{};
        if (!data.IsValid() || data->ReadAll(start.data(), start.size()) != start.size()) return std::nullopt;
        return CFontProgram::FindOutlineFormat(start);
    }
    return std::nullopt;
}

// The pair (3, 0) is the Windows symbol table of a TrueType program. A null program is allowed
// here and below, since dynamic_cast turns null into null.
bool HasSymbolTable(const CFontProgram* program) {
    const auto* trueType = dynamic_cast<const CFontProgramTrueType*>(program);
    return trueType && trueType->HasCMap(3, 0);
}

// Of the tables that codes of simple fonts are looked up in.
bool HasMacintoshTableAlone(const CFontProgram* program) {
    // (1, 0) is the Macintosh Roman table, (3, 1) the Windows one for Unicode. Further tables that
    // the program may have don't change the answer.
    const auto* trueType = dynamic_cast<const CFontProgramTrueType*>(program);
    return trueType && trueType->HasCMap(1, 0) && !trueType->HasCMap(3, 0) && !trueType->HasCMap(3, 1);
}

// Readers that miss a glyph in a program take another one of the same character, such as "Omega" for "Ohm",
// or what the code shows without an encoding, on Windows, or on the Macintosh, which has more characters than
// our encoding of that name.
void AddSubstitutes(std::string_view glyph, std::uint8_t code, std::set<char32_t>& characters) {
    // For "quotesingle" at code 0x27, the glyph name, Windows and the Macintosh all give U+0027,
    // but StandardEncoding has the curly U+2019 there, so the set gets both. A soft hyphen adds
    // the plain hyphen too. Zeros stay out, because MarkGlyphsOfCodes would otherwise match them
    // with glyphs whose names give no character.
    const char32_t character = GetGlyphCharacter(glyph);
    const char32_t standard = CSimpleEncoding::GetShared(GlyphEncoding::Standard).GetCharacter(code);
    const char32_t windows = CSimpleEncoding::GetShared(GlyphEncoding::WinAnsi).GetCharacter(code);
    const char32_t macintosh = GetGlyphCharacter(GetMacOsRomanName(code));
    for (const char32_t substitute :
         {character, character == U'\u00AD' ? U'-' : U'\0', standard, windows, macintosh})
        if (substitute != 0) characters.insert(substitute);
}

} // namespace

std::unique_ptr<CFont> CFont::Create(CFontCache& fonts, const CObjectPtr& dictionary) {
    CSharedParts& shared = fonts.GetSharedParts();
    // Descendants make a font composite whatever its subtype says. Only the first one is used, and
    // when it is no CID font, the composite font is made without it instead of being refused.
    if (const CObjectPtr descendants = dictionary["DescendantFonts"]) {
        const CObjectPtr descendant = descendants[0];
        return std::make_unique<CType0Font>(
            shared, dictionary, IsCIDFontDictionary(descendant) ? fonts.Get(descendant) : nullptr);
    }
    if (dictionary["Subtype"].IsName("Type0"))
        return std::make_unique<CType0Font>(shared, dictionary, nullptr);

    const bool isCIDFont = IsCIDFontDictionary(dictionary);
    // What the subtype says is only a first guess, which the embedded program overrules below. An
    // unknown subtype is not the end yet: nothing differs from Type3, so the program is still
    // looked for.
    std::optional<FontType> type = GetTypeBySubtype(dictionary);
    const bool hasProgram = type != FontType::Type3; // what else is embedded shows nothing
    if (const auto format = hasProgram ? FindEmbeddedFormat(dictionary["FontDescriptor"]) : std::nullopt) {
        if (*format == OutlineFormat::TrueType) type = FontType::TrueType;
        // A CID font can't have the type of a simple Type 1 font, so it becomes Unknown, just as
        // its subtype alone would make it.
        if (*format == OutlineFormat::Type1) type = isCIDFont ? FontType::Unknown : FontType::Type1;
        if (*format == OutlineFormat::CFF) type = FontType::CFF;
    }
    // Refused only when subtype, program, BaseFont and Encoding all fail to show a font. An
    // unknown subtype with a BaseFont passes and ends as Type1 below.
    if (!type && !dictionary["BaseFont"].IsName() && !dictionary["Encoding"]) return nullptr;
    CFontDescriptor* descriptor = fonts.GetDescriptor(dictionary);
    // The type is present here: both subtypes that IsCIDFontDictionary accepts stand in the table
    // of GetTypeBySubtype.
    if (isCIDFont) return std::make_unique<CCIDFont>(shared, dictionary, descriptor, *type);
    return std::make_unique<CSimpleFont>(shared, dictionary, descriptor, type.value_or(FontType::Type1));
}

// Answers that the font has already kept, such as those of IsSymbolic and GetToUnicode, stay as
// they were when the entries behind them change.
void CFont::SetEntry(std::string_view key, const CObjectPtr& value) {
    for (const CObjectPtr& object : m_objects) {
        if (value)
            object.AddEntry(key, value);
        else
            object.DeleteEntry(key);
    }
}

// ISO 32000-1, 9.6.6.4, with what is left when flags are missing.
bool CFont::IsSymbolic() const {
    if (!m_isSymbolic) m_isSymbolic = FindSymbolic();
    return *m_isSymbolic;
}

// GetFlags gives 0 without a descriptor, so missing flags and a missing descriptor are treated
// alike. The tests run from the strongest evidence to the weakest: flags and named encodings, then
// the standard font of that name, then whether there is an encoding at all.
bool CFont::FindSymbolic() const {
    const unsigned flags = GetFlags();
    const CObjectPtr encoding = GetObject()["Encoding"];
    if (GetObject()["Subtype"].IsName("TrueType")) {
        // This flag is asked first and so wins when both are set.
        if (flags & kNonsymbolic) return false;
        if (encoding.IsName("MacRomanEncoding")) return false;
        if (encoding.IsName("WinAnsiEncoding")) {
            // Only the flag can be right when the program has no table for characters.
            const auto* program =
                flags & kSymbolic ? dynamic_cast<const CFontProgramTrueType*>(GetProgram()) : nullptr;
            return program && !program->HasCMap(3, 1);
        }
        if (flags & kSymbolic) return true;
    } else if (flags != 0) {
        // In fonts that aren't called TrueType, flags that say something settle the matter alone,
        // and the encoding isn't consulted.
        return (flags & kSymbolic) != 0;
    }
    if (const CStandardFont* standard = FindStandardFont(RemoveSubsetTag(GetNameW())))
        return standard->IsSymbolic();
    // Without flags or a known name, codes that no encoding explains are taken to select glyphs
    // directly.
    return !encoding;
}

// A tag shows by what its removal takes away: "ABCDEF+Font" shrinks from 11 characters to 4.
bool CFont::IsSubset() const {
    const std::u16string name = GetNameW();
    return RemoveSubsetTag(name).size() != name.size();
}

std::string CFont::GetName() const {
    for (const std::string_view key : {"BaseFont", "Name"})
        if (const CObjectPtr name = GetObject()[key]; name.IsName()) return GetNameText(name.GetName());
    return "Unknown";
}

// The bytes of a name don't say how they are encoded, so the attempts go from the one that is
// easiest to rule out to the one that takes anything. Plain ASCII names are done after the first.
std::u16string CFont::GetNameW() const {
    const std::string name = GetName();
    if (const auto text = BSE::Utf8ToUtf16(name)) return *text;
    if (const auto text = DecodeEastAsianName(name, {})) return *text;
    if (GetObject()["Encoding"].IsName("MacRomanEncoding")) {
        const CSimpleEncoding& encoding = CSimpleEncoding::GetShared(GlyphEncoding::MacRoman);
        std::u16string text;
        for (const char code : name) text += encoding.GetCharacter(static_cast<std::uint8_t>(code));
        // A zero means that some byte has no character in MacRoman, so the name can't be in that
        // encoding and the last resort below takes over.
        if (text.find(u'\0') == text.npos) return text;
    }
    return ConvertToUnicode(name);
}

// Names can carry several tags, so they are removed until the length no longer changes:
// "ABCDEF+GHIJKL+Font" becomes "Font".
std::u16string CFont::GetBaseFontName() const {
    const std::u16string name = GetNameW();
    std::u16string_view base = name;
    while (RemoveSubsetTag(base).size() != base.size()) base = RemoveSubsetTag(base);
    return std::u16string(base);
}

const CStandardFont& CFont::GetStandardFontSubstitute() const {
    return PDF::GetStandardFontSubstitute(GetNameW(), GetFlags());
}

CFontFile* CFont::GetFontFile() const {
    const CFontDescriptor* descriptor = GetDescriptor();
    return descriptor ? descriptor->GetFontFile() : nullptr;
}

CFontProgram* CFont::GetProgram() const {
    const CFontDescriptor* descriptor = GetDescriptor();
    return descriptor ? descriptor->GetProgram() : nullptr;
}

const IToUnicode* CFont::GetToUnicode() const {
    const CEncoding* encoding = GetEncoding();
    // The flag is needed beside the pointer, because null is an answer too: without it, fonts that
    // have no map would look for one on each call. A font without an encoding never gets here and
    // has no answer at all.
    if (!m_isToUnicodeRead && encoding) {
        m_isToUnicodeRead = true;
        m_toUnicode = ReadToUnicode(*encoding);
    }
    if (m_toUnicode) return m_toUnicode.get();
    return encoding;
}

std::unique_ptr<const CToUnicode> CFont::ReadToUnicode(const CEncoding& encoding) const {
    const CObjectPtr object = GetObject()["ToUnicode"];
    if (!object) return nullptr;
    // Codes are their own CIDs in all simple fonts.
    const auto* composite = dynamic_cast<const CCMapEncoding*>(&encoding);
    // What is read depends on how the codes of strings lead to CIDs, so the address of the code
    // map is part of the key. Composite fonts that have the same stream but different code maps
    // don't get each other's result, while simple fonts use 0 and can share theirs. The font then
    // makes its own map from the shared one and its encoding.
    const auto map = m_shared.Get<CToUnicode>(
        object, [&] { return std::shared_ptr<const CToUnicode>(CToUnicode::Read(object, encoding)); },
        composite ? reinterpret_cast<std::uintptr_t>(&composite->GetCodeMap()) : 0);
    return map ? std::make_unique<const CToUnicode>(*map, encoding) : nullptr;
}

// The limit matters because IToUnicode takes 16 bits: 0x10041 would be cut to 0x0041 and show the
// text of another code. Ligatures with several characters, and characters that need a surrogate
// pair, have a size above 1 and give 0.
char16_t CFont::GetUnicode(std::uint32_t code) const {
    const IToUnicode* map = GetToUnicode();
    const std::u16string text =
        map && code <= 0xFFFF ? map->GetUnicode(static_cast<std::uint16_t>(code)) : u"";
    return text.size() == 1 ? text[0] : u'\0';
}

std::u16string CFont::GetStatedText(std::uint16_t code) const {
    const IToUnicode* map = GetToUnicode();
    if (!map) return {};
    // The map is asked for its own entries here, not through GetUnicode, so that nothing from the
    // encoding passes for a statement of the file.
    if (m_toUnicode && !IsComposite()) return m_toUnicode->GetOwnUnicode(code);
    std::u16string text = map->GetUnicode(code);
    if (IsComposite()) return text;
    // Only simple fonts without a ToUnicode map get this far. The map is then the encoding itself,
    // so GetEncoding isn't null. Its character may be a guess and counts only when the glyph name
    // leads to the same one.
    const char32_t named = GetGlyphCharacter(GetEncoding()->GetGlyphName(static_cast<std::uint8_t>(code)));
    return text.size() == 1 && static_cast<char32_t>(text[0]) == named ? text : std::u16string();
}

std::span<const std::string_view> CFont::GetGlyphNames() const {
    const CEncoding* encoding = GetEncoding();
    return encoding ? encoding->GetGlyphNames() : std::span<const std::string_view>();
}

std::vector<std::string_view> CFont::GetNamesIn(const CFontProgram& program) const {
    const auto encoded = GetGlyphNames();
    // A copy, because the encoding's own names are read-only and may serve other fonts as well.
    std::vector<std::string_view> names(encoded.begin(), encoded.end());
    const CObjectPtr encoding = GetObject()["Encoding"];
    const CObjectPtr base = encoding.IsName() ? encoding : encoding["BaseEncoding"];
    if (program.GetOutlineFormat() != OutlineFormat::TrueType || !base.IsName("MacRomanEncoding"))
        return names;
    // The Macintosh has more characters than the encoding that is called after it (ISO 32000-1, 9.6.6.4).
    for (std::size_t code = 0x80; code < names.size(); ++code)
        if (names[code].empty()) names[code] = GetMacOsRomanName(static_cast<std::uint8_t>(code));
    return names;
}

// The text must not be empty, since its first byte is read without a test. Simple fonts, and
// composite ones without an encoding, take one byte as one code.
CCharacterCode CFont::ReadCode(std::string_view text) const {
    const CEncoding* encoding = IsComposite() ? GetEncoding() : nullptr;
    return encoding ? encoding->ReadCode(text) : CCharacterCode{static_cast<std::uint8_t>(text[0]), 1};
}

// Codes that the encoding doesn't map come out as CID 0, the same as a code that is mapped to 0.
// MarkUsedText asks GetCID again to tell them apart.
std::uint32_t CFont::GetCode(CCharacterCode code) const {
    const CEncoding* encoding = IsComposite() ? GetEncoding() : nullptr;
    return encoding ? encoding->GetCID(code).value_or(0) : code.value;
}

double CFont::GetSpaceWidth() const {
    if (!m_spaceWidth) m_spaceWidth = FindSpaceWidth();
    return *m_spaceWidth;
}

std::span<const std::uint16_t> CFont::GetGlyphMap() const {
    CFontFile* file = GetFontFile();
    const CFontProgram* program = GetProgram();
    if (!program) return {};
    const std::uint32_t count = GetCodeCount();
    // The kept map holds only for the same file, the same version of it and the same number of
    // codes; a merge or a higher code count has it made anew. On the first call the file differs
    // from null, so the map, still unset, isn't looked into. Spans handed out earlier may end when
    // the map is replaced.
    if (m_glyphMapFile != file || m_glyphMapVersion != file->GetVersion() || m_glyphMap->size() != count) {
        m_glyphMap = file->ShareGlyphMap(MakeGlyphMap(*program, count));
        m_glyphMapFile = file;
        m_glyphMapVersion = file->GetVersion();
    }
    return *m_glyphMap;
}

// There is at least one flag even when the font has no codes, so MarkUsedCode can fall back to
// code 0. Flags that are set survive growth.
std::vector<bool>& CFont::GetUsedCodes() {
    const std::size_t count = std::max<std::size_t>(GetCodeCount(), 1);
    if (m_usedCodes.size() < count) m_usedCodes.resize(count);
    return m_usedCodes;
}

// For fonts with an encoding only, so not for the CID font below a composite one. The loop ends
// because each round takes the bytes of one code away, and ReadCode never claims more than are
// left.
void CFont::MarkUsedText(std::string_view text) {
    while (!text.empty()) {
        const CCharacterCode code = ReadCode(text);
        text.remove_prefix(static_cast<std::size_t>(code.length));
        MarkUsedCode(GetCode(code));
        // Character collections grow, and readers disagree on what counts as a mapping in the CMaps of files.
        if (!GetEncoding()->GetCID(code)) SetAllCodesUsed();
        // Some readers know no CID for codes without a character, and show the first one.
        if (!GetEncoding()->HasCharacter(code)) MarkUsedCode(0);
    }
}

void CFont::MarkUsedCode(std::uint32_t code) {
    // Composite fonts may grow to hold the code. In simple fonts this has no effect, and a code of
    // 300 among 256 is marked as code 0 below.
    if (code >= GetCodeCount()) SetCodeCount(code + 1);
    std::vector<bool>& used = GetUsedCodes();
    used[code < used.size() ? code : 0] = true;
}

unsigned CFont::GetUse() const {
    if (IsComposite()) {
        // The entry is checked first because GetToUnicode falls back to the encoding, which must
        // not pass for a map that the file has.
        const IToUnicode* map = GetObject()["ToUnicode"] ? GetToUnicode() : nullptr;
        return map && map->HasUnicode() ? kUsedByComposite : kUsedByComposite | kUsedForText;
    }
    if (IsEncodingDisputed()) return kUsedBySimple | kUsedBySymbolic;
    return IsSymbolic() ? kUsedBySymbolic : kUsedBySimple;
}

// Of TrueType programs: without a base encoding some readers take codes as they are, others assume one of
// several encodings. Flags that contradict the encoding, or say nothing, have the same effect.
bool CFont::IsEncodingDisputed() const {
    if (IsComposite() || GetType() != FontType::TrueType) return false;
    const CObjectPtr encoding = GetObject()["Encoding"];
    const CObjectPtr base = encoding.IsName() ? encoding : encoding["BaseEncoding"];
    // Also true without any encoding, since the base is then no name.
    if (!base.IsName("WinAnsiEncoding") && !base.IsName("MacRomanEncoding")) return true;
    // A symbolic font escapes the dispute only when its encoding is a plain name and the program
    // has more than the Macintosh table to look codes up in.
    if (IsSymbolic()) return !encoding.IsName() || HasMacintoshTableAlone(GetProgram());
    if (HasFlag(kNonsymbolic)) return false;
    // Neither flag is set here. Only a plain WinAnsiEncoding is undisputed then, and only while
    // the program has no symbol table that readers could prefer.
    return !encoding.IsName("WinAnsiEncoding") || HasSymbolTable(GetProgram());
}

bool CFont::MarkUsedGlyphs() {
    CFontProgram* program = GetProgram();
    if (!program) return false;
    // The glyphs are marked even when the answer will be false, and the disputed ones are added to
    // them; neither step clears a mark.
    const bool isCertain = MarkGlyphsOfCodes(*program);
    if (IsEncodingDisputed()) MarkDisputedGlyphs(*program);
    return isCertain && !m_areAllCodesUsed;
}

// False when readers may find glyphs in more places than we know of.
bool CFont::MarkGlyphsOfCodes(CFontProgram& program) {
    const auto glyphs = GetGlyphMap();
    const auto names = GetGlyphNames();
    const std::vector<bool>& usedCodes = GetUsedCodes();
    // The glyphs that the program itself gives to bare codes. In a TrueType program with a symbol
    // table, code 1 with the name "A" can thus mark three glyphs: that of the map, that of
    // encoded[1] and that of encoded[0x41]. Composite fonts have no names and get zeros, which are
    // never used.
    const auto encoded = names.empty() ? std::array<std::uint16_t, 256>() : program.GetEncodedGlyphs();
    std::vector<bool>& usedGlyphs = program.GetUsedGlyphs();
    // The test also drops glyph numbers beyond the program, so a damaged map can't write outside
    // the flags.
    const auto use = [&usedGlyphs](std::uint16_t glyph) {
        if (glyph < usedGlyphs.size()) usedGlyphs[glyph] = true;
    };
    const bool isTrueType = program.GetOutlineFormat() == OutlineFormat::TrueType;
    const bool hasSymbolTable = HasSymbolTable(&program);
    const bool isDoubtful = GetObject()["Encoding"].IsName() && IsSymbolic();
    const std::bitset<256> disputedNames = FindDisputedNames();
    bool isCertain = true;
    std::set<char32_t> substitutes;
    for (std::size_t code = 0; code < glyphs.size(); ++code) {
        if (!usedCodes[code] && !m_areAllCodesUsed) continue;
        use(glyphs[code]);
        // In composite fonts the CID leads to one glyph, and the rest is about names.
        if (names.empty()) continue;
        const bool isFound = glyphs[code] != 0 && glyphs[code] != kNoGlyph;
        // Readers take codes as they are where names lead nowhere, and some of them do so in other cases too:
        // in symbolic fonts with a named encoding, or for the no-break space.
        if (encoded[code] != 0 && (!isFound || isTrueType || isDoubtful)) use(encoded[code]);
        // One of them looks for characters in a table of symbols, too.
        if (const char32_t character = GetGlyphCharacter(names[code]);
            hasSymbolTable && character < encoded.size() && encoded[character] != 0)
            use(encoded[character]);
        // A glyph that was found settles the code in TrueType programs. In others the name itself
        // may be disputed, and substitutes are gathered although there is a glyph.
        if (isFound && (isTrueType || !disputedNames[code])) continue;
        // Programs that know glyphs by name can be searched for substitutes, so the result stays
        // certain. A TrueType program that lacks a named glyph leaves open where a reader looks
        // next, and must stay whole.
        if (!isTrueType)
            AddSubstitutes(names[code], static_cast<std::uint8_t>(code), substitutes);
        else if (!names[code].empty() && names[code] != ".notdef")
            isCertain = false;
    }
    if (substitutes.empty()) return isCertain;
    // One pass after the loop serves all codes. Each glyph whose name gives one of the characters
    // is marked, so several glyphs for the same character all stay.
    const std::vector<std::string> glyphNames = program.GetGlyphNames();
    for (std::size_t glyph = 0; glyph < std::min(glyphNames.size(), usedGlyphs.size()); ++glyph)
        if (substitutes.contains(GetGlyphCharacter(glyphNames[glyph]))) usedGlyphs[glyph] = true;
    return isCertain;
}

// Of programs that know their glyphs by name: codes whose names come from the program for some readers, and
// from an encoding that they presume for others.
std::bitset<256> CFont::FindDisputedNames() const {
    std::bitset<256> codes;
    const CObjectPtr encoding = GetObject()["Encoding"];
    const CObjectPtr base = encoding.IsName() ? encoding : encoding["BaseEncoding"];
    const bool isCalledTrueType = GetObject()["Subtype"].IsName("TrueType");
    // The dictionary promises a TrueType font but the program is of another kind, and no flag
    // vouches for the names, so all of them are in doubt, even those in Differences.
    if (isCalledTrueType && !HasFlag(kNonsymbolic)) return codes.set();
    const bool isWrapped = dynamic_cast<const CSfntProgram*>(GetProgram());
    // A named base encoding leaves nothing to presume. Without one, names are in doubt only if
    // something suggests an encoding outside the program: the subtype, the wrapping or the flag.
    if (base.IsName() || !(isCalledTrueType || isWrapped || HasFlag(kNonsymbolic))) return codes;
    codes.set();
    // Names that the dictionary spells out are the same for everybody. With [65 /A /B], codes 65
    // and 66 are cleared and the other 254 stay disputed.
    ForEachDifference(encoding["Differences"],
                      [&codes](std::size_t code, std::string_view) { codes.reset(code); });
    return codes;
}

// Whatever readers make of the codes.
void CFont::MarkDisputedGlyphs(CFontProgram& program) {
    const auto names = GetNamesIn(program);
    const auto windowsNames = CSimpleEncoding::GetShared(GlyphEncoding::WinAnsi).GetGlyphNames();
    // Only codes marked one by one count here. When all are used, MarkUsedGlyphs returns false
    // anyway and the program stays whole.
    const std::vector<bool>& usedCodes = GetUsedCodes();
    std::vector<bool>& usedGlyphs = program.GetUsedGlyphs();
    for (const auto& map : {program.GetCodeGlyphMap(GetCodeCount(), true, names),
                            program.GetCodeGlyphMap(GetCodeCount(), false, names),
                            program.GetCodeGlyphMap(GetCodeCount(), false, windowsNames)})
        for (std::size_t code = 0; code < map.size(); ++code)
            if (usedCodes[code] && map[code] < usedGlyphs.size()) usedGlyphs[map[code]] = true;
    if (!HasMacintoshTableAlone(&program)) return;
    // Some go by the names of glyphs there, even where the table has another one for the code.
    std::set<std::string_view> usedNames;
    // Names are collected first, so that one pass over the program finds each glyph that bears one
    // of them, even where several have the same name.
    for (std::size_t code = 0; code < names.size(); ++code)
        if (usedCodes[code]) usedNames.insert(names[code]);
    const std::vector<std::string> glyphNames = program.GetGlyphNames();
    for (std::size_t glyph = 0; glyph < std::min(glyphNames.size(), usedGlyphs.size()); ++glyph)
        // Glyphs without a name have this one, all of them.
        if (glyphNames[glyph] != ".notdef" && usedNames.contains(glyphNames[glyph])) usedGlyphs[glyph] = true;
}

bool CFont::MergeFontProgram(CFont& other, unsigned use) {
    CFontFile* file = GetFontFile();
    CFontFile* otherFile = other.GetFontFile();
    if (!file || !otherFile) return false;
    // Asked before the merge, because the count may come from the program that is about to change.
    // Codes that existed before must stay valid, so the larger count is kept: with 500 before and
    // 300 from the program it remains 500.
    const std::uint32_t oldCount = GetCodeCount();
    const MergeResult result = file->Merge(*otherFile, use);
    if (result == MergeResult::Merged && IsComposite())
        SetCodeCount(std::max(oldCount, static_cast<std::uint32_t>(GetProgram()->GetCodeCount({}))));
    return result != MergeResult::Refused;
}

// Old tags are removed first, so they don't pile up: "ABCDEF+Font" with the new tag "GHIJKL"
// becomes "GHIJKL+Font". Without a program or a tag, the bare name is left.
std::u16string CFont::GetSubsetName() const {
    const CFontProgram* program = GetProgram();
    const std::u16string tag = program ? program->GetSubsetTag() : u"";
    return tag.empty() ? GetBaseFontName() : tag + u'+' + GetBaseFontName();
}

void CFont::SetName(std::u16string name) {
    // The order matters, since the name may get a suffix further down that is meant for the
    // composite font alone. The descriptor and the CID font take it before that.
    if (CFontDescriptor* descriptor = GetDescriptor())
        descriptor->GetObject().AddEntry("FontName", Make<CNameObject>(name));
    if (CFont* descendant = GetDescendant()) {
        descendant->SetEntry("BaseFont", Make<CNameObject>(name));
        // ISO 32000-1, table 121.
        if (descendant->GetObject()["Subtype"].IsName("CIDFontType0"))
            name += u'-' + BSE::ToUtf16(GetEncoding()->GetName());
    }
    // With "Font", a CIDFontType0 below and the encoding Identity-H, this writes
    // "Font-Identity-H", while the CID font has "Font". Simple fonts get the name unchanged.
    SetEntry("BaseFont", Make<CNameObject>(name));
}

} // namespace PDF
