/*
 * Reads and writes the pages of TIFF files. For reading, OnOpenRead opens the document, and
 * OnReadImage selects a page, describes it in the codec's image and returns its samples, through
 * CPageRows where their layout differs from that description. For writing, OnStartImage derives
 * the page's format from the image, first the colours and then the compression, which depends on
 * them; these steps also settle how OnWriteRow converts each row. Both directions keep their state
 * in m_document and m_page, so GetEncodedData and OnTestXRay refer to the page read last.
 */
#include "base/filters/invert.h"
#include "base/filters/rows.h"
#include "imaging/codecs/flattener.h"
#include "imaging/codecs/formats.h"
#include "imaging/codecs/ioca.h"
#include "imaging/codecs/radiograph.h"
#include "imaging/tiff/document.h"

#include <algorithm>
#include <optional>

namespace PDF {
namespace {

using TIFF::kAssociatedAlpha;
using TIFF::kUnassociatedAlpha;
using TIFF::Photometric;

constexpr double kHighestResolution = 4800; // files with more have their tags wrong

// Some schemes are replaced by a related one: JPEG 2000 by JPEG, JBIG2 by Group 4. One-dimensional
// Group 3 goes by the name of Huffman here, and what isn't listed is stored uncompressed.
TIFF::Compression ToTIFF(Compression compression) {
    switch (compression) {
    case eComprJPEG:
    case eComprJPEG2000:
        return TIFF::Compression::JPEG;
    case eComprFlate:
        return TIFF::Compression::OldDeflate;
    case eComprLZW:
    case eComprDefault:
        return TIFF::Compression::LZW;
    case eComprGroup3:
        return TIFF::Compression::Huffman;
    case eComprGroup3_2D:
        return TIFF::Compression::Group3;
    case eComprGroup4:
    case eComprJBIG2:
        return TIFF::Compression::Group4;
    case eComprTIFFJPEG:
        return TIFF::Compression::OldJPEG;
    default:
        return TIFF::Compression::None;
    }
}

// Rows of a page whose samples aren't quite those of a codec: 0 is white, samples without a meaning follow
// the colours, or indexes have alpha.
class CPageRows final : public BSE::CRowDecodeFilter {
public:
    CPageRows(BSE::CByteStreamPtr samples, const TIFF::CImageFormat& format, const CCodecImage& image)
        : CRowDecodeFilter(std::move(samples), nullptr), m_format(format), m_components(image.components),
          m_bits(image.bitsPerComponent) {
        m_rowSize = BSE::ComputeRowSize(image.width, m_components, m_bits);
        m_height = image.height;
        // Holds a row as the file has it, with all its samples, while m_rowSize measures the row
        // that is given out.
        m_samples.resize(BSE::ComputeRowSize(image.width, format.samplesPerPixel, m_bits));
    }

private:
    bool DecodeRow(unsigned char* to) override;

    TIFF::CImageFormat m_format;
    std::uint32_t m_components, m_bits;
    std::vector<unsigned char> m_samples;
};

bool CPageRows::DecodeRow(unsigned char* to) {
    if (m_input->ReadAll(m_samples.data(), m_samples.size()) < m_samples.size()) {
        m_atEnd = true;
        return false;
    }
    const unsigned char* const from = m_samples.data();
    const std::uint64_t step = m_format.samplesPerPixel;
    // An index with alpha becomes four bytes. Both can be read as whole bytes because
    // DescribeColors accepts this case with 8 bits only.
    if (m_format.photometric == Photometric::Palette && m_components > 1) {
        for (std::uint64_t x = 0; x < m_format.width; ++x) {
            to = std::copy_n(m_format.GetPaletteColor(from[x * step]).data(), 3, to);
            *to++ = from[x * step + 1];
        }
        return true;
    }
    const bool isInverted =
        m_format.photometric == Photometric::WhiteIsZero || m_format.photometric == Photometric::Mask;
    // An exclusive or with all bits set swaps black and white: 200 becomes 55 with 8 bits. It
    // applies to the first sample alone, as alpha behind it keeps its meaning.
    const std::uint32_t white = isInverted ? (1u << m_bits) - 1 : 0;
    std::fill_n(to, m_rowSize, 0);
    // Leaves out the samples beyond m_components. With five in the file and four wanted, pixel 2
    // is read from samples 10 to 13 and written to 8 to 11.
    for (std::uint64_t x = 0; x < m_format.width; ++x)
        for (std::uint64_t i = 0; i < m_components; ++i)
            BSE::WriteSample(to, x * m_components + i, m_bits,
                             BSE::ReadSample(from, x * step + i, m_bits) ^ (i == 0 ? white : 0));
    return true;
}

class CCodecTIFF final : public CCodec {
public:
    using CCodec::CCodec;

