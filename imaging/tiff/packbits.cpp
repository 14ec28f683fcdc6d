/*
 * Packs one row at a time into runs of equal bytes and literal stretches, each behind a header
 * byte and no longer than 128 bytes.
 */
#include "imaging/tiff/packbits.h"

#include <algorithm>

namespace TIFF {
namespace {

constexpr std::ptrdiff_t kLongestRun = 128;

} // namespace

bool CPackBitsEncodeFilter::EncodeRow(const unsigned char* row) {
    const unsigned char* const end = row + m_rowSize;
    while (row < end) {
        const unsigned char* const limit = row + std::min(end - row, kLongestRun);
        const unsigned char* const runEnd =
            std::find_if(row, limit, [row](unsigned char byte) { return byte != *row; });
        if (runEnd - row > 1) {
            // Headers 255 to 129 stand for runs of 2 to 128: three equal bytes give 254.
            if (!m_output->WriteByte(static_cast<unsigned char>(257 - (runEnd - row))) ||
                !m_output->WriteByte(*row))
                return false;
            row = runEnd;
        } else {
            // Never empty, as the first two bytes differ or only one is left.
            const unsigned char* const literalEnd = std::adjacent_find(row, limit);
            const auto count = static_cast<std::uint64_t>(literalEnd - row);
            if (!m_output->WriteByte(static_cast<unsigned char>(count - 1)) ||
                !m_output->WriteAll(row, count))
                return false;
            row = literalEnd;
        }
    }
    return true;
}

} // namespace TIFF
