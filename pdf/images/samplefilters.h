// What the samples of an image go through before anything else can be done to them.
#pragma once

#include "pdf/images/pixelfilters.h"

#include <array>
#include <vector>

namespace PDF {

// The rows of an image as they are, or with every bit inverted.
class CStoredRowsFilter final : public CPixelFilter {
public:
    CStoredRowsFilter(BSE::CByteStreamPtr source, const CImageFormat& format, bool isInverted);

private:
    bool ReadRow(unsigned char* to) override;

    bool m_isInverted;
};

// Applies a Decode array (ISO 32000-1, 8.9.5.2): samples of 8 bits that mean the same without it.
class CDecodeArrayFilter final : public CPixelFilter {
public:
    CDecodeArrayFilter(BSE::CByteStreamPtr source, const CImageFormat& format, const CObjectPtr& decode);

private:
    bool ReadRow(unsigned char* to) override;

    std::vector<std::array<unsigned char, 256>> m_tables; // one a component
};

// From indexes of up to 8 bits to colours: 256 of them, with as many bytes as a pixel shall have.
class CConvertToBaseCSFilter final : public CPixelFilter {
public:
    CConvertToBaseCSFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                           std::vector<unsigned char> colors);

private:
    bool ReadRow(unsigned char* to) override;

    std::vector<unsigned char> m_colors;
    std::vector<unsigned char> m_indexes;
};

} // namespace PDF
