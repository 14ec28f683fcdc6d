#include "pdf/images/bitonalresample.h"

#include <algorithm>

namespace PDF {
namespace {

// Tells which pixels lie in a box, and how much of each. Each pixel has as many parts as there are boxes, and
// each box as many as there are pixels.
template <typename Use>
void VisitPixels(std::int64_t pixels, std::int64_t boxes, std::int64_t box, const Use& use) {
    const std::int64_t start = box * pixels;
    const std::int64_t end = start + pixels;
    for (std::int64_t pixel = start / boxes; pixel * boxes < end; ++pixel)
        use(static_cast<int>(pixel),
            static_cast<std::uint32_t>(std::min((pixel + 1) * boxes, end) - std::max(pixel * boxes, start)));
}

} // namespace

CBitonalResampleFilter::CBitonalResampleFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                               int width, int height)
    : CPixelFilter(std::move(source), format, 1), m_width(width), m_rows(height),
      m_white(static_cast<std::uint64_t>(format.width) * static_cast<std::uint64_t>(format.height)) {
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
    for (int x = 0; x < m_width; ++x) {
        const std::uint64_t white = boxes[static_cast<std::size_t>(x)];
        if (2 * white == m_white)
            to[x] = IsDarkAround(row, x) ? 128 : 127;
        else
            to[x] = static_cast<unsigned char>(
                static_cast<double>(white) / static_cast<double>(m_white) * 255 + 0.5);
    }
    return true;
}

bool CBitonalResampleFilter::LoadBoxes(int row) {
    const auto width = static_cast<std::size_t>(m_format.width);
    m_columns.assign(width, 0);
    bool isRead = true;
    VisitPixels(m_format.height, m_rows, row, [&](int sourceRow, std::uint32_t part) {
        if (sourceRow > m_sourceRow) { // the first one may lie in the boxes above as well
            const unsigned char* const packed = ReadPackedRow();
            isRead = isRead && packed;
            if (!isRead) return;
            m_samples.resize(width);
            UnpackSamples(packed, m_samples.data(), width, 1, 1);
            m_sourceRow = sourceRow;
        }
        for (std::size_t x = 0; x < width; ++x) m_columns[x] += part * m_samples[x];
    });
    CBoxes& boxes = m_boxes[static_cast<std::size_t>(row % 3)];
    boxes.assign(static_cast<std::size_t>(m_width), 0);
    for (int box = 0; box < m_width; ++box)
        VisitPixels(m_format.width, m_width, box, [&](int column, std::uint32_t part) {
            boxes[static_cast<std::size_t>(box)] +=
                std::uint64_t{part} * m_columns[static_cast<std::size_t>(column)];
        });
    return isRead;
}

const CBitonalResampleFilter::CBoxes& CBitonalResampleFilter::GetBoxes(int row) const {
    return m_boxes[static_cast<std::size_t>(std::clamp(row, 0, m_rows - 1) % 3)];
}

// The box and the eight that touch it. At an edge of the image the nearest ones stand for those beyond.
bool CBitonalResampleFilter::IsDarkAround(int row, int box) const {
    double white = 0;
    for (int y = row - 1; y <= row + 1; ++y)
        for (int x = box - 1; x <= box + 1; ++x)
            white +=
                static_cast<double>(GetBoxes(y)[static_cast<std::size_t>(std::clamp(x, 0, m_width - 1))]);
    return white < 4.5 * static_cast<double>(m_white);
}

} // namespace PDF
