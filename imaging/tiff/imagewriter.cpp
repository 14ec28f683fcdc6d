// How an image is written: its data, then its tags.
#include "base/filters/dct.h"
#include "base/filters/flate.h"
#include "base/filters/invert.h"
#include "base/filters/jbig2.h"
#include "base/filters/jpx.h"
#include "base/filters/lzw.h"
#include "base/filters/rows.h"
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
// Many readers decode a strip as a whole, and refuse one that is too large for that.
constexpr std::uint64_t kLargestStrip = 16 << 20, kUsualStrip = 1 << 20;

// The range test needs Huffman, Group3 and Group4 to be neighbours in the enumeration, with no
// other scheme between them.
bool IsFax(Compression compression) {
    return compression >= Compression::Huffman && compression <= Compression::Group4;
}

bool IsLZWOrDeflate(Compression compression) {
    return compression == Compression::LZW || compression == Compression::Deflate ||
           compression == Compression::OldDeflate;
}

// Predictor 2 stands for differences only with these.
bool TakesPredictor(const CImageFormat& format) {
    return IsLZWOrDeflate(format.compression) &&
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

// Schemes outside canBeSplit get one strip for the whole image, which is why CreateEncodeFilter
// can hand their encoders the full height. The others are split above 16 MiB: 10000 rows of 3000
// bytes make 30000000 bytes, so a strip gets 1048576 / 3000 = 349 rows. A row size of 0 returns
// before the division.
std::uint64_t ComputeStripHeight(const CImageFormat& format, std::uint64_t rowSize) {
    const bool canBeSplit = IsLZWOrDeflate(format.compression) || format.compression == Compression::None ||
                            format.compression == Compression::PackBits;
    if (!canBeSplit || format.height * rowSize <= kLargestStrip) return format.height;
    // A row longer than 1 MiB would give a height of 0, and WriteRows could then make no progress;
    // such a row gets a strip of its own.
    return std::max<std::uint64_t>(kUsualStrip / rowSize, 1);
}

} // namespace

// WriteDirectory calls this last, when the directory stands in the file and its offset is known.
// Linking earlier would point the chain of pages at nothing.
bool CPage::OnWritten(std::uint32_t linkPosition) {
    return GetDocument().LinkPage(GetOffset(), linkPosition);
}

// A long value goes to the output at the moment of the call, and the tag keeps just its position.
// Calls therefore belong before the rows start: between two rows the bytes would land inside the
// open strip and count towards its length.
bool CImage::SetTag(std::uint16_t tag, Type type, const BSE::CByteStreamPtr& bytes) {
    BSE::CBufferedOutputStream* const output = m_document.GetOutput();
    if (!output || !bytes.IsValid() || !bytes->Rewind()) return false;
    const auto position = AlignOutput(*output);
    if (!position) return false;
    // A value of up to four bytes stands in the directory itself.
    std::vector<std::uint8_t> first(5);
    // Five bytes are asked for because the fifth tells the cases apart: if it arrives, the value
    // is too long for the directory entry.
    first.resize(bytes->ReadAll(first.data(), first.size()));
    const std::uint32_t size = GetTypeSize(type);
    if (first.size() <= 4) {
        // A failed read can look like a short value, so the stream's state is checked before the
        // bytes are believed. An empty value is refused.
        if (first.empty() || bytes->HasFailed()) return false;
        // Counts are in units of the type, not in bytes: four bytes of type Short give a count of
        // 2.
        const auto count = static_cast<std::uint32_t>(first.size()) / size;
        m_tags.AddBytes(tag, type, count, std::move(first));
        return true;
    }
    // The bytes read for the test have already left the stream, so they must be written before the
    // rest is copied behind them.
    if (!output->WriteAll(first.data(), first.size()) || !output->CopyFrom(bytes.Get(), BSE::kToEnd))
        return false;
    // Positions and lengths in the directory have 32 bits; a longer value makes the cast come back
    // empty and the call fail.
    const auto length = common::CheckedCast<std::uint32_t>(output->GetPos() - *position);
    if (!length) return false;
    m_tags.AddWritten(tag, type, *length / size, *position);
    return true;
}

