/*
 * Computes sizes of packed rows and buffers, reads single samples, and carries bytes between
 * callers and coders that work on whole rows. Decoding goes from Read to DecodeRow, which
 * CSampleStream implements by counting rows and calling ReadRow; encoding goes from Encode to
 * EncodeRow, and OnFinish ends the image. Both directions pass whole rows directly between coder
 * and caller, and use m_row only for rows that are split.
 */
#include "base/filters/rows.h"

#include "common/checked.h"

#include <algorithm>
#include <cstring>

namespace BSE {
namespace {

constexpr std::uint64_t kLargestRowSize = std::uint64_t{1} << 30;
constexpr std::int64_t kFreeMemory = 256 << 20;
constexpr std::int64_t kLargestExpansion = 1024;

} // namespace

std::uint64_t ComputeRowSize(std::int64_t width, std::int64_t components, std::int64_t bits) {
    if (width < 1 || components < 1 || bits < 1) return 0;
    const auto size =
        common::BoundedProduct(kLargestRowSize * 8, static_cast<std::uint64_t>(width),
                               static_cast<std::uint64_t>(components), static_cast<std::uint64_t>(bits));
    return size ? (*size + 7) / 8 : 0;
}

std::uint64_t ComputeRowBufferSize(std::uint64_t rowSize, std::int64_t height) {
    if (rowSize == 0) return 0;
    std::uint64_t rows = std::max<std::uint64_t>(kBufferSize / rowSize, 1);
    if (height > 0) rows = std::min(rows, static_cast<std::uint64_t>(height));
    return rows * rowSize;
}

std::uint64_t ComputeMemoryLimit(std::int64_t codedLength) {
    // Bounded before it's multiplied, so that it can't overflow. An unknown length of -1 gives
    // -1024 and so the 256 MiB that are always granted; 1 MiB of data justifies 1 GiB.
    const std::int64_t justified = std::min(codedLength, INT64_MAX / kLargestExpansion) * kLargestExpansion;
    return static_cast<std::uint64_t>(std::max(kFreeMemory, justified));
}

std::uint32_t ReadSample(const unsigned char* row, std::uint64_t index, std::uint32_t bits) {
    if (bits == 8) return row[index];
    std::uint32_t sample = 0;
    // Gathers the sample from the high bits down, at most one byte a turn. Sample 1 of 12 bits
    // begins at bit 12: it takes the low 4 bits of byte 1, then all of byte 2.
    std::uint64_t position = index * bits;
    for (std::uint32_t left = bits; left > 0;) {
        const auto room = static_cast<std::uint32_t>(8 - position % 8);
        const std::uint32_t taken = std::min(room, left);
        sample = sample << taken | (row[position / 8] >> (room - taken) & ((1u << taken) - 1));
        position += taken;
        left -= taken;
    }
    return sample;
}

std::uint64_t CRowDecodeFilter::GetBufferSize() const {
    return ComputeRowBufferSize(m_rowSize, m_height);
}

bool CRowDecodeFilter::Rewind() {
    // Marks the kept row as used up, so that no old bytes are handed out.
    m_next = m_row.size();
    return CBufferedDecodeFilter::Rewind();
}

std::uint64_t CRowDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (m_rowSize == 0) return 0;
    std::uint64_t total = 0;
    while (total < count) {
        // Comes before the test for the end, as part of the last row may still be waiting.
        if (m_next < m_row.size()) {
            const std::uint64_t size = std::min<std::uint64_t>(count - total, m_row.size() - m_next);
            std::memcpy(to + total, m_row.data() + m_next, size);
            m_next += size;
            total += size;
        } else if (m_atEnd) {
            break;
        } else if (count - total >= m_rowSize) {
            if (!DecodeRow(to + total)) break;
            total += m_rowSize;
        } else {
            // Rather returns less than splits a row. With rows of 100 bytes, a request for 250
            // gets 200.
            if (total > 0) break;
            m_row.resize(m_rowSize);
            // If decoding fails, the row must count as used up, or its unfinished bytes would be
            // handed out by the next call.
            m_next = m_rowSize;
            if (!DecodeRow(m_row.data())) break;
            m_next = 0;
        }
    }
    m_position += static_cast<std::int64_t>(total);
    return total;
}

CSampleStream::CSampleStream(BSE::CByteStreamPtr source, std::uint64_t rowSize, std::uint32_t height)
    : CRowDecodeFilter(std::move(source), nullptr) {
    m_rowSize = rowSize;
    m_height = height;
}

std::int64_t CSampleStream::GetLength() {
    return static_cast<std::int64_t>(m_rowSize) * m_height;
}

bool CSampleStream::Rewind() {
    // The number of the next row, not the buffer of the same name in the base class.
    m_row = 0;
    return CRowDecodeFilter::Rewind();
}

bool CSampleStream::DecodeRow(unsigned char* to) {
    if (m_atEnd) return false;
    // Tested before reading, so a height of 0 gives no rows and no failure.
    m_atEnd = m_row == m_height;
    if (m_atEnd) return false;
    if (!ReadRow(to)) {
        m_atEnd = true;
        SetFailed();
        return false;
    }
    ++m_row;
    return true;
}

std::uint64_t CRowEncodeFilter::GetBufferSize() const {
    return ComputeRowBufferSize(m_rowSize, m_height);
}

std::uint64_t CRowEncodeFilter::Encode(const unsigned char* from, std::uint64_t count) {
    std::uint64_t taken = 0;
    while (taken < count) {
        // Only when no partial row is waiting, to keep the bytes in order. With rows of 100 bytes,
        // 250 bytes code two rows and leave 50; of the next 80, 50 complete that row and 30 wait.
        if (m_row.empty() && count - taken >= m_rowSize) {
            if (!EncodeRow(from + taken)) break;
            taken += m_rowSize;
            continue;
        }
        const std::uint64_t size = std::min<std::uint64_t>(count - taken, m_rowSize - m_row.size());
        m_row.insert(m_row.end(), from + taken, from + taken + size);
        if (m_row.size() == m_rowSize) {
            if (!EncodeRow(m_row.data())) break;
            m_row.clear();
        }
        taken += size;
    }
    return taken;
}

bool CRowEncodeFilter::OnFinish() {
    // Also when rows are missing: what a failure leaves in the buffer is never written.
    const bool isComplete = EndImage();
    // Flush comes first so that a failed EndImage doesn't skip it.
    return m_output->Flush() && isComplete && m_row.empty();
}

} // namespace BSE
