/*
 * Turns rows of differences back into samples, for TIFF's predictor and PNG's, or passes data
 * through for predictor 1. Read hands out bytes of the current row and calls DecodeRow when it's
 * used up; that reads a row and has UndoTiff or UndoPng restore it in place. PNG rows also need
 * the row above, so the two buffers are swapped at each row and the older one must stay unchanged
 * until the next is done. The row size, computed once in the constructor, is 0 for unusable
 * parameters, and Read then gives nothing.
 */
#include "base/filters/predictor.h"

#include "base/trace.h"
#include "common/byteorder.h"
#include "common/checked.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

namespace BSE {
namespace {

// In bytes, 16 MiB. It also keeps the later int product of colors and bits from overflowing, since
// there is at least one column.
constexpr std::uint64_t kLargestRow = std::uint64_t{1} << 24;

using Row = std::span<unsigned char>;

// Goes from left to right, so the sample on the left is already restored. Sums wrap at 65536, and
// the first pixel stands as it is.
void AddWords(Row row, std::size_t colors) {
    for (std::size_t i = 2 * colors; i + 1 < row.size(); i += 2) {
        const auto left = common::LoadBigEndian<std::uint16_t>(&row[i - 2 * colors]);
        const auto sample = common::LoadBigEndian<std::uint16_t>(&row[i]);
        common::StoreBigEndian(&row[i], static_cast<std::uint16_t>(left + sample));
    }
}

// Samples of 1, 2 or 4 bits.
void AddBits(Row row, std::size_t colors, std::size_t samples, int bits) {
    const std::size_t perByte = static_cast<std::size_t>(8 / bits);
    const int mask = (1 << bits) - 1;
    const auto shiftOf = [&](std::size_t sample) {
        // The first sample is in the highest bits: with 4 bits, sample 0 is shifted by 4 and
        // sample 1 by 0.
        return 8 - bits * static_cast<int>(sample % perByte + 1);
    };
    for (std::size_t i = colors; i < samples; ++i) {
        const std::size_t left = i - colors;
        unsigned char& byte = row[i / perByte];
        const int shift = shiftOf(i);
        // The bits of samples further left aren't masked off here, as they can't change the low
        // bits of the sum. In 0x35 with 4-bit samples, 0x35 + 3 is 0x38, of which 8 is kept, and
        // the byte becomes 0x38.
        const int sum = (byte >> shift) + (row[left / perByte] >> shiftOf(left));
        byte = static_cast<unsigned char>((byte & ~(mask << shift)) | (sum & mask) << shift);
    }
}

void UndoTiff(Row row, const CPredictorParameters& parameters) {
    const auto colors = static_cast<std::size_t>(parameters.Colors);
    switch (parameters.BitsPerComponent) {
    case 8:
        for (std::size_t i = colors; i < row.size(); ++i) row[i] += row[i - colors];
        break;
    case 16:
        AddWords(row, colors);
        break;
    default:
        AddBits(row, colors, colors * static_cast<std::size_t>(parameters.Columns),
                parameters.BitsPerComponent);
    }
}

// Picks the neighbour nearest to left + up - upperLeft; ties go to left, then up. For 10, 20 and
// 12 the distances are 8, 2 and 6, so it's 20. The order of the ties must stay, or rows decode
// differently.
int Paeth(int left, int up, int upperLeft) {
    const int byLeft = std::abs(up - upperLeft);
    const int byUp = std::abs(left - upperLeft);
    const int byUpperLeft = std::abs(left + up - 2 * upperLeft);
    // Without branches, which noisy images would mislead at every byte.
    const int other = byUp <= byUpperLeft ? up : upperLeft;
    return byLeft <= std::min(byUp, byUpperLeft) ? left : other;
}

// PNG specification, 9.2. `pixel` is the size of a pixel in bytes, at least 1.
void UndoPng(int type, Row row, const unsigned char* up, std::size_t pixel) {
    // The bytes of the first pixel have no left neighbour, which counts as 0. Pixels smaller than
    // a byte use the byte before.
    const std::size_t first = std::min(pixel, row.size());
    switch (type) {
    case 0:
        break;
    case 1:
        for (std::size_t i = first; i < row.size(); ++i) row[i] += row[i - pixel];
        break;
    case 2:
        for (std::size_t i = 0; i < row.size(); ++i) row[i] += up[i];
        break;
    case 3:
        for (std::size_t i = 0; i < first; ++i) row[i] += up[i] / 2;
        // The sum is an int, so 200 and 100 give 150 without losing the carry.
        for (std::size_t i = first; i < row.size(); ++i)
            row[i] += static_cast<unsigned char>((row[i - pixel] + up[i]) / 2);
        break;
    case 4:
        // With left and upper left both 0, Paeth would always give the byte above.
        for (std::size_t i = 0; i < first; ++i) row[i] += up[i];
        for (std::size_t i = first; i < row.size(); ++i)
            row[i] += static_cast<unsigned char>(Paeth(row[i - pixel], up[i], up[i - pixel]));
        break;
    default:
        Trace(TraceSeverity::Error, "Prediction Filter", "PDF Predictor: Unknown PNG predictor %d.", type);
    }
}

} // namespace

CPredictionDecodeFilter::CPredictionDecodeFilter(CByteStreamPtr source,
                                                 const CPredictorParameters& parameters)
    : CBufferedDecodeFilter(std::move(source), nullptr), m_parameters(parameters),
      m_rowSize(ComputeRowSize()) {}

// 0 when nothing can be decoded.
std::uint64_t CPredictionDecodeFilter::ComputeRowSize() const {
    const auto [predictor, colors, columns, bits] = m_parameters;
    // Without prediction there are no rows; the data are just passed on in portions of this size.
    if (predictor == 1) return kBufferSize;
    if (predictor != 2 && (predictor < 10 || predictor > 15)) {
        Trace(TraceSeverity::Error, "Prediction Filter", "Unimplemented predictor function %d.", predictor);
        return 0;
    }
    if (bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 16) {
        Trace(TraceSeverity::Error, "Prediction Filter", "PDF Predictor: Bits per component is %d.", bits);
        return 0;
    }
    if (colors < 1 || columns < 1) return 0;
    const auto rowBits =
        common::BoundedProduct(kLargestRow * 8, static_cast<std::uint64_t>(bits),
                               static_cast<std::uint64_t>(colors), static_cast<std::uint64_t>(columns));
    if (!rowBits) {
        Trace(TraceSeverity::Error, "Prediction Filter", "PDF Predictor: Rows are too long.");
        return 0;
    }
    // Rows end on whole bytes: 10 columns of one 1-bit color take 2 bytes.
    return (*rowBits + 7) / 8;
}

std::uint64_t CPredictionDecodeFilter::GetBufferSize() const {
    if (m_rowSize == 0) return kBufferSize;
    // A whole number of rows, and one row even if it's longer than kBufferSize.
    return std::max<std::uint64_t>(kBufferSize / m_rowSize, 1) * m_rowSize;
}

bool CPredictionDecodeFilter::Rewind() {
    m_row.clear();
    // DecodeRow relies on this being empty to get zeros above the first row again.
    m_previous.clear();
    m_next = 0;
    return CBufferedDecodeFilter::Rewind();
}

std::uint64_t CPredictionDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_input || m_rowSize == 0) return 0;
    std::uint64_t total = 0;
    while (total < count) {
        if (m_next == m_row.size() && !DecodeRow()) break;
        const std::uint64_t size = std::min<std::uint64_t>(count - total, m_row.size() - m_next);
        std::memcpy(to + total, m_row.data() + m_next, size);
        m_next += size;
        total += size;
    }
    m_position += static_cast<std::int64_t>(total);
    return total;
}

