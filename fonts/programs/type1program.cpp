/*
 * Keeps a parsed Type 1 font and measures, reduces, merges, converts and writes it. Codes reach
 * glyphs by name: the encoding gives a name, and the glyph with this name is looked up. Subset and
 * Merge change the list of glyphs, so glyph numbers and the result of GetEncodedGlyphs hold only
 * until then.
 */
#include "fonts/programs/type1program.h"

#include "fonts/formats/glyphnames.h"
#include "fonts/formats/type1converter.h"
#include "fonts/formats/type1parser.h"
#include "fonts/programs/cffprogram.h"

#include <algorithm>
#include <unordered_map>

namespace PDF {

std::unique_ptr<CFontProgramType1> CFontProgramType1::Read(std::span<const std::uint8_t> data,
                                                           const PS::TSteps& steps) {
    PFB::CPFB font;
    // The limit on the count makes every glyph number fit into 16 bits and stay below kNoGlyph,
    // which marks a missing glyph.
    const bool isWritable = font.Read(data, steps) && font.weights.empty() && font.glyphs.size() <= kNoGlyph;
    return isWritable ? std::make_unique<CFontProgramType1>(std::move(font)) : nullptr;
}

std::vector<double> CFontProgramType1::GetWidths() const {
    PFB::CType1CharStringParser parser(m_font);
    std::vector<double> widths;
    for (const PFB::CGlyph& glyph : m_font.glyphs)
        widths.push_back(parser.ParseWidth(glyph.charstring) * 1000 * m_font.fontMatrix[0]);
    return widths;
}

bool CFontProgramType1::Subset(unsigned /*use*/) {
    if (!HasUnusedGlyphs()) return false;
    PackGlyphs(m_font.glyphs);
    return true;
}

std::unique_ptr<CFontProgram> CFontProgramType1::ConvertToCFF() const {
    CFF::CCFF font;
    if (!CFF::ConvertFromType1(m_font, font)) return nullptr;
    auto program = std::make_unique<CFontProgramCFF>(std::move(font));
    // The flags go by glyph number, so this counts on the converted font having its glyphs in the
    // same order.
    if (!m_usedGlyphs.empty()) program->GetUsedGlyphs() = m_usedGlyphs;
    return program;
}

void CFontProgramType1::SetFontName(std::u16string_view name) {
    m_font.fontName = m_font.fullName = m_font.familyName = EncodeName(name);
}

// Charstrings call subrs by number, so fonts that differ only in these can draw different shapes
// and need different digests.
void CFontProgramType1::AddToDigest(BSE::CHashFunction& hash) const {
    AddValuesToDigest(hash, m_font);
    for (const PFB::TProgram& subr : m_font.subrs) AddBytesToDigest(hash, subr);
}

// Equal subrs are required because charstrings taken from the other font will call those of this
// one.
MergeResult CFontProgramType1::Merge(const CFontProgram& other, unsigned use) {
    const auto* program = dynamic_cast<const CFontProgramType1*>(&other);
    if (program == nullptr) return MergeResult::Refused;
    const PFB::CPFB& from = program->m_font;
    if (!HaveSameShapes(m_font, from) || m_font.subrs != from.subrs) return MergeResult::Refused;
    const TMergePlan plan = PlanMerge(*program, use);
    // The flags are joined even where the glyphs of this font stay as they are, since it now
    // serves the uses of both.
    if (plan.result != MergeResult::Refused) MergeFlags(*program, plan);
    if (plan.result != MergeResult::Merged) return plan.result;
    MergeBoxes(m_font, from);
    // Both encodings are resolved before the glyphs change; afterwards a name could find a glyph
    // that its code has never shown.
    const auto ownGlyphs = GetEncodedGlyphs();
    const auto otherGlyphs = program->GetEncodedGlyphs();
    m_font.glyphs.resize(plan.sources.size());
    for (std::size_t i = 0; i < plan.sources.size(); ++i)
        if (plan.sources[i].isOther) m_font.glyphs[i] = from.glyphs[plan.sources[i].glyph];
    // Encodings keep the names of glyphs that were removed. These may be back now, under codes that have
    // shown nothing.
    const auto glyphs = GetEncodedGlyphs();
    // A code that showed a glyph here keeps its name; otherwise the other font's name is taken if
    // it showed one there. Say 65 still names a removed "A" that the other font shows only under
    // 66: the merge brings "A" back, so the name at 65 is cleared.
    for (std::size_t code = 0; code < m_font.encoding.size(); ++code) {
        if (ownGlyphs[code] != 0) continue;
        if (otherGlyphs[code] != 0)
            m_font.encoding[code] = from.encoding[code];
        else if (glyphs[code] != 0)
            m_font.encoding[code].clear();
    }
    return plan.result;
}

std::optional<CEmbeddedProgram> CFontProgramType1::Write() const {
    CEmbeddedProgram program;
    PFB::TSectionLengths lengths;
    if (!m_font.Write(program.data, false, lengths)) return std::nullopt;
    program.lengths = {lengths.clear, lengths.encrypted, lengths.trailer};
    return program;
}

// The returned function refers to this program and mustn't outlive it. It is mutable because it
// carries its own parser, which is used again for each glyph.
CPostScriptProgram::TRunGlyph CFontProgramType1::MakeRunner() const {
    return [this, parser = PFB::CType1CharStringParser(m_font)](std::uint16_t glyph,
                                                                PS::CGlyphSink& sink) mutable {
        return parser.ParseGlyph(m_font.glyphs[glyph].charstring, sink);
    };
}

// FindGlyph gives a pointer into the list of glyphs, so its distance from the start is the number.
// A missing glyph gives 0.
std::uint16_t CFontProgramType1::FindStandardGlyph(std::uint8_t code) const {
    const PFB::CGlyph* glyph = m_font.FindGlyph(PDF::GetGlyphName(GlyphEncoding::Standard, code));
    return glyph == nullptr ? std::uint16_t{0} : static_cast<std::uint16_t>(glyph - m_font.glyphs.data());
}

// The keys are views of the names in m_font, which stays unchanged meanwhile. Of glyphs with equal
// names the first one counts, and codes whose name isn't found give 0.
std::array<std::uint16_t, 256> CFontProgramType1::GetEncodedGlyphs() const {
    std::unordered_map<std::string_view, std::uint16_t> byName;
    for (std::size_t i = 0; i < m_font.glyphs.size(); ++i)
        byName.emplace(m_font.glyphs[i].name, static_cast<std::uint16_t>(i));
    std::array<std::uint16_t, 256> glyphs{};
    for (std::size_t code = 0; code < glyphs.size(); ++code) {
        const auto glyph = byName.find(m_font.encoding[code]);
        if (glyph != byName.end()) glyphs[code] = glyph->second;
    }
    return glyphs;
}

} // namespace PDF
