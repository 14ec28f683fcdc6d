/*
 * Reduces rows of various colour models and depths to 8 bit samples without palette or alpha. The
 * constructor copies the image description and settles the target model; Convert then picks the
 * path for each row: palette lookup, no work, or expansion with an optional blend onto white.
 * Results share one buffer, so a row has to be used up before the next is converted.
 */
#include "imaging/codecs/flattener.h"

#include "base/filters/rows.h"

#include <algorithm>

namespace PDF {
namespace {

TCodecColorModel Simplify(TCodecColorModel model) {
    switch (model) {
    case eCodecGrayAlpha:
        return eCodecGray;
    case eCodecPalette:
    case eCodecRGBAlpha:
        return eCodecRGB;
    case eCodecCMYKAlpha:
        return eCodecCMYK;
    default:
        return model;
    }
}

} // namespace

// Deep samples lose their low bits; shallow ones are stretched so that the largest becomes 255,
// such as 2 of 2 bits to 170. Needs at least 1 bit, or it divides by 0.
unsigned char ToByte(std::uint32_t sample, std::uint32_t bits) {
    return static_cast<unsigned char>(bits > 8 ? sample >> (bits - 8) : sample * 255 / ((1u << bits) - 1));
}

CFlattener::CFlattener(const CCodecImage& image)
    : m_image(image), m_model(Simplify(image.colorModel)),
      m_colors(m_model == eCodecUnknown ? image.components : GetComponentCount(m_model)) {
    // The transparent entry turns white in the copy of the palette, not in the caller's image. A
    // negative index means there is none.
    const auto start = static_cast<std::size_t>(std::max(image.transparentIndex, 0)) * 3;
    if (image.transparentIndex >= 0 && start + 3 <= image.palette.size())
        std::fill_n(&m_image.palette[start], 3, 255);
}

const unsigned char* CFlattener::Convert(const unsigned char* row) {
    if (m_image.colorModel == eCodecPalette) {
        ExpandPalette(row);
        return m_row.data();
    }
    // Returns the caller's own row here, so the result lives no longer than that.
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
    // In CMYK white is no ink.
    const unsigned white = m_model == eCodecCMYK ? 0 : 255;
    const unsigned char* from = m_row.data();
    // Works in place: a pixel writes one byte less than it reads, so the output can't overtake the
    // input.
    unsigned char* to = m_row.data();
    for (std::size_t x = 0; x < m_image.width; ++x, ++from) {
        const unsigned alpha = from[m_colors], background = (255 - alpha) * white;
        for (std::uint32_t i = 0; i < m_colors; ++i, ++from) {
            // Gray 100 with an alpha of 128 gives (100 * 128 + 127 * 255) / 255 = 177. Associated
            // colours aren't multiplied again; if one is larger than its alpha the sum can pass
            // 255, hence the limit below.
            const unsigned color = m_image.isAlphaAssociated ? *from * 255u : *from * alpha;
            *to++ = static_cast<unsigned char>(std::min((color + background) / 255, 255u));
        }
    }
}

} // namespace PDF