bool CPredictionDecodeFilter::DecodeRow() {
    if (m_atEnd) return false;
    // Each PNG row begins with a byte for its type, which alone decides how it's undone;
    // predictors 10 to 15 are treated alike. A type byte with no data after it counts as the end.
    const int type = IsPng() ? m_input->ReadByte() : 0;
    if (type < 0 || m_input->PeekByte() < 0) {
        m_atEnd = true;
        return false;
    }
    std::swap(m_row, m_previous);
    m_row.resize(m_rowSize);
    m_next = 0;
    const std::uint64_t got = m_input->Read(m_row.data(), m_rowSize);
    if (m_parameters.Predictor == 1) {
        m_row.resize(got);
        return true;
    }
    // The buffer still holds an older row, so what a short read leaves must be cleared.
    std::fill(m_row.begin() + static_cast<std::ptrdiff_t>(got), m_row.end(), 0);
    if (IsPng()) {
        m_previous.resize(m_rowSize); // zeros above the first row
        const int pixelBits = m_parameters.Colors * m_parameters.BitsPerComponent;
        UndoPng(type, m_row, m_previous.data(), static_cast<std::size_t>((pixelBits + 7) / 8));
    } else {
        UndoTiff(m_row, m_parameters);
    }
    return true;
}

} // namespace BSE
