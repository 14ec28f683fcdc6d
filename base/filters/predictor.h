#pragma once

#include "base/streams/filter.h"

#include <cstdint>
#include <vector>

namespace BSE {

// As DecodeParms gives them: numbers from a file.
struct CPredictorParameters {
    std::int32_t Predictor = 1; // 2 is TIFF's, 10 to 15 are PNG's
    std::int32_t Colors = 1;
    std::int32_t Columns = 1;
    std::int32_t BitsPerComponent = 8;
};

// Undoes the predictors that PDF allows after Flate and LZW data (ISO 32000-1, 7.4.4.4). Parameters that
// can't be right, and rows beyond any real image, give an empty stream and a trace line. A last row that is
// cut short is filled up.
class CPredictionDecodeFilter final : public CBufferedDecodeFilter {
public:
    explicit CPredictionDecodeFilter(CByteStreamPtr source, const CPredictorParameters& parameters = {});

    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;

private:
    [[nodiscard]] bool IsPng() const { return m_parameters.Predictor >= 10; }
    [[nodiscard]] std::uint64_t ComputeRowSize() const;
    bool DecodeRow();

    CPredictorParameters m_parameters;
    std::uint64_t m_rowSize;
    std::vector<unsigned char> m_row;
    std::vector<unsigned char> m_previous;
    std::uint64_t m_next = 0; // the first byte of the row that wasn't handed out yet
};

} // namespace BSE
