#include "optimizer/fontpass.h"

#include "base/trace.h"
#include "fonts/programs/sfntprogram.h"
#include "optimizer/datasize.h"
#include "optimizer/fontmarks.h"
#include "optimizer/fontmerger.h"
#include "optimizer/fontwidths.h"
#include "pdf/core/indirect.h"
#include "pdf/fonts/fontcache.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

namespace PDF {
namespace {

// Readers disagree on the glyphs of programs that aren't what their entry says.
bool IsUnderstood(const CFont& font, const CFontProgram& program) {
    const std::string_view key = font.GetDescriptor()->GetFontFileKey();
    switch (program.GetOutlineFormat()) {
    case OutlineFormat::Type1:
        return key == "FontFile" && !font.IsComposite();
    case OutlineFormat::TrueType:
        return key == "FontFile2" ||
               (key == "FontFile3" && font.GetFontFile()->GetObject()["Subtype"].IsName("OpenType"));
    default:
        return font.IsComposite() ? key == "FontFile3" : !program.IsCIDKeyed();
    }
}

bool IsOpenType(const CFontProgram& program) {
    return program.GetOutlineFormat() == OutlineFormat::CFF && dynamic_cast<const CSfntProgram*>(&program);
}

// A subset of a compact program has nothing but CIDs to find its glyphs by. Most readers take CIDs for the
// numbers of glyphs when the program is wrapped as OpenType, and a map asks for the same: that does no harm
// where both ways lead to one glyph.
bool SelectsGlyphsByPlace(CFont& font, const CFontProgram& program) {
    const CFont* descendant = font.GetDescendant();
    if (!descendant || program.GetOutlineFormat() != OutlineFormat::CFF) return false;
    const CObjectPtr map = descendant->GetObject()["CIDToGIDMap"];
    if (descendant->GetObject()["Subtype"].IsName("CIDFontType2") || (map && !map.IsName("Identity")))
        return true;
    if (!map && !IsOpenType(program)) return false;
    const auto glyphs = font.GetGlyphMap();
    const std::vector<bool>& used = font.GetUsedCodes();
    const std::size_t count = program.GetGlyphCount();
    for (std::size_t cid = 0; cid < glyphs.size(); ++cid)
        if (used[cid] && glyphs[cid] != (cid < count ? cid : kNoGlyph)) return true;
    return false;
}

// Not all readers find CIDs in an OpenType font.
void Unwrap(CFontFile& file) {
    std::unique_ptr<CFontProgram> outlines = file.GetProgram()->ConvertToCFF();
    file.marks |= outlines ? kUnwrapped : kMustStayWhole;
    if (outlines) file.SetProgram(std::move(outlines));
}

constexpr std::uint32_t kChanged = kSubset | kMergedProgram;

// The entry of a descriptor for what a stream holds now (ISO 32000-1, table 126).
std::string_view GetFontFileKey(CFontFile& file) {
    const OutlineFormat format = file.GetProgram()->GetOutlineFormat();
    if (format == OutlineFormat::CFF || (file.marks & kConverted) != 0) return "FontFile3";
    if (format == OutlineFormat::Type1) return "FontFile";
    return file.GetObject()["Subtype"].IsName("OpenType") ? "FontFile3" : "FontFile2";
}

// Whether a font shows the same when it is called by the name of another kind. Some readers ask the program
// in one kind and the encoding in the other.
bool HasPlainEncoding(const CFont& font) {
    const CObjectPtr encoding = font.GetObject()["Encoding"];
    const CObjectPtr base = encoding.IsName() ? encoding : encoding["BaseEncoding"];
    return (font.GetDescriptor()->GetFlags() & (kSymbolic | kNonsymbolic)) == kNonsymbolic &&
           (base.IsName("WinAnsiEncoding") || base.IsName("MacRomanEncoding"));
}

// Many descriptors have a program under the entry for another kind.
void PlaceProgram(CFont& font) {
    CFontFile& file = *font.GetFontFile();
    const CObjectPtr& descriptor = font.GetDescriptor()->GetObject();
    const std::string_view key = GetFontFileKey(file);
    if (font.GetDescriptor()->GetFontFileKey() != key)
        for (const std::string_view other : {"FontFile", "FontFile2", "FontFile3"})
            descriptor.DeleteEntry(other);
    if (descriptor[key] != file.GetObject()) descriptor.AddEntry(key, file.GetObject());
    if (key != "FontFile3" || font.IsComposite() ||
        file.GetProgram()->GetOutlineFormat() == OutlineFormat::TrueType)
        return;
    if (!file.GetObject()["Subtype"])
        file.GetObject().AddEntry("Subtype",
                                  Make<CNameObject>(IsOpenType(*file.GetProgram()) ? "OpenType" : "Type1C"));
    const CObjectPtr subtype = font.GetObject()["Subtype"];
    if (!subtype.IsName("MMType1") && (!subtype.IsName("TrueType") || HasPlainEncoding(font)))
        font.SetEntry("Subtype", Make<CNameObject>("Type1"));
}

// What a new program costs elsewhere: the tag in its fonts' names, for one.
constexpr std::int64_t kLeastGain = 40;

// Leaves the stream as it was when that takes no more space.
bool WriteProgram(CFontFile& file, bool onlyIfSmaller) {
    const CIndirectPtr object = file.GetObject().GetIndirect();
    const CObjectPtr oldValue = object->GetValueObject();
    const CObjectPtr oldData = object->GetStreamObject();
    const std::int64_t oldSize = GetDataSize(object);
    object->SetValueObject(Make<CDictionaryObject>());
    if (file.Write() && (!onlyIfSmaller || GetDataSize(object) + kLeastGain < oldSize)) return true;
    object->SetValueObject(oldValue);
    object->SetStreamObject(oldData);
    return false;
}

bool ConvertToCFF(CFontFile& file, bool onlyIfSmaller) {
    CFontProgram* program = file.GetProgram();
    if (!program || program->GetOutlineFormat() != OutlineFormat::Type1) return false;
    std::unique_ptr<CFontProgram> converted = program->ConvertToCFF();
    if (!converted) return false;
    CFontFile candidate(file.GetObject());
    candidate.SetProgram(std::move(converted));
    return WriteProgram(candidate, onlyIfSmaller);
}

// Names the encoding that a list of differences amounts to.
std::string_view FindEqualEncoding(const CFont& font) {
    const CObjectPtr encoding = font.GetObject()["Encoding"];
    const CObjectPtr base = encoding["BaseEncoding"];
    if (!encoding.IsDictionary() || font.IsComposite()) return {};
    // Viewers heed a dictionary in such a font, and a name they don't, or the reverse.
    if (font.GetType() == FontType::TrueType && font.IsSymbolic()) return {};
    for (const auto& [name, table] : {std::pair{"WinAnsiEncoding", GlyphEncoding::WinAnsi},
                                      {"MacRomanEncoding", GlyphEncoding::MacRoman},
                                      {"MacExpertEncoding", GlyphEncoding::MacExpert}})
        if (base.IsName(name) &&
            std::ranges::equal(font.GetGlyphNames(), CSimpleEncoding::GetShared(table).GetGlyphNames()))
            return name;
    return {};
}

} // namespace

void CFontPass::Run() {
    for (const auto& font : m_document.GetFonts().GetFonts())
        if (!font->IsCIDFont()) m_fonts.push_back(font.get());
    ReplaceFonts();
    if (m_options.ChangesFontPrograms()) ChangePrograms();
    FinishFonts();
    if (m_options.mergeFontDictionaries) CFontMerger(m_document, m_redundantObjects).Merge(m_fonts);
    if (m_options.subsetFonts) DropUnusedCodes(m_fonts);
    if (BSE::CTracer::Get().IsEnabled()) TraceChanges();
}

void CFontPass::ReplaceFonts() {
    CFontReplacer replacer(m_document, m_redundantObjects);
    // Composite fonts go by the name of their CID font, which may change with the first of them.
    std::unordered_map<const CFont*, std::u16string> names;
    for (const CFont* font : m_fonts) names.emplace(font, font->GetBaseFontName());
    for (CFont* font : m_fonts) {
        ApplyRequests(replacer, *font, names[font]);
        if (m_options.removeStandardFonts && (font->marks & kUnembedded) == 0 &&
            replacer.ReplaceByStandardFont(*font))
            font->marks |= kReplaced;
    }
    m_hasUnembedded = std::erase_if(m_fonts, [](const CFont* font) {
                          return (font->marks & (kUnembedded | kReplaced)) != 0;
                      }) != 0;
}

// A font that stays embedded keeps its name: nothing could be found under the other one.
void CFontPass::ApplyRequests(CFontReplacer& replacer, CFont& font, const std::u16string& name) {
    if (font.GetType() == FontType::Type3) return;
    const auto request = m_requests.find(name);
    const auto all = m_requests.find(u"*");
    const bool isUnembedded = (request != m_requests.end() && request->second.unembed) ||
                              (all != m_requests.end() && all->second.unembed);
    const bool isRenamed = request != m_requests.end() && !request->second.newName.empty();
    const std::u16string& newName = isRenamed ? request->second.newName : name;
    if (font.IsEmbedded()) {
        if (!isUnembedded || !replacer.Unembed(font, newName)) return;
        font.marks |= kUnembedded;
    } else if (isRenamed) {
        if (ListStandardWidths(font)) font.SetName(newName);
    }
    if (isRenamed) font.marks |= kRenamed;
}

void CFontPass::ChangePrograms() {
    MarkUse();
    if (m_options.subsetFonts) SubsetPrograms();
    if (m_options.mergeEmbeddedFonts) MergePrograms();
    WritePrograms();
}

// All fonts of a program have their say before it changes.
void CFontPass::MarkUse() {
    for (CFont* font : m_fonts) {
        CFontFile* file = font->GetFontFile();
        if (!file) continue;
        file->marks |= font->GetUse();
        const CFontProgram* program = file->GetProgram();
        if (!program || !IsUnderstood(*font, *program))
            file->marks |= kUntouchable;
        else if (SelectsGlyphsByPlace(*font, *program))
            file->marks |= kMustStayWhole;
    }
    for (CFont* font : m_fonts) {
        CFontFile* file = font->GetFontFile();
        if (!file || (file->marks & kUntouchable) != 0) continue;
        if ((file->marks & (kWaysToSelect | kMustStayWhole)) == kUsedByComposite &&
            IsOpenType(*file->GetProgram()))
            Unwrap(*file);
        if (!font->MarkUsedGlyphs()) file->marks |= kMustStayWhole;
    }
}

void CFontPass::SubsetPrograms() {
    for (const auto& file : m_document.GetFonts().GetFontFiles()) {
        const unsigned use = file->marks & kAllUses;
        if (use == 0 || (file->marks & (kMustStayWhole | kUntouchable)) != 0 || !file->Subset(use)) continue;
        file->GetProgram()->Optimize(use);
        file->marks |= kSubset;
    }
}

void CFontPass::MergePrograms() {
    std::vector<const CFontFile*> before;
    for (const CFont* font : m_fonts) before.push_back(font->GetFontFile());
    m_mergedPrograms = MergeFontPrograms(m_fonts);
    for (std::size_t i = 0; i < m_fonts.size(); ++i)
        if (m_fonts[i]->GetFontFile() != before[i]) m_fonts[i]->marks |= kProgramMergedAway;
}

void CFontPass::WritePrograms() {
    if (m_options.convertToCFF)
        for (CFont* font : m_fonts)
            if (ShowsMoreAsCFF(*font)) font->GetFontFile()->marks |= kStaysType1;
    // The program gets the name of a font that uses it.
    for (const CFont* font : m_fonts)
        if (const CFontFile* file = font->GetFontFile(); file && (file->marks & kChanged) != 0)
            font->GetProgram()->SetFontName(font->GetSubsetName());
    for (const auto& file : m_document.GetFonts().GetFontFiles())
        if ((file->marks & kAllUses) != 0) WriteFile(*file);
    // Fonts that no content shows may still refer to the other programs.
    for (const auto& [into, stream] : m_mergedPrograms)
        if ((into->marks & kUntouchable) == 0) m_redundantObjects.UnionGroups(stream, into->GetObject());
}

void CFontPass::WriteFile(CFontFile& file) {
    if ((file.marks & kUntouchable) != 0) return;
    const bool isNeeded = (file.marks & kMergedProgram) != 0;
    if (m_options.convertToCFF && (file.marks & kStaysType1) == 0 && ConvertToCFF(file, !isNeeded)) {
        file.marks |= kConverted;
        return;
    }
    if ((file.marks & kChanged) == 0) return;
    if (!WriteProgram(file, !isNeeded)) file.marks = isNeeded ? kUntouchable : file.marks & ~kSubset;
}

void CFontPass::FinishFonts() {
    for (CFont* font : m_fonts) {
        if (font->GetFontFile()) DescribeProgram(*font);
        if (const std::string_view encoding = FindEqualEncoding(*font); !encoding.empty()) {
            font->SetEntry("Encoding", Make<CNameObject>(encoding));
            font->marks |= kSimplified;
        }
    }
}

// Puts into the dictionaries what has become of the program.
void CFontPass::DescribeProgram(CFont& font) {
    const CFontFile& file = *font.GetFontFile();
    // Without options for programs none has been looked at.
    if ((file.marks & kAllUses) == 0 || (file.marks & kUntouchable) != 0) return;
    PlaceProgram(font);
    const bool isChanged = (file.marks & (kChanged | kConverted)) != 0;
    // A font that shares the program of another one lists the glyphs of its own, which is gone.
    if (!isChanged && (font.marks & kProgramMergedAway) == 0) return;
    const CObjectPtr& descriptor = font.GetDescriptor()->GetObject();
    // The numbers of its glyphs are no longer their CIDs.
    if (CFont* descendant = font.GetDescendant(); isChanged && descendant && file.GetObject()["Subtype"])
        descendant->SetEntry("CIDToGIDMap", {});
    for (const std::string_view list : {"CharSet", "CIDSet"}) descriptor.DeleteEntry(list);
    if ((file.marks & kChanged) != 0 && ListStandardWidths(font)) {
        ListDingbats(font);
        font.SetName(font.GetSubsetName());
    }
    // ISO 19005-1, 6.3.5; later parts do without.
    if (m_version.IsPDFA() && m_version.GetPart() == 1 && font.IsSubset()) ListGlyphs(font);
}

// Some readers know the characters of this font by its name alone.
void CFontPass::ListDingbats(CFont& font) {
    if (font.GetObject()["ToUnicode"] || font.GetNameW() != u"ZapfDingbats") return;
    std::vector<bool> stated = font.GetUsedCodes();
    for (std::size_t code = 0; code < stated.size(); ++code)
        stated[code] = (stated[code] || font.AreAllCodesUsed()) &&
                       !font.GetStatedText(static_cast<std::uint16_t>(code)).empty();
    const std::string text =
        WriteToUnicode(*font.GetEncoding(), *font.GetEncoding(), font.GetNameW(), stated);
    font.SetEntry("ToUnicode", m_document.GetFile().NewStream(text));
}

void CFontPass::ListGlyphs(const CFont& font) {
    CFontProgram& program = *font.GetProgram();
    const CObjectPtr& descriptor = font.GetDescriptor()->GetObject();
    const std::vector<bool>& used = program.GetUsedGlyphs();
    if (font.IsComposite()) {
        const auto glyphs = font.GetGlyphMap();
        std::vector<unsigned char> bits((glyphs.size() + 7) / 8);
        for (std::size_t cid = 0; cid < glyphs.size(); ++cid)
            if ((glyphs[cid] != 0 || cid == 0) && glyphs[cid] < used.size() && used[glyphs[cid]])
                bits[cid / 8] |= static_cast<unsigned char>(0x80 >> cid % 8);
        descriptor.AddEntry("CIDSet", m_document.GetFile().NewStream(bits));
    } else if (program.GetOutlineFormat() != OutlineFormat::TrueType) {
        std::string names;
        for (const std::string& name : program.GetGlyphNames())
            if (name != ".notdef") names += '/' + name;
        descriptor.AddEntry("CharSet", Make<CStringObject>(std::string_view(names)));
    }
}

void CFontPass::TraceChanges() const {
    constexpr std::pair<std::uint32_t, std::string_view> fontChanges[] = {
        {kUnembedded, "unembedded, "}, {kMerged, "merged, "},        {kMergedAway, "merged (dup), "},
        {kRenamed, "renamed, "},       {kSimplified, "optimized, "}, {kReplaced, "repl with std font, "},
    };
    for (const auto& font : m_document.GetFonts().GetFonts()) {
        if (font->IsCIDFont()) continue;
        const CFontFile* file = font->GetFontFile();
        std::string changes;
        for (const auto& [mark, text] : fontChanges)
            if ((font->marks & mark) != 0) changes += text;
        if (file && (file->marks & kSubset) != 0) changes += "subsetted, ";
        if ((font->marks & kProgramMergedAway) != 0)
            changes += "merged fp (dup), ";
        else if (file &&
                 std::ranges::find(m_mergedPrograms, file, &CMergedProgram::into) != m_mergedPrograms.end())
            changes += "merged fp, ";
        if (file && (file->marks & kConverted) != 0) changes += "conv to CFF, ";
        if (!changes.empty())
            BSE::Trace(BSE::TraceSeverity::Detail, "Kalvexor", "Font \"%s\" (obj. %d) was: %s",
                       font->GetName(), font->GetObject().GetObjNumber(), changes);
    }
}

} // namespace PDF
