/*
 * Moves JPEG data into and out of a TIFF file. On the way in, CopyJPEG walks a stream marker by
 * marker, writes it to the output and notes where its tables and coded data land, so that tags can
 * point at them. On the way out, CJPEGExtractor looks for a complete stream in the file and,
 * failing that, builds one from header segments, tables named by tags, and the strips. Both
 * directions share the helpers that read and write segments. Building has a fixed order: tables
 * first, since the frame and scan headers refer to the numbers they were given.
 */
#include "imaging/tiff/jpegdata.h"

#include "base/streams/memory.h"
#include "common/byteorder.h"
#include "common/checked.h"
#include "imaging/tiff/document.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <span>

namespace TIFF {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Second bytes of the markers (ITU-T T.81, table B.1).
enum Marker : int {
    kTEM = 0x01,
    kSOF0 = 0xC0,
    kDHT = 0xC4,
    kSOF7 = 0xC7,
    kRST0 = 0xD0,
    kRST7 = 0xD7,
    kSOI = 0xD8,
    kEOI = 0xD9,
    kSOS = 0xDA,
    kDQT = 0xDB,
    kDRI = 0xDD,
    kAPP0 = 0xE0,
    kAPP14 = 0xEE,
    kAPP15 = 0xEF,
    kCOM = 0xFE,
};

// A Huffman table starts with 16 counts, one for each code length from 1 to 16 bits; the values
// follow.
constexpr std::size_t kHuffmanCounts = 16;
// Table numbers read from a stream are checked against kMostTables before they index the layout's
// arrays.
constexpr std::size_t kMostTables = 4, kMostComponents = 8;

// DHT lies inside the range of frame markers and has to be left out. Frames above SOF7 don't
// match, so a stream with just such a frame leaves no components noted, and IsUsable turns it
// down.
bool IsFrame(int marker) {
    return marker >= kSOF0 && marker <= kSOF7 && marker != kDHT;
}

// Markers without a payload have no length field either; reading one would swallow the bytes that
// follow.
bool HasPayload(int marker) {
    return marker != kTEM && (marker < kRST0 || marker > kEOI);
}

// The marker behind any fill bytes, or -1. The reader stands behind the first 0xFF.
int ReadMarker(BSE::CBufferedInputStream& input) {
    // A result of 0 means that the 0xFF was a stuffed data byte and no marker at all; callers have
    // to handle it.
    int byte = 0xFF;
    while (byte == 0xFF) byte = input.ReadByte();
    return byte;
}

// Without the two bytes of its length; nothing when it is cut short.
std::optional<Bytes> ReadPayload(BSE::CBufferedInputStream& input) {
    const int high = input.ReadByte(), low = input.ReadByte();
    const int length = high * 256 + low;
    // The length counts its own two bytes, so less than 2 is malformed and would make the size
    // below negative. A length of 0x0043 = 67 leaves 65 bytes, the payload of one 8-bit
    // quantization table.
    if (high < 0 || low < 0 || length < 2) return std::nullopt;
    Bytes payload(static_cast<std::size_t>(length - 2));
    if (input.ReadAll(payload.data(), payload.size()) != payload.size()) return std::nullopt;
    return payload;
}

// Marker and length take four bytes in front of the payload; CopySegment counts on this when it
// notes positions. The payload may have at most 65533 bytes, or the length would not fit into its
// two bytes.
void AppendSegment(Bytes& to, int marker, std::span<const std::uint8_t> payload) {
    const std::size_t length = payload.size() + 2;
    to.insert(to.end(), {0xFF, static_cast<std::uint8_t>(marker), static_cast<std::uint8_t>(length >> 8),
                         static_cast<std::uint8_t>(length)});
    to.insert(to.end(), payload.begin(), payload.end());
}

std::optional<std::uint32_t> GetColorTransform(int marker, const Bytes& payload) {
    // Five bytes are compared, so the zero behind the name counts as well. JFIF data with three
    // components are YCbCr by definition, hence the 1.
    if (marker == kAPP0 && payload.size() >= 5 && std::memcmp(payload.data(), "JFIF", 5) == 0) return 1;
    // The name is followed by a version and two flag words of two bytes each, which puts the
    // transform at 5 + 6 = 11.
    if (marker == kAPP14 && payload.size() >= 12 && std::memcmp(payload.data(), "Adobe", 5) == 0)
        return payload[11];
    return std::nullopt;
}

// Good for one run: Copy fills the layout as segments pass and moves it out at the end. The Note
// methods check a segment before it is written and return false when it can't be used.
class CJPEGCopier {
public:
    CJPEGCopier(BSE::CBufferedInputStream& input, BSE::CBufferedOutputStream& output)
        : m_input(input), m_output(output) {}