// Rows on their way into the file.
struct CImage::CRows {
    std::uint64_t size;
    // Rows the image still expects, over all strips. EndRows insists on 0 here.
    std::uint64_t left;
    std::uint64_t stripHeight;
    // At 0 with more rows to come, WriteRows closes the strip and opens the next one.
    std::uint64_t leftInStrip = 0;
    std::vector<std::uint32_t> offsets{}, lengths{}; // of the strips
    BSE::CByteStreamPtr encoder;                     // the file itself for data without compression
    // Set for JPEG compression alone; PrepareRows and EndRows take its presence as the sign of
    // that path.
    BSE::CObjectPtr<BSE::CMemoryStream> jpeg;
    Photometric photometric; // of the rows; JPEG data may have another
    // Backs the span that PrepareRows returns, which holds until the next call. Keeping it here
    // also spares an allocation for each batch.
    std::vector<unsigned char> converted;
};

CImage::CImage(CDocument& document) : m_document(document) {}

// Defined here because CRows is complete only in this place, and the pointer in m_rows must be
// able to delete it.
CImage::~CImage() = default;

// A color map must hold three values for each possible index, so its size follows from the depth:
// 3 << 8 = 768 entries for 8 bits, 3 << 4 = 48 for 4 bits.
bool CImage::IsWritable() const {
    return m_offset == 0 && !m_rows && m_document.GetOutput() && IsValid() &&
           (format.photometric != Photometric::Palette ||
            format.colorMap.size() == std::size_t{3} << format.bitsPerSample);
}

// Calling again after success changes nothing and returns true. Otherwise the source holds either
// plain rows, which go through the same three steps that a caller may take directly, or data
// already encoded, which are passed on without decoding.
bool CImage::Write() {
    if (m_offset != 0) return true;
    if (!m_source.IsValid() || !IsWritable()) return false;
    // A source that can't seek is read from where it stands.
    if (m_source->IsSeekable() && !m_source->Rewind()) return false;
    if (!m_isSourceEncoded) return StartRows() && CopyRows() && EndRows();
    format.planarConfiguration = 1;
    // JPEG data have to be parsed on the way, because the tags need facts from inside them. Other
    // encoded data are copied untouched as one strip, and the format has to describe them already.
    return (IsJPEG(format.compression) ? WriteJPEG(m_source) : WriteEncodedStrip()) && WriteTags();
}

bool CImage::StartRows() {
    if (!IsWritable()) return false;
    format.planarConfiguration = 1;
    // With 0 here PrepareRows takes no differences and AddFormatTags writes no predictor tag, so
    // data and tags agree.
    if (!TakesPredictor(format)) format.predictor = 0;
    // Row size and photometric are taken now because CreateJPEGEncoder changes the format to
    // describe what is stored. For a palette image the incoming rows still have one index per
    // pixel while the format already says three samples.
    m_rows = std::make_unique<CRows>(CRows{.size = GetRowSize(),
                                           .left = format.height,
                                           .stripHeight = ComputeStripHeight(format, GetRowSize()),
                                           .encoder = {},
                                           .jpeg = {},
                                           .photometric = format.photometric,
                                           .converted = {}});
    if (!IsJPEG(format.compression)) return StartStrip();
    // With the whole height as one strip, WriteRows never reaches a strip's end with rows left
    // over, so EndStrip and StartStrip stay out of the JPEG path.
    m_rows->leftInStrip = m_rows->left;
    m_rows->encoder = CreateJPEGEncoder();
    return m_rows->encoder.IsValid();
}

bool CImage::StartStrip() {
    const auto position = AlignOutput(*m_document.GetOutput());
    if (!position) return false;
    m_rows->offsets.push_back(*position);
    // The last strip takes what is left: 10000 rows in strips of 349 leave 228 for the 29th.
    m_rows->leftInStrip = std::min(m_rows->stripHeight, m_rows->left);
    // Each strip gets a fresh encoder, so that a reader can decode it without the strips before
    // it.
    m_rows->encoder = CreateEncodeFilter(m_document.GetOutput());
    return m_rows->encoder.IsValid();
}

bool CImage::EndStrip() {
    // Without compression the encoder is the output itself, and finishing that would end the whole
    // file. A real encoder has to be finished before the length is taken, since it may still hold
    // back data.
    if (m_rows->encoder.Get() != m_document.GetOutput() && !m_rows->encoder->Finish()) return false;
    m_rows->lengths.push_back(GetLengthFrom(m_rows->offsets.back()));
    return m_rows->lengths.back() > 0;
}

