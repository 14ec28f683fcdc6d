/*
 * Reads the headers of a JPEG 2000 codestream and finds its tile-parts. WalkMarkers steps from
 * marker to marker and hands each segment to a visitor as fields limited to that segment;
 * CodingReader turns the coding segments into settings for each component. The main header has to
 * be read first, because it leaves the position of the first tile-part and the joined packet
 * headers that Find_Tile_Parts needs. That in turn sorts the parts by tile, on which Parts_Of_Tile
 * depends. Broken data and data that hasn't arrived yet are reported with different results.
 */
#include "codecs/jpeg2000/codestream.h"

#include "codecs/jpeg2000/markers.h"
#include "common/byteorder.h"

namespace {

constexpr uint32_t maxTiles = 65535;
constexpr uint32_t maxComponents = 16384;
// Every change walks over all packets again, so many of them would take a damaged file forever.
constexpr std::size_t maxProgressionChanges = 256;

// Component numbers take one byte in small images.
uint32_t IndexSize(std::size_t components) {
    // With 256 components the highest number is 255 and still fits in one byte; from 257 on it
    // takes two.
    return components < 257 ? 1 : 2;
}

int32_t ReadImageSize(JP2_Fields& fields, JP2_Image& image) {
    // Two bytes of capabilities, eight values of four bytes and the two-byte component count make
    // 36.
    constexpr uint32_t fixedSize = 36;
    if (fields.Left() < fixedSize + 3) return JP2_Invalid_Stream;
    // Left speaks of the segment's declared length, Holds of the bytes that can be had. Too short
    // a segment is invalid, whereas missing bytes ask for more data. Once Holds has agreed, the
    // results of Next are used unchecked.
    if (!fields.Holds(fixedSize)) return JP2_More_Bytes_Required;
    fields.Next(2); // capabilities
    for (uint32_t* value : {&image.xsiz, &image.ysiz, &image.xosiz, &image.yosiz, &image.xtsiz, &image.ytsiz,
                            &image.xtosiz, &image.ytosiz})
        *value = *fields.Next(4);
    const uint32_t count = *fields.Next(2);
    if (count == 0 || count > maxComponents) return JP2_Invalid_Number_Of_Components;
    if (fields.Left() != 3 * count) return JP2_Invalid_Stream;
    for (uint32_t c = 0; c < count; ++c) {
        const auto depth = fields.Next(1), xrsiz = fields.Next(1), yrsiz = fields.Next(1);
        if (!depth || !xrsiz || !yrsiz) return JP2_More_Bytes_Required;
        if (*xrsiz == 0 || *yrsiz == 0) return JP2_Invalid_Marker;
        // The low seven bits hold the depth less one and the top bit the sign, so 0x87 means 8
        // signed bits. The byte can express up to 128 bits, hence the limit below.
        image.components.push_back({static_cast<uint8_t>((*depth & 0x7F) + 1), (*depth & 0x80) != 0,
                                    static_cast<uint8_t>(*xrsiz), static_cast<uint8_t>(*yrsiz)});
        if (image.components.back().depth > 32) return JP2_Bits_Per_Sample_Too_High;
    }

    if (image.xsiz <= image.xosiz || image.ysiz <= image.yosiz) return JP2_Invalid_Stream;
    const auto originFits = [](uint64_t tileOrigin, uint64_t tileSize, uint64_t imageOrigin) {
        // The first tile has to contain the image's origin. The sum is made in 64 bits because two
        // 32-bit values can exceed 32. A tile size of 0 can't meet both conditions, which keeps
        // the divisions below from dividing by zero.
        return tileOrigin <= imageOrigin && tileOrigin + tileSize > imageOrigin;
    };
    if (!originFits(image.xtosiz, image.xtsiz, image.xosiz) ||
        !originFits(image.ytosiz, image.ytsiz, image.yosiz))
        return JP2_Invalid_Marker;
    // The differences can't wrap, as the tile origin is not beyond the image origin and that lies
    // before the image's end. A width of 1000 with tiles of 256 gives 4 tiles.
    image.tilesAcross = JP2_Ceil_Div(image.xsiz - image.xtosiz, image.xtsiz);
    image.tilesDown = JP2_Ceil_Div(image.ysiz - image.ytosiz, image.ytsiz);
    return uint64_t{image.tilesAcross} * image.tilesDown <= maxTiles ? JP2_Success : JP2_Invalid_Stream;
}

// SPcod and SPcoc: the same fields in both.
int32_t ReadCodingStyle(JP2_Fields& fields, bool hasPrecincts, JP2_Component_Coding& coding) {
    if (fields.Left() < 5) return JP2_Invalid_Stream;
    if (!fields.Holds(5)) return JP2_More_Bytes_Required;
    // The order of these declarations is the order of the bytes in the stream. Code-block sizes
    // are exponents stored less two: a byte of 4 means 6, a side of 64 samples.
    const uint32_t levels = *fields.Next(1), xcb = *fields.Next(1) + 2, ycb = *fields.Next(1) + 2;
    const uint32_t style = *fields.Next(1), wavelet = *fields.Next(1);
    // The two exponents together may reach 12, or 4096 samples: 6 and 6 pass, 7 and 6 don't. The
    // limit on the levels also bounds the index into precincts below.
    if (levels > JP2_MAX_LEVELS || xcb > 10 || ycb > 10 || xcb + ycb > 12 || wavelet > 1)
        return JP2_Invalid_Stream;
    // Bit 6 announces the high-throughput block coder of ISO/IEC 15444-15.
    if (style > 0x3F) return JP2_Not_Yet_Supported;
    // There is one precinct byte for each resolution, one more than there are levels: 5 levels
    // need exactly 6 bytes.
    if (fields.Left() != (hasPrecincts ? levels + 1 : 0)) return JP2_Invalid_Stream;

    // Both exponents at 15, the largest precinct, apply when the segment gives no sizes.
    coding.precincts.fill(0xFF);
    for (uint32_t r = 0; hasPrecincts && r <= levels; ++r) {
        const auto size = fields.Next(1);
        if (!size) return JP2_More_Bytes_Required;
        // Above the lowest resolution a precinct is halved for each band, so it can't be one sample wide.
        if (r > 0 && ((*size & 0x0F) == 0 || (*size & 0xF0) == 0)) return JP2_Invalid_Stream;
        coding.precincts[r] = static_cast<uint8_t>(*size);
    }
    coding.levels = static_cast<uint8_t>(levels);
    coding.xcb = static_cast<uint8_t>(xcb);
    coding.ycb = static_cast<uint8_t>(ycb);
    coding.style = static_cast<uint8_t>(style);
    coding.reversible = wavelet == 1;
    return JP2_Success;
}

// Copies just what COD and COC set. Quantization and the region of interest shift live in the same
// struct but come from other segments, so assigning the whole struct would wipe them.
void TakeCodingStyle(const JP2_Component_Coding& from, JP2_Component_Coding& to) {
    to.levels = from.levels;
    to.xcb = from.xcb;
    to.ycb = from.ycb;
    to.style = from.style;
    to.reversible = from.reversible;
    to.precincts = from.precincts;
}

int32_t ReadQuantization(JP2_Fields& fields, JP2_Component_Coding& coding) {
    const auto head = fields.Next(1);
    if (!head) return JP2_More_Bytes_Required;
    // The low five bits are the style and the top three the number of guard bits, so 0x42 means
    // style 2 with 2 guard bits.
    const uint32_t style = *head & 0x1F;
    if (style > 2) return JP2_Invalid_Stream;
    coding.quantization = static_cast<JP2_Quantization>(style);
    coding.guardBits = static_cast<uint8_t>(*head >> 5);
    const uint32_t size = coding.quantization == JP2_Quantization::None ? 1 : 2;
    // The derived style gives exactly one value, from which those of the other bands follow.
    if (fields.Left() < size || (coding.quantization == JP2_Quantization::Derived && fields.Left() != size))
        return JP2_Invalid_Stream;
    coding.exponents.fill(0);
    coding.mantissas.fill(0);
    // Values beyond the bands that can exist are ignored, which also keeps the index inside the
    // arrays.
    const uint32_t bands = std::min(fields.Left() / size, JP2_MAX_BANDS);
    for (uint32_t b = 0; b < bands; ++b) {
        const auto value = fields.Next(size);
        if (!value) return JP2_More_Bytes_Required;
        // A single byte holds the exponent in its top five bits. In two bytes the exponent is
        // followed by eleven bits of mantissa: 0x6F00 gives exponent 13 and mantissa 0x700.
        coding.exponents[b] = static_cast<uint8_t>(size == 1 ? *value >> 3 : *value >> 11);
        coding.mantissas[b] = static_cast<uint16_t>(size == 1 ? 0 : *value & 0x7FF);
    }
    return JP2_Success;
}

// The counterpart of TakeCodingStyle for QCD and QCC; it leaves the coding style as it is.
void TakeQuantization(const JP2_Component_Coding& from, JP2_Component_Coding& to) {
    to.quantization = from.quantization;
    to.guardBits = from.guardBits;
    to.exponents = from.exponents;
    to.mantissas = from.mantissas;
}

// Reads the segments that main and tile-part headers share.
class CodingReader {
public:
    CodingReader(JP2_Coding_Headers& headers, bool inTile) : m_headers(headers), m_inTile(inTile) {}

