// Fewer pixels, each the mean of those that it stands for.
#pragma once

#include "pdf/images/pixelfilters.h"

namespace PDF {

// The first of `size` pixels or rows that belongs to the box at `index`.
[[nodiscard]] inline int ComputeBoxStart(std::int64_t size, std::int64_t boxes, std::int64_t index) {
    return static_cast<int>(size * index / boxes);
}

// Boxes of whole pixels cover the source without gaps, so that they differ by at most a pixel in each
// direction. Samples keep their depth. Factors above 1 count as 1; an image can't become narrower or lower
// than 2 pixels.
class CResampleFilter final : public CPixelFilter {
public:
    CResampleFilter(BSE::CByteStreamPtr source, const CImageFormat& format, double horizontalFactor,
                    double verticalFactor);

    [[nodiscard]] int GetWidth() const { return m_width; }
    [[nodiscard]] int GetHeight() const { return static_cast<int>(m_height); }

private:
    bool ReadRow(unsigned char* to) override;
    bool AddSourceRow();
    void AddColumns();
    void StoreMeans(unsigned char* to, int rows) const;

    int m_width;
    std::vector<int> m_boxWidths;
    std::vector<std::uint32_t> m_columns; // for each sample of a source row, the sum over some rows
    std::vector<std::uint64_t> m_boxes;   // the sums of a row of boxes
    std::vector<unsigned char> m_samples;
};

} // namespace PDF
