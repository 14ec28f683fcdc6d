/*
 * Holds a CFF font as a program that can be measured, cut down to its used glyphs, merged with
 * another and written out again. Read builds it only from a font with a usable number of glyphs,
 * and the other methods work on m_font from then on. CID-keyed fonts find glyphs by CID, others by
 * index or name, and many methods branch on that. Subset and MergeGlyphs move or add glyphs and
 * must carry the encoding along with them. Widths and outlines come from CType2Parser, which runs
 * the charstrings on demand.
 */
#include "fonts/programs/cffprogram.h"

#include "base/geometry.h"
#include "fonts/formats/cfftables.h"
#include "fonts/formats/type2parser.h"

#include <algorithm>

namespace PDF {
namespace {

// The subroutines of both fonts, of which each may have emptied those that it doesn't call. Nothing when one
// number means different things to them.
std::optional<CFF::CIndex> MergeSubrs(const CFF::CIndex& a, const CFF::CIndex& b) {
    // A font without subroutines calls none, so the other list can be taken as it is.
    if (a.empty() || b.empty()) return a.empty() ? b : a;
    // Charstrings hold biased numbers. Of 1000 subroutines 0 calls number 107, but of 1300 it
    // calls number 1131, so charstrings written for different biases can't share a list.
    if (CFF::GetSubrBias(a.size()) != CFF::GetSubrBias(b.size())) return std::nullopt;
    CFF::CIndex merged = a;
    merged.resize(std::max(a.size(), b.size()));
    for (std::size_t i = 0; i < b.size(); ++i) {
        // Gaps in the first list, including those added by the resize, are filled from the second.
        // The check below then refuses two different subroutines with the same number.
        if (merged[i].empty()) merged[i] = b[i];
        if (!b[i].empty() && !std::ranges::equal(merged[i], b[i])) return std::nullopt;
    }
    return merged;
}

} // namespace

std::unique_ptr<CFontProgramCFF> CFontProgramCFF::Read(std::span<const std::uint8_t> data,
                                                       const PS::TSteps& steps) {
    CFF::CCFF font;
    // With at most kNoGlyph glyphs every index stays below that value, so it can stand for a
    // missing glyph in the maps.
    const bool isWhole = font.Read(data, steps) && !font.glyphs.empty() && font.glyphs.size() <= kNoGlyph;
    return isWhole ? std::make_unique<CFontProgramCFF>(std::move(font)) : nullptr;
}

std::vector<double> CFontProgramCFF::GetWidths() const {
    CFF::CType2Parser parser(m_font);
    std::vector<double> widths;
    // Widths come out in thousandths of the font size: 1024 in a font of 2048 units has a matrix
    // value of 1/2048 and gives 500.
    for (std::size_t i = 0; i < m_font.glyphs.size(); ++i)
        widths.push_back(parser.ParseWidth(i) * 1000 * GetGlyphMatrix(i)[0]);
    return widths;
}

std::vector<std::uint16_t> CFontProgramCFF::GetGlyphCodes() const {
    std::vector<std::uint16_t> codes;
    // The result stays empty for a font that isn't CID-keyed, and is otherwise in the order of the
    // glyphs.
    if (m_font.IsCIDKeyed())
        for (const CFF::CGlyph& glyph : m_font.glyphs) codes.push_back(glyph.cid);
    return codes;
}

std::size_t CFontProgramCFF::GetCodeCount(std::span<const std::string_view> names) const {
    if (!names.empty()) return 256;
    if (!m_font.IsCIDKeyed()) return m_font.glyphs.size();
    // CIDs may have gaps, so the highest one decides and not the number of glyphs. It is widened
    // before 1 is added, since 65535 would wrap to 0 in 16 bits. There must be at least one glyph,
    // which Read makes sure of.
    return std::size_t{std::ranges::max(m_font.glyphs, {}, &CFF::CGlyph::cid).cid} + 1;
}

std::vector<std::uint16_t> CFontProgramCFF::GetCodeGlyphMap(std::size_t codes, bool isSymbolic,
                                                            std::span<const std::string_view> names) const {
    if (!names.empty()) return CPostScriptProgram::GetCodeGlyphMap(codes, isSymbolic, names);
    // Codes that no glyph claims keep kNoGlyph. If two glyphs have the same CID, the later one
    // wins.
    std::vector<std::uint16_t> map(codes, kNoGlyph);
    for (std::size_t i = 0; i < m_font.glyphs.size(); ++i) {
        const std::size_t code = m_font.IsCIDKeyed() ? m_font.glyphs[i].cid : i;
        if (code < codes) map[code] = static_cast<std::uint16_t>(i);
    }
    return map;
}

bool CFontProgramCFF::Subset(unsigned use) {
    if (!HasUnusedGlyphs()) return false;
    // A composite font needs CIDs to find glyphs once they have moved, so the font is converted
    // before they are packed.
    if ((use & kUsedByComposite) != 0 && !m_font.IsCIDKeyed()) {
        // Fonts of both kinds can't find their glyphs in one program whose glyphs move.
        if ((use & (kUsedBySimple | kUsedBySymbolic)) != 0 || !m_font.MakeCIDKeyed()) return false;
    }
    const std::vector<std::uint16_t> places = PackGlyphs(m_font.glyphs);
    for (std::uint16_t& glyph : m_font.encoding)
        glyph = places[glyph] == kNoGlyph ? std::uint16_t{0} : places[glyph];
    return true;
}

void CFontProgramCFF::SetFontName(std::u16string_view name) {
    m_font.name = m_font.top.fullName = m_font.top.familyName = EncodeName(name);
    for (CFF::CDictionary& dictionary : m_font.fontDicts) dictionary.fontName = m_font.name;
}

// What decides how a charstring is drawn, and how wide it is.
bool CFontProgramCFF::AreAlike(const CFF::CDictionary& a, const CFF::CDictionary& b) {
    // Whether there is a matrix counts as well as its values, because GetGlyphMatrix combines the
    // matrices differently without one. Both widths must agree since charstrings store only a
    // difference: 20 means 520 with a nominal width of 500, but 620 with 600.
    return a.hasFontMatrix == b.hasFontMatrix && HaveSameShapes(a, b) &&
           a.charstringType == b.charstringType && a.defaultWidthX == b.defaultWidthX &&
           a.nominalWidthX == b.nominalWidthX;
}

void CFontProgramCFF::AddToDigest(BSE::CHashFunction& hash) const {
    const bool isCIDKeyed = m_font.IsCIDKeyed();
    // Keeps a CID-keyed font apart from another one whose dictionaries hold the same values.
    hash.Update(&isCIDKeyed, sizeof isCIDKeyed);
    const auto add = [&hash](const CFF::CDictionary& dictionary) {
        AddValuesToDigest(hash, dictionary);
        for (const double width : {dictionary.defaultWidthX, dictionary.nominalWidthX})
            hash.Update(&width, sizeof width);
        hash.Update(dictionary.fontBBox.data(), sizeof dictionary.fontBBox);
    };
    add(m_font.top);
    for (const CFF::CDictionary& dictionary : m_font.fontDicts) add(dictionary);
}

MergeResult CFontProgramCFF::Merge(const CFontProgram& other, unsigned use) {
    std::vector<CGlyphSource> sources;
    const auto* program = dynamic_cast<const CFontProgramCFF*>(&other);
    // Only another CFF program can be merged. Where the glyphs came from is of no use to this
    // caller and is dropped.
    return program == nullptr ? MergeResult::Refused : MergeGlyphs(*program, use, sources);
}

MergeResult CFontProgramCFF::MergeGlyphs(const CFontProgramCFF& other, unsigned use,
                                         std::vector<CGlyphSource>& sources) {
    const CFF::CCFF& from = other.m_font;
    if (!AreAlike(m_font.top, from.top) || !std::ranges::equal(m_font.fontDicts, from.fontDicts, AreAlike))
        return MergeResult::Refused;
    const std::vector<CFF::CIndex*> subrs = CFF::ListSubrs(m_font);
    const std::vector<const CFF::CIndex*> otherSubrs = CFF::ListSubrs(from);
    // Merged lists are kept aside until the plan is accepted, so that a refusal at a later list
    // leaves the subroutines of this font as they were.
    std::vector<CFF::CIndex> mergedSubrs;
    for (std::size_t i = 0; i < subrs.size(); ++i) {
        auto merged = MergeSubrs(*subrs[i], *otherSubrs[i]);
        if (!merged) return MergeResult::Refused;
        mergedSubrs.push_back(std::move(*merged));
    }
    TMergePlan plan = PlanMerge(other, use);
    if (plan.result != MergeResult::Refused) MergeFlags(other, plan);
    // Handed over before the result is looked at, so the caller gets the sources even when no
    // glyphs are added.
    sources = std::move(plan.sources);
    if (plan.result != MergeResult::Merged) return plan.result;

    m_font.ShareStorage(from);
    for (std::size_t i = 0; i < subrs.size(); ++i) *subrs[i] = std::move(mergedSubrs[i]);
    // Only places marked isOther are overwritten. Glyphs this font already had keep their numbers,
    // so its own encoding stays valid.
    m_font.glyphs.resize(sources.size());
    for (std::size_t i = 0; i < sources.size(); ++i)
        if (sources[i].isOther) m_font.glyphs[i] = from.glyphs[sources[i].glyph];
    // Codes already in use here are left alone. A free one takes the other font's glyph under its
    // new number: glyph 4 there, placed at 12 here, gives 12.
    for (std::size_t code = 0; code < m_font.encoding.size(); ++code)
        if (m_font.encoding[code] == 0) m_font.encoding[code] = plan.otherNumbers[from.encoding[code]];
    MergeBoxes(m_font.top, from.top);
    m_font.top.cidCount = std::max(m_font.top.cidCount, from.top.cidCount);
    return plan.result;
}

std::optional<CEmbeddedProgram> CFontProgramCFF::Write() const {
    CEmbeddedProgram program;
    CFF::CCFF font = m_font; // which keeps all subroutines, for fonts that may still be merged into it
    font.DropUnusedSubrs();
    if (!font.Write(program.data)) return std::nullopt;
    program.subtype = m_font.IsCIDKeyed() ? "CIDFontType0C" : "Type1C";
    return program;
}

CPostScriptProgram::TRunGlyph CFontProgramCFF::MakeRunner() const {
    // The runner owns its parser, which keeps state between glyphs and refers to m_font. It must
    // not be used after this object is gone, nor while the font is being changed.
    return [parser = CFF::CType2Parser(m_font)](std::uint16_t glyph, PS::CGlyphSink& sink) mutable {
        return parser.ParseGlyph(glyph, sink);
    };
}

std::string CFontProgramCFF::GetGlyphId(std::uint16_t glyph) const {
    const CFF::CGlyph& entry = m_font.glyphs[glyph];
    return m_font.IsCIDKeyed() ? std::to_string(entry.cid) : entry.name;
}

// Readers compose glyphs of CID-keyed fonts too, and take CIDs for the numbers of standard strings then.
std::uint16_t CFontProgramCFF::FindStandardGlyph(std::uint8_t code) const {
    // For example, code 65 is the letter A, which is standard string 34. A CID-keyed font is then
    // searched for CID 34, any other for the name A.
    const std::uint16_t string = CFF::GetStandardEncoding()[code];
    if (!m_font.IsCIDKeyed())
        return static_cast<std::uint16_t>(m_font.FindGlyph(CFF::GetStandardStrings()[string]));
    const auto glyph = std::ranges::find(m_font.glyphs, string, &CFF::CGlyph::cid);
    // Glyph 0 stands in when no glyph has that CID.
    return glyph == m_font.glyphs.end() ? std::uint16_t{0}
                                        : static_cast<std::uint16_t>(glyph - m_font.glyphs.begin());
}

// A Font DICT's own matrix comes on top of that of the Top DICT, where there is one.
std::array<double, 6> CFontProgramCFF::GetGlyphMatrix(std::size_t glyph) const {
    const CFF::CDictionary& dictionary = m_font.GetDictionary(glyph);
    if (!m_font.IsCIDKeyed() || !dictionary.hasFontMatrix) return m_font.top.fontMatrix;
    // The Top DICT's default must not be multiplied in here: with 0.001 in both, glyphs would
    // shrink to a thousandth of their size.
    if (!m_font.top.hasFontMatrix) return dictionary.fontMatrix;
    const auto make = [](const std::array<double, 6>& m) {
        return BSE::CTransformMatrix{m[0], m[1], m[2], m[3], m[4], m[5]};
    };
    BSE::CTransformMatrix matrix = make(m_font.top.fontMatrix);
    matrix.Concat(make(dictionary.fontMatrix));
    return {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f};
}

} // namespace PDF
