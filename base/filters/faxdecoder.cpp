#include "base/errorcodes.h"
#include "base/filters/fax.h"
#include "common/byteorder.h"

#include <array>
#include <cstring>

namespace BSE {
namespace {

// From this K on only the first row says how it is coded.
constexpr std::int32_t kOneTagBit = 1100;

constexpr int kExtensionBits = 12;
constexpr std::uint32_t kUncompressedMode = 0b000000001111;

// The length of the next run, or -1 when no code word for it follows.
std::int64_t ReadRun(CFaxBitReader& bits, bool isBlack) {
    const auto& table = isBlack ? common::kBlackRuns : common::kWhiteRuns;
    std::int64_t total = 0;
    while (true) {
        const common::FaxRun entry = table[bits.Peek(common::kFaxRunBits)];
        if (entry.length == 0 || entry.length > bits.GetCount()) {
            if (bits.GetCount() < static_cast<int>(common::kFaxRunBits) && bits.Fetch()) continue;
            return -1;
        }
        bits.Drop(entry.length);
        total += entry.run;
        if (entry.run < 64) return total;
    }
}

void BlackenRun(unsigned char* row, std::int32_t from, std::int32_t to) {
    const std::int32_t first = from / 8, last = to / 8;
    const int head = 0xFF >> from % 8, tail = ~(0xFF >> to % 8);
    if (first == last) {
        row[first] |= static_cast<unsigned char>(head & tail);
        return;
    }
    row[first] |= static_cast<unsigned char>(head);
    std::memset(row + first + 1, 0xFF, static_cast<std::size_t>(last - first - 1));
    if (tail & 0xFF) row[last] |= static_cast<unsigned char>(tail);
}

} // namespace

bool CFaxBitReader::Fetch() {
    const std::basic_string_view<unsigned char> bytes = m_input->PeekBuffer();
    if (bytes.empty()) return false;
    std::uint64_t more = 0;
    int size = 1;
    if (m_mayReadAhead && bytes.size() >= sizeof more) {
        size = (64 - m_count) / 8;
        more = common::LoadBigEndian<std::uint64_t>(bytes.data()) >> (64 - 8 * size) << (64 - 8 * size);
    } else {
        more = std::uint64_t{bytes[0]} << 56;
    }
    m_input->Consume(static_cast<std::size_t>(size));
    m_bits |= (m_isLowBitFirst ? ReverseBitsOfBytes(more) : more) >> m_count;
    m_count += 8 * size;
    return true;
}

CCCITTFaxDecodeFilter::CCCITTFaxDecodeFilter(CByteStreamPtr source, CCCITTFaxParameters* parameters,
                                             IErrorContext* context)
    : CRowDecodeFilter(std::move(source), context),
      m_bits(m_input.Get(), parameters && parameters->IsLowBitFirst) {
    if (!m_input) return;
    if (parameters) m_parameters = *parameters;
    if (m_parameters.K < 0) m_parameters.IsRowAligned = m_parameters.EndOfLine = false;
    if (!m_parameters.EndOfLine) m_parameters.DamagedRowsBeforeError = 0;
    if (m_parameters.EndOfBlock) m_parameters.Rows = 0;
    if (m_parameters.Columns == 0 && m_parameters.K >= kOneTagBit) m_parameters.Columns = DetectColumns();
    if (parameters) *parameters = m_parameters;

    if (m_parameters.Columns > CFaxChanges::kMostColumns) return;
    m_rowSize = ComputeRowSize(m_parameters.Columns, 1, 1);
    if (m_rowSize == 0) return;
    m_height = m_parameters.Rows;
    m_reference = CFaxChanges(m_parameters.Columns);
    m_changes = CFaxChanges(m_parameters.Columns);
    StartImage();
}

void CCCITTFaxDecodeFilter::StartImage() {
    m_bits.Clear();
    m_reference.EndAt(0);
    m_endsOfLine = 0;
    m_rowCount = 0;
    m_damagedRows = 0;
}

std::int32_t CCCITTFaxDecodeFilter::DetectColumns() {
    std::int64_t columns = 0;
    if (FindRow() && IsNextRowOneDimensional()) {
        bool isBlack = false;
        for (std::int64_t run; columns <= CFaxChanges::kMostColumns && (run = ReadRun(m_bits, isBlack)) >= 0;
             isBlack = !isBlack)
            columns += run;
    }
    m_atEnd = false;
    m_bits.Clear();
    m_input->Rewind();
    return static_cast<std::int32_t>(std::min<std::int64_t>(columns, CFaxChanges::kMostColumns + 1));
}

std::int64_t CCCITTFaxDecodeFilter::GetLength() {
    return m_parameters.Rows > 0 ? static_cast<std::int64_t>(m_rowSize) * m_parameters.Rows : -1;
}

bool CCCITTFaxDecodeFilter::Rewind() {
    if (!IsValid()) return false;
    StartImage();
    return CRowDecodeFilter::Rewind();
}

// Only an image of which nothing was wanted is decoded to find its end. Who has read all rows may find that
// the writer left out the end of the block, and decoding on would take what follows for rows.
bool CCCITTFaxDecodeFilter::SkipToEnd() {
    if (!IsValid()) return false;
    if (m_rowCount == 0) return DecodeToEnd();
    if (!m_atEnd && (m_parameters.EndOfBlock || m_parameters.EndOfLine)) EndBlock();
    m_atEnd = true;
    return true;
}

// Takes the codes that end the data, those that are there.
void CCCITTFaxDecodeFilter::EndBlock() {
    const int expected = !m_parameters.EndOfBlock ? 1 : m_parameters.K < 0 ? 2 : 6;
    for (; m_endsOfLine < expected && m_bits.IsAtEndOfLine() && m_bits.TakeEndOfLine(); ++m_endsOfLine) {
        if (m_parameters.K > 0 && m_bits.Need(1)) m_bits.Drop(1);
    }
    m_atEnd = true;
}

// An EOL may introduce a row whether it is announced or not; two in a row end the data.
bool CCCITTFaxDecodeFilter::FindRow() {
    if (!m_bits.IsAtEndOfLine()) return m_bits.GetCount() > 0;
    if (!m_bits.TakeEndOfLine()) return false;
    ++m_endsOfLine;
    return !m_bits.IsAtEndOfLine();
}

bool CCCITTFaxDecodeFilter::IsNextRowOneDimensional() {
    if (m_parameters.K <= 0) return m_parameters.K == 0;
    if (m_parameters.K >= kOneTagBit && m_rowCount > 0) return false;
    if (!m_bits.Need(1)) return false;
    const bool isOneDimensional = m_bits.Peek(1) == 1;
    m_bits.Drop(1);
    return isOneDimensional;
}

bool CCCITTFaxDecodeFilter::DecodeRow(unsigned char* to) {
    if (m_parameters.Rows > 0 && m_rowCount >= m_parameters.Rows) {
        m_atEnd = true;
        return false;
    }
    if (m_parameters.EncodedByteAlign && !m_parameters.EndOfLine) m_bits.DropToByte();
    m_changeCount = 0;
    m_column = -1;
    if (FindRow()) {
        if (IsNextRowOneDimensional())
            DecodeOneDimensional();
        else
            DecodeTwoDimensional();
        if (m_parameters.IsRowAligned && !m_parameters.EndOfLine) m_bits.DropToByte();
    }
    if (m_column < 0) {
        EndBlock();
        return false;
    }
    if (m_column < m_parameters.Columns && IsBlack()) ChangeColor(m_column);
    m_changes.EndAt(m_changeCount);
    WriteRow(to);
    std::swap(m_reference, m_changes);
    m_endsOfLine = 0;
    ++m_rowCount;
    return true;
}

// Two changes at one place are none: what an empty run separates is one run.
void CCCITTFaxDecodeFilter::ChangeColor(std::int32_t column) {
    std::int32_t* changes = m_changes.Get();
    if (m_changeCount > 0 && changes[m_changeCount - 1] == column)
        --m_changeCount;
    else
        changes[m_changeCount++] = column;
}

// Of the present colour, which changes behind it.
void CCCITTFaxDecodeFilter::AddRun(std::int64_t length) {
    m_column = std::max(m_column, 0);
    if (length > m_parameters.Columns - m_column) {
        ReportError(m_context, BSE_ERROR_CCITT_LINE);
        length = m_parameters.Columns - m_column;
    }
    m_column += static_cast<std::int32_t>(length);
    if (m_column < m_parameters.Columns) ChangeColor(m_column);
}

void CCCITTFaxDecodeFilter::DecodeOneDimensional() {
    while (m_column < m_parameters.Columns) {
        const std::int64_t run = ReadRun(m_bits, IsBlack());
        if (run >= 0) {
            AddRun(run);
        } else if (m_bits.Need(kExtensionBits) && m_bits.Peek(kExtensionBits) == kUncompressedMode) {
            m_bits.Drop(kExtensionBits);
            if (!DecodeUncompressed()) return;
        } else {
            EndDamagedRun();
            return;
        }
    }
}

// ITU-T T.4, table 5: zeros and a 1 stand for as many white pixels and a black one; from five zeros on there
// is no black pixel, and from six on, less six pixels, the mode ends and the next bit is the colour to go on
// with. False when the data don't go on.
bool CCCITTFaxDecodeFilter::DecodeUncompressed() {
    const auto addPixels = [this](int count, bool isBlack) {
        if (count == 0) return;
        if (IsBlack() != isBlack && m_column < m_parameters.Columns) ChangeColor(std::max(m_column, 0));
        AddRun(count);
        if (m_column < m_parameters.Columns) ChangeColor(m_column); // the colour stays until a pixel differs
    };
    while (true) {
        const int zeros = m_bits.CountZeros();
        if (zeros == CFaxBitReader::kEndOfLineZeros || zeros == m_bits.GetCount()) return false;
        m_bits.Drop(zeros + 1);
        if (zeros <= 5) {
            addPixels(zeros, false);
            if (zeros < 5) addPixels(1, true);
        } else {
            addPixels(zeros - 6, false);
            if (!m_bits.Need(1)) return false;
            const bool isBlack = m_bits.Peek(1) == 1;
            m_bits.Drop(1);
            if (m_column < m_parameters.Columns && IsBlack() != isBlack) ChangeColor(std::max(m_column, 0));
            return true;
        }
    }
}

// Where no run begins. An EOL or the end of the data merely ends the row.
void CCCITTFaxDecodeFilter::EndDamagedRun() {
    if (!m_bits.Need(kExtensionBits) || m_bits.IsAtEndOfLine()) return;
    if (m_damagedRows++ == m_parameters.DamagedRowsBeforeError) {
        SetFailed();
        ReportError(m_context, m_bits.Peek(9) == 1 ? BSE_ERROR_CCITT_1DEXT : BSE_ERROR_CCITT_HUF1D);
    }
    m_bits.SkipToEndOfLine();
    m_column = std::max(m_column, 0);
}

// Where no mode of two-dimensional coding begins.
void CCCITTFaxDecodeFilter::EndDamagedRow() {
    if (!m_bits.Need(kExtensionBits) || m_bits.IsAtEndOfLine()) return;
    SetFailed();
    ReportError(m_context,
                m_bits.Peek(common::kFaxModeBits) == 1 ? BSE_ERROR_CCITT_2DEXT : BSE_ERROR_CCITT_HUF2D);
    m_bits.SkipToEndOfLine();
    m_column = std::max(m_column, 0);
}

// ITU-T T.4, 4.2. `next` is the place of b1 in the reference line: the first change behind the column to the
// colour that the present one isn't, which therefore is odd or even as the number of changes so far.
void CCCITTFaxDecodeFilter::DecodeTwoDimensional() {
    const std::int32_t columns = m_parameters.Columns;
    const std::int32_t* reference = m_reference.Get();
    std::size_t next = 0;
    const auto moveOn = [&](std::int32_t column) {
        while (reference[next] <= column && reference[next] < columns) next += 2;
    };
    std::int32_t column = -1;
    while (column < columns) {
        const common::FaxModeEntry entry = common::kFaxModes[m_bits.Peek(common::kFaxModeBits)];
        if (entry.length == 0 || entry.length > m_bits.GetCount()) {
            if (m_bits.GetCount() < common::kFaxModeBits && m_bits.Fetch()) continue;
            EndDamagedRow();
            return;
        }
        if (entry.mode == common::FaxMode::Vertical) {
            const std::int32_t change = reference[next] + entry.offset;
            if (change < std::max(column, 0)) {
                EndDamagedRow();
                return;
            }
            m_bits.Drop(entry.length);
            AddRun(change - std::max(column, 0));
            column = change;
            next = entry.offset < 0 && next > 0 ? next - 1 : next + 1;
            moveOn(column);
        } else if (entry.mode == common::FaxMode::Pass) {
            m_bits.Drop(entry.length);
            column = m_column = reference[next + 1];
            next += 2;
        } else {
            m_bits.Drop(entry.length);
            const bool isBlack = IsBlack();
            for (const bool color : {isBlack, !isBlack}) {
                const std::int64_t run = ReadRun(m_bits, color);
                if (run < 0) {
                    EndDamagedRun();
                    return;
                }
                AddRun(run);
            }
            if (m_column > std::max(column, 0)) column = m_column;
            moveOn(column);
        }
    }
}

void CCCITTFaxDecodeFilter::WriteRow(unsigned char* to) const {
    std::memset(to, 0, m_rowSize);
    const std::int32_t* changes = m_changes.Get();
    for (std::size_t i = 0; i < m_changeCount; i += 2) BlackenRun(to, changes[i], changes[i + 1]);
    if (m_parameters.BlackIs1) return;
    for (std::uint64_t i = 0; i < m_rowSize; ++i) to[i] = static_cast<unsigned char>(~to[i]);
    if (const int used = m_parameters.Columns % 8; used > 0)
        to[m_rowSize - 1] &= static_cast<unsigned char>(0xFF00 >> used);
}

} // namespace BSE