// Callers may pass batches of any height; they are cut at strip borders. With strips of 349 rows,
// a first batch of 400 is written as 349 and 51. More rows than the image has left are refused
// before anything is written.
bool CImage::WriteRows(const unsigned char* rows, std::uint64_t count) {
    if (!m_rows || count > m_rows->left) return false;
    while (count > 0) {
        // The next strip is opened when a row for it arrives, not when the last one fills up. So
        // no empty strip follows the final row, and EndRows finds the last strip still open.
        if (m_rows->leftInStrip == 0 && (!EndStrip() || !StartStrip())) return false;
        const std::uint64_t taken = std::min(count, m_rows->leftInStrip), size = taken * m_rows->size;
        const auto prepared = PrepareRows({rows, size});
        if (!m_rows->encoder->WriteAll(prepared.data(), prepared.size())) return false;
        rows += size;
        count -= taken;
        m_rows->left -= taken;
        m_rows->leftInStrip -= taken;
    }
    return true;
}

// As the encoder takes them.
std::span<const unsigned char> CImage::PrepareRows(std::span<const unsigned char> rows) {
    std::vector<unsigned char>& to = m_rows->converted;
    // CreateJPEGEncoder has turned the format into BlackIsZero, so the samples must be inverted to
    // match. The rows' own photometric still tells what came in.
    if (m_rows->jpeg && m_rows->photometric == Photometric::WhiteIsZero) {
        to.resize(rows.size());
        BSE::InvertSamples(rows.data(), to.data(), rows.size());
        return to;
    }
    // Each index byte becomes three color bytes, so the encoder receives the RGB rows it was set
    // up for.
    if (m_rows->jpeg && m_rows->photometric == Photometric::Palette) {
        to.clear();
        for (const unsigned char index : rows) {
            const std::array<std::uint8_t, 3> color = format.GetPaletteColor(index);
            to.insert(to.end(), color.begin(), color.end());
        }
        return to;
    }
    if (format.predictor != 2 && format.bitsPerSample <= 8) return rows;
    to.assign(rows.begin(), rows.end());
    // Differences start afresh with each row, so every row is handled alone: gray samples 10, 12,
    // 15 become 10, 2, 3.
    if (format.predictor == 2)
        for (std::size_t i = 0; i < to.size(); i += m_rows->size)
            PredictRow({&to[i], m_rows->size}, format.samplesPerPixel, format.bitsPerSample);
    // This has to follow the prediction, which computes with whole samples; on swapped bytes the
    // differences would be wrong.
    if (format.compression != Compression::JPEG2000) SwapSampleBytes(to, format.bitsPerSample);
    return to;
}

bool CImage::EndRows() {
    // Missing rows fail the call but leave m_rows in place, so the caller can still deliver them
    // and end again.
    if (!m_rows || m_rows->left > 0) return false;
    const bool isEnded = m_rows->jpeg ? m_rows->encoder->Finish() : EndStrip();
    // Taken out after EndStrip, which still works on m_rows. From here on the state is released on
    // every way out.
    const std::unique_ptr<CRows> rows = std::move(m_rows);
    if (!isEnded) return false;
    // The encoder left the memory stream at its end, and WriteJPEG reads from the current place.
    if (rows->jpeg) return rows->jpeg->Rewind() && WriteJPEG(rows->jpeg) && WriteTags();
    AddStripTags(rows->offsets, rows->lengths, rows->stripHeight);
    return WriteTags();
}

bool CImage::CopyRows() {
    // About 64 KiB at a time, but at least one row however long it is, and no more than the image
    // has: rows of 3000 bytes go 21 at once.
    const std::uint64_t rowsAtOnce = std::clamp<std::uint64_t>(kRowsAtOnce / m_rows->size, 1, m_rows->left);
    std::vector<unsigned char> rows(rowsAtOnce * m_rows->size);
    while (m_rows->left > 0) {
        const std::uint64_t count = std::min(rowsAtOnce, m_rows->left), size = count * m_rows->size;
        // A source that ends early is an error. Bytes behind the last row are left unread.
        if (m_source->ReadAll(rows.data(), size) != size || !WriteRows(rows.data(), count)) return false;
    }
    return true;
}

