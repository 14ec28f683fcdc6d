#include "optimizer/fontprogrammerger.h"

#include "base/hash.h"
#include "base/trace.h"
#include "optimizer/fontmarks.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <map>
#include <set>
#include <utility>

namespace PDF {
namespace {

// How it is used, and what must be equal in two subsets of one program.
using TKind = std::pair<unsigned, std::array<unsigned char, BSE::CHashSHA1::kLength>>;

TKind GetKind(const CFontFile& file, const CFontProgram& program) {
    TKind kind{file.marks & kWaysToSelect, {}};
    BSE::CHashSHA1 hash;
    program.AddToDigest(hash);
    hash.Final(kind.second.data());
    return kind;
}

// Whether the program itself decides what some code shows.
bool UsesBuiltInEncoding(CFont& font) {
    const CObjectPtr encoding = font.GetObject()["Encoding"];
    if (font.IsComposite()) return false;
    std::vector<bool> open = font.GetUsedCodes();
    const auto glyphs = font.GetGlyphMap();
    // Readers ask the program too where names lead nowhere.
    for (std::size_t code = 0; code < glyphs.size(); ++code)
        if (open[code] && (glyphs[code] == 0 || glyphs[code] == kNoGlyph)) return true;
    if (encoding.IsName() || encoding["BaseEncoding"].IsName()) return false;
    ForEachDifference(encoding["Differences"],
                      [&](std::size_t code, std::string_view) { open[code] = false; });
    return font.AreAllCodesUsed() || std::ranges::find(open, true) != open.end();
}

// Glyphs move when programs are merged.
bool CanMerge(const CFontFile& file, const CFontProgram& program) {
    const bool isByName =
        (file.marks & kUsedByComposite) == 0 && program.GetOutlineFormat() != OutlineFormat::TrueType;
    return (file.marks & kUntouchable) == 0 && (file.marks & kWaysToSelect) != 0 &&
           (isByName || (file.marks & kMustStayWhole) == 0);
}

void Prepare(CFontFile& file) {
    const unsigned use = file.marks & kAllUses;
    // Subsets have been prepared.
    if ((file.marks & (kSubset | kMustStayWhole)) != 0) return;
    file.GetProgram()->Optimize(use);
    if ((use & kWaysToSelect) == kUsedByComposite && file.GetProgram()->MakeCIDKeyed())
        file.OnProgramChanged();
}

// Codes that a font shows although its program has no glyph for them.
struct CBlanks {
    const CFont* font;
    std::vector<std::uint32_t> codes;
};
using TBlanks = std::map<const CFontFile*, std::vector<CBlanks>>;

CBlanks FindBlanks(CFont& font) {
    CBlanks blanks{&font, {}};
    const auto glyphs = font.GetGlyphMap();
    for (std::uint32_t code = 0; code < glyphs.size(); ++code)
        if ((glyphs[code] == kNoGlyph || glyphs[code] == 0) && font.GetUsedCodes()[code])
            blanks.codes.push_back(code);
    return blanks;
}

bool IsShown(std::uint16_t glyph, const CFontProgram& program) {
    return glyph != kNoGlyph && glyph != 0 && program.HasOutline(glyph);
}

// The codes that the encoding in the program leaves to StandardEncoding, as one reader has it for compact
// programs and others for fonts that aren't symbolic, and that show something then.
std::bitset<256> FindFilledGaps(const CBlanks& blanks, const CFontProgram& program) {
    std::bitset<256> codes;
    const CObjectPtr encoding = blanks.font->GetObject()["Encoding"];
    if (blanks.codes.empty() || blanks.font->IsComposite() || encoding.IsName() ||
        encoding["BaseEncoding"].IsName())
        return codes;
    const auto names = CSimpleEncoding::GetShared(GlyphEncoding::Standard).GetGlyphNames();
    const auto standard = program.GetCodeGlyphMap(names.size(), false, names);
    const auto glyphs = blanks.font->GetGlyphMap();
    for (const std::uint32_t code : blanks.codes)
        codes[code] = glyphs[code] == 0 && IsShown(standard[code], program);
    return codes;
}

// A soft hyphen, for one, that a subset lacks must not appear because another subset has it, nor what only
// the encoding of the other one has under a code.
bool FillsBlanks(const std::vector<CBlanks>& blanks, const CFontProgram& program) {
    return std::ranges::any_of(blanks, [&program](const CBlanks& of) {
        const auto glyphs = of.font->MakeGlyphMap(program, of.codes.back() + 1);
        const auto encoded =
            of.font->IsComposite() ? std::array<std::uint16_t, 256>() : program.GetEncodedGlyphs();
        const bool isFilled = std::ranges::any_of(of.codes, [&](std::uint32_t code) {
            return IsShown(glyphs[code], program) || (code < 256 && IsShown(encoded[code], program));
        });
        if (isFilled || program.GetOutlineFormat() == OutlineFormat::TrueType) return isFilled;
        return (FindFilledGaps(of, program) & ~FindFilledGaps(of, *of.font->GetProgram())).any();
    });
}

// Whether both look for the glyph of a code in the same way, whatever program they have.
bool FindAlike(const CFont& a, const CFont& b, std::uint32_t code) {
    const auto getBase = [](const CFont& font) {
        const CObjectPtr encoding = font.GetObject()["Encoding"];
        return std::string((encoding.IsName() ? encoding : encoding["BaseEncoding"]).GetName());
    };
    return !a.IsComposite() && !b.IsComposite() && a.GetGlyphNames()[code] == b.GetGlyphNames()[code] &&
           a.IsSymbolic() == b.IsSymbolic() && getBase(a) == getBase(b);
}

// Thousands of subsets may have the same blanks, which then count once.
void AddBlanks(std::vector<CBlanks>& to, const std::vector<CBlanks>& from) {
    for (CBlanks blanks : from) {
        for (const CBlanks& known : to)
            std::erase_if(blanks.codes, [&](std::uint32_t code) {
                return std::ranges::binary_search(known.codes, code) &&
                       FindAlike(*known.font, *blanks.font, code);
            });
        if (!blanks.codes.empty()) to.push_back(std::move(blanks));
    }
}

bool Merge(CFont& font, CFont& other, TBlanks& blanks) {
    CFontFile& file = *font.GetFontFile();
    std::vector<CBlanks>& own = blanks[&file];
    const std::vector<CBlanks>& others = blanks[other.GetFontFile()];
    if (FillsBlanks(own, *other.GetProgram()) || FillsBlanks(others, *file.GetProgram())) return false;
    const std::uint32_t otherMarks = other.GetFontFile()->marks;
    const std::uint64_t version = file.GetVersion();
    if (!font.MergeFontProgram(other, (file.marks | otherMarks) & kAllUses)) return false;
    AddBlanks(own, others);
    file.marks |= otherMarks & ~kSubset;
    // In the wrapping, the codes of the other font may select other glyphs.
    if (file.GetVersion() != version || (file.marks & kUnwrapped) != 0) file.marks |= kMergedProgram;
    BSE::Trace(BSE::TraceSeverity::Detail, "Kalvexor",
               "Merged font programs of fonts \"%s\" (obj. %d) and \"%s\" (obj. %d).", font.GetName(),
               font.GetObject().GetObjNumber(), other.GetName(), other.GetObject().GetObjNumber());
    return true;
}

} // namespace

bool ShowsMoreAsCFF(CFont& font) {
    const CFontProgram* program = font.GetProgram();
    return program && program->GetOutlineFormat() == OutlineFormat::Type1 &&
           FindFilledGaps(FindBlanks(font), *program).any();
}

std::vector<CMergedProgram> MergeFontPrograms(std::span<CFont* const> fonts) {
    // One font speaks for all that use a program.
    std::map<TKind, std::vector<CFont*>> groups;
    std::set<const CFontFile*> files;
    TBlanks blanks;
    for (CFont* font : fonts) {
        CFontFile* file = font->GetFontFile();
        if (!file) continue;
        if (UsesBuiltInEncoding(*font)) file->marks |= kUsesBuiltInEncoding;
        if (CBlanks found = FindBlanks(*font); !found.codes.empty()) blanks[file].push_back(std::move(found));
        if (!files.insert(file).second) continue;
        const CFontProgram* program = file->GetProgram();
        if (!program || !CanMerge(*file, *program)) continue;
        Prepare(*file);
        groups[GetKind(*file, *program)].push_back(font);
    }

    std::vector<CMergedProgram> merged;
    for (auto& [kind, group] : groups) {
        for (std::size_t i = 0; i < group.size(); ++i) {
            const auto isTaken = [&, &group = group](CFont* other) {
                const CObjectPtr stream = other->GetFontFile()->GetObject();
                if (!Merge(*group[i], *other, blanks)) return false;
                merged.push_back({group[i]->GetFontFile(), stream});
                return true;
            };
            const auto rest = group.begin() + static_cast<std::ptrdiff_t>(i) + 1;
            group.erase(std::remove_if(rest, group.end(), isTaken), group.end());
        }
    }
    return merged;
}

} // namespace PDF
