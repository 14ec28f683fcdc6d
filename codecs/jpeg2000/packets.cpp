/*
 * Turns the packet headers of a tile into a map from code-blocks to byte ranges in the stream.
 * Read_Tile_Part drives the loop: Advance finds the next unread packet, Read_Header decodes it and
 * appends Piece records, and Place_Body gives these their positions. The walk, the pending packet
 * and the state of each precinct are members, so reading resumes where the previous tile-part
 * stopped. Read_Codeblock follows a block's chain of pieces and joins their bytes, and it sees
 * just what was read until then.
 */
#include "codecs/jpeg2000/packets.h"

#include <bit>
#include <cstring>

namespace {

// Beyond this many, a tile's code-blocks are the product of a damaged header rather than of any encoder.
constexpr uint64_t maxCodeblocks = uint64_t{1} << 24;
// So are more precincts than these, unless each of them has as many samples. Encoders halve precincts at each
// lower resolution, which then has as many: those of 32 x 32 samples leave 162 for each in all.
constexpr uint64_t fewPrecincts = uint64_t{1} << 16;
constexpr uint64_t samplesPerPrecinct = 160;

// Bypass starts after the first ten passes; from there on each bit-plane has two raw passes and one coded
// pass.
constexpr uint32_t firstBypassPass = 10;

// Tells how many of the `left` new passes fall into the codeword segment that is current after
// `done` passes. In bypass mode, with 8 passes done and 6 new ones, successive calls give 2 (up to
// the tenth), 2 raw, 1 coded and 1 raw. The result is at least 1 while `left` is, which the loop
// in Read_Contribution needs to end.
uint32_t PassesOfSegment(uint32_t done, uint32_t left, uint8_t style) {
    if (style & JP2_STYLE_TERMINATE) return 1;
    if (!(style & JP2_STYLE_BYPASS)) return left;
    if (done < firstBypassPass) return std::min(left, firstBypassPass - done);
    return std::min(left, (done - firstBypassPass) % 3 == 0 ? 2u : 1u);
}

// Must agree with PassesOfSegment on where segments are cut. A remainder of 0 opens a raw segment
// and 2 a coded one. A remainder of 1 is the second raw pass: if a packet stopped after 11 passes,
// the next piece continues the open segment.
bool StartsSegment(uint32_t done, uint8_t style) {
    if (done == 0 || (style & JP2_STYLE_TERMINATE)) return true;
    return (style & JP2_STYLE_BYPASS) && done >= firstBypassPass && (done - firstBypassPass) % 3 != 1;
}

bool ReadBits(JP2_Bit_Reader& reader, uint32_t count, uint32_t& value) {
    value = 0;
    while (count-- > 0) {
        const uint32_t bit = reader.Read();
        if (bit == JP2_Bit_Reader::endOfData) return false;
        value = value << 1 | bit;
    }
    return true;
}

// Table B.4.
bool ReadPassCount(JP2_Bit_Reader& reader, uint32_t& passes) {
    struct Code {
        uint32_t bits, first;
    };
    passes = 1;
    // The bits 1, 1, 01 show the escape: two single ones lead on, then 01 is not all ones and
    // gives 3 + 1 = 4 passes.
    for (const Code code : {Code{1, 1}, Code{1, 2}, Code{2, 3}, Code{5, 6}, Code{7, 37}}) {
        uint32_t value = 0;
        if (!ReadBits(reader, code.bits, value)) return false;
        passes = code.first + value;
        // All ones lead on to the next, longer code.
        if (value != (1u << code.bits) - 1) return true;
    }
    return true;
}

uint32_t ReadPacked(uint8_t* buffer, uint32_t offset, uint32_t size, void* context) {
    const auto& bytes = *static_cast<const std::span<const uint8_t>*>(context);
    if (offset >= bytes.size()) return 0;
    const uint32_t count = static_cast<uint32_t>(std::min<std::size_t>(size, bytes.size() - offset));
    std::memcpy(buffer, bytes.data() + offset, count);
    return count;
}

} // namespace

JP2_Packet_Reader::JP2_Packet_Reader(std::pmr::memory_resource* memory, JP2_Stream& stream,
                                     const JP2_Tile& tile, uint32_t neededResolution,
                                     common::Budget& packetBudget)
    : m_memory(memory), m_stream(stream), m_tile(tile), m_neededResolution(neededResolution),
      m_packetBudget(packetBudget), m_walk(memory), m_precincts(memory), m_firstResolution(memory),
      m_pieces(memory), m_bytes(memory), m_segments(memory) {
    uint32_t resolutions = 0;
    uint64_t samples = 0;
    for (const JP2_Tile_Component& component : tile.components) {
        samples += component.bounds.Area();
        // Running sums: components with 6 and 4 resolutions start at 0 and 6, so resolution 2 of
        // the second is entry 8 of m_precincts.
        m_firstResolution.push_back(resolutions);
        resolutions += static_cast<uint32_t>(component.resolutions.size());
    }
    m_precincts.resize(resolutions);
    // The limit grows with the tile: 4096 x 4096 samples allow 65536 + 104857 = 170393 precincts.
    m_maxPrecincts = fewPrecincts + samples / samplesPerPrecinct;
}