    int32_t Read(uint16_t marker, JP2_Fields& fields) {
        switch (marker) {
        case COD:
            return ReadCOD(fields);
        case COC:
            return ReadCOC(fields);
        case QCD:
            return ReadQCD(fields);
        case QCC:
            return ReadQCC(fields);
        case RGN:
            return ReadRGN(fields);
        case POC:
            return ReadPOC(fields);
        default:
            // Other segments count as read, and WalkMarkers passes over them by their length.
            return JP2_Success;
        }
    }

private:
    using Rank = JP2_Coding_Headers::Rank;
    // The ranks make the outcome independent of the order of segments. The comparisons below need
    // them to rise from the main header's general rank to its component rank, then to the tile's
    // general and component ranks.
    Rank General() const { return m_inTile ? Rank::TileGeneral : Rank::MainGeneral; }
    Rank Specific() const { return m_inTile ? Rank::TileComponent : Rank::MainComponent; }

    int32_t ReadCOD(JP2_Fields& fields) {
        if (fields.Left() < 10) return JP2_Invalid_Stream;
        if (!fields.Holds(10)) return JP2_More_Bytes_Required;
        // Bit 0 of the style says that precinct sizes follow, bits 1 and 2 that SOP and EPH
        // markers may be used.
        const uint32_t style = *fields.Next(1), progression = *fields.Next(1), layers = *fields.Next(2);
        const uint32_t transform = *fields.Next(1);
        JP2_Component_Coding coding;
        if (progression > 4 || layers == 0) return JP2_Invalid_Stream;
        if (int32_t result = ReadCodingStyle(fields, (style & 1) != 0, coding)) return result;
        m_headers.tile = {static_cast<JP2_Progression>(progression), static_cast<uint16_t>(layers),
                          transform != 0, (style & 2) != 0, (style & 4) != 0};
        for (JP2_Coding_Headers::Component& component : m_headers.components) {
            // A component with settings of a higher rank keeps them, even if its COC came before
            // this COD. Equal rank is overwritten, so the later of two COD segments wins.
            if (component.style > General()) continue;
            component.style = General();
            TakeCodingStyle(coding, component.coding);
        }
        return JP2_Success;
    }