    std::optional<CJPEGLayout> Copy();

private:
    bool CopyData();
    bool CopySegment(int marker);
    bool WriteMarker(int marker) {
        return m_output.WriteByte(0xFF) && m_output.WriteByte(static_cast<unsigned char>(marker));
    }
    bool NoteFrame(const Bytes& payload);
    // The position is that of the payload in the output, not in the source; the two differ as soon
    // as a segment is dropped.
    bool NoteQuantization(const Bytes& payload, std::uint32_t position);
    bool NoteHuffman(const Bytes& payload, std::uint32_t position);
    bool NoteScan(const Bytes& payload);
    [[nodiscard]] bool IsUsable() const;

    BSE::CBufferedInputStream& m_input;
    BSE::CBufferedOutputStream& m_output;
    CJPEGLayout m_layout;
};

std::optional<CJPEGLayout> CJPEGCopier::Copy() {
    if (m_input.ReadByte() != 0xFF || ReadMarker(m_input) != kSOI) return std::nullopt;
    const auto start = common::CheckedCast<std::uint32_t>(m_output.GetPos());
    if (!start || !WriteMarker(kSOI)) return std::nullopt;
    m_layout.position = *start;
    for (int byte = m_input.ReadByte(); byte >= 0; byte = m_input.ReadByte()) {
        // Stray bytes between segments are skipped and don't reach the output.
        if (byte != 0xFF) continue;
        const int marker = ReadMarker(m_input);
        // The end of the input counts like an end marker, so a stream that lacks its EOI is still
        // accepted.
        if (marker < 0 || marker == kEOI) break;
        if (marker == 0) continue;
        if (!CopySegment(marker)) return std::nullopt;
        // Coded data follow a scan header and every restart marker. Each stretch becomes a segment
        // of its own in the layout.
        const bool isBeforeData = marker == kSOS || (marker >= kRST0 && marker <= kRST7);
        if (isBeforeData && !CopyData()) return std::nullopt;
    }
    // The end marker is written here, whether or not the source had one. HasFailed tells a read
    // error from a plain end, which look the same in the loop.
    if (!WriteMarker(kEOI) || m_input.HasFailed() || !IsUsable()) return std::nullopt;
    const auto end = common::CheckedCast<std::uint32_t>(m_output.GetPos());
    if (!end) return std::nullopt;
    // Both the start and the end marker are included, so position and length together describe a
    // complete stream.
    m_layout.length = *end - *start;
    return std::move(m_layout);
}

// Up to the next marker.
bool CJPEGCopier::CopyData() {
    const std::int64_t start = m_output.GetPos();
    while (true) {
        // Looks at what is buffered without taking it; nothing there means the end of the input.
        const auto bytes = m_input.PeekBuffer();
        if (bytes.empty()) break;
        // Without a 0xFF the search result is larger than the buffer, and the minimum then takes
        // all of it.
        const std::size_t size = std::min(bytes.find(static_cast<unsigned char>(0xFF)), bytes.size());
        if (!m_output.WriteAll(bytes.data(), size)) return false;
        m_input.Consume(size);
        if (size == bytes.size()) continue;
        // The marker's second byte may lie in the next buffer: look without taking the 0xFF away for good.
        const std::int64_t position = m_input.GetPos();
        m_input.ReadByte();
        // A 0xFF with 0 behind it is a data byte. Anything else, the end included, stops the copy,
        // and the 0xFF is given back because Copy looks for it to find the marker.
        if (m_input.PeekByte() != 0) {
            if (!m_input.SetPos(position)) return false;
            break;
        }
        m_input.ReadByte();
        // The pair is copied as a pair; without the 0 a decoder would take the 0xFF for the start
        // of a marker.
        if (!m_output.WriteByte(0xFF) || !m_output.WriteByte(0)) return false;
    }
    const auto end = common::CheckedCast<std::uint32_t>(m_output.GetPos());
    if (!end) return false;
    // The end fits into 32 bits, so the start does too, and its cast loses nothing. A marker that
    // follows at once gives a segment of length 0.
    m_layout.segments.push_back(
        {static_cast<std::uint32_t>(start), *end - static_cast<std::uint32_t>(start)});
    return true;
}

bool CJPEGCopier::CopySegment(int marker) {
    if (!HasPayload(marker)) return WriteMarker(marker);
    const std::optional<Bytes> payload = ReadPayload(m_input);
    if (!payload) return false;
    // Application data and comments are left out of the output; all that is kept of them is the
    // color transform, which AddJPEGTags turns into a photometric.
    if ((marker >= kAPP0 && marker <= kAPP15) || marker == kCOM) {
        const auto transform = GetColorTransform(marker, *payload);
        // An Adobe marker says more than a JFIF one, wherever the two stand.
        if (transform && !m_layout.hasAdobeMarker) m_layout.colorTransform = transform;
        m_layout.hasAdobeMarker = m_layout.hasAdobeMarker || (transform && marker == kAPP14);
        return true;
    }
    // The payload will stand behind the marker and the length, four bytes from here. Taken before
    // writing, the position lets the Note methods reject a bad segment before any of it is in the
    // output.
    const auto position = common::CheckedCast<std::uint32_t>(m_output.GetPos() + 4);
    if (!position) return false;
    if (IsFrame(marker) && !NoteFrame(*payload)) return false;
    if (marker == kDQT && !NoteQuantization(*payload, *position)) return false;
    if (marker == kDHT && !NoteHuffman(*payload, *position)) return false;
    if (marker == kSOS && !NoteScan(*payload)) return false;
    if (marker == kDRI && payload->size() >= 2)
        m_layout.restartInterval = common::LoadBigEndian<std::uint16_t>(payload->data());
    Bytes segment;
    AppendSegment(segment, marker, *payload);
    return m_output.WriteAll(segment.data(), segment.size());
}

bool CJPEGCopier::NoteFrame(const Bytes& payload) {
    // Six fixed bytes, then three for each component: a frame with three components needs 15.
    if (payload.size() < 6 || payload[5] > kMostComponents || payload.size() < 6u + 3u * payload[5])
        return false;
    m_layout.precision = payload[0];
    m_layout.height = common::LoadBigEndian<std::uint16_t>(&payload[1]);
    m_layout.width = common::LoadBigEndian<std::uint16_t>(&payload[3]);
    // A further frame header replaces the components of the one before instead of adding to them.
    m_layout.components.clear();
    for (std::size_t i = 0; i < payload[5]; ++i) {
        const std::uint8_t* from = &payload[6 + 3 * i];
        // AddJPEGTags uses this number as an index without another check.
        if (from[2] >= kMostTables) return false;
        m_layout.components.push_back({from[0], from[1], from[2]});
    }
    return true;
}

// One segment may hold several tables, each a byte with value size and number, then 64 values. The
// noted offset points behind that byte, at the values. With the payload at 100 and two 8-bit
// tables, these are 101 and 166, and the loop ends at 130.
bool CJPEGCopier::NoteQuantization(const Bytes& payload, std::uint32_t position) {
    for (std::size_t i = 0; i < payload.size();) {
        const std::uint32_t table = payload[i] & 15u, valueSize = payload[i] >> 4 ? 2 : 1;
        if (table >= kMostTables) return false;
        m_layout.quantizationTables[table] = position + static_cast<std::uint32_t>(++i);
        i += std::size_t{64} * valueSize;
    }
    return true;
}

// Like NoteQuantization, it notes the place behind the leading byte, where the 16 counts begin.
// How far a table reaches follows from those counts: if they add up to 12, it takes 1 + 16 + 12 =
// 29 bytes.
bool CJPEGCopier::NoteHuffman(const Bytes& payload, std::uint32_t position) {
    for (std::size_t i = 0; i < payload.size();) {
        const std::uint32_t table = payload[i] & 15u;
        const bool isDC = payload[i] >> 4 == 0;
        // The counts are summed below, so all 16 must lie within the payload.
        if (table >= kMostTables || payload.size() - i < 1 + kHuffmanCounts) return false;
        (isDC ? m_layout.dcTables : m_layout.acTables)[table] = position + static_cast<std::uint32_t>(++i);
        const auto counts = payload.begin() + static_cast<std::ptrdiff_t>(i);
        i += kHuffmanCounts + std::accumulate(counts, counts + kHuffmanCounts, std::size_t{0});
    }
    return true;
}

// Fills in the Huffman tables of components that NoteFrame has listed, so the frame must come
// first. Identifiers the frame doesn't have are passed over. With several scans, the last one that
// names a component decides.
bool CJPEGCopier::NoteScan(const Bytes& payload) {
    ++m_layout.scans;
    if (payload.empty() || payload.size() < 1u + 2u * payload[0]) return false;
    for (std::size_t i = 0; i < payload[0]; ++i) {
        // One byte holds both numbers, DC in the upper half: 0x10 means DC table 1 and AC table 0.
        const std::uint32_t identifier = payload[1 + 2 * i], tables = payload[2 + 2 * i];
        if (tables >> 4 >= kMostTables || (tables & 15) >= kMostTables) return false;
        for (CJPEGLayout::Component& component : m_layout.components) {
            if (component.identifier != identifier) continue;
            component.dc = tables >> 4;
            component.ac = tables & 15;
        }
    }
    return true;
}

// AddJPEGTags reads the first component and the first and last segment without asking, so a layout
// without them must not leave Copy.
bool CJPEGCopier::IsUsable() const {
    return !m_layout.components.empty() && !m_layout.segments.empty() && m_layout.width > 0 &&
           m_layout.height > 0;
}

} // namespace