void JP2_Packet_Reader::Read_Tile_Part(uint32_t position, uint32_t end, const JP2_Coding_Headers& headers,
                                       std::span<const uint8_t> packedHeaders) {
    constexpr uint16_t endOfCodestream = 0xFFD9;
    const bool packed = !packedHeaders.empty();
    JP2_Stream packedStream(m_memory, ReadPacked, &packedHeaders);
    JP2_Bit_Reader reader(packed ? packedStream : m_stream);

    // Behind the last body there may still be headers of empty packets.
    const auto hasMore = [&] { return position < end || m_packedPosition < packedHeaders.size(); };
    // hasMore is asked first, so that a tile-part without data left doesn't move the walk. A
    // packet that Advance found stays pending until its header was read, even across tile-parts.
    while (!m_finished && hasMore() && Advance(headers)) {
        uint16_t marker = 0;
        // No packet header begins with these bytes, since bit stuffing forbids a set top bit
        // behind 0xFF. Without packed headers the packet stays pending, and Lacks_Data reports it.
        // With them the headers are read on, but `end` moves here, so that their bodies get no
        // bytes.
        if (m_stream.Read_U16(position, marker) == JP2_Success && marker == endOfCodestream) {
            if (!packed) return;
            end = position;
        }
        Precinct& precinct = Touch(m_packet);
        if (packed && m_tile.coding.sop) { // SOP stays with the body
            JP2_Bit_Reader body(m_stream);
            body.Seek(position);
            body.Skip_SOP();
            position = body.Position();
        }
        // Touch has just counted a new precinct, so the limit applies before bands are made for
        // it. A header that fails midway may leave pieces behind. Their `available` is still 0, so
        // Read_Codeblock takes no bytes from them.
        if (m_packetBudget.IsOverdrawn() || m_precinctCount > m_maxPrecincts ||
            reader.Seek(packed ? m_packedPosition : position) != JP2_Success ||
            Read_Header(reader, m_packet, precinct) != JP2_Success) {
            m_finished = m_isDamaged = true;
            return;
        }
        m_hasPacket = false;
        ++precinct.layersRead;
        (packed ? m_packedPosition : position) = reader.Position();
        Place_Body(precinct, position, end);
    }
}

bool JP2_Packet_Reader::Advance(const JP2_Coding_Headers& headers) {
    // Packets dropped as already read cost budget too: if two layers of a precinct were read and a
    // new change begins again at layer 0, layers 0 and 1 are passed over and 2 is kept. When Take
    // returns false, the packet is kept unchecked, which ends this loop and leaves the budget
    // check to Read_Tile_Part.
    while (!m_hasPacket) {
        if (!m_walking) {
            JP2_Progression_Change limits;
            limits.order = m_tile.coding.progression;
            limits.endLayer = m_tile.coding.layers;
            if (!headers.changes.empty()) {
                if (m_change == headers.changes.size()) return false;
                limits = headers.changes[m_change];
            } else if (m_change > 0) {
                return false;
            }
            ++m_change;
            m_walk.Start(m_tile, limits);
            m_walking = true;
        }
        if (!m_walk.Next(m_packet)) {
            m_walking = false;
            continue;
        }
        // With resolution outermost, nothing from the first unneeded resolution on is of use. In
        // other orders needed packets may still follow, and progression changes may return to
        // lower resolutions, so there the headers must be read to find the next packet.
        const bool byResolution = m_tile.coding.progression == JP2_Progression::RLCP ||
                                  m_tile.coding.progression == JP2_Progression::RPCL;
        if (byResolution && headers.changes.empty() && m_packet.resolution > m_neededResolution) {
            m_finished = true;
            return false;
        }
        // Each progression change may go through all packets that were read before it.
        m_hasPacket = !m_packetBudget.Take(1) || m_packet.layer >= Touch(m_packet).layersRead;
    }
    return true;
}