    int32_t ReadCOC(JP2_Fields& fields) {
        JP2_Coding_Headers::Component* component = nullptr;
        if (int32_t result = ReadComponent(fields, component)) return result;
        const auto style = fields.Next(1);
        if (!style) return JP2_More_Bytes_Required;
        JP2_Component_Coding coding;
        if (int32_t result = ReadCodingStyle(fields, (*style & 1) != 0, coding)) return result;
        // The rank is checked after the whole segment has been read, so a malformed one is
        // reported even if its values wouldn't be used.
        if (component->style > Specific()) return JP2_Success;
        component->style = Specific();
        TakeCodingStyle(coding, component->coding);
        return JP2_Success;
    }

    int32_t ReadQCD(JP2_Fields& fields) {
        JP2_Component_Coding coding;
        if (int32_t result = ReadQuantization(fields, coding)) return result;
        for (JP2_Coding_Headers::Component& component : m_headers.components) {
            if (component.quantization > General()) continue;
            component.quantization = General();
            TakeQuantization(coding, component.coding);
        }
        return JP2_Success;
    }

    int32_t ReadQCC(JP2_Fields& fields) {
        JP2_Coding_Headers::Component* component = nullptr;
        if (int32_t result = ReadComponent(fields, component)) return result;
        JP2_Component_Coding coding;
        if (int32_t result = ReadQuantization(fields, coding)) return result;
        if (component->quantization > Specific()) return JP2_Success;
        component->quantization = Specific();
        TakeQuantization(coding, component->coding);
        return JP2_Success;
    }