// The output has to stand where the stream is to begin, since the noted positions start there.
// After a failure, what was written so far remains in the output.
std::optional<CJPEGLayout> CopyJPEG(const BSE::CByteStreamPtr& source, BSE::CBufferedOutputStream& output) {
    if (!source.IsValid()) return std::nullopt;
    const auto input = BSE::MakeObject<BSE::CBufferedInputStream>(source);
    return CJPEGCopier(*input, output).Copy();
}

// Stops at the first scan, so no coded data are read. Of several color markers the last one
// counts; nothing is returned when there is none.
std::optional<std::uint32_t> FindJPEGColorTransform(const BSE::CByteStreamPtr& source) {
    const auto input = BSE::MakeObject<BSE::CBufferedInputStream>(source);
    std::optional<std::uint32_t> transform;
    while (input->ReadByte() == 0xFF) {
        const int marker = ReadMarker(*input);
        if (marker <= 0 || marker == kSOS || marker == kEOI) break;
        if (!HasPayload(marker)) continue;
        const std::optional<Bytes> payload = ReadPayload(*input);
        if (!payload) break;
        if (const auto found = GetColorTransform(marker, *payload)) transform = found;
    }
    return transform;
}

// Tables come before the frame and scan headers, because AddFrame and AddScan use the numbers that
// AddQuantization and AddHuffman give out. Each step is skipped when the headers in the file
// already have that part.
BSE::CByteStreamPtr CJPEGExtractor::Extract() {
    const CStorage& storage = m_image.GetStorage();
    if (storage.IsTiled() && storage.blocks.size() > 1) return nullptr;
    if (BSE::CByteStreamPtr whole = FindWholeStream()) return whole;
    const CDictionary& tags = m_image.GetDictionary();
    // Without usable interchange data the headers start out empty, and every part is built from
    // the tags.
    Headers headers =
        ReadHeaders(tags.GetNumber(kJPEGInterchangeFormat), tags.GetNumber(kJPEGInterchangeFormatLength))
            .value_or(Headers{});
    if (!headers.hasQuantization && !AddQuantization(headers)) return nullptr;
    if (!headers.hasHuffman && !AddHuffman(headers)) return nullptr;
    const std::size_t components = m_image.format.samplesPerPixel;
    // A single scan, as AddScan writes it, can hold no more than four components.
    if (components > kMostTables) return nullptr;
    if (!headers.hasFrame) AddFrame(headers);
    if (!headers.hasRestart) AddRestart(headers);
    if (headers.scan.empty()) AddScan(headers);
    return Join(headers);
}

