/*
 * Encodes the samples of an image in several ways at once and keeps the smallest result.
 * EncodeSmallest starts a CEncoding for each coding that is allowed and can hold the image, feeds
 * all of them the same blocks, and drops those that fail or reach their limit. What is left gets
 * finished and compared, JPEG data after a second, lossless coding if that helps. The image itself
 * only changes when EnterCoding puts a result into its object.
 */
#include "optimizer/imagecodings.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "pdf/core/filterfactory.h"
#include "pdf/core/generator.h"
#include "pdf/core/streamobject.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

namespace PDF {
namespace {

// The limits are checked after each block, so a hopeless encoder gets at most one block too many.
constexpr std::size_t kBlockSize = 65536;

// The filter follows from the compression, which therefore has to be declared first. An empty one
// means that the samples are stored as they are.
struct CCoding {
    Compression compression;
    std::int32_t faxRows = 0; // K, the kind of its rows
    std::string_view filter = BSE::GetFilterName(compression);
};
// The order decides between equals: a later result has to be smaller to replace an earlier one.
const CCoding kCodings[] = {
    {eComprRaw},          {eComprJPEG},       {eComprFlate}, {eComprLZW},      {eComprGroup3, 0},
    {eComprGroup3_2D, 2}, {eComprGroup4, -1}, {eComprJBIG2}, {eComprJPEG2000},
};

bool CanHold(Compression compression, CImage& image) {
    const CColorSpace* space = image.GetColorSpace();
    // This rules out every coding, even the raw one. EncodeSmallest may still fall back on Flate.
    if (!space) return false;
    const int components = space->GetNComponents();
    switch (compression) {
    case eComprJPEG:
    case eComprJPEG2000:
        // Neighbouring indexes have nothing in common, and a colour key needs exact samples. JPEG 2000 data
        // are colours, whatever Decode says.
        return image.GetBitsPerComponent() == 8 && space->GetFamily() != TColorSpaceFamily::Indexed &&
               !image.GetMask().IsArray() && (components == 1 || components == 3 || components == 4) &&
               (compression == eComprJPEG || !image.HasDecode());
    case eComprGroup3:
    case eComprGroup3_2D:
    case eComprGroup4:
    case eComprJBIG2:
        // These codings know only black and white: one bit for each pixel.
        return image.GetBitsPerComponent() == 1 && components == 1;
    default:
        return true;
    }
}

CObjectPtr MakeParameters(const CCoding& coding, CImage& image, const CImageCodings& codings) {
    const CObjectPtr parameters = Make<CDictionaryObject>();
    // The name covers all three fax codings; K tells them apart.
    if (coding.filter == "CCITTFaxDecode") {
        parameters.AddEntry("K", Make<CIntegerObject>(coding.faxRows));
        parameters.AddEntry("Columns", Make<CIntegerObject>(image.GetWidth()));
        // Rows of both kinds say which they are behind an EOL. Not all readers look for that without one.
        if (coding.faxRows > 0) parameters.AddEntry("EndOfLine", Make<CBooleanObject>(true));
    } else if (coding.compression == eComprJBIG2) {
        parameters.AddEntry("XResolution", Make<CRealObject>(codings.resolutionX));
        parameters.AddEntry("YResolution", Make<CRealObject>(codings.resolutionY));
    } else if (IsLossy(coding.compression)) {
        // These entries only steer the encoder. CEncoding drops them once it is made, so they
        // don't reach the file.
        parameters.AddEntry("Quality", Make<CIntegerObject>(std::max(codings.quality, 1))); // 0 is no quality
        if (coding.compression == eComprJPEG && codings.halvesCMYK)
            parameters.AddEntry("ColorTransform", Make<CIntegerObject>(1));
    }
    return parameters;
}

// One coding at work.
class CEncoding {
public:
    // Without a filter the encoder is the memory stream itself, and samples go straight into it.
    CEncoding(const CCoding& coding, CImage& image, const CImageCodings& codings)
        : m_coding(coding), m_data(BSE::MakeObject<BSE::CMemoryStream>()), m_encoder(m_data) {
        if (coding.filter.empty()) return;
        m_parameters = MakeParameters(coding, image, codings);
        // The product needs 64 bits: 80000 rows of 60000 bytes are 4800000000, more than 32 bits
        // hold.
        const std::uint64_t size =
            image.GetFormat().GetRowSize() * static_cast<std::uint64_t>(image.GetHeight());
        m_encoder = CreateEncodeFilter(m_data, coding.filter, image.GetObject(), m_parameters, size);
        if (IsLossy(coding.compression)) m_parameters.Reset(); // only the encoder asks for the quality
    }
    [[nodiscard]] bool IsValid() const { return m_encoder.IsValid(); }
    [[nodiscard]] Compression GetCompression() const { return m_coding.compression; }
    // False when it has failed or can't stay below the limit.
    bool Write(const unsigned char* samples, std::uint64_t count, std::uint64_t limit) {
        // Counts only what has reached memory so far. The encoder may still hold data back, so the
        // size is compared again after Finish.
        return m_encoder->WriteAll(samples, count) && static_cast<std::uint64_t>(m_data->GetLength()) < limit;
    }
    // Has to come before GetResult, as the encoder may write its last data here.
    bool Finish() { return m_encoder->Finish() && !m_data->HasFailed(); }
    [[nodiscard]] CCodedImage GetResult() const {
        return {m_coding.compression, m_data,
                m_coding.filter.empty() ? CObjectPtr() : Make<CNameObject>(m_coding.filter), m_parameters};
    }

private:
    CCoding m_coding;
    // Declared before the encoder, which is initialised from it.
    BSE::CByteStreamPtr m_data;
    BSE::CByteStreamPtr m_encoder;
    CObjectPtr m_parameters;
};

// Takes so many bytes every so often. Null where that fails.
BSE::CByteStreamPtr Compress(BSE::IByteStream& from, std::string_view filter, std::uint64_t start,
                             std::uint64_t count, std::uint64_t distance) {
    CObjectPtr parameters;
    const auto data = BSE::MakeObject<BSE::CMemoryStream>();
    const auto length = static_cast<std::uint64_t>(from.GetLength());
    const BSE::CByteStreamPtr encoder = CreateEncodeFilter(data, filter, {}, parameters, length);
    // A piece that would cross the end is left out. With 40000 bytes, a start of 8192, a count of
    // 2048 and a distance of 16384, the pieces begin at 8192 and 24576. Empty data end the loop at
    // once, even with a distance of 0.
    for (std::uint64_t position = start; position < length && position + count <= length;
         position += distance)
        if (!from.SetPos(static_cast<std::int64_t>(position)) || !encoder->CopyFrom(&from, count)) return {};
    return encoder->Finish() ? data : nullptr;
}

// Large data that don't repeat themselves take as long to compress as they took to make. Pieces of them tell,
// when these lie so close that no plain part of an image falls between them.
bool IsWorthCompressing(BSE::IByteStream& data, std::string_view filter) {
    constexpr std::uint64_t large = 65536;
    constexpr std::uint64_t distance = 16384, count = distance / 8, start = distance / 2; // behind the tables
    const auto length = static_cast<std::uint64_t>(data.GetLength());
    if (length < large) return true;
    const BSE::CByteStreamPtr pieces = Compress(data, filter, start, count, distance);
    // The number of pieces that Compress takes, times their size. For 65536 bytes that is (55296 /
    // 16384 + 1) * 2048 = 8192, and the pieces must shrink below 81 * 99 = 8019. The length
    // checked above keeps the subtraction from going below zero.
    const std::uint64_t total = ((length - start - count) / distance + 1) * count;
    return pieces && static_cast<std::uint64_t>(pieces->GetLength()) < total / 100 * 99;
}

// JPEG data repeat themselves where the image is plain, and in their tables.
void CompressAgain(CCodedImage& jpeg, std::int32_t compression) {
    // Any other value means that JPEG data stay as they are.
    if (compression != eComprFlate && compression != eComprLZW) return;
    const std::string_view name = BSE::GetFilterName(static_cast<Compression>(compression));
    if (!IsWorthCompressing(*jpeg.data, name)) return;
    const auto length = static_cast<std::uint64_t>(jpeg.data->GetLength());
    // A count and a distance of the whole length make this a single piece.
    const BSE::CByteStreamPtr data = Compress(*jpeg.data, name, 0, length, length);
    // The second name brings a slash, and the two names need brackets around them: 14 bytes for
    // FlateDecode. JPEG data of 10000 bytes then have to shrink to 9985 or less.
    const std::int64_t entrySize = static_cast<std::int64_t>(name.size()) + 3;
    if (!data || data->GetLength() + entrySize >= jpeg.data->GetLength()) return;
    // Readers undo filters in the order of the array, so the one applied last comes first.
    const CObjectPtr filters = Make<CArrayObject>();
    filters.Add(Make<CNameObject>(name));
    filters.Add(jpeg.filter);
    jpeg.filter = filters;
    jpeg.data = data;
}

} // namespace

// Writes the entries out to measure them. Without either this is still the size of an empty
// dictionary; 0 means that writing failed.
std::uint64_t GetEntrySize(const CObjectPtr& filter, const CObjectPtr& parameters) {
    const auto text = BSE::MakeObject<BSE::CMemoryStream>();
    CGenerator generator(text);
    const CObjectPtr entries = Make<CDictionaryObject>();
    if (filter) entries.AddEntry("Filter", filter);
    if (parameters) entries.AddEntry("DecodeParms", parameters);
    generator.WriteDictionary(entries);
    return generator.Flush() ? static_cast<std::uint64_t>(text->GetLength()) : 0;
}

void EnterCoding(CImage& image, const CCodedImage& coded) {
    const CObjectPtr& object = image.GetObject();
    if (!image.HasDecode()) object.DeleteEntry("Decode");
    image.SetBitsPerComponent(image.GetBitsPerComponent());
    // Entries for the old data would make readers decode the new ones wrongly, so the short names
    // go too. Raw data get no new entries.
    for (const char* key : {"Filter", "DecodeParms", "F", "DP"}) object.DeleteEntry(key);
    if (coded.filter) object.AddEntry("Filter", coded.filter);
    if (coded.parameters) object.AddEntry("DecodeParms", coded.parameters);
    object.GetIndirect()->SetStreamObject(Make<CStreamObject>(coded.data));
}

std::optional<CCodedImage> EncodeSmallest(CImage& image, const CImageCodings& codings, std::uint64_t limit) {
    std::vector<CEncoding> encodings;
    for (const CCoding& coding : kCodings) {
        // The value of the compression is the number of its bit in the set.
        if ((codings.allowed >> coding.compression & 1) == 0 || !CanHold(coding.compression, image)) continue;
        if (CEncoding encoding(coding, image, codings); encoding.IsValid())
            encodings.push_back(std::move(encoding));
    }
    // Flate takes over even if it isn't allowed, so that the image gets a coding at all. Where
    // splitting into layers is allowed, the result is empty instead.
    if (encodings.empty() && (codings.allowed & kSplitIntoLayers) == 0)
        encodings.emplace_back(*std::ranges::find(kCodings, eComprFlate, &CCoding::compression), image,
                               codings);
    if (encodings.empty()) return {};
    const BSE::CByteStreamPtr samples = image.GetSampleStream();
    // Callers get the same empty result as when nothing is small enough; only the trace tells the
    // difference.
    const auto fail = [](const char* message) {
        BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", message);
        return std::nullopt;
    };
    if (!samples || !samples->Rewind()) return fail("Cannot read image into memory");

    // Takes the limit by reference, as it sinks with each result below. With 10000 and a lossy
    // limit of 7000, a JPEG of 6500 bytes is kept, and Flate must then stay below 6500.
    const auto getLimit = [&](Compression compression) {
        return IsLossy(compression) ? std::min(limit, codings.lossyLimit) : limit;
    };
    std::vector<unsigned char> block(kBlockSize);
    while (const std::uint64_t count = samples->Read(block.data(), block.size())) {
        std::erase_if(encodings, [&](CEncoding& encoding) {
            return !encoding.Write(block.data(), count, getLimit(encoding.GetCompression()));
        });
        // No coding can win any more, so the rest of the samples needn't be read.
        if (encodings.empty()) return {};
    }
    // The loop ends on a failed read as well as at the end. Without this check, a cut-off image
    // could pass for a small one.
    if (samples->HasFailed()) return fail("Cannot read image into memory");

    std::optional<CCodedImage> smallest;
    for (CEncoding& encoding : encodings) {
        if (!encoding.Finish()) {
            BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", "Failed to encode image.");
            // One failure doesn't spoil the results of the others.
            continue;
        }
        CCodedImage result = encoding.GetResult();
        // Comes before the comparison, since the second coding may bring the data below the limit.
        if (result.compression == eComprJPEG) CompressAgain(result, codings.jpegOuterCompression);
        if (result.GetSize() >= getLimit(result.compression)) continue;
        limit = result.GetSize();
        smallest = std::move(result);
    }
    return smallest;
}

} // namespace PDF
