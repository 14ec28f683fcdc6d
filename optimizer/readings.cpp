/*
 * Stores findings under a key that has only the circumstances they depended on. Add builds the key
 * from the new findings, Find from those added last, so a reading with other findings may be
 * missed and the content read again.
 */
#include "optimizer/readings.h"

#include <bit>

namespace PDF {
namespace {

// Some content differs every time that it is drawn.
constexpr std::size_t kMostReadings = 64;

} // namespace

double CCircumstances::GetEnlargement() const {
    constexpr double unclear = 1e12;
    const double largest = scale.GetLargestScale() * place.reserve;
    // NaN fails the comparison and gives 0 too. Find accepts 0 for any reading, but a reading
    // stored with 0 covers no positive enlargement.
    return largest < unclear ? largest : 0;
}

CReadings::CKey::CKey(const CCircumstances& circumstances, const CFindings& findings)
    : isCopied(circumstances.place.isCopied), isVariableText(circumstances.place.isVariableText),
      overprint(circumstances.place.overprint) {
    // Unset means that it made no difference; a null pointer that is set still counts.
    if (findings.namesResources) resources = circumstances.borrowedResources.Get();
    if (findings.usesFont) font = circumstances.font;
    if (!findings.drawsImages) return;
    const BSE::CTransformMatrix& scale = circumstances.scale;
    const BSE::CRect& box = circumstances.box;
    geometry = std::bit_cast<std::array<std::uint64_t, 8>>(
        std::array{scale.a, scale.b, scale.c, scale.d, box.x1, box.y1, box.x2, box.y2});
    blending = circumstances.blending;
}

std::optional<CFindings> CReadings::Find(const CCircumstances& circumstances) const {
    const auto known = m_readings.find({circumstances, m_latest});
    if (known == m_readings.end()) return std::nullopt;
    // What it draws is enlarged with it. Twice as large is near enough.
    const bool isCovered = circumstances.GetEnlargement() <= kReserve * known->second.enlargement;
    return isCovered ? std::optional(known->second.findings) : std::nullopt;
}

void CReadings::Add(const CCircumstances& circumstances, const CFindings& findings) {
    if (m_readings.size() == kMostReadings) m_readings.clear();
    m_latest = findings;
    m_readings[{circumstances, findings}] = {findings, circumstances.borrowedResources,
                                             circumstances.GetEnlargement()};
}

} // namespace PDF
