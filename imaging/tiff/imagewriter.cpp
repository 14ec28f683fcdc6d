// How an image is written: its data, then its tags.
#include "base/filters/dct.h"
#include "base/filters/flate.h"
#include "base/filters/invert.h"
#include "base/filters/jbig2.h"
#include "base/filters/jpx.h"
#include "base/filters/lzw.h"
#include "base/streams/memory.h"
#include "common/checked.h"
#include "imaging/tiff/document.h"
#include "imaging/tiff/jpegdata.h"
#include "imaging/tiff/packbits.h"
#include "imaging/tiff/samplestreams.h"

#include <algorithm>

namespace TIFF {
namespace {

constexpr std::uint64_t kRowsAtOnce = 64 << 10; // bytes

bool IsFax(Compression compression) {
    return compression >= Compression::Huffman && compression <= Compression::Group4;
}

// Predictor 2 stands for differences only with these.
bool TakesPredictor(const CImageFormat& format) {
    const bool isCompressed = format.compression == Compression::LZW ||
                              format.compression == Compression::Deflate ||
                              format.compression == Compression::OldDeflate;
    return isCompressed &&
           (format.bitsPerSample == 8 || format.bitsPerSample == 16 || format.bitsPerSample == 32);
}

BSE::JPXColorSpace GetJPXColorSpace(Photometric photometric) {
    switch (photometric) {
    case Photometric::RGB:
    case Photometric::Palette:
        return BSE::JPXColorSpace::RGB;
    case Photometric::Separated:
        return BSE::JPXColorSpace::CMYK;
    case Photometric::YCbCr:
        return BSE::JPXColorSpace::YCC;
    case Photometric::Lab:
        return BSE::JPXColorSpace::Lab;
    default:
        return BSE::JPXColorSpace::Gray;
    }
}

} // namespace

bool CPage::OnWritten(std::uint32_t linkPosition) {
    return GetDocument().LinkPage(GetOffset(), linkPosition);
}

bool CImage::SetTag(std::uint16_t tag, Type type, const BSE::CByteStreamPtr& bytes) {
    BSE::CBufferedOutputStream* const output = m_document.GetOutput();
    if (!output || !bytes.IsValid() || !bytes->Rewind()) return false;
    const auto position = AlignOutput(*output);
    if (!position) return false;
    // A value of up to four bytes stands in the directory itself.
    std::vector<std::uint8_t> first(5);
    first.resize(bytes->ReadAll(first.data(), first.size()));
    const std::uint32_t size = GetTypeSize(type);
    if (first.size() <= 4) {
        if (first.empty() || bytes->HasFailed()) return false;
        const auto count = static_cast<std::uint32_t>(first.size()) / size;
        m_tags.AddBytes(tag, type, count, std::move(first));
        return true;
    }
    if (!output->WriteAll(first.data(), first.size()) || !output->CopyFrom(bytes.Get(), BSE::kToEnd))
        return false;
    const auto length = common::CheckedCast<std::uint32_t>(output->GetPos() - *position);
    if (!length) return false;
    m_tags.AddWritten(tag, type, *length / size, *position);
    return true;
}

bool CImage::IsWritable() const {
    return m_document.GetOutput() && IsValid() && m_source.IsValid() &&
           (format.photometric != Photometric::Palette ||
            format.colorMap.size() == std::size_t{3} << format.bitsPerSample);
}

bool CImage::Write() {
    if (m_offset != 0) return true;
    if (!IsWritable()) return false;
    if (m_source->IsSeekable() && !m_source->Rewind()) return false;
    format.planarConfiguration = 1;
    if (format.predictor != 0 && !m_isSourceEncoded && !TakesPredictor(format)) format.predictor = 0;
    const bool isJPEG = format.compression == Compression::JPEG || format.compression == Compression::OldJPEG;
    if (!(isJPEG ? WriteJPEG() : WriteStrip())) return false;
    AddFormatTags();
    AddCommonTags();
    m_source.Reset();
    return WriteTags();
}

bool CImage::WriteTags() {
    if (!m_subImages.empty()) m_tags.AddNumbers(kSubIFDs, Type::Long, m_subImages);
    const auto offset = m_tags.Write(*m_document.GetOutput(), m_nextImage);
    if (!offset) return false;
    m_offset = *offset;
    return OnWritten(m_tags.GetLinkPosition(m_offset));
}

bool CImage::WriteStrip() {
    BSE::CBufferedOutputStream& output = *m_document.GetOutput();
    const auto position = AlignOutput(output);
    if (!position) return false;
    if (!(m_isSourceEncoded ? output.CopyFrom(m_source.Get(), BSE::kToEnd) : WriteSamples(output)))
        return false;
    const auto length = common::CheckedCast<std::uint32_t>(output.GetPos() - *position);
    if (!length || *length == 0) return false;
    m_tags.Add(kRowsPerStrip, Type::Long, format.height);
    m_tags.Add(kStripOffsets, Type::Long, *position);
    m_tags.Add(kStripByteCounts, Type::Long, *length);
    return true;
}

bool CImage::WriteSamples(BSE::CBufferedOutputStream& output) {
    const std::uint64_t rowSize = GetRowSize();
    const BSE::CByteStreamPtr encoder = CreateEncodeFilter(&output);
    if (!encoder.IsValid()) return false;
    std::uint64_t rowsLeft = format.height;
    const std::uint64_t rowsAtOnce = std::min(std::max<std::uint64_t>(kRowsAtOnce / rowSize, 1), rowsLeft);
    std::vector<unsigned char> rows(rowsAtOnce * rowSize);
    while (rowsLeft > 0) {
        const std::uint64_t count = std::min(rowsAtOnce, rowsLeft);
        const std::span block(rows.data(), count * rowSize);
        if (m_source->ReadAll(block.data(), block.size()) != block.size()) return false;
        if (format.predictor == 2)
            for (std::uint64_t i = 0; i < count; ++i)
                PredictRow(block.subspan(i * rowSize, rowSize), format.samplesPerPixel, format.bitsPerSample);
        if (format.compression != Compression::JPEG2000) SwapSampleBytes(block, format.bitsPerSample);
        if (!encoder->WriteAll(block.data(), block.size())) return false;
        rowsLeft -= count;
    }
    return encoder.Get() == &output || encoder->Finish();
}

BSE::CByteStreamPtr CImage::CreateEncodeFilter(BSE::CByteStreamPtr target) const {
    BSE::IErrorContext* const context = m_document.GetErrorContext();
    switch (format.compression) {
    case Compression::Huffman:
    case Compression::Group3:
    case Compression::Group4: {
        BSE::CCCITTFaxParameters parameters = MakeFaxParameters(format, format.width, format.height);
        parameters.IsLowBitFirst = format.fillOrder == 2;
        return BSE::MakeObject<BSE::CCCITTFaxEncodeFilter>(std::move(target), parameters, context);
    }
    case Compression::LZW:
        return BSE::MakeObject<BSE::CLZWEncodeFilter>(std::move(target));
    case Compression::Deflate:
    case Compression::OldDeflate:
        return BSE::MakeObject<BSE::CFlateEncodeFilter>(std::move(target), context);
    case Compression::PackBits:
        return BSE::MakeObject<CPackBitsEncodeFilter>(std::move(target), GetRowSize());
    case Compression::JPEG2000: {
        BSE::CJPXParameters parameters;
        parameters.XResolution = format.resolutionX;
        parameters.YResolution = format.resolutionY;
        parameters.Width = format.width;
        parameters.Height = format.height;
        parameters.BitsPerComponent = format.bitsPerSample;
        parameters.Components = format.samplesPerPixel;
        parameters.ColorSpace = GetJPXColorSpace(format.photometric);
        parameters.Quality = format.quality;
        return BSE::MakeObject<BSE::CJPXEncodeFilter>(std::move(target), parameters, context);
    }
    case Compression::JBIG2: {
        BSE::CJBIG2Parameters parameters;
        parameters.Width = format.width;
        parameters.Height = format.height;
        parameters.XResolution = format.resolutionX;
        parameters.YResolution = format.resolutionY;
        return BSE::MakeObject<BSE::CJBIG2EncodeFilter>(std::move(target), parameters, context);
    }
    default:
        return target;
    }
}

// The JPEG stream is coded in memory, since the tags tell where its parts stand.
bool CImage::WriteJPEG() {
    BSE::CByteStreamPtr jpeg = m_source;
    if (!m_isSourceEncoded) {
        BSE::CByteStreamPtr samples = m_source;
        if (format.photometric == Photometric::WhiteIsZero) {
            samples = BSE::MakeObject<BSE::CInvertDecodeFilter>(std::move(samples));
            format.photometric = Photometric::BlackIsZero;
        } else if (format.photometric == Photometric::Palette) {
            if (format.samplesPerPixel != 1) return false;
            samples = BSE::MakeObject<CPaletteStream>(std::move(samples), format);
            format.photometric = Photometric::RGB;
            format.samplesPerPixel = 3;
        }
        BSE::CDCTParameters parameters;
        parameters.Width = format.width;
        parameters.Height = format.height;
        parameters.Components = format.samplesPerPixel;
        parameters.Quality = format.quality;
        parameters.ColorTransform = 0;
        if (format.photometric == Photometric::BlackIsZero && format.samplesPerPixel == 1)
            parameters.ColorSpace = BSE::DCTColorSpace::Gray;
        if (format.photometric == Photometric::RGB && format.samplesPerPixel == 3) {
            parameters.ColorSpace = BSE::DCTColorSpace::RGB;
            parameters.ColorTransform = 1;
            format.photometric = Photometric::YCbCr;
        } else if (format.photometric == Photometric::YCbCr) {
            parameters.ColorSpace = BSE::DCTColorSpace::YCbCr;
        }
        jpeg = BSE::MakeObject<BSE::CMemoryStream>();
        const auto encoder =
            BSE::MakeObject<BSE::CDCTEncodeFilter>(jpeg, parameters, m_document.GetErrorContext());
        // Finish knows whether all rows came.
        if (!encoder->CopyFrom(samples.Get(), GetRowSize() * format.height) || !encoder->Finish() ||
            !jpeg->Rewind())
            return false;
    }
    BSE::CBufferedOutputStream& output = *m_document.GetOutput();
    if (!AlignOutput(output)) return false;
    const auto layout = CopyJPEG(jpeg, output);
    if (!layout) return false;
    AddJPEGTags(*layout);
    return true;
}

void CImage::AddJPEGTags(const CJPEGLayout& layout) {
    const std::size_t count = layout.components.size();
    format.width = layout.width;
    format.height = layout.height;
    format.bitsPerSample = layout.precision;
    format.samplesPerPixel = static_cast<std::uint32_t>(count);
    if (m_isSourceEncoded) {
        format.photometric = count == 1 ? Photometric::BlackIsZero : Photometric::Separated;
        if (count == 3)
            format.photometric =
                layout.colorTransform.value_or(1) == 0 ? Photometric::RGB : Photometric::YCbCr;
    }
    if (format.photometric == Photometric::YCbCr) {
        const std::uint32_t sampling = layout.components[0].sampling;
        const std::array<std::uint32_t, 2> factors = {sampling >> 4, sampling & 15};
        m_tags.AddRationals(kYCbCrCoefficients, {0.299, 0.587, 0.114});
        m_tags.AddNumbers(kYCbCrSubSampling, Type::Short, factors);
        m_tags.Add(kYCbCrPositioning, Type::Short, 1); // JPEG's samples lie in the middle of their pixels
    }
    if (format.compression == Compression::JPEG) {
        m_tags.Add(kRowsPerStrip, Type::Long, layout.height);
        m_tags.Add(kStripOffsets, Type::Long, layout.position);
        m_tags.Add(kStripByteCounts, Type::Long, layout.length);
        return;
    }
    std::vector<std::uint32_t> quantization, dc, ac;
    for (const CJPEGLayout::Component& component : layout.components) {
        quantization.push_back(layout.quantizationTables[component.quantization]);
        dc.push_back(layout.dcTables[component.dc]);
        ac.push_back(layout.acTables[component.ac]);
    }
    m_tags.Add(kJPEGProc, Type::Short, 1);
    m_tags.Add(kJPEGInterchangeFormat, Type::Long, layout.position);
    m_tags.Add(kJPEGInterchangeFormatLength, Type::Long, layout.length);
    m_tags.Add(kJPEGRestartInterval, Type::Short, layout.restartInterval);
    m_tags.AddNumbers(kJPEGQTables, Type::Long, quantization);
    m_tags.AddNumbers(kJPEGDCTables, Type::Long, dc);
    m_tags.AddNumbers(kJPEGACTables, Type::Long, ac);
    // One strip from the first coded data to the last, restart markers included.
    const CJPEGLayout::Segment &first = layout.segments.front(), &last = layout.segments.back();
    m_tags.Add(kRowsPerStrip, Type::Long, layout.height);
    m_tags.Add(kStripOffsets, Type::Long, first.position);
    m_tags.Add(kStripByteCounts, Type::Long, last.position + last.length - first.position);
}

void CImage::AddFormatTags() {
    m_tags.Add(kImageWidth, Type::Long, format.width);
    m_tags.Add(kImageLength, Type::Long, format.height);
    m_tags.AddNumbers(kBitsPerSample, Type::Short,
                      std::vector<std::uint32_t>(format.samplesPerPixel, format.bitsPerSample));
    m_tags.Add(kCompression, Type::Short, static_cast<std::uint32_t>(format.compression));
    m_tags.Add(kPhotometricInterpretation, Type::Short, static_cast<std::uint32_t>(format.photometric));
    m_tags.Add(kSamplesPerPixel, Type::Short, format.samplesPerPixel);
    m_tags.Add(kPlanarConfiguration, Type::Short, format.planarConfiguration);
    if (format.photometric == Photometric::Separated) m_tags.Add(kInkSet, Type::Short, 1);
    if (format.photometric == Photometric::Palette)
        m_tags.AddNumbers(kColorMap, Type::Short,
                          std::vector<std::uint32_t>(format.colorMap.begin(), format.colorMap.end()));
    if (format.predictor != 0) m_tags.Add(kPredictor, Type::Short, format.predictor);
    if (!format.extraSamples.empty()) m_tags.AddNumbers(kExtraSamples, Type::Short, format.extraSamples);
    if (!IsFax(format.compression)) return;
    if (format.fillOrder != 0) m_tags.Add(kFillOrder, Type::Short, format.fillOrder);
    if (format.compression == Compression::Group3) m_tags.Add(kT4Options, Type::Long, format.t4Options);
    if (format.compression == Compression::Group4) m_tags.Add(kT6Options, Type::Long, 0);
}

void CImage::AddCommonTags() {
    m_tags.Add(kResolutionUnit, Type::Short, 2);
    if (format.resolutionX > 0 && format.resolutionY > 0) {
        m_tags.AddRationals(kXResolution, {format.resolutionX});
        m_tags.AddRationals(kYResolution, {format.resolutionY});
    }
    if (format.positionX > 0) m_tags.AddRationals(kXPosition, {format.positionX});
    if (format.positionY > 0) m_tags.AddRationals(kYPosition, {format.positionY});
    if (format.orientation != 0) m_tags.Add(kOrientation, Type::Short, format.orientation);
    if (format.newSubfileType != 0) m_tags.Add(kNewSubfileType, Type::Long, format.newSubfileType);
    if (format.pageNumber >= 0) {
        const std::array<std::uint32_t, 2> numbers = {static_cast<std::uint32_t>(format.pageNumber),
                                                      format.pageTotal};
        m_tags.AddNumbers(kPageNumber, Type::Short, numbers);
    }
    if (format.imageLayer[0] != 0) m_tags.AddNumbers(kImageLayer, Type::Short, format.imageLayer);
}

} // namespace TIFF