// The only strip, or the interchange data, may be a complete stream.
BSE::CByteStreamPtr CJPEGExtractor::FindWholeStream() const {
    const CDictionary& tags = m_image.GetDictionary();
    const CFileReader& file = m_image.GetDocument().GetInput();
    // The headers are parsed to judge the data, but what is returned is a window on the file from
    // the start marker on.
    const auto open = [&](std::uint64_t offset, std::uint64_t length) -> BSE::CByteStreamPtr {
        const auto headers = ReadHeaders(offset, length);
        if (!headers || !headers->IsComplete()) return nullptr;
        return file.OpenWindow(offset, length);
    };
    const std::vector<CStorage::Block>& blocks = m_image.GetStorage().blocks;
    if (blocks.size() == 1)
        if (BSE::CByteStreamPtr stream = open(blocks[0].offset, blocks[0].length)) return stream;
    // Headers alone may stand there too, before the strips. Then the strips lie outside.
    const std::uint64_t offset = tags.GetNumber(kJPEGInterchangeFormat);
    const std::uint64_t length = tags.GetNumber(kJPEGInterchangeFormatLength);
    // The first strip has to begin inside the interchange data: with offset 1000 and length 500, a
    // strip at 1200 does and one at 1600 doesn't.
    if (blocks.empty() || blocks[0].offset < offset || blocks[0].offset >= offset + length) return nullptr;
    return open(offset, length);
}

