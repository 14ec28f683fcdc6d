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

std::unique_ptr<CFontProgramOpenType>
CFontProgramOpenType::Read(std::span<const std::uint8_t> data, std::size_t offset, const PS::TSteps& steps) {
    TTF::CTTF font;
    if (!font.Read(data, offset)) return nullptr;
    auto outlines = CFontProgramCFF::Read(font.GetTable("CFF "), steps);
    if (!outlines || outlines->GetGlyphCount() != font.GetGlyphCount()) return nullptr;
    return std::unique_ptr<CFontProgramOpenType>(
        new CFontProgramOpenType(std::move(font), std::move(outlines)));
}

CFontMetrics CFontProgramOpenType::GetMetrics() const {
    CFontMetrics metrics = CSfntProgram::GetMetrics();
    if (metrics.ascent == 0) metrics.ascent = m_outlines->GetMetrics().ascent;
    if (metrics.descent == 0) metrics.descent = m_outlines->GetMetrics().descent;
    return metrics;
}

bool CFontProgramOpenType::AddComponentGlyphs() {
    // Vertical origins are listed by glyph number.
    if (m_usedGlyphs.empty() || !m_font.GetTable("VORG").empty()) return false;
    m_outlines->GetUsedGlyphs() = m_usedGlyphs;
    const bool isCertain = m_outlines->AddComponentGlyphs();
    m_usedGlyphs = m_outlines->GetUsedGlyphs();
    return isCertain;
}

bool CFontProgramOpenType::Subset(unsigned use) {
    if (m_usedGlyphs.empty()) return false;
    m_outlines->GetUsedGlyphs() = m_usedGlyphs;
    if (!m_outlines->Subset(use)) return false;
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
    const auto program = m_outlines->Write();
    return program ? CFontProgramCFF::Read(program->data, m_outlines->GetFont().steps) : nullptr;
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
    if ((IsCIDKeyed() || other->IsCIDKeyed()) && (use & (kUsedBySimple | kUsedBySymbolic)))
        return Refuse("CFF font with CID extensions");
    if (!HasSameFrame(*other)) return Refuse("different tables");
    std::vector<CGlyphSource> sources;
    const MergeResult result = m_outlines->MergeGlyphs(*other->m_outlines, use, sources);
    if (result != MergeResult::Merged) return result;

    std::unordered_map<std::string, std::uint16_t> glyphs;
    for (std::size_t glyph = 0; glyph < sources.size(); ++glyph)
        glyphs.try_emplace(GetGlyphId(static_cast<std::uint16_t>(glyph)), static_cast<std::uint16_t>(glyph));
    std::vector<std::uint16_t> otherNumbers;
    for (std::uint16_t glyph = 0; glyph < other->GetGlyphCount(); ++glyph) {
        const auto found = glyphs.find(other->GetGlyphId(glyph));
        otherNumbers.push_back(found == glyphs.end() ? kNoGlyph : found->second);
    }
    MergeTables(other->m_font, sources, otherNumbers);
    if (!m_usedGlyphs.empty()) m_usedGlyphs = m_outlines->GetUsedGlyphs();
    return result;
}

std::optional<CEmbeddedProgram> CFontProgramOpenType::Write() const {
    auto outlines = m_outlines->Write();
    if (!outlines) return std::nullopt;
    TTF::CTTF font = m_font;
    font.SetTable("CFF ", std::move(outlines->data));
    return CEmbeddedProgram{font.Write(), "OpenType", {}};
}

} // namespace PDF
