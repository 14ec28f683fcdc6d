/*
 * Reads JPEG files into rows of 8-bit samples and writes images as JPEG, through the DCT filters.
 * Reading describes the image from the decoder's parameters and marks it as JPEG, which
 * GetEncodedData requires before it hands out a copy of the coded data. Writing sends each row
 * through a CFlattener, whose colour model and component count, rather than the image's own, set
 * up the encoder. CMYK samples are inverted in both directions: on reading if the file has an
 * Adobe marker, and on writing in every case, with the marker set.
 */
#include "base/filters/dct.h"
#include "base/filters/invert.h"
#include "base/streams/memory.h"
#include "imaging/codecs/flattener.h"
#include "imaging/codecs/formats.h"
#include "imaging/tiff/jpegdata.h"

#include <algorithm>
#include <optional>

namespace PDF {
namespace {

class CCodecJPEG final : public CCodec {
public:
    using CCodec::CCodec;

    [[nodiscard]] std::string_view GetName() const override { return "JPEG"; }
    [[nodiscard]] BSE::CByteStreamPtr GetEncodedData() override;

private:
    // These two bytes are the marker that starts a JPEG image. The && also fixes the order of the
    // two reads.
    bool OnOpenRead() override { return m_input->ReadByte() == 0xFF && m_input->ReadByte() == 0xD8; }
    BSE::CByteStreamPtr OnReadImage(std::uint32_t) override;
    bool OnStartImage() override;
    bool OnWriteRow(const unsigned char* row) override;
    bool OnEndImage() override;
    void OnClose() override;

    BSE::CObjectPtr<BSE::CDCTEncodeFilter> m_encoder;
    std::optional<CFlattener> m_flattener;
    std::vector<unsigned char> m_row; // inverted
};

BSE::CByteStreamPtr CCodecJPEG::OnReadImage(std::uint32_t) {
    BSE::CDCTParameters parameters;
    // OnOpenRead has consumed the start marker, which the decoder needs to see again.
    if (!m_input->Rewind()) return nullptr;
    const auto decoder = BSE::MakeObject<BSE::CDCTDecodeFilter>(m_input, &parameters, m_context);
    if (!decoder->IsValid()) return nullptr;
    image.width = parameters.Width;
    image.height = parameters.Height;
    image.components = parameters.Components;
    image.bitsPerComponent = 8;
    image.resolutionX = parameters.XResolution;
    image.resolutionY = parameters.YResolution;
    // Negative values become 0, as the conversion to unsigned would turn -1 into 4294967295.
    image.colorTransform = static_cast<std::uint32_t>(std::max(parameters.ColorTransform, 0));
    image.compression = eComprJPEG;
    switch (parameters.ColorSpace) {
    case BSE::DCTColorSpace::Gray:
        image.colorModel = eCodecGray;
        return decoder;
    case BSE::DCTColorSpace::RGB:
        image.colorModel = eCodecRGB;
        return decoder;
    case BSE::DCTColorSpace::CMYK:
        image.colorModel = eCodecCMYK;
        // Kept in the description because the coded data still hold the complements, while the
        // rows returned here don't.
        image.isCMYKInverted = parameters.HasAdobeMarker;
        if (image.isCMYKInverted) return BSE::MakeObject<BSE::CInvertDecodeFilter>(decoder);
        return decoder;
    default:
        image.colorModel = eCodecUnknown;
        return decoder;
    }
}

// Some readers of PDF files show only the first scan of several.
BSE::CByteStreamPtr CCodecJPEG::GetEncodedData() {
    if (!m_input || image.compression != eComprJPEG) return nullptr;
    const auto copy = BSE::MakeObject<BSE::CMemoryStream>();
    const auto output = BSE::MakeObject<BSE::CBufferedOutputStream>(copy);
    const auto layout = TIFF::CopyJPEG(m_input, *output);
    // The output is buffered, so it has to be finished before the copy goes back to its start;
    // otherwise the last bytes could be missing.
    if (!layout || layout->scans != 1 || !output->Finish() || !copy->Rewind()) return nullptr;
    return copy;
}

bool CCodecJPEG::OnStartImage() {
    // Made anew for each image and before the parameters, which depend on what it turns the rows
    // into.
    m_flattener.emplace(image);
    BSE::CDCTParameters parameters;
    switch (m_flattener->GetColorModel()) {
    case eCodecGray:
        parameters.ColorSpace = BSE::DCTColorSpace::Gray;
        break;
    case eCodecRGB:
        parameters.ColorSpace = BSE::DCTColorSpace::RGB;
        parameters.ColorTransform = 1;
        break;
    case eCodecYCbCr:
        parameters.ColorSpace = BSE::DCTColorSpace::YCbCr;
        break;
    case eCodecCMYK:
        parameters.ColorSpace = BSE::DCTColorSpace::CMYK;
        parameters.HasAdobeMarker = true;
        break;
    default:
        return false;
    }
    parameters.Width = image.width;
    parameters.Height = image.height;
    parameters.Components = m_flattener->GetComponents();
    parameters.XResolution = image.resolutionX;
    parameters.YResolution = image.resolutionY;
    parameters.Quality = image.quality;
    // One byte for each sample. The width is widened first, so that the product is computed as
    // size_t. OnWriteRow uses this size as the row length for all colour models, though only CMYK
    // rows are copied here.
    m_row.resize(std::size_t{image.width} * parameters.Components);
    m_encoder = BSE::MakeObject<BSE::CDCTEncodeFilter>(m_output, parameters, m_context);
    return m_encoder->IsValid();
}

// Files of CMYK images hold complements; their Adobe marker tells it.
bool CCodecJPEG::OnWriteRow(const unsigned char* row) {
    row = m_flattener->Convert(row);
    if (m_flattener->GetColorModel() != eCodecCMYK) return m_encoder->WriteAll(row, m_row.size());
    // The complements need a buffer of their own, since the converted row is read-only. A sample
    // of 10 is written as 245.
    BSE::InvertSamples(row, m_row.data(), m_row.size());
    return m_encoder->WriteAll(m_row.data(), m_row.size());
}

bool CCodecJPEG::OnEndImage() {
    return m_encoder->Finish();
}

// The filter and the flattener belong to one file; OnStartImage makes both again.
void CCodecJPEG::OnClose() {
    m_encoder.Reset();
    m_flattener.reset();
}

} // namespace

CCodecPtr CreateJPEGCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecJPEG>(context);
}

} // namespace PDF
