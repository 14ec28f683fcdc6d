// PackBits, TIFF's compression 32773 (TIFF 6.0, section 9).
#pragma once

#include "base/filters/rows.h"

namespace TIFF {

class CPackBitsDecodeFilter final : public BSE::CBufferedDecodeFilter {
public:
    explicit CPackBitsDecodeFilter(BSE::CByteStreamPtr source)
        : CBufferedDecodeFilter(std::move(source), nullptr) {}

    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;

private:
    bool StartRun();

    std::uint64_t m_left = 0; // of the current run
    bool m_isRepeat = false;
    unsigned char m_byte = 0;
};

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