    [[nodiscard]] std::string_view GetName() const override { return "TIFF"; }
    [[nodiscard]] BSE::CByteStreamPtr GetEncodedData() override;

private:
    bool OnOpenRead() override;
    BSE::CByteStreamPtr OnReadImage(std::uint32_t number) override;
    bool OnTestXRay() override;
    [[nodiscard]] bool HasText(TIFF::Tag tag, std::string_view text);
    bool DescribeColors();
    void DescribePalette();

    bool OnOpenWrite() override;
    bool OnStartImage() override;
    void SetColors();
    void SetPalette();
    void SetCompression();
    bool OnWriteRow(const unsigned char* row) override;
    const unsigned char* AddTransparency(const unsigned char* row);
    bool OnEndImage() override { return m_page->EndRows(); }
    bool OnFinishFile() override { return m_document->Finish(); }
    [[nodiscard]] bool HoldsManyImages() const override { return true; }

    void OnClose() override;

    BSE::CObjectPtr<TIFF::CDocument> m_document;
    BSE::CObjectPtr<TIFF::CPage> m_page;
    // Of the image that is written:
    std::optional<CFlattener> m_flattener;
    // Set if the rows come with 0 as black while the page says that 0 is white.
    bool m_isInverted = false;
    // Room for one converted row, as long as a row of the page.
    std::vector<unsigned char> m_row;
};

bool CCodecTIFF::OnOpenRead() {
    // Archives call files of print streams by this ending too.
    BSE::CByteStreamPtr file = m_input;
    // Peeking leaves the first byte in place, so that either way the file is read from its start.
    if (IsPrintStream(m_input->PeekByte())) file = ConvertPrintStream(*m_input, m_context);
    if (!file) return false;
    m_document = BSE::MakeObject<TIFF::CDocument>(std::move(file), TIFF::CDocument::Mode::Read, m_context);
    if (!m_document->IsValid()) return false;
    m_imageCount = m_document->GetPageCount();
    return true;
}

BSE::CByteStreamPtr CCodecTIFF::OnReadImage(std::uint32_t number) {
    m_page = m_document->GetPage(number);
    if (!m_page.IsValid()) return nullptr;
    const TIFF::CImageFormat& format = m_page->format;
    image.width = format.width;
    image.height = format.height;
    // Depths such as 12 bits are announced as 16; the integer stream made further down brings the
    // samples into line with that.
    image.bitsPerComponent = format.bitsPerSample > 8 ? 16 : format.bitsPerSample;
    // A file without an orientation may give 0, which counts as the usual 1.
    image.orientation = std::max(format.orientation, 1u);
    image.resolutionX = format.resolutionX > kHighestResolution ? 0 : format.resolutionX;
    image.resolutionY = format.resolutionY > kHighestResolution ? 0 : format.resolutionY;
    // Has to come after the depth is set, since DescribePalette takes the number of colours from
    // it.
    if (!DescribeColors()) return nullptr;
    // The compression noted here decides whether GetEncodedData hands out the page's own data.
    if (IsJPEG(format.compression)) {
        image.compression = eComprJPEG;
        image.colorTransform = format.photometric == Photometric::YCbCr;
    } else if (format.compression == TIFF::Compression::Group4 &&
               format.photometric == Photometric::WhiteIsZero) {
        image.compression = eComprGroup4;
    }

    BSE::CByteStreamPtr samples = m_page->GetSampleStream();
    if (!samples) return nullptr;
    if (format.bitsPerSample > 8) samples = m_page->CreateIntegerSampleStream(std::move(samples));
    const bool isInverted =
        format.photometric == Photometric::WhiteIsZero || format.photometric == Photometric::Mask;
    // The number of samples alone doesn't reveal each case: an index with alpha and two more
    // samples has four, just like red, green, blue and alpha, but must still be expanded. True RGB
    // with alpha passes through unchanged.
    if (format.samplesPerPixel != image.components || image.colorModel == eCodecRGBAlpha || isInverted)
        return BSE::MakeObject<CPageRows>(std::move(samples), format, image);
    return samples;
}

// False for what no model stands for.
bool CCodecTIFF::DescribeColors() {
    const TIFF::CImageFormat& format = m_page->format;
    const std::vector<std::uint32_t>& extras = format.extraSamples;
    // A fourth sample beside red, green and blue is alpha, whether the file says so or not.
    const bool isRGB = format.photometric == Photometric::RGB;
    // A first extra sample of type 0 has no stated meaning. Beside RGB it is taken for alpha if it
    // is alone; with a second one behind it, both are dropped by CPageRows.
    const bool hasAlpha = !extras.empty() && (extras[0] != 0 || (isRGB && extras.size() == 1));
    image.isAlphaAssociated = hasAlpha && extras[0] == kAssociatedAlpha;
    // Fails if the page has fewer samples than the model needs: RGB with alpha asks for 3 + 1 = 4.
    const auto set = [&](TCodecColorModel plain, TCodecColorModel withAlpha, std::uint32_t colors) {
        image.colorModel = hasAlpha ? withAlpha : plain;
        image.components = colors + hasAlpha;
        return format.samplesPerPixel >= image.components;
    };
    switch (format.photometric) {
    case Photometric::WhiteIsZero:
    case Photometric::BlackIsZero:
    case Photometric::Mask:
        return set(eCodecGray, eCodecGrayAlpha, 1);
    case Photometric::RGB:
    case Photometric::YCbCr: // comes as RGB
        return set(eCodecRGB, eCodecRGBAlpha, 3);
    case Photometric::Palette:
        if (hasAlpha && format.bitsPerSample != 8) return false;
        set(eCodecPalette, eCodecRGBAlpha, hasAlpha ? 3 : 1);
        // With alpha, CPageRows looks the colours up itself and the image is no longer one of
        // indexes.
        if (!hasAlpha) DescribePalette();
        return true;
    case Photometric::Separated:
        return set(eCodecCMYK, eCodecCMYKAlpha, 4);
    case Photometric::Lab:
        return set(eCodecLab, eCodecLab, 3);
    }
    return false;
}

void CCodecTIFF::DescribePalette() {
    // Lists a colour for each possible index, three bytes apiece: 4 bits make 16 colours and 48
    // bytes.
    for (std::uint32_t i = 0; i < 1u << image.bitsPerComponent; ++i) {
        const auto color = m_page->format.GetPaletteColor(i);
        image.palette.insert(image.palette.end(), color.begin(), color.end());
    }
}

BSE::CByteStreamPtr CCodecTIFF::GetEncodedData() {
    // Null means that there is no page yet or that its data can't be passed on as they are.
    return m_page && image.compression != eComprRaw ? m_page->GetEncodedStream() : nullptr;
}

bool CCodecTIFF::OnTestXRay() {
    // Devices that leave their name.
    if (HasText(TIFF::kImageDescription, "DENTAL,DUERR") || HasText(TIFF::kArtist, "Ajat Image")) return true;
    // From here on the cheap tests come before the costly one: more than 8 bits of gray are enough
    // for a yes, while the histogram needs all rows decoded.
    if (image.bitsPerComponent == 16 && image.components == 1) return true;
    const TIFF::Compression compression = m_page->format.compression;
    return !IsJPEG(compression) && compression != TIFF::Compression::JPEG2000 && IsLikeRadiograph(*this);
}

bool CCodecTIFF::HasText(TIFF::Tag tag, std::string_view text) {
    const TIFF::CDictionary::Entry* const entry = m_page->GetDictionary().Find(tag);
    // A tag that is missing or isn't text counts as not containing it.
    const BSE::CByteStreamPtr value =
        entry && entry->type == TIFF::Type::Ascii ? m_page->GetTag(tag) : nullptr;
    std::vector<unsigned char> bytes;
    // The text may stand anywhere in the value, but upper and lower case have to match.
    return value && value->ReadToEnd(bytes) &&
           std::search(bytes.begin(), bytes.end(), text.begin(), text.end()) != bytes.end();
}

bool CCodecTIFF::OnOpenWrite() {
    m_document = BSE::MakeObject<TIFF::CDocument>(m_output, TIFF::CDocument::Mode::Write, m_context);
    return true;
}

bool CCodecTIFF::OnStartImage() {
    m_page = m_document->CreatePage();
    if (!m_page) return false;
    TIFF::CImageFormat& format = m_page->format;
    format.newSubfileType = TIFF::kPageOfSeveral;
    format.pageNumber = static_cast<std::int32_t>(GetImageCount());
    format.width = image.width;
    format.height = image.height;
    format.bitsPerSample = image.bitsPerComponent;
    // A first guess from the image; SetPalette and SetCompression replace it where the page is
    // stored differently.
    format.samplesPerPixel = image.components;
    format.orientation = 1;
    format.fillOrder = 1;
    format.quality = image.quality;
    format.resolutionX = image.resolutionX;
    format.resolutionY = image.resolutionY;
    // Both are set only for pages that need them, so what the page before left must go.
    m_flattener.reset();
    m_isInverted = false;
    // SetCompression looks at the photometric and the extra samples that SetColors chooses, and
    // may change them again. The size of a row is therefore known only after both.
    SetColors();
    SetCompression();
    m_row.resize(m_page->GetRowSize());
    return m_page->StartRows();
}

void CCodecTIFF::SetColors() {
    TIFF::CImageFormat& format = m_page->format;
    switch (image.colorModel) {
    case eCodecRGB:
    case eCodecRGBAlpha:
        format.photometric = Photometric::RGB;
        break;
    case eCodecCMYK:
    case eCodecCMYKAlpha:
        format.photometric = Photometric::Separated;
        break;
    case eCodecYCbCr:
        format.photometric = Photometric::YCbCr;
        break;
    case eCodecLab:
        format.photometric = Photometric::Lab;
        break;
    case eCodecPalette:
        // Palettes settle their extra samples themselves.
        return SetPalette();
    default:
        format.photometric = Photometric::BlackIsZero;
        break;
    }
    const bool hasAlpha = image.colorModel == eCodecGrayAlpha || image.colorModel == eCodecRGBAlpha ||
                          image.colorModel == eCodecCMYKAlpha;
    if (hasAlpha) format.extraSamples = {image.isAlphaAssociated ? kAssociatedAlpha : kUnassociatedAlpha};
}

void CCodecTIFF::SetPalette() {
    TIFF::CImageFormat& format = m_page->format;
    // A colour map has no place for transparency, so the page becomes 8-bit RGB with alpha, and
    // AddTransparency expands the rows to match.
    if (image.transparentIndex >= 0) {
        format.photometric = Photometric::RGB;
        format.extraSamples = {kUnassociatedAlpha};
        format.samplesPerPixel = 4;
        format.bitsPerSample = 8;
        return;
    }
    // Plain black and white needs no colour map. Without one, the page also stays open to fax
    // compression, which SetCompression grants to these two photometrics alone.
    if (image.palette == std::vector<unsigned char>{0, 0, 0, 255, 255, 255}) {
        format.photometric = Photometric::BlackIsZero;
        return;
    }
    if (image.palette == std::vector<unsigned char>{255, 255, 255, 0, 0, 0}) {
        format.photometric = Photometric::WhiteIsZero;
        return;
    }
    format.photometric = Photometric::Palette;
    // TIFF wants all reds first, then all greens, then all blues, in 16 bits. The palette 1, 2, 3,
    // 4, 5, 6 is stored in the order 1, 4, 2, 5, 3, 6, each times 256.
    for (std::size_t color = 0; color < 3; ++color)
        for (std::size_t i = color; i < image.palette.size(); i += 3)
            format.colorMap.push_back(static_cast<std::uint16_t>(image.palette[i] << 8));
}

// What the image can't take becomes LZW.
void CCodecTIFF::SetCompression() {
    TIFF::CImageFormat& format = m_page->format;
    format.compression = ToTIFF(image.compression);
    if (IsJPEG(format.compression)) {
        if (format.bitsPerSample != 8) {
            format.compression = TIFF::Compression::LZW;
        } else if (!format.extraSamples.empty()) {
            m_flattener.emplace(image);
            format.extraSamples.clear();
            format.samplesPerPixel = m_flattener->GetComponents();
        }
        // Old JPEG data with four colours are read by nobody.
        if (format.samplesPerPixel > 3 && IsJPEG(format.compression))
            format.compression = TIFF::Compression::JPEG;
        return;
    }
    // Relies on the values of the fax schemes following one another: Huffman, Group3, Group4.
    const bool isFax =
        format.compression >= TIFF::Compression::Huffman && format.compression <= TIFF::Compression::Group4;
    if (!isFax) return;
    // The comparison covers WhiteIsZero and BlackIsZero, the two lowest values.
    const bool isBlackOrWhite = format.bitsPerSample == 1 && format.samplesPerPixel == 1 &&
                                format.photometric <= Photometric::BlackIsZero;
    if (!isBlackOrWhite) {
        format.compression = TIFF::Compression::LZW;
        return;
    }
    format.t4Options = format.compression == TIFF::Compression::Group3; // two-dimensional
    // Fax machines, and some readers, know nothing else.
    m_isInverted = format.photometric == Photometric::BlackIsZero;
    format.photometric = Photometric::WhiteIsZero;
}

bool CCodecTIFF::OnWriteRow(const unsigned char* row) {
    // At most one conversion applies to a page: fax pages have neither a flattener nor four
    // samples. The flattener has to be asked first, because it also handles transparent indexes,
    // which would otherwise be expanded below.
    if (m_flattener) return m_page->WriteRows(m_flattener->Convert(row), 1);
    if (m_isInverted) {
        BSE::InvertSamples(row, m_row.data(), m_row.size());
        return m_page->WriteRows(m_row.data(), 1);
    }
    if (image.colorModel == eCodecPalette && image.transparentIndex >= 0) row = AddTransparency(row);
    return m_page->WriteRows(row, 1);
}

// Each index becomes red, green, blue and alpha.
const unsigned char* CCodecTIFF::AddTransparency(const unsigned char* row) {
    // OnStartImage has made room for four bytes per pixel. With 5 as the transparent index, a 5
    // keeps its colour but gets alpha 0, and other indexes get 255. The result is valid until the
    // next row.
    unsigned char* to = m_row.data();
    for (std::uint64_t x = 0; x < image.width; ++x) {
        const std::uint32_t index = BSE::ReadSample(row, x, image.bitsPerComponent);
        to = std::copy_n(image.GetPaletteColor(index).data(), 3, to);
        *to++ = index == static_cast<std::uint32_t>(image.transparentIndex) ? 0 : 255;
    }
    return m_row.data();
}

void CCodecTIFF::OnClose() {
    // The page comes from the document and is let go before it.
    m_page.Reset();
    m_document.Reset();
    m_flattener.reset();
}

} // namespace

CCodecPtr CreateTIFFCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecTIFF>(context);
}

} // namespace PDF