    int32_t ReadRGN(JP2_Fields& fields) {
        JP2_Coding_Headers::Component* component = nullptr;
        if (int32_t result = ReadComponent(fields, component)) return result;
        const auto style = fields.Next(1), shift = fields.Next(1);
        if (!style || !shift) return JP2_More_Bytes_Required;
        if (*style != 0) return JP2_Not_Yet_Supported;
        // No rank is kept for the shift, so the value read last stays.
        component->coding.roiShift = static_cast<uint8_t>(*shift);
        return JP2_Success;
    }

    int32_t ReadPOC(JP2_Fields& fields) {
        const uint32_t indexSize = IndexSize(m_headers.components.size());
        // An entry takes 7 bytes with one-byte component numbers and 9 with two-byte ones.
        // Leftover bytes too few for an entry are ignored.
        const uint32_t entrySize = 5 + 2 * indexSize;
        for (uint32_t left = fields.Left() / entrySize; left > 0; --left) {
            if (!fields.Holds(entrySize)) return JP2_More_Bytes_Required;
            JP2_Progression_Change change;
            change.firstResolution = *fields.Next(1);
            change.firstComponent = *fields.Next(indexSize);
            change.endLayer = *fields.Next(2);
            change.endResolution = *fields.Next(1);
            change.endComponent = *fields.Next(indexSize);
            // One byte can't say 256, so 0 stands for it.
            if (change.endComponent == 0) change.endComponent = maxComponents;
            const uint32_t order = *fields.Next(1);
            if (order > 4) return JP2_Invalid_Stream;
            change.order = static_cast<JP2_Progression>(order);
            auto& changes = m_headers.changes;
            if (changes.size() == maxProgressionChanges) return JP2_Invalid_Stream;
            // Changes from a tile go in front of those already in the list but keep their own
            // order, which tileChanges tracks. If the list holds A and B, reading X and then Y
            // gives X, Y, A, B.
            if (m_inTile)
                changes.insert(changes.begin() + static_cast<std::ptrdiff_t>(m_headers.tileChanges++),
                               change);
            else
                changes.push_back(change);
        }
        return JP2_Success;
    }

    int32_t ReadComponent(JP2_Fields& fields, JP2_Coding_Headers::Component*& component) {
        const auto index = fields.Next(IndexSize(m_headers.components.size()));
        if (!index) return JP2_More_Bytes_Required;
        if (*index >= m_headers.components.size()) return JP2_Invalid_Stream;
        // Points into the vector, so the components must not be resized while the pointer is in
        // use.
        component = &m_headers.components[*index];
        return JP2_Success;
    }

