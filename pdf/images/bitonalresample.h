// Fewer pixels for an image of two colours, none of which may gain by it.
#pragma once

#include "pdf/images/pixelfilters.h"

#include <array>

namespace PDF {

// Gray means of an image of one bit a pixel, to be cut at half. Each pixel counts with the part of it that
// lies in a box: boxes of whole pixels differ in size, and letters get heavier in them. Where a box is half
// white, it becomes what its surroundings are not, so that thin strokes and narrow openings stay.
class CBitonalResampleFilter final : public CPixelFilter {
public:
    CBitonalResampleFilter(BSE::CByteStreamPtr source, const CImageFormat& format, int width, int height);

    bool Rewind() override;

private:
    using CBoxes = std::vector<std::uint64_t>; // how much of each is white, of m_white
    struct CEnd {
        std::size_t column; // in which a box ends,
        std::uint32_t part; // behind so much of it
    };

    bool ReadRow(unsigned char* to) override;
    bool LoadBoxes(int row);
    bool AddRows(int row);
    [[nodiscard]] const CBoxes& GetBoxes(int row) const;
    [[nodiscard]] bool IsDarkAround(int row, std::size_t box) const;

    const int m_rows;
    const std::uint64_t m_white;
    std::vector<CEnd> m_ends;      // of all boxes in a row
    std::array<CBoxes, 3> m_boxes; // of the last rows, in turn
    int m_loaded = 0;
    std::int64_t m_sourceRow = -1; // the one in m_samples
    std::vector<unsigned char> m_samples;
    // How much of each is white in a row of boxes. The one behind the last stays 0.
    std::vector<std::uint32_t> m_columns;
};

} // namespace PDF