std::optional<CJPEGExtractor::Headers> CJPEGExtractor::ReadHeaders(std::uint64_t offset,
                                                                   std::uint64_t length) const {
    // Offset 0 is the file's own header, so no data can stand there. Four bytes are the least, for
    // a start and an end marker.
    if (offset == 0 || length < 4) return std::nullopt;
    const auto input = BSE::MakeObject<BSE::CBufferedInputStream>(
        m_image.GetDocument().GetInput().OpenWindow(offset, length));
    if (input->ReadByte() != 0xFF || ReadMarker(*input) != kSOI) return std::nullopt;
    Headers headers;
    while (input->ReadByte() == 0xFF) {
        const int marker = ReadMarker(*input);
        if (marker <= 0 || marker == kEOI) break;
        if (!HasPayload(marker)) continue;
        const std::optional<Bytes> payload = ReadPayload(*input);
        // A segment that is cut short ends the reading, but the ones before it are kept.
        if (!payload) break;
        // The scan header is held apart because it must come last: Extract may still add tables, a
        // frame or a restart interval to the other segments.
        AppendSegment(marker == kSOS ? headers.scan : headers.segments, marker, *payload);
        if (marker == kSOS) break;
        headers.hasFrame |= IsFrame(marker);
        headers.hasQuantization |= marker == kDQT;
        headers.hasHuffman |= marker == kDHT;
        headers.hasRestart |= marker == kDRI;
    }
    return headers;
}

