/*
 * Copies a reference bitmap to its offset within a white margin, so that JB2_Refinement_Row can
 * read neighbours beyond the edges without range checks.
 */
#include "codecs/jbig2/templates.h"

#include <algorithm>

namespace jbig2 {

JB2_Refinement_Reference::JB2_Refinement_Reference(JB2_Memory& memory, const JB2_Bitmap& reference,
                                                   std::int64_t dx, std::int64_t dy, std::uint32_t width,
                                                   std::uint32_t height)
    : m_moved(memory) {
    // The margin is 8 columns on either side and one row above and below; the sums must not wrap.
    if (width > UINT32_MAX - 16 || height > UINT32_MAX - 2) throw std::bad_alloc();
    m_moved.Reset(width + 16, height + 2);
    const std::int64_t to = dx + 8; // column of the reference's first pixel
    const std::int64_t left = std::max<std::int64_t>(to, 0);
    const std::int64_t right = std::min<std::int64_t>(to + reference.Width(), m_moved.Width());
    if (left >= right) return;
    for (std::uint32_t row = 0; row < m_moved.Height(); ++row) {
        // Row 0 stands for y = -1: with dy = 2, the reference's first row lands in row 3.
        const std::int64_t y = std::int64_t{row} - 1 - dy;
        if (y < 0 || y >= reference.Height()) continue;
        JB2_Line_Combine(m_moved.Row(row), reference.Row(static_cast<std::uint32_t>(y)),
                         static_cast<std::uint32_t>(right - left), to, JB2_Operator::Replace);
    }
}

} // namespace jbig2