// Comes after the data because writing JPEG can change the size, depth and photometric in the
// format, and AddFormatTags must see the final values.
bool CImage::WriteTags() {
    m_source.Reset();
    AddFormatTags();
    AddCommonTags();
    return WriteDirectory();
}

bool CImage::WriteDirectory() {
    if (!m_subImages.empty()) m_tags.AddNumbers(kSubIFDs, Type::Long, m_subImages);
    const auto offset = m_tags.Write(*m_document.GetOutput(), m_nextImage);
    if (!offset) return false;
    // A nonzero offset marks the image as written: Write then returns at once and IsWritable says
    // no. It must be set before OnWritten, where a page asks for it.
    m_offset = *offset;
    return OnWritten(m_tags.GetLinkPosition(m_offset));
}

bool CImage::WriteEncodedStrip() {
    const auto position = AlignOutput(*m_document.GetOutput());
    if (!position || !m_document.GetOutput()->CopyFrom(m_source.Get(), BSE::kToEnd)) return false;
    const std::uint32_t length = GetLengthFrom(*position);
    AddStripTags({&*position, 1}, {&length, 1}, format.height);
    // The strip tags are added even when the length is 0, but the failure keeps Write from writing
    // a directory with them.
    return length > 0;
}

// Of data that end here; 0 when there are none, or too many.
std::uint32_t CImage::GetLengthFrom(std::uint32_t position) const {
    return common::CheckedCast<std::uint32_t>(m_document.GetOutput()->GetPos() - position).value_or(0);
}

// Offsets and lengths must run in the same strip order, as a reader pairs them by index. The
// height is that of a full strip; the last one may hold fewer rows.
void CImage::AddStripTags(std::span<const std::uint32_t> offsets, std::span<const std::uint32_t> lengths,
                          std::uint64_t height) {
    m_tags.Add(kRowsPerStrip, Type::Long, static_cast<std::uint32_t>(height));
    m_tags.AddNumbers(kStripOffsets, Type::Long, offsets);
    m_tags.AddNumbers(kStripByteCounts, Type::Long, lengths);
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
        // The row size is passed along because TIFF packs every row by itself; no run may cross
        // from one row to the next.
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
        // Handing back the target itself is what EndStrip relies on when it compares the two
        // pointers.
        return target;
    }
}

