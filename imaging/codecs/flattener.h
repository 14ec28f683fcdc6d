#pragma once

#include "imaging/codec.h"

namespace PDF {

// Turns rows into what every format can hold: 8 bits, without palette and alpha. What is transparent lies on
// white.
class CFlattener {
public:
    explicit CFlattener(const CCodecImage& image);

    // Gray, RGB or CMYK; YCbCr and Lab stay as they are.
    [[nodiscard]] TCodecColorModel GetColorModel() const { return m_model; }
    [[nodiscard]] std::uint32_t GetComponents() const { return m_colors; }
    // Valid until the next call.
    [[nodiscard]] const unsigned char* Convert(const unsigned char* row);

private:
    void ExpandPalette(const unsigned char* row);
    void ExpandSamples(const unsigned char* row);
    void DropAlpha();

    CCodecImage m_image;
    TCodecColorModel m_model;
    std::uint32_t m_colors; // without alpha
    std::vector<unsigned char> m_row;
};

// A sample of up to 16 bits in 8.
[[nodiscard]] unsigned char ToByte(std::uint32_t sample, std::uint32_t bits);

} // namespace PDF
