#include "fonts/programs/truetypemerger.h"

#include "base/trace.h"
#include "common/byteorder.h"
#include "common/depthguard.h"
#include "fonts/formats/glyf.h"

#include <algorithm>
#include <unordered_map>

namespace PDF {
namespace {

constexpr int kDeepestComponent = 32;

// Why programs that seemed equal stay apart.
void Explain(std::string_view reason) {
    BSE::Trace(BSE::TraceSeverity::Detail, "PDF Font Program", "Aborting TTF merge because of %s.", reason);
}

} // namespace

CTrueTypeMerger::CTrueTypeMerger(TProgram own, TProgram other)
    : m_own(MakeSide(own)), m_other(MakeSide(other)) {}

CTrueTypeMerger::TSide CTrueTypeMerger::MakeSide(TProgram program) {
    const TTF::CTTF& font = program.font;
    TSide side{program,
               TTF::CCMap::Read(font.GetTable("cmap")),
               font.GetHorizontalMetrics(),
               font.GetVerticalMetrics(),
               TTF::CPost::Read(font.GetTable("post")).names,
               std::vector<bool>(program.glyphs.size()),
               std::vector<bool>(program.glyphs.size())};
    const auto mark = [](std::vector<bool>& glyphs, std::uint16_t glyph) {
        if (glyph < glyphs.size()) glyphs[glyph] = true;
    };
    for (const TTF::CCMapSubtable& subtable : side.cmap.subtables) {
        for (const TTF::CMapping& mapping : subtable.mappings) mark(side.hasCode, mapping.glyph);
    }
    for (const TTF::TBytes glyph : program.glyphs) {
        const auto components = TTF::ReadComponents(glyph);
        for (std::size_t i = 0; components && i < components->size(); ++i)
            mark(side.isComponent, (*components)[i].glyph);
    }
    return side;
}

MergeResult CTrueTypeMerger::Compare(bool byNumber) {
    if (m_own.program.glyphs.empty() || m_other.program.glyphs.empty()) return MergeResult::Refused;
    const std::size_t count = m_own.program.glyphs.size();
    for (std::size_t i = 0; i < count; ++i) m_sources.push_back({false, static_cast<std::uint16_t>(i)});
    m_numbers.assign(m_other.program.glyphs.size(), kNoGlyph);
    if ((byNumber && !PairNumbers()) || !Pair(0, 0)) return MergeResult::Refused;
    // Many fonts that have nothing else in common share their .notdef.
    if (!byNumber) m_foundEqual = false;
    if (!PairCodes()) return MergeResult::Refused;
    PairEqualGlyphs();
    if (!PairNames() || !PlaceRest() || !m_foundEqual) return MergeResult::Refused;
    const bool isNew = std::ranges::any_of(m_sources, &CGlyphSource::isOther);
    // Codes may lead to glyphs that both have while only the other font knows the code.
    for (std::size_t i = 0; i < m_own.cmap.subtables.size() && !isNew; ++i) {
        for (const TTF::CMapping& mapping : m_other.cmap.subtables[i].mappings) {
            if (m_own.cmap.subtables[i].GetGlyph(mapping.code) == 0) return MergeResult::Merged;
        }
    }
    return isNew ? MergeResult::Merged : MergeResult::NothingToAdd;
}

// Glyphs that both programs have must be equal under each number.
bool CTrueTypeMerger::PairNumbers() {
    for (std::size_t i = 0; i < m_numbers.size(); ++i) {
        const auto glyph = static_cast<std::uint16_t>(i);
        const bool isShown = !m_other.program.glyphs[i].empty();
        if (i >= m_own.program.glyphs.size()) {
            m_sources.push_back({true, glyph});
            m_numbers[i] = glyph;
        } else if (isShown || !m_own.program.glyphs[i].empty()) {
            if ((isShown || IsUsed(m_other, glyph)) && !Pair(glyph, glyph)) return false;
            m_numbers[i] = glyph;
        } else {
            // Blank here and there: a space, or removed.
            if (IsFree(m_own, glyph)) m_sources[i] = {true, glyph};
            m_numbers[i] = glyph;
        }
    }
    return true;
}

// Glyphs that one code selects in both programs must be equal.
bool CTrueTypeMerger::PairCodes() {
    for (std::size_t i = 0; i < m_own.cmap.subtables.size(); ++i) {
        for (const TTF::CMapping& mapping : m_other.cmap.subtables[i].mappings) {
            const std::uint16_t own = m_own.cmap.subtables[i].GetGlyph(mapping.code);
            if (own != 0 && own < m_own.program.glyphs.size() && mapping.glyph < m_numbers.size() &&
                !Pair(own, mapping.glyph))
                return false;
        }
    }
    return true;
}

// Subsets of one font mostly have kept its numbers.
void CTrueTypeMerger::PairEqualGlyphs() {
    for (std::size_t i = 1; i < m_numbers.size() && i < m_own.program.glyphs.size(); ++i) {
        const auto glyph = static_cast<std::uint16_t>(i);
        if (m_numbers[i] != kNoGlyph || !AreEqual(glyph, glyph)) continue;
        m_numbers[i] = glyph;
        m_foundEqual |= !m_own.program.glyphs[i].empty();
    }
}

// Glyphs of the same name must be equal too: viewers find those by it that have no code.
bool CTrueTypeMerger::PairNames() {
    std::unordered_map<std::string_view, std::uint16_t> names;
    for (std::size_t i = 1; i < m_own.names.size() && i < m_own.program.glyphs.size(); ++i) {
        if (!m_own.names[i].empty() && m_own.names[i] != ".notdef")
            names.try_emplace(m_own.names[i], static_cast<std::uint16_t>(i));
    }
    for (std::size_t i = 1; i < m_other.names.size() && i < m_numbers.size(); ++i) {
        const auto own = names.find(m_other.names[i]);
        if (own == names.end() || m_numbers[i] != kNoGlyph) continue;
        // Fonts keep the names of glyphs that they have lost.
        if (m_other.program.glyphs[i].empty()) continue;
        if (!Pair(own->second, static_cast<std::uint16_t>(i))) return false;
    }
    return true;
}

// The other program's glyph is this one's, or takes its empty place.
bool CTrueTypeMerger::Pair(std::uint16_t own, std::uint16_t other) {
    std::uint16_t& number = m_numbers[other];
    if (number == own) return true;
    if (AreEqual(own, other)) {
        m_foundEqual |= !m_own.program.glyphs[own].empty();
        if (number == kNoGlyph) number = own;
        return true;
    }
    if (number == kNoGlyph && IsFree(m_own, own) && !m_sources[own].isOther) {
        m_sources[own] = {true, other};
        number = own;
        return true;
    }
    if (IsFree(m_other, other)) return true;
    BSE::Trace(BSE::TraceSeverity::Detail, "PDF Font Program",
               "Aborting TTF merge because of GLYF difference (GID %d and %d)", own, other);
    return false;
}

bool CTrueTypeMerger::IsUsed(const TSide& side, std::uint16_t glyph) {
    return !side.program.used.empty() && side.program.used[glyph];
}

// Whether the place of a glyph holds nothing that anybody could show, not even a blank.
bool CTrueTypeMerger::IsFree(const TSide& side, std::uint16_t glyph) {
    if (!side.program.glyphs[glyph].empty() || side.isComponent[glyph]) return false;
    if (!side.program.used.empty()) return !side.program.used[glyph];
    return !side.hasCode[glyph] && side.metrics[glyph] == TTF::CGlyphMetrics();
}

bool CTrueTypeMerger::AreEqual(std::uint16_t own, std::uint16_t other) {
    // Another glyph has taken the empty place.
    if (m_sources[own].isOther) return false;
    const auto areSame = [=](const auto& a, const auto& b) {
        return a.empty() || b.empty() || a[own] == b[other];
    };
    return areSame(m_own.metrics, m_other.metrics) &&
           areSame(m_own.verticalMetrics, m_other.verticalMetrics) && AreOutlinesEqual(own, other);
}

// Equal outlines: the same bytes, apart from the numbers of components that are equal themselves.
bool CTrueTypeMerger::AreOutlinesEqual(std::uint16_t own, std::uint16_t other) {
    // While a pair is being compared it counts as different, so that no circle is followed.
    const auto [known, isNew] = m_compared.try_emplace({own, other}, false);
    if (!isNew) return known->second;
    const common::DepthGuard level(m_depth, kDeepestComponent);
    if (!level.Ok() || own >= m_own.program.glyphs.size() || other >= m_other.program.glyphs.size())
        return false;
    TTF::TTable a(m_own.program.glyphs[own].begin(), m_own.program.glyphs[own].end());
    TTF::TTable b(m_other.program.glyphs[other].begin(), m_other.program.glyphs[other].end());
    const auto ownComponents = TTF::ReadComponents(a);
    const auto otherComponents = TTF::ReadComponents(b);
    if (a.size() != b.size() || !ownComponents || !otherComponents ||
        ownComponents->size() != otherComponents->size())
        return false;
    for (std::size_t i = 0; i < ownComponents->size(); ++i) {
        const TTF::CComponent& ownComponent = (*ownComponents)[i];
        const TTF::CComponent& otherComponent = (*otherComponents)[i];
        if (ownComponent.glyphPosition != otherComponent.glyphPosition ||
            !AreOutlinesEqual(ownComponent.glyph, otherComponent.glyph))
            return false;
        // The composed glyph is as wide as this part of it.
        if ((ownComponent.flags & TTF::CComponent::kUseMyMetrics) &&
            m_own.metrics[ownComponent.glyph] != m_other.metrics[otherComponent.glyph])
            return false;
        for (TTF::TTable* table : {&a, &b})
            common::StoreBigEndian(&(*table)[ownComponent.glyphPosition], std::uint16_t{0});
    }
    known->second = a == b;
    return known->second;
}

// Glyphs of the other program that nothing has paired yet keep their number where this program has no use for
// it, and come last otherwise.
bool CTrueTypeMerger::PlaceRest() {
    for (std::size_t i = 0; i < m_numbers.size(); ++i) {
        const auto glyph = static_cast<std::uint16_t>(i);
        if (m_numbers[i] != kNoGlyph || IsFree(m_other, glyph)) continue;
        const bool isOpen = i < m_own.program.glyphs.size() && IsFree(m_own, glyph) && !m_sources[i].isOther;
        const std::size_t number = isOpen ? i : std::max(i, m_sources.size());
        if (number >= kNoGlyph) {
            Explain("the number of glyphs");
            return false;
        }
        m_sources.resize(std::max(number + 1, m_sources.size()), {false, kNoGlyph});
        m_sources[number] = {true, glyph};
        m_numbers[i] = static_cast<std::uint16_t>(number);
    }
    return true;
}

std::vector<TTF::TTable> CTrueTypeMerger::GetGlyphs() const {
    std::vector<TTF::TTable> glyphs;
    for (const CGlyphSource& source : m_sources) {
        TTF::TTable& glyph = glyphs.emplace_back();
        if (source.glyph == kNoGlyph) continue;
        const TTF::TBytes data = (source.isOther ? m_other : m_own).program.glyphs[source.glyph];
        glyph.assign(data.begin(), data.end());
        if (!source.isOther) continue;
        const auto components = TTF::ReadComponents(glyph);
        if (!components) continue;
        for (const TTF::CComponent& component : *components) {
            if (component.glyph < m_numbers.size() && m_numbers[component.glyph] != kNoGlyph)
                common::StoreBigEndian(&glyph[component.glyphPosition], m_numbers[component.glyph]);
        }
    }
    return glyphs;
}

std::vector<bool> CTrueTypeMerger::GetUsedGlyphs() const {
    std::vector<bool> used = m_own.program.used;
    used.resize(m_sources.size());
    for (std::size_t i = 0; i < m_other.program.used.size(); ++i) {
        if (m_other.program.used[i] && m_numbers[i] != kNoGlyph) used[m_numbers[i]] = true;
    }
    return used;
}

} // namespace PDF
