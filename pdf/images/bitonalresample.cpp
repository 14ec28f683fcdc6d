#include "pdf/images/bitonalresample.h"

#include <algorithm>

namespace PDF {

CBitonalResampleFilter::CBitonalResampleFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                               int width, int height)
    : CPixelFilter(std::move(source), format, 1), m_rows(height),
      m_white(static_cast<std::uint64_t>(format.width) * static_cast<std::uint64_t>(format.height)),
      m_samples(static_cast<std::size_t>(format.width)), m_columns(m_samples.size() + 1) {
    for (std::int64_t box = 1; box <= width; ++box) {
        const std::int64_t end = box * format.width;
        m_ends.push_back({static_cast<std::size_t>(end / width), static_cast<std::uint32_t>(end % width)});
    }
    m_height = height;
    m_rowSize = static_cast<std::uint64_t>(width);
}

bool CBitonalResampleFilter::Rewind() {
    m_loaded = 0;
    m_sourceRow = -1;
    return CPixelFilter::Rewind();
}

bool CBitonalResampleFilter::ReadRow(unsigned char* to) {
    const int row = GetRow();
    for (; m_loaded <= std::min(row + 1, m_rows - 1); ++m_loaded)
        if (!LoadBoxes(m_loaded)) return false;
    const CBoxes& boxes = GetBoxes(row);
    const double scale = 255 / static_cast<double>(m_white);
    for (std::size_t x = 0; x < boxes.size(); ++x) {
        const std::uint64_t white = boxes[x];
        if (white == m_white) // as most of a page
            to[x] = 255;
        else if (2 * white == m_white)
            to[x] = IsDarkAround(row, x) ? 128 : 127;
        else
            to[x] = static_cast<unsigned char>(static_cast<double>(white) * scale + 0.5);
    }
    return true;
}

bool CBitonalResampleFilter::LoadBoxes(int row) {
    if (!AddRows(row)) return false;
    CBoxes& boxes = m_boxes[static_cast<std::size_t>(row % 3)];
    boxes.resize(m_ends.size());
    std::uint64_t columns = 0; // all of those so far
    std::uint64_t before = 0;  // what the earlier boxes have of them
    std::size_t x = 0;
    for (std::size_t box = 0; box < boxes.size(); ++box) {
        const auto [end, part] = m_ends[box];
        for (; x < end; ++x) columns += m_columns[x];
        const std::uint64_t white = columns * boxes.size() + std::uint64_t{part} * m_columns[end];
        boxes[box] = white - before;
        before = white;
    }
    return true;
}

// A source row has as many parts as there are rows of boxes, and one of these as many as there are source
// rows.
bool CBitonalResampleFilter::AddRows(int row) {
    const std::int64_t top = std::int64_t{row} * m_format.height;
    const std::int64_t bottom = top + m_format.height;
    std::ranges::fill(m_columns, 0);
    for (std::int64_t y = top / m_rows; y * m_rows < bottom; ++y) {
        if (y > m_sourceRow) { // the first one may lie in the boxes above as well
            const unsigned char* const packed = ReadPackedRow();
            if (!packed) return false;
            UnpackSamples(packed, m_samples.data(), m_samples.size(), 1, 1);
            m_sourceRow = y;
        }
        const auto part =
            static_cast<std::uint32_t>(std::min((y + 1) * m_rows, bottom) - std::max(y * m_rows, top));
        std::ranges::transform(
            m_samples, m_columns, m_columns.begin(),
            [part](std::uint32_t sample, std::uint32_t column) { return column + part * sample; });
    }
    return true;
}

const CBitonalResampleFilter::CBoxes& CBitonalResampleFilter::GetBoxes(int row) const {
    return m_boxes[static_cast<std::size_t>(std::clamp(row, 0, m_rows - 1) % 3)];
}

// The box and the eight that touch it. At an edge of the image the nearest ones stand for those beyond.
bool CBitonalResampleFilter::IsDarkAround(int row, std::size_t box) const {
    double white = 0;
    for (int y = row - 1; y <= row + 1; ++y) {
        const CBoxes& boxes = GetBoxes(y);
        for (const std::size_t x :
             {box - std::min<std::size_t>(box, 1), box, std::min(box + 1, boxes.size() - 1)})
            white += static_cast<double>(boxes[x]);
    }
    return white < 4.5 * static_cast<double>(m_white);
}

} // namespace PDF