// Every progression visits the precincts of a resolution in order, so at most one is new.
JP2_Packet_Reader::Precinct& JP2_Packet_Reader::Touch(const JP2_Packet& packet) {
    // Growing the list may move its precincts, so a reference from an earlier call for the same
    // resolution must not be used after this.
    JP2_Vector<Precinct>& precincts = m_precincts[m_firstResolution[packet.component] + packet.resolution];
    for (; precincts.size() <= packet.precinct; ++m_precinctCount) precincts.emplace_back(m_memory);
    return precincts[packet.precinct];
}

int32_t JP2_Packet_Reader::Make_Bands(const JP2_Packet& packet, Precinct& precinct) {
    const JP2_Resolution& resolution = m_tile.components[packet.component].resolutions[packet.resolution];
    precinct.bands.reserve(resolution.bandCount);
    for (uint32_t b = 0; b < resolution.bandCount; ++b) {
        Precinct_Band& band = precinct.bands.emplace_back(m_memory);
        band.blocks = resolution.Precinct_Blocks(packet.precinct, b);
        const uint64_t count = uint64_t{band.blocks.Width()} * band.blocks.Height();
        // Counted over the whole tile, and checked before memory for these blocks and their trees
        // is taken.
        m_codeblockCount += count;
        if (count == 0) continue;
        if (m_codeblockCount > maxCodeblocks) return JP2_Invalid_Stream;
        band.codeblocks.resize(count);
        const JP2_Tag_Tree_Shape shape(band.blocks.Width(), band.blocks.Height());
        band.inclusion.Init(shape);
        band.zeroPlanes.Init(shape);
    }
    return JP2_Success;
}

int32_t JP2_Packet_Reader::Read_Header(JP2_Bit_Reader& reader, const JP2_Packet& packet, Precinct& precinct) {
    if (m_tile.coding.sop) reader.Skip_SOP();
    const uint32_t notEmpty = reader.Read();
    if (notEmpty == JP2_Bit_Reader::endOfData) return JP2_More_Bytes_Required;
    if (notEmpty && precinct.bands.empty())
        if (int32_t result = Make_Bands(packet, precinct)) return result;

    const JP2_Tile_Component& component = m_tile.components[packet.component];
    const bool lastLayer = packet.layer + 1u == m_tile.coding.layers;
    for (std::size_t b = 0; notEmpty && b < precinct.bands.size(); ++b) {
        Precinct_Band& band = precinct.bands[b];
        const uint32_t across = band.blocks.Width(), down = band.blocks.Height();
        if (band.codeblocks.empty()) continue;
        const JP2_Tag_Tree_Shape shape(across, down);
        for (uint32_t y = 0; y < down; ++y)
            for (uint32_t x = 0; x < across; ++x) {
                Codeblock& block = band.codeblocks[std::size_t{y} * across + x];
                bool contributes = false;
                // A block that was included before has a single bit. Until then the tag tree tells
                // whether its first layer lies below packet.layer + 1, that is, whether this
                // packet or an earlier layer brings it in.
                if (block.included) {
                    const uint32_t bit = reader.Read();
                    if (bit == JP2_Bit_Reader::endOfData) return JP2_More_Bytes_Required;
                    contributes = bit == 1;
                } else {
                    if (int32_t result =
                            band.inclusion.Decode(shape, reader, x, y, packet.layer + 1, contributes))
                        return result;
                    if (contributes) {
                        uint32_t zeroPlanes = 0;
                        if (int32_t result = band.zeroPlanes.Decode_Value(shape, reader, x, y, zeroPlanes))
                            return result;
                        const uint32_t planes =
                            component.resolutions[packet.resolution].bands[b].magnitudeBits +
                            component.coding.roiShift;
                        // The difference below is unsigned and would wrap. With 10 magnitude bits,
                        // a roiShift of 0 and 3 zero planes, 7 bit-planes remain.
                        if (zeroPlanes > planes) return JP2_More_Bytes_Required;
                        block.bitplanes = planes - zeroPlanes;
                        block.included = true;
                    }
                }
                if (contributes)
                    if (int32_t result = Read_Contribution(reader, component.coding.style, block))
                        return result;
            }
        if (lastLayer) {
            band.inclusion.Free();
            band.zeroPlanes.Free();
        }
    }
    reader.Align();
    if (m_tile.coding.eph) reader.Skip_EPH();
    return JP2_Success;
}

