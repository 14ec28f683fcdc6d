// Bitonal images coded after ITU-T T.4 (Group 3) and T.6 (Group 4): the PDF filter CCITTFaxDecode
// (ISO 32000-1, 7.4.6) and TIFF's compressions 2, 3 and 4.
#pragma once

#include "base/filters/faxbitreader.h"
#include "base/filters/rows.h"
#include "common/faxcodes.h"

#include <algorithm>
#include <cstdint>
#include <memory>

namespace BSE {

// As DecodeParms gives them: numbers from a file.
struct CCCITTFaxParameters {
    std::int32_t K = 0; // below 0: two-dimensional; 0: one-dimensional; above: mixed, each row says which
    std::int32_t Columns = 1728;
    std::int32_t Rows = 0; // 0: until the data end
    std::int32_t DamagedRowsBeforeError = 0;
    bool BlackIs1 = false;
    bool EncodedByteAlign = false; // rows begin on a byte boundary
    bool EndOfLine = false;        // an EOL code introduces each row
    bool EndOfBlock = true;        // a special sequence ends the data
    // TIFF's: fill bits behind each row, or before each EOL so that it ends on a byte boundary.
    bool IsRowAligned = false;
    bool IsLowBitFirst = false;
};

// The columns at which a row changes its colour, the first time to black. The width follows, repeated as
// often as the search for b1 and b2 (ITU-T T.4, 4.2) can go beyond the last change.
class CFaxChanges {
public:
    static constexpr std::int32_t kMostColumns = 1 << 24;

    CFaxChanges() = default;
    explicit CFaxChanges(std::int32_t width)
        : m_columns(std::make_unique_for_overwrite<std::int32_t[]>(static_cast<std::size_t>(width) + kSpare)),
          m_width(width) {
        EndAt(0);
    }

    [[nodiscard]] std::int32_t* Get() { return m_columns.get(); }
    [[nodiscard]] const std::int32_t* Get() const { return m_columns.get(); }
    void EndAt(std::size_t count) { std::fill_n(Get() + count, kSpare, m_width); }

private:
    static constexpr std::size_t kSpare = 4;

    std::unique_ptr<std::int32_t[]> m_columns;
    std::int32_t m_width = 0;
};

// Decodes what it can: a damaged row keeps its good part and ends white. K of 1100 and more, with which some
// writers mark data without a tag bit behind the first row, may leave Columns 0: the first row tells.
class CCCITTFaxDecodeFilter final : public CRowDecodeFilter {
public:
    // `parameters` may be null, and receives what is really used.
    CCCITTFaxDecodeFilter(CByteStreamPtr source, CCCITTFaxParameters* parameters, IErrorContext* context);

    [[nodiscard]] std::int64_t GetLength() override;
    bool Rewind() override;
    bool SkipToEnd() override;

protected:
    bool DecodeRow(unsigned char* to) override;

private:
    void StartImage();
    std::int32_t DetectColumns();

    bool FindRow();
    bool IsNextRowOneDimensional();
    void EndBlock();
    void DecodeOneDimensional();
    void DecodeTwoDimensional();
    bool DecodeUncompressed();
    void AddRun(std::int64_t length);
    void ChangeColor(std::int32_t column);
    [[nodiscard]] bool IsBlack() const { return m_changeCount % 2 == 1; } // behind the last change
    void EndDamagedRun();
    void EndDamagedRow();
    void WriteRow(unsigned char* to) const;

    CCCITTFaxParameters m_parameters;
    CFaxBitReader m_bits;
    CFaxChanges m_reference; // of the row above
    CFaxChanges m_changes;
    std::size_t m_changeCount = 0;
    std::int32_t m_column = -1; // up to which the present row is decoded; -1: nothing yet
    int m_endsOfLine = 0;       // EOL codes met since the last row
    std::int64_t m_rowCount = 0;
    std::int64_t m_damagedRows = 0;
};

// The exact counterpart of the decoder.
class CCCITTFaxEncodeFilter final : public CRowEncodeFilter {
public:
    CCCITTFaxEncodeFilter(CByteStreamPtr target, const CCCITTFaxParameters& parameters,
                          IErrorContext* context);
    ~CCCITTFaxEncodeFilter() override { Close(); }

protected:
    bool EncodeRow(const unsigned char* row) override;
    bool EndImage() override;

private:
    void Put(std::uint32_t code, int length);
    void Put(common::FaxCode code) { Put(code.bits, code.length); }
    void PutRun(std::int32_t length, bool isBlack);
    void Align();
    void FindChanges(const unsigned char* row);
    void EncodeOneDimensional();
    void EncodeTwoDimensional();

    CCCITTFaxParameters m_parameters;
    std::uint64_t m_bits = 0; // the lowest m_bitCount ones wait for the rest of their byte
    int m_bitCount = 0;
    CFaxChanges m_reference; // of the row above
    CFaxChanges m_changes;
    std::int64_t m_rowCount = 0;
};

} // namespace BSE
