// Converts the samples of images as streams of rows, so that no picture is ever held whole.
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

// Hands out as many rows as the image has. Where one is missing, the stream fails and ends.
class CPixelFilter : public BSE::CRowDecodeFilter {
public:
    bool Rewind() override;

protected:
    CPixelFilter(BSE::CByteStreamPtr source, const CImageFormat& format, int components);
    virtual bool ConvertRow(unsigned char* to) = 0;
    // One byte for each sample: scaled to the whole range, but for indexes.
    bool ReadSamples(unsigned char* to);

    const CImageFormat m_format;

private:
    bool DecodeRow(unsigned char* to) final;

    std::vector<unsigned char> m_packed;
    int m_row = 0;
};

class CConvertTo8BPCFilter final : public CPixelFilter {
public:
    CConvertTo8BPCFilter(BSE::CByteStreamPtr source, const CImageFormat& format);

private:
    bool ConvertRow(unsigned char* to) override { return ReadSamples(to); }
};

// To gray, RGB or CMYK, from samples of up to 8 bits.
class CConvertColorFilter final : public CPixelFilter {
public:
    CConvertColorFilter(BSE::CByteStreamPtr source, const CImageFormat& format, TPixelFormat target);

private:
    bool ConvertRow(unsigned char* to) override;

    TPixelFormat m_target;
    std::vector<unsigned char> m_samples;
};

} // namespace PDF
