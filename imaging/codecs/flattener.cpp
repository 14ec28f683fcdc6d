#include "imaging/codecs/flattener.h"

#include "base/filters/rows.h"

#include <algorithm>

namespace PDF {

unsigned char ToByte(std::uint32_t sample, std::uint32_t bits) {
    return static_cast<unsigned char>(bits > 8 ? sample >> (bits - 8) : sample * 255 / ((1u << bits) - 1));
}

CFlattener::CFlattener(const CCodecImage& image)
    : m_image(image), m_model(image.colorModel), m_colors(image.components) {
    switch (image.colorModel) {
    case eCodecPalette:
        m_model = eCodecRGB;
        m_colors = 3;
        if (const std::size_t start = std::size_t{3} * static_cast<std::uint32_t>(image.transparentIndex);
            start + 3 <= image.palette.size())
            std::fill_n(&m_image.palette[start], 3, 255);
        break;
    case eCodecGrayAlpha:
        m_model = eCodecGray;
        m_colors = 1;
        break;
    case eCodecRGBAlpha:
        m_model = eCodecRGB;
        m_colors = 3;
        break;
    case eCodecCMYKAlpha:
        m_model = eCodecCMYK;
        m_colors = 4;
        break;
    default:
        return;
    }
}

const unsigned char* CFlattener::Convert(const unsigned char* row) {
    if (m_image.colorModel == eCodecPalette) {
        ExpandPalette(row);
        return m_row.data();
    }
    if (m_image.bitsPerComponent == 8 && m_colors == m_image.components) return row;
    ExpandSamples(row);
    if (m_colors < m_image.components) DropAlpha();
    return m_row.data();
}

void CFlattener::ExpandPalette(const unsigned char* row) {
    m_row.resize(std::size_t{m_image.width} * 3);
    for (std::size_t x = 0; x < m_image.width; ++x) {
        const std::uint32_t index = BSE::ReadSample(row, x, m_image.bitsPerComponent);
        const auto color = m_image.GetPaletteColor(index);
        std::copy(color.begin(), color.end(), &m_row[x * 3]);
    }
}

void CFlattener::ExpandSamples(const unsigned char* row) {
    m_row.resize(std::size_t{m_image.width} * m_image.components);
    const std::uint32_t bits = m_image.bitsPerComponent;
    for (std::size_t i = 0; i < m_row.size(); ++i) m_row[i] = ToByte(BSE::ReadSample(row, i, bits), bits);
}

void CFlattener::DropAlpha() {
    const unsigned white = m_model == eCodecCMYK ? 0 : 255;
    const unsigned char* from = m_row.data();
    unsigned char* to = m_row.data();
    for (std::size_t x = 0; x < m_image.width; ++x, ++from) {
        const unsigned alpha = from[m_colors], background = (255 - alpha) * white;
        for (std::uint32_t i = 0; i < m_colors; ++i, ++from) {
            const unsigned color = m_image.isAlphaAssociated ? *from * 255u : *from * alpha;
            *to++ = static_cast<unsigned char>(std::min((color + background) / 255, 255u));
        }
    }
}

} // namespace PDF
