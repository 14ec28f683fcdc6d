/*
 * Learns where mixing can replace a slow transform. Select sizes the tables, so it must run before
 * the first Find, and it forgets what was learnt when the transform changes. Judge computes the
 * corners of a new cell, keeps them for the neighbouring cells, and compares mixed colours with
 * exact ones to call the cell flat or bent.
 */
#include "pdf/color/colorcells.h"

#include <cstdlib>

namespace PDF {

void CColorCells::Select(std::uint32_t owner) {
    // 0 is no owner: it would match the initial m_owner and leave the tables empty.
    if (m_owner == owner) return;
    constexpr std::size_t count = std::size_t{kCorners} * kCorners * kCorners;
    m_owner = owner;
    m_corners.resize(count);
    m_states.assign(count, State::Unknown);
    m_areKnown.assign(count, false);
}

// Tries a colour in each of the six parts into which the ways through a cell divide it.
CColorCells::State CColorCells::Judge(const unsigned char* pixel, const CCompute& compute) {
    CPixel first;
    for (std::size_t i = 0; i < 3; ++i) first[i] = static_cast<unsigned char>(GetCell(pixel[i]) * kStep);
    for (std::uint32_t i = 0; i < 8; ++i) {
        CPixel color = first;
        std::uint32_t corner = Locate(first.data()).corners[0];
        for (std::size_t side = 0; side < 3; ++side) {
            if (!(i >> side & 1)) continue;
            color[side] = static_cast<unsigned char>(color[side] + kStep);
            corner += kStrides[side];
        }
        if (m_areKnown[corner]) continue;
        m_areKnown[corner] = true;
        // Select doesn't clear old corners, so the lanes must be emptied before the channels are
        // ORed in.
        m_corners[corner] = 0;
        const CWideColor exact = compute(color);
        for (std::size_t channel = 0; channel < 4; ++channel)
            m_corners[corner] |= CLanes{(exact[channel] * kFull + 32767) / 65535} << 16 * channel;
    }
    constexpr std::array<unsigned char, 3> ways[] = {{1, 2, 4}, {2, 4, 1}, {4, 1, 2}};
    for (const auto& way : ways) {
        CPixel color = first;
        for (std::size_t i = 0; i < 3; ++i) color[i] = static_cast<unsigned char>(color[i] + way[i]);
        if (!IsFlatAt(color, compute)) return State::Bent;
    }
    return State::Flat;
}

bool CColorCells::IsFlatAt(const CPixel& pixel, const CCompute& compute) const {
    constexpr int tolerance = 257; // 1 of 255
    const CLanes mixed = Mix(Locate(pixel.data()));
    const CWideColor exact = compute(pixel);
    for (std::size_t i = 0; i < exact.size(); ++i) {
        // The weights add up to 5, so full is 65025 here; times 257 / 255 that becomes 65535, the
        // scale of the exact colour.
        const auto channel = static_cast<int>((mixed >> 16 * i & 0xFFFF) * 257 / 255);
        if (std::abs(channel - exact[i]) > tolerance) return false;
    }
    return true;
}

} // namespace PDF
