#include "optimizer/fontreplacer.h"

#include "base/trace.h"
#include "optimizer/fontwidths.h"
#include "pdf/core/indirect.h"
#include "pdf/core/objecthasher.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <optional>
#include <vector>

namespace PDF {
namespace {

// In thousandths of the font's size; producers round differently.
constexpr double kSameWidth = 2;

// 0 also for characters that mean something else in each font.
char16_t GetCommonCharacter(const CFont& font, std::uint32_t code) {
    const char16_t character = font.GetUnicode(code);
    const bool isPrivate = character >= u'\uE000' && character <= u'\uF8FF';
    return isPrivate ? u'\0' : character;
}

// The name by which readers find what a code shows in any font; empty when that could only be guessed.
std::string_view FindName(const CFont& font, std::uint32_t code) {
    const char16_t character = GetCommonCharacter(font, code);
    if (character == 0) return {};
    const std::string_view name = font.GetEncoding()->GetGlyphName(static_cast<std::uint8_t>(code));
    const char32_t named = GetGlyphCharacter(name);
    if (named == static_cast<char32_t>(character)) return name;
    if (font.GetStatedText(static_cast<std::uint16_t>(code)).empty()) return {};
    // One of the two lies, and only the program shows which.
    const char16_t plain = GetPlainCharacter(character);
    if (named != 0 && (named > 0xFFFF || GetPlainCharacter(static_cast<char16_t>(named)) != plain)) return {};
    const CSimpleEncoding& known = CSimpleEncoding::GetShared(GlyphEncoding::PdfDoc);
    if (const auto knownCode = known.FindCode(character))
        return known.GetGlyphName(static_cast<std::uint8_t>(*knownCode));
    return GetGlyphName(character);
}

bool HasCharacters(const CFont& font) {
    const IToUnicode* map = font.GetToUnicode();
    return map && map->HasUnicode();
}

// Whether readers would find all that a composite font shows in another font.
bool HasAllCharacters(CFont& font) {
    if (!HasCharacters(font)) return false;
    const std::vector<bool>& used = font.GetUsedCodes();
    for (std::uint32_t code = 1; code < used.size(); ++code)
        if (used[code] && GetCommonCharacter(font, code) == 0) return false;
    return true;
}

// Whether all readers have the same names for the codes that a simple font's dictionary gives none.
bool IsBaseEncodingKnown(const CFont& font) {
    const CObjectPtr encoding = font.GetObject()["Encoding"];
    const CObjectPtr base = encoding.IsName() ? encoding : encoding["BaseEncoding"];
    if (base.IsName("WinAnsiEncoding") || base.IsName("MacRomanEncoding")) return true;
    if (font.GetType() == FontType::TrueType) return false;
    if (base.IsName()) return base.IsName("StandardEncoding") || base.IsName("MacExpertEncoding");
    return !font.IsEmbedded() || font.GetProgram(); // which has an encoding of its own
}

// The codes of a simple font whose glyphs the program alone tells, or the reader's own idea of an encoding.
std::bitset<256> FindDisputedCodes(const CFont& font) {
    std::bitset<256> disputed;
    if (font.GetType() == FontType::TrueType && font.IsSymbolic()) {
        // These select glyphs directly. Names may be right, but that takes a second witness.
        if (!font.GetObject()["ToUnicode"]) disputed.set();
        return disputed;
    }
    if (IsBaseEncodingKnown(font)) return disputed;
    const auto getName = [](GlyphEncoding encoding, std::size_t code) {
        return CSimpleEncoding::GetShared(encoding).GetGlyphName(static_cast<std::uint8_t>(code));
    };
    for (std::size_t code = 0; code < disputed.size(); ++code) {
        const std::string_view name = getName(GlyphEncoding::Standard, code);
        disputed[code] =
            name != getName(GlyphEncoding::WinAnsi, code) || name != getName(GlyphEncoding::MacRoman, code);
    }
    ForEachDifference(font.GetObject()["Encoding"]["Differences"],
                      [&](std::size_t code, std::string_view) { disputed.reset(code); });
    return disputed;
}

// The glyph names of a simple font's codes, as far as they are shown. Nothing when one isn't known.
std::optional<std::vector<std::string_view>> FindNames(CFont& font) {
    std::vector<std::string_view> names(256);
    const std::bitset<256> disputed = FindDisputedCodes(font);
    for (std::uint32_t code = 1; code < names.size(); ++code) {
        const bool isUsed = font.GetUsedCodes()[code];
        if (!isUsed && !font.AreAllCodesUsed()) continue;
        if (isUsed && disputed[code]) return std::nullopt;
        if (disputed[code]) continue;
        names[code] = FindName(font, code);
        if (isUsed && names[code].empty()) return std::nullopt;
    }
    return names;
}

// An Encoding entry for these names.
CObjectPtr MakeEncoding(GlyphEncoding base, std::string_view baseName,
                        const std::vector<std::string_view>& names) {
    const CObjectPtr differences = ListDifferences(names, base);
    if (differences.GetSize() == 0) return Make<CNameObject>(baseName);
    const CObjectPtr dictionary = Make<CDictionaryObject>();
    dictionary.AddEntry("Type", Make<CNameObject>("Encoding"));
    dictionary.AddEntry("BaseEncoding", Make<CNameObject>(baseName));
    dictionary.AddEntry("Differences", differences);
    return dictionary;
}

// Whether readers tell the text of a simple font by these names as well as by its ToUnicode map. They
// disagree on the second space and hyphen of the encodings.
bool IsTextKnown(CFont& font, const std::vector<std::string_view>& names) {
    if (!font.GetObject()["ToUnicode"]) return true;
    for (std::uint32_t code = 0; code < names.size(); ++code) {
        const bool isDisputed = code >= 0x80 && (names[code] == "space" || names[code] == "hyphen");
        const bool isKnown =
            !isDisputed && GetGlyphCharacter(names[code]) == static_cast<char32_t>(font.GetUnicode(code));
        if (font.GetUsedCodes()[code] && !isKnown) return false;
    }
    return true;
}

} // namespace

// The program of a CID font shows the text of all fonts that have it.
bool CFontReplacer::CanLoseProgram(const CFont& font) const {
    const CFont* descendant = font.GetDescendant();
    if (!descendant) return HasCharacters(font);
    return std::ranges::all_of(m_document.GetFonts().GetFonts(), [&](const auto& other) {
        return other->GetDescendant() != descendant || HasAllCharacters(*other);
    });
}

bool CFontReplacer::Unembed(CFont& font, const std::u16string& name) {
    if (!CanLoseProgram(font)) return false;
    CFont* holder = &font;
    if (font.IsComposite()) {
        holder = font.GetDescendant();
        holder->SetEntry("CIDToGIDMap", {}); // numbers of glyphs in the program
    } else {
        const auto names = FindNames(font);
        if (!names || !ListStandardWidths(font)) return false;
        font.SetEntry("Subtype", Make<CNameObject>("Type1"));
        font.SetEntry("Encoding", MakeEncoding(GlyphEncoding::WinAnsi, "WinAnsiEncoding", *names));
    }
    font.SetName(name);
    // Fonts of other names may share the old one.
    const CIndirectPtr descriptor = m_document.GetFile().NewObject();
    descriptor->SetValueObject(Make<CDictionaryObject>());
    for (const auto& [key, value] : Entries(font.GetDescriptor()->GetObject()))
        if (!key.starts_with("FontFile") && key != "CharSet" && key != "CIDSet")
            descriptor.AddEntry(key, value);
    const unsigned flags = (font.GetDescriptor()->GetFlags() & ~kSymbolic) | kNonsymbolic;
    descriptor.AddEntry("Flags", Make<CIntegerObject>(flags));
    holder->SetEntry("FontDescriptor", descriptor);
    return true;
}

bool CFontReplacer::ReplaceByStandardFont(CFont& font) {
    if (font.IsComposite() || font.GetType() == FontType::Type3 || font.IsUseUnknown() ||
        !HasCharacters(font))
        return false;
    if (font.GetType() == FontType::TrueType && font.IsSymbolic()) return false;
    if (!font.GetDescriptor()) return false; // there is nothing to save
    std::u16string name = font.GetBaseFontName();
    std::erase(name, u' ');
    const CStandardFont* standard = FindStandardFont(name);
    if (!standard || standard->IsSymbolic()) return false;

    const auto names = FindNames(font);
    if (!names) return false;
    std::vector<bool> needed = font.GetUsedCodes();
    for (std::uint32_t code = 0; code < names->size(); ++code) {
        const bool isShown = needed[code];
        needed[code] = isShown || !(*names)[code].empty(); // people may type it
        if (!needed[code]) continue;
        const auto width = standard->GetWidth((*names)[code]);
        if (!width || (isShown && std::fabs(*width - font.GetWidth(code)) > kSameWidth)) return false;
    }
    if (!font.GetObject()["Widths"].IsArray() && !HasWidthsOfProgram(font)) return false;
    if (!font.GetObject().IsIndirect()) {
        BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", "Cannot replace direct standard font \"%s\".",
                   font.GetName());
        return false;
    }
    const CObjectPtr old = font.GetObject()["Encoding"];
    const bool isMac = old.IsName("MacRomanEncoding") || old["BaseEncoding"].IsName("MacRomanEncoding");
    const CObjectPtr encoding = isMac ? MakeEncoding(GlyphEncoding::MacRoman, "MacRomanEncoding", *names)
                                      : MakeEncoding(GlyphEncoding::WinAnsi, "WinAnsiEncoding", *names);
    const std::string text =
        IsTextKnown(font, *names)
            ? ""
            : WriteToUnicode(*font.GetToUnicode(), *font.GetEncoding(), standard->name, needed);
    m_redundantObjects.UnionGroups(font.GetObject(), GetStandardFont(*standard, encoding, text));
    return true;
}

// One for all fonts that look alike and have the same codes and text.
CObjectPtr CFontReplacer::GetStandardFont(const CStandardFont& standard, const CObjectPtr& encoding,
                                          const std::string& toUnicode) {
    CObjectPtr& font = m_standardFonts[{standard.name, CObjectHasher().GetDigest(encoding), toUnicode}];
    if (font) return font;
    font = m_document.GetFile().NewObject();
    font.GetIndirect()->SetValueObject(Make<CDictionaryObject>());
    font.AddEntry("Type", Make<CNameObject>("Font"));
    font.AddEntry("Subtype", Make<CNameObject>("Type1"));
    font.AddEntry("BaseFont", Make<CNameObject>(standard.name));
    font.AddEntry("Encoding", encoding);
    if (!toUnicode.empty()) font.AddEntry("ToUnicode", m_document.GetFile().NewStream(toUnicode));
    return font;
}

} // namespace PDF