namespace {

// Components may share a table: each gets the number of the first equal offset.
Bytes NumberTables(const std::vector<std::uint32_t>& offsets) {
    Bytes numbers;
    for (const std::uint32_t offset : offsets)
        numbers.push_back(
            static_cast<std::uint8_t>(std::find(offsets.begin(), offsets.end(), offset) - offsets.begin()));
    return numbers;
}

} // namespace

bool CJPEGExtractor::AddQuantization(Headers& headers) {
    CFileReader& file = m_image.GetDocument().GetInput();
    const auto offsets = m_image.GetDictionary().GetNumbers(kJPEGQTables, kMostTables);
    if (offsets.size() < m_image.format.samplesPerPixel) return false;
    m_quantization = NumberTables(offsets);
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        if (m_quantization[i] != i) continue;
        // Every byte starts as the table number, then the 64 behind the first are overwritten from
        // the file. The upper half of the first byte stays 0, which says 8-bit values.
        Bytes table(65, static_cast<std::uint8_t>(i));
        if (!file.Read(offsets[i], std::span(table).subspan(1))) return false;
        AppendSegment(headers.segments, kDQT, table);
    }
    return true;
}

bool CJPEGExtractor::AddHuffman(Headers& headers) {
    CFileReader& file = m_image.GetDocument().GetInput();
    const auto add = [&](std::uint16_t tag, unsigned tableClass, Bytes& numbers) {
        const auto offsets = m_image.GetDictionary().GetNumbers(tag, kMostTables);
        if (offsets.size() < m_image.format.samplesPerPixel) return false;
        numbers = NumberTables(offsets);
        for (std::size_t i = 0; i < offsets.size(); ++i) {
            if (numbers[i] != i) continue;
            // Class and number share the first byte: AC table 1 gives 0x11. The 16 counts are then
            // read over the rest.
            Bytes table(1 + kHuffmanCounts, static_cast<std::uint8_t>(tableClass << 4 | i));
            if (!file.Read(offsets[i], std::span(table).subspan(1))) return false;
            // The number of values isn't stored anywhere; it is the sum of the counts, and the
            // values stand right behind them in the file.
            const std::size_t count = std::accumulate(table.begin() + 1, table.end(), std::size_t{0});
            table.resize(table.size() + count);
            if (!file.Read(offsets[i] + kHuffmanCounts, std::span(table).last(count))) return false;
            AppendSegment(headers.segments, kDHT, table);
        }
        return true;
    };
    return add(kJPEGDCTables, 0, m_dc) && add(kJPEGACTables, 1, m_ac);
}

// Writes the layout that NoteFrame reads. Components are numbered from 0, and AddScan has to use
// the same identifiers.
void CJPEGExtractor::AddFrame(Headers& headers) const {
    const CImageFormat& format = m_image.format;
    Bytes frame = {
        static_cast<std::uint8_t>(format.bitsPerSample), static_cast<std::uint8_t>(format.height >> 8),
        static_cast<std::uint8_t>(format.height),        static_cast<std::uint8_t>(format.width >> 8),
        static_cast<std::uint8_t>(format.width),         static_cast<std::uint8_t>(format.samplesPerPixel)};
    const auto [horizontal, vertical] = GetSampling();
    for (std::uint32_t i = 0; i < format.samplesPerPixel; ++i) {
        // The first component carries the subsampling and the others stay at 1 by 1: factors 2 and
        // 2 make 0x22 for the first.
        const std::uint32_t sampling = i == 0 ? horizontal << 4 | vertical : 0x11;
        // When the tables came with the headers, m_quantization is empty. The first component then
        // uses table 0 and the others table 1.
        const auto table = i < m_quantization.size() ? m_quantization[i] : static_cast<std::uint8_t>(i > 0);
        frame.insert(frame.end(), {static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(sampling), table});
    }
    AppendSegment(headers.segments, kSOF0, frame);
}

