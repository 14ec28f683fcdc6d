// Bitonal images coded after ITU-T T.4 (Group 3) and T.6 (Group 4): the PDF filter CCITTFaxDecode
// (ISO 32000-1, 7.4.6) and TIFF's compressions 2, 3 and 4.
#pragma once

#include "base/filters/rows.h"

#include <cstdint>
#include <vector>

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

// Decodes what it can: a damaged row keeps its good part and ends white. K of 1100 and more, with which some
// writers mark data without a tag bit behind the first row, may leave Columns 0: the first row tells.
class CCCITTFaxDecodeFilter final : public CRowDecodeFilter {
public:
    // `parameters` may be null, and receives what is really used.
    CCCITTFaxDecodeFilter(CByteStreamPtr source, CCCITTFaxParameters* parameters, IErrorContext* context);

    [[nodiscard]] bool IsValid() const override { return m_rowSize > 0 && CRowDecodeFilter::IsValid(); }
    [[nodiscard]] std::int64_t GetLength() override;
    bool Rewind() override;
    bool SkipToEnd() override;

protected:
    bool DecodeRow(unsigned char* to) override;

private:
    enum class RowEnd { Complete, EndOfRow, EndOfData };

    void Normalise();
    void StartImage();
    std::int32_t DetectColumns();

    bool Fetch();
    template <typename Table>
    auto Look(const Table& table) -> const typename Table::value_type&;
    std::uint32_t Peek(int count);
    bool Drop(int count);
    void AlignToByte();

    bool FindRow();
    bool TakeEndOfLine();
    void SkipEndOfBlock(int expected);
    bool SkipToNextEndOfLine();
    RowEnd DecodeOneDimensional();
    RowEnd DecodeTwoDimensional();
    RowEnd DecodeExtension();
    RowEnd DecodeUncompressed(bool& isBlack);
    std::int32_t DecodeRun(bool isBlack);
    bool IsDamageReported();
    void WriteRow(unsigned char* to) const;
    bool SetChange(std::int64_t position);

    CCCITTFaxParameters m_parameters;
    std::uint64_t m_bits = 0; // from the top
    int m_bitCount = 0;
    bool m_mayReadAhead = false;
    std::vector<std::int32_t> m_reference; // the columns where the colour changes, then the width, repeated
    std::vector<std::int32_t> m_changes;   // of the present row
    std::size_t m_changeCount = 0;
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
    void PutRun(std::int32_t length, bool isBlack);
    void PutEndOfLine(bool isNextOneDimensional);
    void Align();
    void FindChanges(const unsigned char* row);
    void EncodeOneDimensional();
    void EncodeTwoDimensional();

    CCCITTFaxParameters m_parameters;
    std::uint64_t m_bits = 0;
    int m_bitCount = 0;
    std::vector<std::int32_t> m_reference; // as in the decoder
    std::vector<std::int32_t> m_changes;
    std::int64_t m_rowCount = 0;
};

} // namespace BSE
