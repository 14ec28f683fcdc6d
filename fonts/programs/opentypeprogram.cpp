/*
 * Handles programs that wrap CFF outlines in the tables of an OpenType file. The glyphs are in
 * m_outlines and the other tables in m_font, and both must number the glyphs alike. So subsetting
 * and merging change the outlines first, bring the tables into line, and then take the flags of
 * used glyphs back from the outlines. New outlines enter the file only in Write.
 */
#include "fonts/programs/opentypeprogram.h"

#include "base/trace.h"

#include <algorithm>
#include <unordered_map>

namespace PDF {
namespace {

MergeResult Refuse(std::string_view reason) {
    BSE::Trace(BSE::TraceSeverity::Detail, "PDF Font Program", "Aborting OTF merge because of %s.", reason);
    return MergeResult::Refused;
}

} // namespace

void AddHeaders(const CFontProgram& program, TTF::CTTF& font) {
    const CFontMetrics metrics = program.GetMetrics();
    TTF::CHead head;
    // Metrics and widths come in thousandths of an em, so with this unit they need no scaling.
    head.unitsPerEm = 1000;
    head.flags = 3;
    head.lowestRecPPEM = 9;
    head.fontDirectionHint = 2;
    head.xMin = RoundToUnits(metrics.box.x1);
    head.yMin = RoundToUnits(metrics.box.y1);
    head.xMax = RoundToUnits(metrics.box.x2);
    head.yMax = RoundToUnits(metrics.box.y2);
    font.SetTable("head", head.Write());
    TTF::CMaxp maxp;
    // Version 0.5, the short form for CFF outlines, which holds nothing but the number of glyphs.
    maxp.version = 0x5000;
    maxp.numGlyphs = program.GetGlyphCount();
    font.SetTable("maxp", maxp.Write());

    std::vector<TTF::CGlyphMetrics> advances;
    TTF::CHhea hhea;
    hhea.caretSlopeRise = 1;
    for (const double width : program.GetWidths()) {
        // Rounds to the nearest unit and keeps to what 16 bits can hold: 499.6 becomes 500, and a
        // negative width 0.
        advances.push_back({static_cast<std::uint16_t>(std::clamp(width + 0.5, 0.0, 65535.0)), 0});
        hhea.advanceWidthMax = std::max(hhea.advanceWidthMax, advances.back().advance);
    }
    hhea.xMaxExtent = head.xMax;
    font.SetTable("hhea", hhea.Write());
    font.SetHorizontalMetrics(advances);
}

std::unique_ptr<CFontProgramOpenType>
CFontProgramOpenType::Read(std::span<const std::uint8_t> data, std::size_t offset, const PS::TSteps& steps) {
    TTF::CTTF font;
    if (!font.Read(data, offset)) return nullptr;
    auto outlines = CFontProgramCFF::Read(font.GetTable("CFF "), steps);
    if (!outlines) return nullptr;
    // Must be found out before AddHeaders fills the gap. Merge and Write need to know later
    // whether the headers came with the file.
    const bool hasHeaders = !font.GetTable("head").empty();
    if (!hasHeaders) AddHeaders(*outlines, font);
    // Glyph numbers are shared between the tables and the outlines, so differing counts can't be
    // brought together.
    if (outlines->GetGlyphCount() != font.GetGlyphCount()) return nullptr;
    return std::unique_ptr<CFontProgramOpenType>(
        new CFontProgramOpenType(std::move(font), std::move(outlines), hasHeaders));
}

CFontMetrics CFontProgramOpenType::GetMetrics() const {
    CFontMetrics metrics = CSfntProgram::GetMetrics();
    // 0 means that the tables don't know the value; the outlines may.
    if (metrics.ascent == 0) metrics.ascent = m_outlines->GetMetrics().ascent;
    if (metrics.descent == 0) metrics.descent = m_outlines->GetMetrics().descent;
    return metrics;
}

bool CFontProgramOpenType::AddComponentGlyphs() {
    // Vertical origins are listed by glyph number.
    if (m_usedGlyphs.empty() || !m_font.GetTable("VORG").empty()) return false;
    m_outlines->GetUsedGlyphs() = m_usedGlyphs;
    const bool isCertain = m_outlines->AddComponentGlyphs();
    // The flags come back even when the answer is false, so they may have grown by then.
    m_usedGlyphs = m_outlines->GetUsedGlyphs();
    return isCertain;
}

bool CFontProgramOpenType::Subset(unsigned use) {
    if (m_usedGlyphs.empty()) return false;
    m_outlines->GetUsedGlyphs() = m_usedGlyphs;
    // A refusal ends here, before any table was renumbered.
    if (!m_outlines->Subset(use)) return false;
    // Maps old numbers to new ones. The flags here still follow the old order, unlike those of the
    // outlines, so they must not be replaced before this is done. Flags of 1, 0, 1, 1 give the
    // numbers 0, none, 1, 2, which relies on the outlines keeping the order of the remaining
    // glyphs.
    std::vector<std::uint16_t> numbers(m_usedGlyphs.size(), kNoGlyph);
    std::uint16_t count = 0;
    for (std::size_t glyph = 0; glyph < numbers.size(); ++glyph) {
        if (m_usedGlyphs[glyph]) numbers[glyph] = count++;
    }
    RenumberGlyphs(numbers);
    m_usedGlyphs = m_outlines->GetUsedGlyphs();
    return true;
}

std::unique_ptr<CFontProgram> CFontProgramOpenType::ConvertToCFF() const {
    // Only the outlines go into the copy; the tables around them stay behind.
    return std::make_unique<CFontProgramCFF>(m_outlines->GetFont());
}

void CFontProgramOpenType::SetFontName(std::u16string_view name) {
    m_outlines->SetFontName(name);
    CSfntProgram::SetFontName(name);
}

void CFontProgramOpenType::AddToDigest(BSE::CHashFunction& hash) const {
    m_outlines->AddToDigest(hash);
    CSfntProgram::AddToDigest(hash);
}

MergeResult CFontProgramOpenType::Merge(const CFontProgram& program, unsigned use) {
    const auto* other = dynamic_cast<const CFontProgramOpenType*>(&program);
    if (!other) return MergeResult::Refused;
    if (!m_font.GetTable("VORG").empty() || !other->m_font.GetTable("VORG").empty())
        return Refuse("VORG table");
    // CID-keyed glyphs are selected by number, which suits composite fonts but not simple ones.
    if ((IsCIDKeyed() || other->IsCIDKeyed()) && (use & (kUsedBySimple | kUsedBySymbolic)))
        return Refuse("CFF font with CID extensions");
    // Some readers find other glyphs in a program without headers.
    if (m_hasHeaders != other->m_hasHeaders || !HasSameFrame(*other)) return Refuse("different tables");
    std::vector<CGlyphSource> sources;
    // All checks of the tables come first, because this call changes the outlines and nothing
    // after it may refuse. When there is nothing to add, the tables stay as they are too.
    const MergeResult result = m_outlines->MergeGlyphs(*other->m_outlines, use, sources);
    if (result != MergeResult::Merged) return result;

    // Built after the outlines were merged, so the numbers are those of the result. If two glyphs
    // share an identity, the first one keeps it.
    std::unordered_map<std::string, std::uint16_t> glyphs;
    for (std::size_t glyph = 0; glyph < sources.size(); ++glyph)
        glyphs.try_emplace(GetGlyphId(static_cast<std::uint16_t>(glyph)), static_cast<std::uint16_t>(glyph));
    // For each glyph of the other program, its number in the merged one. If the result holds A, B,
    // C and the other program has A, C, this becomes 0, 2.
    std::vector<std::uint16_t> otherNumbers;
    for (std::uint16_t glyph = 0; glyph < other->GetGlyphCount(); ++glyph) {
        const auto found = glyphs.find(other->GetGlyphId(glyph));
        otherNumbers.push_back(found == glyphs.end() ? kNoGlyph : found->second);
    }
    MergeTables(other->m_font, sources, otherNumbers);
    // The flags must grow with the glyphs; empty ones stay empty, as nobody has asked for them
    // yet.
    if (!m_usedGlyphs.empty()) m_usedGlyphs = m_outlines->GetUsedGlyphs();
    return result;
}

std::optional<CEmbeddedProgram> CFontProgramOpenType::Write() const {
    auto outlines = m_outlines->Write();
    if (!outlines) return std::nullopt;
    // Works on a copy, so that writing leaves this program as it is and can be repeated.
    TTF::CTTF font = m_font;
    if (!m_hasHeaders) {
        // Starts afresh so that headers made by AddHeaders don't get into the file; besides the
        // outlines, only the character map is carried over.
        font = TTF::CTTF();
        font.version = TTF::kOpenTypeVersion;
        if (const TTF::TBytes cmap = m_font.GetTable("cmap"); !cmap.empty())
            font.SetTable("cmap", TTF::TTable(cmap.begin(), cmap.end()));
    }
    font.SetTable("CFF ", std::move(outlines->data));
    return CEmbeddedProgram{font.Write(), "OpenType", {}};
}

} // namespace PDF
