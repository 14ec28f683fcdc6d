/*
 * Turns the bilevel images of a print stream into the pages of a TIFF file held in memory. A
 * stream that opens with a begin-segment byte goes straight to CConverter; from other streams
 * CFieldReader first joins the contents of the picture data fields, because an image may run
 * across several of them. CConverter then walks the bytes field by field: a begin field makes a
 * page, the fields behind it describe it and gather its coded data, and the end field writes it.
 * The open page is the shared state: once a field drops it, the rest of that image passes without
 * effect.
 */
#include "imaging/codecs/ioca.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "common/byteorder.h"
#include "imaging/tiff/document.h"
#include "imaging/tiff/samplestreams.h"

#include <algorithm>
#include <optional>

namespace PDF {
namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::string_view kComponent = "IOCA";

// First bytes of files.
constexpr int kCarriageControl = 0x5A, kBeginSegment = 0x70, kFieldLength = 0x00;

// Structured fields of MO:DCA.
constexpr int kFieldClass = 0xD3;
constexpr std::uint32_t kImagePictureData = 0xD3EEFB;
// Two bytes of length, three of identifier, one of flags and two more. The length counts these
// eight too, so a field of length 16 carries 8 bytes of data.
constexpr std::size_t kIntroducerSize = 8;
constexpr std::uint8_t kHasExtension = 0x80, kHasPadding = 0x08;

// Self-defining fields of IOCA.
enum Field : std::uint32_t {
    kBeginImage = 0x91,
    kEndImage = 0x93,
    kImageSize = 0x94,
    kImageEncoding = 0x95,
    kPixelSize = 0x96,
    // Takes two bytes in the stream, 0xFE and then 0x92, and its length has two bytes instead of
    // one.
    kImageData = 0xFE92,
};
constexpr std::uint8_t kPlainBits = 0x03, kGroup4 = 0x82;

template <typename... Arguments>
void TraceProblem(std::string_view format, const Arguments&... arguments) {
    BSE::Trace(BSE::TraceSeverity::Error, kComponent, format, arguments...);
}

// Gives nothing when the input ends before `count` bytes are there. A count of 0 gives an empty
// vector, so an empty field isn't taken for a failure.
std::optional<Bytes> ReadBytes(BSE::CBufferedInputStream& input, std::size_t count) {
    Bytes bytes(count);
    if (input.ReadAll(bytes.data(), count) < count) return std::nullopt;
    return bytes;
}

class CConverter {
public:
    CConverter(BSE::CByteStreamPtr output, BSE::IErrorContext* context)
        : m_document(
              BSE::MakeObject<TIFF::CDocument>(std::move(output), TIFF::CDocument::Mode::Write, context)) {}

    // False when no page was written.
    bool ConvertSegments(BSE::CBufferedInputStream& input);

private:
    void TakeField(std::uint32_t code, const Bytes& data);
    void TakeSize(const Bytes& data);
    void TakeEncoding(const Bytes& data);
    void WritePage();

    BSE::CObjectPtr<TIFF::CDocument> m_document;
    BSE::CObjectPtr<TIFF::CPage> m_page; // none outside images, and for those that are left out
    BSE::CObjectPtr<BSE::CMemoryStream> m_data;
    // Belongs to the current image; a begin field sets it back, so that one image's bit order
    // doesn't reach the next.
    bool m_isLowBitFirst = false;
    // Counts the images left out too, so that a message names the place of the image in the
    // stream, from 1 on.
    int m_images = 0;
    int m_pages = 0;
};

// A broken field ends the loop but not the conversion: pages written up to there stay, and the
// document is finished in either case. That's why Finish stands before the test of m_pages.
bool CConverter::ConvertSegments(BSE::CBufferedInputStream& input) {
    input.SetByteOrder(BSE::ByteOrder::Big);
    for (int byte = input.ReadByte(); byte >= 0; byte = input.ReadByte()) {
        const bool isLong = byte == 0xFE;
        const auto code = static_cast<std::uint32_t>(isLong ? 0xFE00 + input.ReadByte() : byte);
        // The mask keeps long lengths positive: 0xFFF0 as a signed number is -16 and becomes
        // 65520. A short length missing at the end of the input stays negative and is refused
        // below.
        const int length = isLong ? input.ReadInt16() & 0xFFFF : input.ReadByte();
        const auto data = length >= 0 ? ReadBytes(input, static_cast<std::size_t>(length)) : std::nullopt;
        if (!data) {
            TraceProblem("Invalid sdf field length %d", length);
            break;
        }
        TakeField(code, *data);
    }
    return m_document->Finish() && m_pages > 0;
}

void CConverter::TakeField(std::uint32_t code, const Bytes& data) {
    if (code == kBeginImage) {
        ++m_images;
        m_page = m_document->CreatePage();
        m_page->SetColorModel(TIFF::ColorModel::Bitonal);
        m_data = BSE::MakeObject<BSE::CMemoryStream>();
        m_isLowBitFirst = false;
    }
    // Fields outside an image, or behind the one that dropped its page, end here until the next
    // begin field.
    if (!m_page) return;
    if (code == kImageSize) TakeSize(data);
    if (code == kImageEncoding) TakeEncoding(data);
    if (code == kPixelSize && !data.empty() && data[0] != 1) {
        TraceProblem("IDE Size Parameter must be 1 - Page skipped.");
        m_page.Reset();
    }
    // The data of one image may come in several fields, which are joined in their order.
    if (code == kImageData) m_data->WriteAll(data.data(), data.size());
    if (code == kEndImage) WritePage();
}

void CConverter::TakeSize(const Bytes& data) {
    // One byte for the unit and four numbers of two bytes make 9. A shorter field is ignored and
    // leaves the page's format as it was.
    if (data.size() < 9) return;
    // Resolutions count pixels in ten inches, or in ten centimetres.
    const double factor = data[0] == 0 ? 0.1 : data[0] == 1 ? 0.254 : 1;
    const auto get = [&data](std::size_t i) { return common::LoadBigEndian<std::uint16_t>(&data[i]); };
    m_page->format.resolutionX = get(1) * factor;
    m_page->format.resolutionY = get(3) * factor;
    m_page->format.width = get(5);
    m_page->format.height = get(7);
}

void CConverter::TakeEncoding(const Bytes& data) {
    if (data.size() < 2) return;
    // The third byte may be missing; the high bit then comes first.
    m_isLowBitFirst = data.size() > 2 && data[2] != 0;
    m_page->format.compression = data[0] == kGroup4 ? TIFF::Compression::Group4 : TIFF::Compression::None;
    if (data[0] != kGroup4 && data[0] != kPlainBits) {
        TraceProblem("Compression type %d not suppported - Page %d skipped.", data[0], m_images);
        m_page.Reset();
    } else if (data[1] != 1) {
        TraceProblem("Recording order %d not supported - Page %d skipped.", data[1], m_images);
        m_page.Reset();
    }
}

void CConverter::WritePage() {
    BSE::CByteStreamPtr data = m_data;
    // Gathering the data left the stream at its end, so it has to go back to the start before the
    // filter reads it.
    if (m_isLowBitFirst && m_data->Rewind()) data = BSE::MakeObject<TIFF::CSwapBitsFilter>(m_data);
    m_page->SetEncodedData(std::move(data));
    if (m_page->Write()) ++m_pages;
    m_page.Reset();
}

// Joins what the image fields of a document hold.
class CFieldReader {
public:
    explicit CFieldReader(BSE::CBufferedInputStream& input) : m_input(input) {}

