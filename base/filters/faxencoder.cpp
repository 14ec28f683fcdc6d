/*
 * Codes bitonal rows as fax data. For each row FindChanges lists the columns where the colour
 * changes, then the row is coded either by its run lengths or by its differences from the row
 * above, and Put packs the codes into bytes. The lists m_changes and m_reference trade places with
 * each row, so FindChanges has to run once per row, before either coder.
 */
#include "base/filters/fax.h"
#include "common/byteorder.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>

namespace BSE {
namespace {

constexpr common::FaxCode kEndOfLine = "000000000001";
constexpr std::int32_t kLargestRun = 2560;

} // namespace

CCCITTFaxEncodeFilter::CCCITTFaxEncodeFilter(CByteStreamPtr target, const CCCITTFaxParameters& parameters,
                                             IErrorContext* context)
    : CRowEncodeFilter(std::move(target), context), m_parameters(parameters) {
    // The decoder overrides the same settings, so both sides agree on the layout.
    if (m_parameters.K < 0) m_parameters.IsRowAligned = m_parameters.EndOfLine = false;
    if (m_parameters.Columns > CFaxChanges::kMostColumns) return;
    m_rowSize = ComputeRowSize(m_parameters.Columns, 1, 1);
    if (m_rowSize == 0) return;
    m_height = m_parameters.Rows;
    m_reference = CFaxChanges(m_parameters.Columns);
    m_changes = CFaxChanges(m_parameters.Columns);
}

void CCCITTFaxEncodeFilter::Put(std::uint32_t code, int length) {
    // `code` must fit in `length` bits. Bits already written stay above the waiting ones until
    // they are shifted out; the cast ignores them. With 3 bits waiting, a 12-bit EOL writes one
    // byte and leaves 7.
    m_bits = m_bits << length | code;
    m_bitCount += length;
    while (m_bitCount >= 8) {
        m_bitCount -= 8;
        const auto byte = static_cast<unsigned char>(m_bits >> m_bitCount);
        m_output->WriteByte(m_parameters.IsLowBitFirst ? static_cast<unsigned char>(ReverseBitsOfBytes(byte))
                                                       : byte);
    }
}

void CCCITTFaxEncodeFilter::PutRun(std::int32_t length, bool isBlack) {
    const auto& codes = isBlack ? common::kBlackRunCodes : common::kWhiteRunCodes;
    for (; length >= kLargestRun; length -= kLargestRun) Put(codes.back());
    // Codes 0 to 63 end a run, those from 64 on stand for multiples of 64. A run of 5200 is 2560
    // twice, then 64 (index 64) and 16. The ending code is put even for 0, as the reader goes on
    // until it meets one.
    if (length >= 64) Put(codes[static_cast<std::size_t>(63 + length / 64)]);
    Put(codes[static_cast<std::size_t>(length % 64)]);
}

// So that the row, or the EOL before it, begins on a byte boundary; TIFF wants the EOL to end on one.
void CCCITTFaxEncodeFilter::Align() {
    if (!m_parameters.EncodedByteAlign && !m_parameters.IsRowAligned) return;
    // An EOL has 12 bits, so it ends on a byte boundary when 4 bits wait before it. With 6
    // waiting, 6 zeros are added.
    const int wanted = m_parameters.IsRowAligned && m_parameters.EndOfLine ? 4 : 0;
    Put(0, (wanted - m_bitCount + 8) % 8);
}

// A pixel that differs from the one before it is a 1 in the row combined with itself, moved by one pixel.
void CCCITTFaxEncodeFilter::FindChanges(const unsigned char* row) {
    std::swap(m_reference, m_changes);
    const std::uint64_t invert = m_parameters.BlackIs1 ? 0 : ~std::uint64_t{0};
    std::int32_t* change = m_changes.Get();
    // White is assumed before the row, so a row that begins black has a change at column 0.
    std::uint64_t before = 0;
    for (std::uint64_t start = 0; start < m_rowSize; start += 8) {
        unsigned char block[8] = {};
        const std::uint64_t size = std::min<std::uint64_t>(8, m_rowSize - start);
        std::memcpy(block, row + start, size);
        const std::uint64_t pixels = common::LoadBigEndian<std::uint64_t>(block) ^ invert;
        // `before` carries the last pixel over from the previous block. Pixels 00111000 against
        // 00011100 give 00100100: changes at columns 2 and 5.
        std::uint64_t changes = pixels ^ (pixels >> 1 | before << 63);
        before = pixels & 1;
        while (changes != 0) {
            const int bit = std::countl_zero(changes);
            const std::uint64_t column = 8 * start + static_cast<std::uint64_t>(bit);
            // Padding behind the last column may look like a change.
            if (column >= static_cast<std::uint64_t>(m_parameters.Columns)) break;
            *change++ = static_cast<std::int32_t>(column);
            changes &= ~(std::uint64_t{1} << (63 - bit));
        }
    }
    m_changes.EndAt(static_cast<std::size_t>(change - m_changes.Get()));
}

bool CCCITTFaxEncodeFilter::EncodeRow(const unsigned char* row) {
    FindChanges(row);
    Align();
    if (m_parameters.EndOfLine) Put(kEndOfLine);
    const int k = m_parameters.K;
    // With K = 4 the rows 0, 4, 8 and so on are coded without the row above; the tag bit tells
    // which.
    const bool isOneDimensional = k == 0 || (k > 0 && m_rowCount % k == 0);
    if (k > 0) Put(isOneDimensional, 1);
    if (isOneDimensional)
        EncodeOneDimensional();
    else
        EncodeTwoDimensional();
    ++m_rowCount;
    return !m_output->HasFailed();
}

void CCCITTFaxEncodeFilter::EncodeOneDimensional() {
    std::int32_t column = 0;
    const std::int32_t* change = m_changes.Get();
    for (bool isBlack = false; column < m_parameters.Columns; isBlack = !isBlack) {
        // The first run is white, with length 0 if the row begins black.
        PutRun(*change - column, isBlack);
        column = *change++;
    }
}

// ITU-T T.4, 4.2.
void CCCITTFaxEncodeFilter::EncodeTwoDimensional() {
    const std::int32_t* a1 = m_changes.Get();
    const std::int32_t* b1 = m_reference.Get();
    std::int32_t column = -1;
    bool isBlack = false;
    while (column < m_parameters.Columns) {
        if (b1[1] < *a1) {
            Put(common::kFaxPass);
            column = b1[1];
        } else if (std::abs(*a1 - *b1) <= 3) {
            // The table starts at offset -3: with a1 at 12 and b1 at 10 the index is 5.
            Put(common::kFaxVertical[static_cast<std::size_t>(*a1 - *b1 + 3)]);
            column = *a1++;
            isBlack = !isBlack;
            // The change that b1 now looks for may also lie before the one that it stood at.
            b1 += b1 == m_reference.Get() ? 1 : -1;
        } else {
            Put(common::kFaxHorizontal);
            // At the start `column` is -1, but runs are counted from 0.
            PutRun(a1[0] - std::max(column, 0), isBlack);
            PutRun(a1[1] - a1[0], !isBlack);
            column = a1[1];
            a1 += 2;
        }
        while (*b1 <= column && *b1 < m_parameters.Columns) b1 += 2;
    }
}

bool CCCITTFaxEncodeFilter::EndImage() {
    Align();
    if (m_parameters.EndOfLine || m_parameters.EndOfBlock) {
        // As many EOLs as the decoder's EndBlock expects.
        const int count = !m_parameters.EndOfBlock ? 1 : m_parameters.K < 0 ? 2 : 6;
        for (int i = 0; i < count; ++i) {
            Put(kEndOfLine);
            if (m_parameters.K > 0) Put(1, 1);
        }
    }
    // Put writes only whole bytes, so zeros fill up the last one.
    Put(0, (8 - m_bitCount) % 8);
    return !m_output->HasFailed();
}

} // namespace BSE
