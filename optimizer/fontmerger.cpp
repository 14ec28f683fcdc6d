/*
 * Folds fonts that share one embedded program into fewer fonts. Merge groups the fonts by program,
 * and each one in a group then tries to take in those behind it. Take first compares what holds
 * for the whole font, then the codes that the other font uses, and changes nothing until both
 * checks have passed. Texts and glyph numbers gather in a CTarget, while widths, used codes and
 * marks go straight into the CFont. Write turns what has changed into new entries once the rest of
 * the group has been tried.
 */
#include "optimizer/fontmerger.h"

#include "base/trace.h"
#include "optimizer/fontmarks.h"
#include "optimizer/fontwidths.h"
#include "pdf/core/indirect.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <string>

namespace PDF {
namespace {

// In thousandths of the font's size.
constexpr double kSameWidth = 1;

// Returns false so that a check can give its reason and end in one statement.
bool Refuse(std::string_view reason) {
    BSE::Trace(BSE::TraceSeverity::Detail, "Font Optimizer", "Aborting font merge because of %s.", reason);
    return false;
}

// Only fonts that can be replaced wherever they are named.
bool CanMerge(const CFont& font) {
    const CFontFile* file = font.GetFontFile();
    return file && (file->marks & kUntouchable) == 0 && font.GetProgram() && font.GetObject().IsIndirect() &&
           font.GetType() != FontType::Type3;
}

// Only CIDFontType2 fonts go through CIDToGIDMap, so glyph numbers are compared and carried over
// for them alone.
bool UsesGlyphNumbers(const CFont& font) {
    const CFont* descendant = font.GetDescendant();
    return descendant && descendant->GetObject()["Subtype"].IsName("CIDFontType2");
}

std::u16string GetText(const CFont& font, std::size_t code) {
    return font.GetStatedText(static_cast<std::uint16_t>(code));
}

// Codes past the end of the list count as unused, even in a font that uses all codes: with 256
// entries, 300 is out.
bool IsUsed(CFont& font, std::size_t code) {
    const std::vector<bool>& used = font.GetUsedCodes();
    return code < used.size() && (used[code] || font.AreAllCodesUsed());
}

// Two descriptors become one, which keeps what only the other one says. The program has its place already,
// and widths of codes that no font lists would change.
void TakeEntries(const CObjectPtr& descriptor, const CObjectPtr& other) {
    // The prefix also covers FontFile2 and FontFile3.
    for (const auto& [key, value] : Entries(other))
        if (!descriptor[key] && !key.starts_with("FontFile") && key != "MissingWidth")
            descriptor.AddEntry(key, value);
}

// Of a CID font: nothing, a name or a table. Others mean nothing that could be compared.
bool HasGlyphTable(const CObjectPtr& font) {
    // A missing table means the same as Identity.
    const CObjectPtr table = font["CIDToGIDMap"];
    return !table || table.IsName("Identity") || table.IsStream();
}

// What a compact program makes of a table differs from reader to reader: a font mustn't gain or lose one.
bool CanJoinGlyphTables(const CFont& font, const CFont& other) {
    const auto hasTable = [](const CFont& of) {
        return of.GetDescendant()->GetObject()["CIDToGIDMap"].IsStream();
    };
    if (!hasTable(font) && !hasTable(other)) return true;
    const bool isCompact = font.GetProgram()->GetOutlineFormat() == OutlineFormat::CFF;
    // With other outlines, a font without a table can join one that has one, since Write can make
    // a new table for both.
    return UsesGlyphNumbers(font) && (!isCompact || hasTable(font) == hasTable(other));
}

// No entry and kNoGlyph both read as glyph 0, so a short table equals a longer one that ends in
// zeros.
std::uint16_t GetGlyph(std::span<const std::uint16_t> glyphs, std::size_t code) {
    return code < glyphs.size() && glyphs[code] != kNoGlyph ? glyphs[code] : std::uint16_t{0};
}

} // namespace

void CFontMerger::Merge(std::span<CFont* const> fonts) {
    std::map<const CFontFile*, std::vector<CFont*>> groups;
    for (CFont* font : fonts)
        if (CanMerge(*font)) groups[font->GetFontFile()].push_back(font);
    for (auto& [use, group] : groups) {
        // The size is read anew each time because the group shrinks. If A takes C out of A, B, C,
        // D, the next round has B try D.
        for (std::size_t i = 0; i + 1 < group.size(); ++i) {
            CTarget target = MakeTarget(*group[i], fonts);
            const auto isTaken = [&](CFont* other) { return Take(target, *other); };
            const auto rest = group.begin() + static_cast<std::ptrdiff_t>(i) + 1;
            // The predicate merges while it answers, so each font is judged against a target that
            // already holds those taken before it. It captures by reference, so copies of it still
            // work on the same target.
            group.erase(std::remove_if(rest, group.end(), isTaken), group.end());
            if ((target.font.marks & kMerged) != 0) Write(target);
        }
    }
}

bool CFontMerger::Take(CTarget& target, CFont& other) {
    CFont& font = target.font;
    if (!HaveSameFrame(font, other)) return false;
    // Readers don't know all that we know of codes without an entry: maps that differ are written anew.
    const bool hasSameMap =
        m_redundantObjects.CompareObjects(font.GetObject()["ToUnicode"], other.GetObject()["ToUnicode"]);
    // This has to come before TakeCodes, which checks nothing itself and would overwrite or drop
    // what collides.
    if (!CanTakeCodes(target, other, hasSameMap)) return false;
    BSE::Trace(BSE::TraceSeverity::Detail, "Kalvexor", "Merge fonts \"%s\" (obj. %d) and \"%s\" (obj. %d).",
               font.GetName(), font.GetObject().GetObjNumber(), other.GetName(),
               other.GetObject().GetObjNumber());
    TakeCodes(target, other);
    TakeEntries(font.GetDescriptor()->GetObject(), other.GetDescriptor()->GetObject());
    target.hasNewText |= !hasSameMap;
    m_redundantObjects.UnionGroups(other.GetObject(), font.GetObject());
    font.marks |= kMerged;
    other.marks |= kMergedAway;
    return true;
}

// All that counts for every code.
bool CFontMerger::HaveSameFrame(const CFont& font, const CFont& other) {
    const auto isEqual = [this](const CObjectPtr& a, const CObjectPtr& b, std::string_view key) {
        return m_redundantObjects.CompareObjects(a[key], b[key]);
    };
    constexpr unsigned kKinds = kSymbolic | kNonsymbolic;
    // Both must be composite or both simple before the descendants are looked at below, as simple
    // fonts have none.
    if (font.IsComposite() != other.IsComposite() || font.AreAllCodesUsed() != other.AreAllCodesUsed() ||
        (font.GetDescriptor()->GetFlags() & kKinds) != (other.GetDescriptor()->GetFlags() & kKinds) ||
        !isEqual(font.GetObject(), other.GetObject(), "Subtype") ||
        font.GetObject()["Widths"].IsArray() != other.GetObject()["Widths"].IsArray())
        return false;
    if (font.IsComposite()) {
        const CObjectPtr& below = font.GetDescendant()->GetObject();
        const CObjectPtr& otherBelow = other.GetDescendant()->GetObject();
        for (const std::string_view key : {"Subtype", "CIDSystemInfo"})
            if (!isEqual(below, otherBelow, key)) return Refuse(std::string(key) + " difference in CIDFont");
        if (!HasGlyphTable(below) || !HasGlyphTable(otherBelow)) return Refuse("invalid CIDToGIDMap");
        // The CIDs that a descriptor lists are those of one table.
        const bool hasList =
            font.GetDescriptor()->GetObject()["CIDSet"] || other.GetDescriptor()->GetObject()["CIDSet"];
        if ((hasList || !CanJoinGlyphTables(font, other)) && !isEqual(below, otherBelow, "CIDToGIDMap"))
            return Refuse("difference in CIDToGIDMap");
    }
    // Codes can be compared one by one only if they mean the same in both fonts.
    return isEqual(font.GetObject(), other.GetObject(), "Encoding") || Refuse("difference in Encoding");
}

bool CFontMerger::CanTakeCodes(const CTarget& target, CFont& other, bool hasSameMap) {
    const CFont& font = target.font;
    if (!hasSameMap && !CanWriteToUnicode(*font.GetEncoding())) return Refuse("not mergeable ToUnicode");
    for (std::uint32_t code = 0; code < other.GetUsedCodes().size(); ++code) {
        if (!IsUsed(other, code)) continue;
        // Vertical metrics are compared even for codes that are new to the target, because
        // TakeCodes doesn't carry them over.
        if (font.GetVerticalWidth(code) != other.GetVerticalWidth(code))
            return Refuse("vertical width collision");
        const double width = other.GetWidth(code); // which both will have
        if (font.GetVerticalOrigin(code, width) != other.GetVerticalOrigin(code, width))
            return Refuse("vertical origin collision");
        // A code that only the other font uses can't collide: its text, width and glyph are simply
        // taken.
        if (!target.IsUsed(code)) continue;
        // Where one of them is silent, its readers go by the encoding, which is that of both.
        const auto complete = [&](const std::u16string& text) {
            return text.empty() ? font.GetEncoding()->GetUnicode(static_cast<std::uint16_t>(code)) : text;
        };
        // If one font states "A" and the other states nothing, they agree as long as the encoding
        // gives "A" too.
        if (complete(target.GetText(code)) != complete(GetText(other, code)))
            return Refuse("ToUnicode collision");
        // Widths of 500 and 501 pass, and the target keeps its own; 500 and 502 don't.
        if (std::fabs(font.GetWidth(code) - other.GetWidth(code)) > kSameWidth)
            return Refuse("width collision");
        if (UsesGlyphNumbers(font) && GetGlyph(target.glyphs, code) != GetGlyph(other.GetGlyphMap(), code))
            return Refuse("CIDToGIDMap collision");
    }
    return true;
}

void CFontMerger::TakeCodes(CTarget& target, CFont& other) {
    CFont& font = target.font;
    const auto otherGlyphs = other.GetGlyphMap();
    for (std::uint32_t code = 0; code < other.GetUsedCodes().size(); ++code) {
        if (!IsUsed(other, code)) continue;
        // Must be asked before MarkUsedCode, which makes the answer false.
        const bool isNew = !target.IsUsed(code);
        // For a new code even an empty text counts, as it displaces what the target's map says of
        // a code it never used. For a shared code, silence leaves the target's text alone.
        if (std::u16string text = GetText(other, code);
            (isNew || !text.empty()) && text != target.GetText(code))
            target.texts[code] = std::move(text);
        if (!isNew) continue;
        font.MarkUsedCode(code);
        if (font.GetWidth(code) != other.GetWidth(code)) {
            font.GetWidths()[code] = other.GetWidth(code);
            target.hasNewWidths = true;
        }
        if (UsesGlyphNumbers(font) && GetGlyph(target.glyphs, code) != GetGlyph(otherGlyphs, code)) {
            // Grows only for a glyph that differs: with 10 entries and code 40 the table gets 41,
            // and those between are 0.
            if (target.glyphs.size() <= code) target.glyphs.resize(code + 1u);
            target.glyphs[code] = GetGlyph(otherGlyphs, code);
            target.hasNewGlyphs = true;
        }
    }
}

void CFontMerger::Write(const CTarget& target) {
    CFont& font = target.font;
    CFile& file = m_document.GetFile();
    std::vector<bool> used;
    for (std::uint32_t code = 0; code < font.GetCodeCount(); ++code) used.push_back(target.IsUsed(code));
    const std::vector<bool> withSpace = GetCodesWithWidths(font);
    // The text map, the CID widths and the glyph table are all made from this widened list, so it
    // has to be complete before the first of them.
    for (std::size_t code = 0; code < used.size(); ++code) used[code] = used[code] || withSpace[code];
    if (target.hasNewText) {
        CToUnicode map(*font.GetEncoding());
        std::vector<bool> stated(used.size());
        for (std::uint32_t code = 0; code < used.size(); ++code) {
            if (!used[code]) continue;
            const std::u16string text = target.GetText(code);
            // Codes without a text go into the map too, but stay marked as not stated.
            stated[code] = !text.empty();
            map.AddRange(static_cast<std::uint16_t>(code), static_cast<std::uint16_t>(code), text);
        }
        map.Normalize();
        const std::string text =
            WriteToUnicode(map, *font.GetEncoding(), font.GetNameW(), stated, font.GetCodeCount());
        font.SetEntry("ToUnicode", file.NewStream(text));
    }
    if (target.hasNewWidths && font.IsComposite()) {
        CFont& below = *font.GetDescendant();
        // More glyphs have this width than the one that readers presume.
        if (!below.GetObject()["DW"]) below.SetEntry("DW", Make<CIntegerObject>(600));
        // The list is made against the default width, so DW has to be set before.
        below.SetEntry("W", ListCIDWidths(below, used, below.GetObject()["DW"].GetReal()));
    } else if (target.hasNewWidths) {
        WriteSimpleWidths(font);
    }
    if (target.hasNewGlyphs) {
        font.GetDescendant()->SetEntry("CIDToGIDMap", MakeGlyphTable(file, target.glyphs, used));
        // Another font may share this descendant. Its target must start from the new table, not
        // from the glyph map read from the old one.
        m_newGlyphs[font.GetDescendant()] = target.glyphs;
    }
}

CFontMerger::CTarget CFontMerger::MakeTarget(CFont& font, std::span<CFont* const> fonts) const {
    CTarget target{font, {&font}, {}, {}};
    if (!font.IsComposite()) return target;
    // Widths and glyph table belong to the descendant, so a code used through any font above it
    // counts as used. The search covers all fonts, not just the group.
    for (CFont* other : fonts)
        if (other != &font && other->GetDescendant() == font.GetDescendant()) target.users.push_back(other);
    if (const auto known = m_newGlyphs.find(font.GetDescendant()); known != m_newGlyphs.end()) {
        target.glyphs = known->second;
        return target;
    }
    for (const std::uint16_t glyph : font.GetGlyphMap())
        target.glyphs.push_back(glyph == kNoGlyph ? 0 : glyph);
    return target;
}

bool CFontMerger::CTarget::IsUsed(std::uint32_t code) const {
    // The namespace is needed because the member hides the function of the same name. The target's
    // own font is among the users, so codes marked in TakeCodes count at once.
    return std::ranges::any_of(users, [code](CFont* user) { return PDF::IsUsed(*user, code); });
}

std::u16string CFontMerger::CTarget::GetText(std::uint32_t code) const {
    const auto text = texts.find(code);
    // A recorded text wins even if it is empty; only codes without a record fall back on the
    // font's own map.
    return text != texts.end() ? text->second : PDF::GetText(font, code);
}

} // namespace PDF
