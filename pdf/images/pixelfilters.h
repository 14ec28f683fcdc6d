// Converts the samples of images as streams of rows, so that a picture needn't be held whole.
#pragma once

#include "base/filters/rows.h"
#include "pdf/color/colorspace.h"

#include <vector>

namespace PDF {

// How packed samples are to be read. Rows start on a new byte, the first sample in the highest bits.
struct CImageFormat {
    const CColorSpace* colorSpace = nullptr;
    int bitsPerComponent = 0;
    int width = 0;
    int height = 0;

    [[nodiscard]] int GetNComponents() const { return colorSpace ? colorSpace->GetNComponents() : 0; }
    // 0 when the numbers make no image.
    [[nodiscard]] std::uint64_t GetRowSize() const;
};

// Reads the rows of an image, and hands out as many: whole ones, or none.
class CPixelFilter : public BSE::CSampleStream {
protected:
    // Rows of the same number and width; a subclass that has others sets m_rowSize and m_height.
    CPixelFilter(BSE::CByteStreamPtr source, const CImageFormat& format, int components, int bits = 8);
    [[nodiscard]] int GetRow() const { return static_cast<int>(CSampleStream::GetRow()); }

    // One byte for each sample: scaled to the whole range, but for indexes.
    bool ReadSamples(unsigned char* to);
    // The next row as it is stored; null when it is missing.
    const unsigned char* ReadPackedRow();

    const CImageFormat m_format;

private:
    std::vector<unsigned char> m_packed;
};

// Samples of 1, 2 or 4 bits, each multiplied by `scale`, into a byte each.
void UnpackSamples(const unsigned char* from, unsigned char* to, std::size_t count, int bits, int scale);

class CConvertTo8BPCFilter final : public CPixelFilter {
public:
    CConvertTo8BPCFilter(BSE::CByteStreamPtr source, const CImageFormat& format);

private:
    bool ReadRow(unsigned char* to) override { return ReadSamples(to); }
};

// To gray, RGB or CMYK, from samples of up to 8 bits.
class CConvertColorFilter final : public CPixelFilter {
public:
    CConvertColorFilter(BSE::CByteStreamPtr source, const CImageFormat& format, TPixelFormat target);

private:
    bool ReadRow(unsigned char* to) override;

    TPixelFormat m_target;
    std::vector<unsigned char> m_samples;
};

} // namespace PDF