    JP2_Coding_Headers& m_headers;
    bool m_inTile;
};

int32_t NotePackedHeaders(JP2_Fields& fields, JP2_Packed_Headers& packed) {
    const auto index = fields.Next(1);
    if (!index) return JP2_More_Bytes_Required;
    // Notes just where the bytes are. They can't be joined yet, because the segments are ordered
    // by their index and not by their place in the stream.
    packed.Add(*index, fields.Position(), fields.Left());
    return JP2_Success;
}

// Calls visit(marker, fields) for every marker segment from the position on, until the marker `last`;
// `position` is left at that marker.
template <typename Visitor>
int32_t WalkMarkers(JP2_Stream& stream, uint32_t& position, uint16_t last, Visitor visit) {
    while (true) {
        uint16_t marker = 0, length = 0;
        // This form of early return, used throughout, relies on JP2_Success being 0.
        if (int32_t result = stream.Read_U16(position, marker)) return result;
        if (marker == last) return JP2_Success;
        if (marker < 0xFF00) return JP2_Invalid_Stream;
        if (marker >= 0xFF30 && marker <= 0xFF3F) { // these have no length
            position += 2;
            continue;
        }
        if (int32_t result = stream.Read_U16(position + 2, length)) return result;
        // The length counts its own two bytes but not the marker. The second test keeps the end of
        // the segment within 32 bits, so the position can't wrap and the walk moves forward.
        if (length < 2 || position > UINT32_MAX - 2 - length) return JP2_Invalid_Stream;
        // A marker at 100 with a length of 12 has its fields from 104 up to 114, where the next
        // marker begins. The walk goes there however much the visitor has read.
        JP2_Fields fields(stream, position + 4, position + 2 + length);
        if (int32_t result = visit(marker, fields)) return result;
        position += 2 + length;
    }
}

} // namespace

void JP2_Packed_Headers::Join(JP2_Stream& stream, JP2_Vector<uint8_t>& bytes) {
    std::stable_sort(m_segments.begin(), m_segments.end(),
                     [](const Segment& a, const Segment& b) { return a.index < b.index; });
    for (const Segment& segment : m_segments) {
        const std::size_t size = bytes.size();
        bytes.resize(size + segment.length);
        // The vector was grown to the declared length and is now cut back to what the stream
        // delivered, so a short read leaves no zeros posing as packet headers.
        bytes.resize(size + stream.Read(segment.position, std::span(bytes).subspan(size)));
    }
    m_segments.clear();
}

int32_t JP2_Codestream::Read_Main_Header(JP2_Stream& stream, uint32_t position) {
    uint16_t start = 0, size = 0;
    // SIZ must directly follow SOC. That guarantees that the number of components is known before
    // a segment that needs it is read.
    if (stream.Read_U16(position, start) != JP2_Success ||
        stream.Read_U16(position + 2, size) != JP2_Success || start != SOC || size != SIZ)
        return JP2_Invalid_Stream;

    CodingReader coding(headers, false);
    JP2_Packed_Headers packed(image.components.get_allocator().resource());
    bool hasCOD = false, hasQCD = false;
    // The walk starts at SIZ and moves this member along, so that it ends up at the first SOT.
    firstTilePart = position + 2;
    const int32_t result =
        WalkMarkers(stream, firstTilePart, SOT, [&](uint16_t marker, JP2_Fields& fields) -> int32_t {
            switch (marker) {
            case SIZ:
                // A second SIZ would append its components to the first ones.
                if (!image.components.empty()) return JP2_Invalid_Stream;
                if (int32_t sizeResult = ReadImageSize(fields, image)) return sizeResult;
                // CodingReader stores into these entries and takes the width of component numbers
                // from their count, so they have to exist before the next segment.
                headers.components.resize(image.components.size());
                return JP2_Success;
            case SOC:
            case PLT:
            case PPT:
            case SOP:
            case SOD:
            case EOC:
                return JP2_Invalid_Stream;
            case PPM:
                return NotePackedHeaders(fields, packed);
            case COD:
                hasCOD = true;
                break;
            case QCD:
                hasQCD = true;
                break;
            default:
                break;
            }
            return coding.Read(marker, fields);
        });
    if (result != JP2_Success) return result;
    // Both general segments are required, even if every component has its own COC and QCC.
    if (!hasCOD || !hasQCD) return JP2_Invalid_Stream;
    packed.Join(stream, packedHeaders);
    return JP2_Success;
}