// B.10.7: one length for each codeword segment that the new passes belong to.
int32_t JP2_Packet_Reader::Read_Contribution(JP2_Bit_Reader& reader, uint8_t style, Codeblock& block) {
    uint32_t passes = 0;
    if (!ReadPassCount(reader, passes)) return JP2_More_Bytes_Required;
    while (true) {
        const uint32_t bit = reader.Read();
        if (bit == JP2_Bit_Reader::endOfData) return JP2_More_Bytes_Required;
        if (bit == 0) break;
        if (++block.lengthBits > 32) return JP2_More_Bytes_Required;
    }
    while (passes > 0) {
        const uint32_t count = PassesOfSegment(block.passes, passes, style);
        // The logarithm of the pass count, rounded down, widens the field: lengthBits of 3 and 5
        // passes make 3 + 3 - 1 = 5 bits, for lengths up to 31.
        const uint32_t bits = block.lengthBits + static_cast<uint32_t>(std::bit_width(count)) - 1;
        uint32_t length = 0;
        if (bits > 32 || !ReadBits(reader, bits, length)) return JP2_More_Bytes_Required;
        // Pieces are linked by index because m_pieces may move its elements as it grows.
        const uint32_t index = static_cast<uint32_t>(m_pieces.size());
        m_pieces.push_back(
            {0, length, 0, none, static_cast<uint16_t>(count), StartsSegment(block.passes, style)});
        if (block.newPieces == none) block.newPieces = index;
        (block.firstPiece == none ? block.firstPiece : m_pieces[block.lastPiece].next) = index;
        block.lastPiece = index;
        block.passes += count;
        passes -= count;
    }
    return JP2_Success;
}

// The bodies follow the header in the order of the code-blocks.
void JP2_Packet_Reader::Place_Body(Precinct& precinct, uint32_t& position, uint32_t end) {
    for (Precinct_Band& band : precinct.bands)
        for (Codeblock& block : band.codeblocks) {
            for (uint32_t i = block.newPieces; i != none; i = m_pieces[i].next) {
                Piece& piece = m_pieces[i];
                piece.position = position;
                // With 50 bytes left and a length of 80, 50 are available and the pieces behind
                // get 0. The inner minimum covers a header that ran beyond `end`, where the
                // difference would wrap.
                piece.available = std::min(piece.length, end - std::min(position, end));
                position += piece.available;
            }
            // Otherwise the block's next packet would place these pieces anew, ahead of its own.
            block.newPieces = none;
        }
}

bool JP2_Packet_Reader::Read_Codeblock(uint32_t component, const JP2_Band& band, uint32_t column,
                                       uint32_t row, JP2_Codeblock_Data& data) {
    const JP2_Resolution& resolution = m_tile.components[component].resolutions[band.resolution];
    // The index comes from the address, so `band` must be the element in this tile's own vector
    // and not a copy.
    const uint32_t b = static_cast<uint32_t>(&band - resolution.bands.data());
    const uint64_t index = resolution.Precinct_Of_Block(b, column, row);
    const JP2_Vector<Precinct>& precincts = m_precincts[m_firstResolution[component] + band.resolution];
    if (index >= precincts.size() || precincts[index].bands.size() <= b) return false;
    const Precinct_Band& part = precincts[index].bands[b];
    if (part.codeblocks.empty()) return false;
    // Column and row count from the origin of the band, not of the precinct: with blocks from
    // column 4 and row 2 on, four across, column 6 and row 3 give 1 * 4 + 2 = 6.
    const Codeblock& block =
        part.codeblocks[std::size_t{row - part.blocks.y0} * part.blocks.Width() + (column - part.blocks.x0)];

    m_bytes.clear();
    m_segments.clear();
    bool complete = true;
    for (uint32_t i = block.firstPiece; i != none; i = m_pieces[i].next) {
        const Piece& piece = m_pieces[i];
        if (piece.startsSegment || m_segments.empty()) m_segments.push_back({});
        m_segments.back().length += piece.length;
        m_segments.back().passes += piece.passes;
        // Behind a gap nothing is where the lengths say.
        for (uint32_t done = 0; complete && done < piece.length;) {
            std::span<const uint8_t> bytes;
            // Peek may return less than the piece holds, hence the loop, or more, which is cut off
            // below. An empty span ends the copying for later pieces too, while their lengths and
            // passes still count.
            if (done < piece.available) bytes = m_stream.Peek(piece.position + done);
            bytes = bytes.first(std::min<std::size_t>(bytes.size(), piece.available - done));
            m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
            done += static_cast<uint32_t>(bytes.size());
            complete = !bytes.empty();
        }
    }
    m_isDamaged = m_isDamaged || !complete;
    if (m_bytes.empty()) return false;
    const std::size_t size = m_bytes.size();
    // The extra bytes lie behind the data and outside the span. The span is made after the resize
    // because that may move the buffer, which the next call refills.
    m_bytes.resize(size + JP2_Codeblock_Data::slack);
    data = {std::span(m_bytes).first(size), m_segments, block.bitplanes};
    return true;
}
