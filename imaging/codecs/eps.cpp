// Encapsulated PostScript, which can only be written: one image in hexadecimal digits.
#include "base/product.h"
#include "imaging/codecs/formats.h"

#include <algorithm>

namespace PDF {
namespace {

// Makes lines of 80 digits.
constexpr int kBytesPerLine = 40;
constexpr double kPointsPerInch = 72;

// OnStartImage writes the program that draws the image, the rows follow as its data, and
// OnEndImage adds the mark that ends hexadecimal data.
class CCodecEPS final : public CCodec {
public:
    using CCodec::CCodec;

    [[nodiscard]] std::string_view GetName() const override { return "EPS"; }

private:
    bool OnStartImage() override;
    bool OnWriteRow(const unsigned char* row) override;
    bool OnEndImage() override { return m_output->WriteString(">"); }

    // Counts on across rows, so line breaks don't depend on the width of the image.
    int m_bytesInLine = 0;
};

// In points, at least one. An image without a resolution has one point a pixel.
int GetSize(std::uint32_t pixels, double resolution) {
    // 300 pixels at 150 an inch are 300 * 72 / 150 = 144 points.
    const double points = resolution > 0 ? pixels * kPointsPerInch / resolution : pixels;
    return static_cast<int>(std::clamp(points + 0.5, 1.0, 1e9));
}

bool CCodecEPS::OnStartImage() {
    std::string_view colorSpace;
    switch (image.colorModel) {
    case eCodecGray:
        colorSpace = "DeviceGray";
        break;
    case eCodecRGB:
        colorSpace = "DeviceRGB";
        break;
    case eCodecCMYK:
        colorSpace = "DeviceCMYK";
        break;
    // Palettes and alpha are refused, not converted.
    default:
        return false;
    }
    const std::uint32_t bits = image.bitsPerComponent;
    // The depths that the image operator of PostScript knows; 16 bits are not among them.
    if (bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 12) return false;
    const int width = GetSize(image.width, image.resolutionX),
              height = GetSize(image.height, image.resolutionY);
    m_bytesInLine = 0;
    m_output->Printf("%%!PS-Adobe-3.0 EPSF-3.0\n%%%%Creator: %s\n%%%%BoundingBox: 0 0 %d %d\n",
                     KALVEX_WEB_ADDRESS, width, height);
    m_output->Printf("/%s setcolorspace\n%d %d scale\n", colorSpace, width, height);
    m_output->Printf("<<\n/ImageType 1\n/Width %d\n/Height %d\n/BitsPerComponent %d\n", image.width,
                     image.height, bits);
    // Maps the unit square, which the scale above stretches to the bounding box, to pixels. The
    // negative height turns the image over: the top edge, y = 1, gives -height + height = 0, the
    // first row.
    m_output->Printf("/ImageMatrix [%d 0 0 -%d 0 %d]\n/Decode [", image.width, image.height, image.height);
    // One range for each component, so CMYK gets four.
    for (std::uint32_t i = 0; i < image.components; ++i) m_output->WriteString(" 0 1");
    return m_output->WriteString("]\n/DataSource currentfile /ASCIIHexDecode filter\n>>\nimage\n");
}

bool CCodecEPS::OnWriteRow(const unsigned char* row) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    for (std::uint64_t i = 0; i < GetRowSize(); ++i) {
        m_output->WriteByte(static_cast<unsigned char>(digits[row[i] >> 4]));
        m_output->WriteByte(static_cast<unsigned char>(digits[row[i] & 15]));
        if (++m_bytesInLine < kBytesPerLine) continue;
        // The filter ignores white space, so a break may fall between two bytes anywhere.
        m_output->WriteByte('\n');
        m_bytesInLine = 0;
    }
    return !m_output->HasFailed();
}

} // namespace

CCodecPtr CreateEPSCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecEPS>(context);
}

} // namespace PDF