void JP2_Codestream::Find_Tile_Parts(JP2_Stream& stream) {
    constexpr uint32_t sotSize = 12;
    JP2_Vector<JP2_Tile_Part> found(tileParts.get_allocator());
    uint64_t packedPosition = 0;
    for (uint32_t position = firstTilePart;;) {
        uint8_t sot[sotSize];
        // A damaged or missing SOT ends the search without an error, and the parts found up to
        // there stay usable.
        if (stream.Read(position, sot) != sotSize || common::LoadBigEndian<uint16_t>(sot) != SOT) break;
        const uint32_t length = common::LoadBigEndian<uint32_t>(sot + 6);
        JP2_Tile_Part part;
        part.tile = common::LoadBigEndian<uint16_t>(sot + 4);
        part.header = position + sotSize;
        // A length counts from the SOT marker itself, so one below 12 would not even cover this
        // segment and could keep the loop from advancing properly.
        if (part.tile >= image.Tile_Count() || (length != 0 && length < sotSize)) break;
        // With a length of 0, or one that runs past 32 bits, the end stays at toTheEnd, which
        // makes this the last part.
        if (length != 0 && length <= UINT32_MAX - position) part.end = position + length;

        // Every tile-part has its own count of packet header bytes in the PPM data.
        if (packedPosition + 4 <= packedHeaders.size()) {
            const uint32_t packedLength =
                common::LoadBigEndian<uint32_t>(packedHeaders.data() + packedPosition);
            part.packedStart = static_cast<uint32_t>(packedPosition + 4);
            part.packedLength = static_cast<uint32_t>(
                std::min<uint64_t>(packedLength, packedHeaders.size() - part.packedStart));
            packedPosition = uint64_t{part.packedStart} + part.packedLength;
        }
        found.push_back(part);
        if (part.end == JP2_Tile_Part::toTheEnd) break;
        position = part.end;
    }
    // The parts of different tiles may be interleaved. The stable sort brings those of one tile
    // together and keeps them in stream order.
    std::stable_sort(found.begin(), found.end(),
                     [](const JP2_Tile_Part& a, const JP2_Tile_Part& b) { return a.tile < b.tile; });
    tileParts = std::move(found);
}

std::span<const JP2_Tile_Part> JP2_Codestream::Parts_Of_Tile(uint32_t tile) const {
    // Two binary searches on the sorted parts. For parts of tiles 0, 0, 1, 3, tile 1 yields the
    // third part and tile 2 an empty span. The span points into tileParts and is void once that is
    // rebuilt.
    const auto first = std::partition_point(tileParts.begin(), tileParts.end(),
                                            [tile](const JP2_Tile_Part& part) { return part.tile < tile; });
    const auto last = std::partition_point(first, tileParts.end(),
                                           [tile](const JP2_Tile_Part& part) { return part.tile == tile; });
    return {first, last};
}

int32_t JP2_Codestream::Read_Tile_Part_Header(JP2_Stream& stream, const JP2_Tile_Part& part, bool first,
                                              JP2_Coding_Headers& tile, JP2_Vector<uint8_t>& packed,
                                              uint32_t& data) const {
    CodingReader coding(tile, true);
    JP2_Packed_Headers segments(packed.get_allocator().resource());
    uint32_t position = part.header;
    const int32_t result =
        WalkMarkers(stream, position, SOD, [&](uint16_t marker, JP2_Fields& fields) -> int32_t {
            switch (marker) {
            case SOC:
            case SIZ:
            case TLM:
            case PLM:
            case PPM:
            case SOT:
            case SOP:
            case EOC:
                return JP2_Invalid_Stream;
            case PPT:
                return NotePackedHeaders(fields, segments);
            default:
                // Coding settings count only in the first part of a tile; in later ones just
                // progression changes and packet headers are taken, and other segments are passed
                // over.
                return first || marker == POC ? coding.Read(marker, fields) : JP2_Success;
            }
        });
    if (result != JP2_Success) return result;
    segments.Join(stream, packed);
    // Start and length were fitted to packedHeaders by Find_Tile_Parts, so the part has to come
    // from this same codestream.
    const auto ownPart = packedHeaders.begin() + part.packedStart;
    packed.insert(packed.end(), ownPart, ownPart + part.packedLength);
    // The walk stops at SOD, and the packet data begins behind its two bytes. The value is set
    // only on success.
    data = position + 2;
    return JP2_Success;
}
