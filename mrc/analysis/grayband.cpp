/*
 * Holds one band of the page, a block high, as gray samples with a margin all round, so that
 * blocks at the page's edge read like inner ones; Read must come before GetBlock.
 */
#include "mrc/analysis/grayband.h"

#include "mrc/analysis/luma.h"

#include <algorithm>

namespace TIFF {

CGrayBand::CGrayBand(const COCRImage& page, std::size_t margin)
    : m_page(page), m_margin(margin),
      m_rowSize((page.width + kBlockSize - 1) / kBlockSize * kBlockSize + 2 * margin),
      m_pixels(m_rowSize * (kBlockSize + 2 * margin)) {}

void CGrayBand::Read(std::size_t band) {
    for (std::size_t i = 0; i < kBlockSize + 2 * m_margin; ++i) {
        // Taking the maximum first keeps the unsigned difference from wrapping. In band 0 with
        // margin 2, rows 0 to 3 read page rows 0, 0, 0 and 1.
        const std::size_t y = std::max(band * kBlockSize + i, m_margin) - m_margin;
        std::uint8_t *const row = &m_pixels[i * m_rowSize], *const to = row + m_margin;
        ReadLuma(m_page, 0, std::min<std::size_t>(y, m_page.height - 1), m_page.width, to);
        std::fill(row, to, to[0]);
        std::fill(to + m_page.width, row + m_rowSize, to[m_page.width - 1]);
    }
}

CBlockValues CGrayBand::GetBlock(std::size_t column) const {
    CBlockValues values;
    for (std::size_t y = 0; y < kBlockSize; ++y)
        std::copy_n(GetPixels(column) + y * m_rowSize, kBlockSize, values.begin() + y * kBlockSize);
    return values;
}

} // namespace TIFF