// The JPEG stream is coded in memory, since the tags tell where its parts stand.
BSE::CByteStreamPtr CImage::CreateJPEGEncoder() {
    if (format.photometric == Photometric::WhiteIsZero) {
        format.photometric = Photometric::BlackIsZero;
    } else if (format.photometric == Photometric::Palette) {
        // A color map is looked up with a single index per pixel, so extra samples can't be
        // expanded.
        if (format.samplesPerPixel != 1) return nullptr;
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
    // The encoder transforms RGB to YCbCr, so the tags must name YCbCr. Expanded palette rows come
    // this way too, having just been declared RGB.
    if (format.photometric == Photometric::RGB && format.samplesPerPixel == 3) {
        parameters.ColorSpace = BSE::DCTColorSpace::RGB;
        parameters.ColorTransform = 1;
        format.photometric = Photometric::YCbCr;
    } else if (format.photometric == Photometric::YCbCr) {
        parameters.ColorSpace = BSE::DCTColorSpace::YCbCr;
    }
    m_rows->jpeg = BSE::MakeObject<BSE::CMemoryStream>();
    return BSE::MakeObject<BSE::CDCTEncodeFilter>(m_rows->jpeg, parameters, m_document.GetErrorContext());
}

// Serves both streams given by the caller and those just encoded. The positions in the layout are
// those in the output file, so they can go into tags as they are.
bool CImage::WriteJPEG(const BSE::CByteStreamPtr& jpeg) {
    BSE::CBufferedOutputStream& output = *m_document.GetOutput();
    if (!AlignOutput(output)) return false;
    const auto layout = CopyJPEG(jpeg, output);
    if (!layout) return false;
    AddJPEGTags(*layout);
    return true;
}

void CImage::AddJPEGTags(const CJPEGLayout& layout) {
    const std::size_t count = layout.components.size();
    // The frame header decides, whatever the format said before, since a decoder goes by the
    // header.
    format.width = layout.width;
    format.height = layout.height;
    format.bitsPerSample = layout.precision;
    format.samplesPerPixel = static_cast<std::uint32_t>(count);
    // For rows encoded here CreateJPEGEncoder has settled the photometric. For a given stream it
    // follows from the component count; three components without any color marker count as YCbCr.
    if (m_isSourceEncoded) {
        format.photometric = count == 1 ? Photometric::BlackIsZero : Photometric::Separated;
        if (count == 3)
            format.photometric =
                layout.colorTransform.value_or(1) == 0 ? Photometric::RGB : Photometric::YCbCr;
    }
    if (format.photometric == Photometric::YCbCr) {
        const std::uint32_t sampling = layout.components[0].sampling;
        // The two factors share one byte, horizontal in the upper half: 0x21 gives 2 and 1.
        const std::array<std::uint32_t, 2> factors = {sampling >> 4, sampling & 15};
        m_tags.AddRationals(kYCbCrCoefficients, {0.299, 0.587, 0.114});
        m_tags.AddNumbers(kYCbCrSubSampling, Type::Short, factors);
        m_tags.Add(kYCbCrPositioning, Type::Short, 1); // JPEG's samples lie in the middle of their pixels
    }
    // Here the complete stream, from its start marker to its end marker, is the one strip.
    if (format.compression == Compression::JPEG) {
        m_tags.Add(kRowsPerStrip, Type::Long, layout.height);
        m_tags.Add(kStripOffsets, Type::Long, layout.position);
        m_tags.Add(kStripByteCounts, Type::Long, layout.length);
        return;
    }
    // The older scheme lists a table offset for every component, so components that share a table
    // repeat its offset.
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
    // With a first segment at 700 and a last one of 50 bytes at 802, the strip has 802 + 50 - 700
    // = 152 bytes.
    m_tags.Add(kStripByteCounts, Type::Long, last.position + last.length - first.position);
}

void CImage::AddFormatTags() {
    m_tags.Add(kImageWidth, Type::Long, format.width);
    m_tags.Add(kImageLength, Type::Long, format.height);
    // TIFF wants the depth once per sample: 8, 8, 8 for RGB.
    m_tags.AddNumbers(kBitsPerSample, Type::Short,
                      std::vector<std::uint32_t>(format.samplesPerPixel, format.bitsPerSample));
    m_tags.Add(kCompression, Type::Short, static_cast<std::uint32_t>(format.compression));
    m_tags.Add(kPhotometricInterpretation, Type::Short, static_cast<std::uint32_t>(format.photometric));
    m_tags.Add(kSamplesPerPixel, Type::Short, format.samplesPerPixel);
    m_tags.Add(kPlanarConfiguration, Type::Short, format.planarConfiguration);
    if (format.photometric == Photometric::Separated) m_tags.Add(kInkSet, Type::Short, 1);
    // Without this tag readers assume factors of 2 and 2, so full sampling has to be stated.
    // Factors that AddJPEGTags took from the stream must stay.
    if (format.photometric == Photometric::YCbCr && !m_tags.Has(kYCbCrSubSampling))
        m_tags.AddNumbers(kYCbCrSubSampling, Type::Short, std::array{1u, 1u});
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
    // A resolution is written when both directions are known, never half of it.
    if (format.resolutionX > 0 && format.resolutionY > 0) {
        m_tags.AddRationals(kXResolution, {format.resolutionX});
        m_tags.AddRationals(kYResolution, {format.resolutionY});
    }
    if (format.positionX > 0) m_tags.AddRationals(kXPosition, {format.positionX});
    if (format.positionY > 0) m_tags.AddRationals(kYPosition, {format.positionY});
    if (format.orientation != 0) m_tags.Add(kOrientation, Type::Short, format.orientation);
    if (format.newSubfileType != 0) m_tags.Add(kNewSubfileType, Type::Long, format.newSubfileType);
    // Numbers count from 0, so a negative one stands for no number.
    if (format.pageNumber >= 0) {
        const std::array<std::uint32_t, 2> numbers = {static_cast<std::uint32_t>(format.pageNumber),
                                                      format.pageTotal};
        m_tags.AddNumbers(kPageNumber, Type::Short, numbers);
    }
    if (format.imageLayer[0] != 0) m_tags.AddNumbers(kImageLayer, Type::Short, format.imageLayer);
}

} // namespace TIFF
