// PackBits, TIFF's compression 32773 (TIFF 6.0, section 9). CRunLengthDecodeFilter decodes it.
#pragma once

#include "base/filters/rows.h"

namespace TIFF {

// Packs each row by itself, as TIFF demands.
class CPackBitsEncodeFilter final : public BSE::CRowEncodeFilter {
public:
    CPackBitsEncodeFilter(BSE::CByteStreamPtr target, std::uint64_t rowSize)
        : CRowEncodeFilter(std::move(target), nullptr) {
        m_rowSize = rowSize;
    }
    ~CPackBitsEncodeFilter() override { Close(); }

protected:
    bool EncodeRow(const unsigned char* row) override;
    bool EndImage() override { return true; }
};

} // namespace TIFF
