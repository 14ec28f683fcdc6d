/*
 * Reads GIF images as rows of palette indices and writes palette or gray images of up to 8 bits.
 * Reading hands the work to m_reader, which is opened first and then asked for images by number.
 * Writing puts out header and palette, feeds m_encoder one byte a pixel, lets it finish the image
 * and closes the file with a comment. The palette always has 256 entries, so samples of any
 * accepted depth go out as 8 bits.
 */
#include "base/filters/rows.h"
#include "base/product.h"
#include "base/streams/memory.h"
#include "imaging/codecs/flattener.h"
#include "imaging/codecs/formats.h"
#include "imaging/gif/lzw.h"
#include "imaging/gif/reader.h"

#include <optional>

namespace PDF {
namespace {

// Width and height are 16 bit fields.
constexpr std::uint32_t kLargestSide = 65535;
constexpr std::string_view kCreator = KALVEX_WEB_ADDRESS;
static_assert(kCreator.size() < 256, "has to fit one block");

class CCodecGIF final : public CCodec {
public:
    using CCodec::CCodec;

    [[nodiscard]] std::string_view GetName() const override { return "GIF"; }

private:
    bool OnOpenRead() override;
    BSE::CByteStreamPtr OnReadImage(std::uint32_t number) override;
    bool OnStartImage() override;
    bool WritePalette();
    bool OnWriteRow(const unsigned char* row) override;
    bool OnEndImage() override { return m_encoder->Finish(); }
    bool OnFinishFile() override;
    void OnClose() override;

    GIF::CReader m_reader;
    // Empty until OnStartImage; OnWriteRow and OnEndImage use it without a test.
    std::optional<GIF::CLZWEncoder> m_encoder;
};

bool CCodecGIF::OnOpenRead() {
    const bool isOpen = m_reader.Open(*m_input);
    // The count comes from the reader, so it can be asked for just after Open.
    m_imageCount = m_reader.GetImageCount();
    return isOpen;
}

BSE::CByteStreamPtr CCodecGIF::OnReadImage(std::uint32_t number) {
    if (!m_reader.ReadImage(number)) return nullptr;
    image.width = m_reader.GetWidth();
    image.height = m_reader.GetHeight();
    // Pixels come as one index a byte, whatever the depth in the file.
    image.bitsPerComponent = 8;
    image.components = 1;
    image.colorModel = eCodecPalette;
    image.palette = m_reader.GetPalette();
    image.transparentIndex = m_reader.GetTransparentIndex();
    return BSE::MakeObject<BSE::CMemoryStream>(m_reader.GetPixels());
}

bool CCodecGIF::OnStartImage() {
    // Nothing is converted: other colour models, deeper samples and larger sides are refused
    // before the first byte is written.
    if ((image.colorModel != eCodecPalette && image.colorModel != eCodecGray) || image.bitsPerComponent > 8 ||
        image.width > kLargestSide || image.height > kLargestSide)
        return false;
    const auto width = static_cast<std::uint16_t>(image.width);
    const auto height = static_cast<std::uint16_t>(image.height);
    const bool hasTransparency = image.transparentIndex >= 0 && image.transparentIndex <= 255;
    BSE::CBufferedOutputStream& output = *m_output;
    output.WriteString("GIF89a");
    output.WriteUInt16(width);
    output.WriteUInt16(height);
    output.WriteByte(0xF7); // a palette of 256 entries for all images, with 8 bits a colour
    output.WriteUInt16(0);  // background and shape of the pixels
    if (!WritePalette()) return false;
    // The transparent index goes out together with a flag that says whether it counts; without
    // transparency both are 0. An index above 255 can't be stored in its byte and is treated as
    // none.
    for (const int byte : {0x21, 0xF9, 4, int{hasTransparency}, 0, 0,
                           hasTransparency ? image.transparentIndex : 0, 0, 0x2C, 0, 0, 0, 0})
        output.WriteByte(static_cast<unsigned char>(byte));
    output.WriteUInt16(width);
    output.WriteUInt16(height);
    output.WriteByte(7);
    // Starts after the header is complete, since it writes to the same output.
    m_encoder.emplace(output, 8);
    return !output.HasFailed();
}

bool CCodecGIF::WritePalette() {
    // All 256 entries are written even for images with fewer colours, because the header has
    // announced that many. For gray images entry i is the gray i.
    for (std::uint32_t i = 0; i < 256; ++i) {
        const auto gray = static_cast<unsigned char>(i);
        const auto color = image.colorModel == eCodecPalette ? image.GetPaletteColor(i)
                                                             : std::array<unsigned char, 3>{gray, gray, gray};
        if (!m_output->WriteAll(color.data(), color.size())) return false;
    }
    return true;
}

bool CCodecGIF::OnWriteRow(const unsigned char* row) {
    const std::uint32_t bits = image.bitsPerComponent;
    for (std::uint32_t x = 0; x < image.width; ++x) {
        const std::uint32_t sample = BSE::ReadSample(row, x, bits);
        const bool isIndex = image.colorModel == eCodecPalette;
        // An index has to stay as it is, or it would name another colour. A gray sample is
        // stretched to find its entry: 3 of 4 bits becomes 3 * 255 / 15 = 51.
        if (!m_encoder->Write(isIndex ? static_cast<unsigned char>(sample) : ToByte(sample, bits)))
            return false;
    }
    return true;
}

bool CCodecGIF::OnFinishFile() {
    // The text is preceded by its length in one byte, which is why kCreator has to be shorter than
    // 256. A zero byte ends the comment, and 0x3B has to be the last byte of the file.
    return m_output->WriteString("\x21\xFE") && m_output->WriteByte(kCreator.size()) &&
           m_output->WriteString(kCreator) && m_output->WriteByte(0) && m_output->WriteByte(0x3B);
}

void CCodecGIF::OnClose() {
    // Reader and encoder were set up for the streams of this file, so both are reset before the
    // codec is used for another.
    m_reader = {};
    m_encoder.reset();
}

} // namespace

CCodecPtr CreateGIFCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecGIF>(context);
}

} // namespace PDF
