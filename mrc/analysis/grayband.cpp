#include "mrc/analysis/grayband.h"

#include "mrc/analysis/luma.h"

#include <algorithm>

namespace TIFF {

CGrayBand::CGrayBand(const COCRImage& page)
    : m_page(page), m_rowSize((page.width + kBlockSize - 1) / kBlockSize * kBlockSize),
      m_pixels(m_rowSize * kBlockSize) {}

void CGrayBand::Read(std::size_t band) {
    for (std::size_t y = 0; y < kBlockSize; ++y) {
        std::uint8_t* const to = &m_pixels[y * m_rowSize];
        ReadLuma(m_page, 0, std::min<std::size_t>(band * kBlockSize + y, m_page.height - 1), m_page.width,
                 to);
        std::fill(to + m_page.width, to + m_rowSize, to[m_page.width - 1]);
    }
}

CBlockValues CGrayBand::GetBlock(std::size_t column) const {
    CBlockValues values;
    for (std::size_t y = 0; y < kBlockSize; ++y)
        std::copy_n(&m_pixels[y * m_rowSize + column * kBlockSize], kBlockSize,
                    values.begin() + y * kBlockSize);
    return values;
}

} // namespace TIFF
