/*
 * Reads JPEG 2000 images, whether in a file format or as bare codestreams, and writes them as JPX
 * or JP2. OnReadImage takes the description from the decoder and derives the colour model from
 * colour space and component count, unless a palette overrides it. OnStartImage goes the other way
 * and refuses images it has no colour space for, after which rows go to the encoder unchanged.
 * GetEncodedData passes on the input itself, without decoding it.
 */
#include "base/filters/jpx.h"
#include "base/streams/window.h"
#include "imaging/codecs/formats.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::array<unsigned char, 12> kFileSignature = {0,   0,   0,    12,   'j',  'P',
                                                          ' ', ' ', 0x0D, 0x0A, 0x87, 0x0A};
constexpr std::array<unsigned char, 2> kCodestreamSignature = {0xFF, 0x4F};

class CCodecJPEG2000 final : public CCodec {
public:
    CCodecJPEG2000(BSE::IErrorContext* context, bool isJPX) : CCodec(context), m_isJPX(isJPX) {}

    [[nodiscard]] std::string_view GetName() const override { return "JPEG2000"; }
    // The whole file.
    [[nodiscard]] BSE::CByteStreamPtr GetEncodedData() override;

private:
    bool OnOpenRead() override;
    BSE::CByteStreamPtr OnReadImage(std::uint32_t) override;
    bool OnStartImage() override;
    bool OnWriteRow(const unsigned char* row) override { return m_encoder->WriteAll(row, GetRowSize()); }
    bool OnEndImage() override { return m_encoder->Finish(); }
    void OnClose() override { m_encoder.Reset(); }

    // Matters for writing alone; both kinds of codec read the same files.
    bool m_isJPX;
    BSE::CObjectPtr<BSE::CJPXEncodeFilter> m_encoder;
};

// The colour space decides where it tells enough, otherwise the number of components does: 3 give
// RGB, 4 give RGB with alpha. The ICC case has to come before the table, or four inks under a
// profile would pass for RGB with alpha.
TCodecColorModel GetColorModel(const BSE::CJPXParameters& parameters) {
    const std::uint32_t components = parameters.Components;
    if (parameters.ColorSpace == BSE::JPXColorSpace::Lab) return eCodecUnknown; // in ranges of its own
    if (parameters.ColorSpace == BSE::JPXColorSpace::CMYK)
        return components == 4 ? eCodecCMYK : components == 5 ? eCodecCMYKAlpha : eCodecUnknown;
    if (parameters.ColorSpace == BSE::JPXColorSpace::ICC && components == 4 && !parameters.HasOpacity)
        return eCodecCMYK;
    // Codestreams without a file around them don't name their colours.
    constexpr TCodecColorModel models[] = {eCodecGray, eCodecGrayAlpha, eCodecRGB, eCodecRGBAlpha};
    // The table starts at one component, so 2 picks models[1], gray with alpha. None, or more than
    // four, give an unknown model.
    return components >= 1 && components <= std::size(models) ? models[components - 1] : eCodecUnknown;
}

bool CCodecJPEG2000::OnOpenRead() {
    std::array<unsigned char, kFileSignature.size()> start{};
    // The count read needn't be tested: the array starts out as zeros, so what a short file lacks
    // stays 0 and matches neither signature. A codestream is known by its first two bytes.
    m_input->ReadAll(start.data(), start.size());
    return start == kFileSignature ||
           std::equal(kCodestreamSignature.begin(), kCodestreamSignature.end(), start.begin());
}

BSE::CByteStreamPtr CCodecJPEG2000::OnReadImage(std::uint32_t) {
    BSE::CJPXParameters parameters;
    // The decoder has to start at the signature, which OnOpenRead has consumed.
    if (!m_input->Rewind()) return nullptr;
    auto decoder = BSE::MakeObject<BSE::CJPXDecodeFilter>(m_input, &parameters, m_context);
    if (!decoder->IsValid()) return nullptr;
    image.width = parameters.Width;
    image.height = parameters.Height;
    image.components = parameters.Components;
    image.bitsPerComponent = parameters.BitsPerComponent;
    image.resolutionX = parameters.XResolution;
    image.resolutionY = parameters.YResolution;
    image.colorModel = GetColorModel(parameters);
    image.isAlphaAssociated = parameters.IsOpacityPremultiplied;
    image.compression = eComprJPEG2000;
    const std::uint32_t channels = parameters.PaletteChannels;
    // With a single component the samples are indexes into the palette, so the model derived above
    // gives way.
    if (parameters.PaletteEntries > 0 && channels > 0 && image.components == 1) {
        // One channel is gray; what follows the third is opacity.
        image.colorModel = eCodecPalette;
        // Each entry takes `channels` values. With 4 channels entry 2 starts at i = 8 and gives
        // values 8, 9 and 10; with 1 channel it starts at i = 2, and that value goes in three
        // times.
        for (std::size_t i = 0; i < parameters.Palette.size(); i += channels)
            for (std::size_t color = 0; color < 3; ++color)
                image.palette.push_back(parameters.Palette[i + (channels < 3 ? 0 : color)]);
    }
    return decoder;
}

BSE::CByteStreamPtr CCodecJPEG2000::GetEncodedData() {
    // Null unless a file is open for reading.
    return m_input ? BSE::MakeObject<BSE::CEmbeddedStream>(m_input, 0, 0) : nullptr;
}

bool CCodecJPEG2000::OnStartImage() {
    // Nothing below could tell the encoder that the colours are already multiplied by alpha, so
    // such images are refused.
    if (image.isAlphaAssociated) return false;
    BSE::CJPXParameters parameters;
    switch (image.colorModel) {
    // Gray leaves the colour space of the parameters at its default.
    case eCodecGray:
    case eCodecGrayAlpha:
        break;
    case eCodecPalette:
        parameters.Palette = image.palette;
        // One entry for each value that an index can have: 8 bits give 256.
        parameters.PaletteEntries = 1u << image.bitsPerComponent;
        parameters.PaletteChannels = 3;
        // The palette's entries are RGB, so the colour space is the same as for RGB rows.
        [[fallthrough]];
    case eCodecRGB:
    case eCodecRGBAlpha:
        parameters.ColorSpace = BSE::JPXColorSpace::RGB;
        break;
    case eCodecYCbCr:
        parameters.ColorSpace = BSE::JPXColorSpace::YCC;
        break;
    case eCodecCMYK:
        parameters.ColorSpace = BSE::JPXColorSpace::CMYK;
        break;
    default:
        return false;
    }
    parameters.Width = image.width;
    parameters.Height = image.height;
    parameters.Components = image.components;
    parameters.BitsPerComponent = image.bitsPerComponent;
    parameters.XResolution = image.resolutionX;
    parameters.YResolution = image.resolutionY;
    parameters.Quality = image.quality;
    // Indexes bear no loss, and JP2 doesn't know CMYK.
    if (image.colorModel == eCodecPalette) parameters.Quality = 100;
    // A codec from CreateJP2Codec thus leaves plain JP2 for CMYK images and keeps to it for the
    // others.
    parameters.IsPlainJP2 = !m_isJPX && image.colorModel != eCodecCMYK;
    m_encoder = BSE::MakeObject<BSE::CJPXEncodeFilter>(m_output, parameters, m_context);
    return m_encoder->IsValid();
}

} // namespace

CCodecPtr CreateJPXCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecJPEG2000>(context, true);
}

CCodecPtr CreateJP2Codec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecJPEG2000>(context, false);
}

} // namespace PDF
