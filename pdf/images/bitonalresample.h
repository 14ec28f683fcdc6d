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
    using CBoxes = std::vector<std::uint64_t>; // how much of each is white

    bool ReadRow(unsigned char* to) override;
    bool LoadBoxes(int row);
    [[nodiscard]] const CBoxes& GetBoxes(int row) const;
    [[nodiscard]] bool IsDarkAround(int row, int box) const;

    const int m_width, m_rows;
    const std::uint64_t m_white;   // of a box that is all white
    std::array<CBoxes, 3> m_boxes; // of the last rows, in turn
    int m_loaded = 0;
    int m_sourceRow = -1; // the one in m_samples
    std::vector<unsigned char> m_samples;
    std::vector<std::uint32_t> m_columns; // how much of each is white, in one row of boxes
};

} // namespace PDF