    // False when the structure is broken.
    bool CollectImages(BSE::CMemoryStream& to);

private:
    bool FindField(std::size_t& length);
    static void DropExtras(std::uint8_t flags, Bytes& data);

    BSE::CBufferedInputStream& m_input;
};

bool CFieldReader::CollectImages(BSE::CMemoryStream& to) {
    std::size_t length = 0;
    while (m_input.PeekByte() >= 0) {
        if (!FindField(length)) {
            TraceProblem("Classcode 0xd3 not found");
            return false;
        }
        // FindField has already consumed three of the eight bytes. Of the five read here, the
        // first two complete the identifier and the third holds the flags.
        const auto introducer = ReadBytes(m_input, kIntroducerSize - 3); // behind length and class
        auto data = introducer && length >= kIntroducerSize ? ReadBytes(m_input, length - kIntroducerSize)
                                                            : std::nullopt;
        if (!data) {
            TraceProblem("Invalid structured field introducer");
            return false;
        }
        const std::uint32_t identifier = kFieldClass << 16 | (*introducer)[0] << 8 | (*introducer)[1];
        if (identifier != kImagePictureData) continue;
        DropExtras((*introducer)[2], *data);
        if (!to.WriteAll(data->data(), data->size())) return false;
    }
    return true;
}

// The length stands in front of the class code. Whatever else comes before is passed over.
bool CFieldReader::FindField(std::size_t& length) {
    int high = 0, low = 0;
    for (int byte = m_input.ReadByte(); byte >= 0; byte = m_input.ReadByte()) {
        length = static_cast<std::size_t>(high * 256 + low);
        // For 5A 00 10 D3 the two bytes kept when D3 arrives are 00 and 10, so the length is 16
        // and the carriage control has dropped out. A D3 behind a number below 8 can't begin a
        // field and is passed over.
        if (byte == kFieldClass && length >= kIntroducerSize) return true;
        high = low;
        low = byte;
    }
    return false;
}

// An extension in front of the data begins with its own length, padding ends with it.
void CFieldReader::DropExtras(std::uint8_t flags, Bytes& data) {
    // The length byte counts itself: a 4 removes that byte and three more. A length beyond the
    // data removes all of them.
    if (flags & kHasExtension && !data.empty())
        data.erase(data.begin(), data.begin() + std::min<std::ptrdiff_t>(data[0], std::ssize(data)));
    if (!(flags & kHasPadding) || data.empty()) return;
    std::size_t padding = data.back();
    // A last byte of 0 means that the length stands in the two bytes before it. An end of 01 2C 00
    // gives 0x012C = 300 bytes of padding, these three included.
    if (padding == 0 && data.size() >= 3)
        padding = common::LoadBigEndian<std::uint16_t>(&data[data.size() - 3]);
    data.resize(data.size() - std::min(padding, data.size()));
}

} // namespace

// Just a first test on one byte. 0x00 is the high byte of a field length below 256, in streams
// without carriage controls.
bool IsPrintStream(int firstByte) {
    return firstByte == kCarriageControl || firstByte == kBeginSegment || firstByte == kFieldLength;
}

BSE::CByteStreamPtr ConvertPrintStream(BSE::CBufferedInputStream& input, BSE::IErrorContext* context) {
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    CConverter converter(output, context);
    // Peeking leaves the byte in the input, where ConvertSegments needs it as the code of the
    // first field.
    if (input.PeekByte() == kBeginSegment) {
        if (!converter.ConvertSegments(input)) return nullptr;
        return output;
    }
    const auto images = BSE::MakeObject<BSE::CMemoryStream>();
    if (!CFieldReader(input).CollectImages(*images) || !images->Rewind()) return nullptr;
    const auto segments = BSE::MakeObject<BSE::CBufferedInputStream>(images);
    if (!converter.ConvertSegments(*segments)) return nullptr;
    return output;
}

} // namespace PDF
