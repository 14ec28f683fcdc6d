#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/blockstatistics.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace TIFF {

// The brightness of the pixels of one row of blocks, and of a margin around it. Beyond the page its outermost
// pixels are repeated.
class CGrayBand {
public:
    explicit CGrayBand(const COCRImage& page, std::size_t margin = 0); // the page has to outlive it

    void Read(std::size_t band);
    [[nodiscard]] CBlockValues GetBlock(std::size_t column) const;
    // Of the band's first row. The margin lies before and above it, in rows that are a pitch apart.
    [[nodiscard]] const std::uint8_t* GetPixels(std::size_t column) const {
        return &m_pixels[m_margin * m_rowSize + m_margin + column * kBlockSize];
    }
    [[nodiscard]] std::ptrdiff_t GetPitch() const { return static_cast<std::ptrdiff_t>(m_rowSize); }

private:
    const COCRImage& m_page;
    std::size_t m_margin, m_rowSize;
    std::vector<std::uint8_t> m_pixels;
};

} // namespace TIFF