std::array<std::uint32_t, 2> CJPEGExtractor::GetSampling() const {
    if (m_image.format.photometric != Photometric::YCbCr) return {1, 1};
    const auto factors = m_image.GetDictionary().GetNumbers(kYCbCrSubSampling, 2);
    // TIFF's default for a missing tag is 2 by 2.
    if (factors.size() != 2) return {2, 2};
    // JPEG allows factors from 1 to 4. The lower bound also keeps AddRestart from dividing by 0.
    return {std::clamp(factors[0], 1u, 4u), std::clamp(factors[1], 1u, 4u)};
}

// A restart marker stands between two strips, so the interval is what a strip holds.
void CJPEGExtractor::AddRestart(Headers& headers) const {
    std::uint64_t interval = m_image.GetDictionary().GetNumber(kJPEGRestartInterval);
    // A lone strip has no restart markers to announce, so an interval of 0 can stay.
    if (interval == 0 && m_image.GetStorage().blocks.size() > 1) {
        const auto [horizontal, vertical] = GetSampling();
        const auto count = [](std::uint64_t size, std::uint64_t unit) { return (size + unit - 1) / unit; };
        // The interval counts coded units, and a unit cut by the edge counts in full. At width
        // 1000, strips of 16 rows and factors 2 and 2, that is 63 * 1 = 63.
        interval = count(m_image.format.width, 8 * horizontal) *
                   count(m_image.GetStorage().blockHeight, 8 * vertical);
    }
    // The field has 16 bits; an interval that doesn't fit is left out rather than cut down.
    if (interval == 0 || interval > 0xFFFF) return;
    const Bytes payload = {static_cast<std::uint8_t>(interval >> 8), static_cast<std::uint8_t>(interval)};
    AppendSegment(headers.segments, kDRI, payload);
}

void CJPEGExtractor::AddScan(Headers& headers) const {
    const std::uint32_t count = m_image.format.samplesPerPixel;
    Bytes scan = {static_cast<std::uint8_t>(count)};
    for (std::uint32_t i = 0; i < count; ++i) {
        // Without numbers from AddHuffman the choice is as in AddFrame: table 0 for the first
        // component, 1 for the rest.
        const unsigned dc = i < m_dc.size() ? m_dc[i] : i > 0, ac = i < m_ac.size() ? m_ac[i] : i > 0;
        scan.insert(scan.end(), {static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(dc << 4 | ac)});
    }
    // All 64 coefficients in one pass without successive approximation, as a baseline scan
    // requires.
    scan.insert(scan.end(), {0, 63, 0});
    AppendSegment(headers.scan, kSOS, scan);
}

BSE::CByteStreamPtr CJPEGExtractor::Join(const Headers& headers) const {
    const CFileReader& file = m_image.GetDocument().GetInput();
    const std::vector<CStorage::Block>& strips = m_image.GetStorage().blocks;
    // Strips that share their bytes could make a small file grow without end.
    std::uint64_t total = 0;
    for (const CStorage::Block& strip : strips) total += strip.length;
    // Strips that don't overlap can't add up to more than the file holds, so a larger sum is
    // refused before anything is copied.
    if (strips.empty() || total > file.GetLength()) return nullptr;
    auto stream = BSE::MakeObject<BSE::CMemoryStream>();
    const auto write = [&stream](const Bytes& bytes) { return stream->WriteAll(bytes.data(), bytes.size()); };
    if (!write({0xFF, kSOI}) || !write(headers.segments) || !write(headers.scan)) return nullptr;
    for (std::size_t i = 0; i < strips.size(); ++i) {
        // Restart markers count from 0 to 7 and begin again: strip 1 is preceded by RST0, strip 8
        // by RST7 and strip 9 by RST0.
        if (i > 0 && !write({0xFF, static_cast<std::uint8_t>(kRST0 + (i - 1) % 8)})) return nullptr;
        const BSE::CByteStreamPtr data = file.OpenWindow(strips[i].offset, strips[i].length);
        if (!stream->CopyFrom(data.Get(), strips[i].length)) return nullptr;
    }
    // Rewound, so that the caller reads from the start marker.
    if (!write({0xFF, kEOI}) || !stream->Rewind()) return nullptr;
    return stream;
}

} // namespace TIFF
