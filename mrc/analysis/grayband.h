#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/blockstatistics.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// The brightness of the pixels of one row of blocks. Blocks that reach beyond the page repeat its last
// pixels.
class CGrayBand {
public:
    explicit CGrayBand(const COCRImage& page); // has to outlive it

    void Read(std::size_t band);
    [[nodiscard]] CBlockValues GetBlock(std::size_t column) const;

private:
    const COCRImage& m_page;
    std::size_t m_rowSize;
    std::vector<std::uint8_t> m_pixels;
};

} // namespace TIFF
