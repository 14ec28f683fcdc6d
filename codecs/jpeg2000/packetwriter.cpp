/*
 * Keeps the coded blocks of a tile and turns them into packet headers and bodies. The constructor
 * lays out one flat list of bands and one of blocks, ordered by component, resolution, precinct
 * and band, so that a packet's blocks lie next to each other and are found by index arithmetic.
 * Store fills the blocks, layerSteps says how far each layer takes a block, and Form_Header,
 * Body_Length and Write_Body read that table. Form_Header changes the tag trees and lengthBits as
 * it goes, so a precinct's headers must be formed from layer 0 upwards.
 */
#include "codecs/jpeg2000/packetwriter.h"

#include <bit>

namespace {

// Table B.4.
void PutPassCount(JP2_Bit_Writer& writer, uint32_t passes) {
    // The prefix tells which range follows: 4 passes give 1100 + 1 = 1101. The all-ones value of a
    // field stays free to announce the next longer form, so 36 passes end at 30 in the five-bit
    // field. The count must be from 1 to 164.
    if (passes == 1)
        writer.Put_Bits(0, 1);
    else if (passes == 2)
        writer.Put_Bits(0b10, 2);
    else if (passes <= 5)
        writer.Put_Bits(0b1100 + passes - 3, 4);
    else if (passes <= 36)
        writer.Put_Bits(0b1111 << 5 | (passes - 6), 9);
    else
        writer.Put_Bits(0b111111111 << 7 | (passes - 37), 16);
}

uint32_t Bits(uint32_t value) {
    return static_cast<uint32_t>(std::bit_width(value));
}

template <typename T>
std::span<T> Keep(std::pmr::memory_resource& store, std::span<const T> from) {
    // The copy lives until the store goes as a whole. No destructor runs for it, so T must be
    // plain data.
    if (from.empty()) return {};
    T* to = static_cast<T*>(store.allocate(from.size_bytes(), alignof(T)));
    std::copy(from.begin(), from.end(), to);
    return {to, from.size()};
}

} // namespace

JP2_Packet_Writer::JP2_Packet_Writer(std::pmr::memory_resource* memory, const JP2_Tile& tile, bool layered)
    : m_tile(tile), m_layered(layered), m_store(memory), m_sinks(memory), m_firstBand(memory),
      m_firstResolution(memory), m_bands(memory), m_blocks(memory), m_steps(memory), m_leaves(memory) {
    std::size_t blockCount = 0;
    for (uint32_t c = 0; c < tile.components.size(); ++c) {
        m_sinks.emplace_back(*this, c);
        m_firstResolution.push_back(m_firstBand.size());
        for (const JP2_Resolution& resolution : tile.components[c].resolutions) {
            m_firstBand.push_back(m_bands.size());
            for (uint64_t precinct = 0; precinct < resolution.Precincts(); ++precinct)
                for (uint32_t b = 0; b < resolution.bandCount; ++b) {
                    Precinct_Band& band = m_bands.emplace_back(memory);
                    band.blocks = resolution.Precinct_Blocks(precinct, b);
                    band.firstBlock = blockCount;
                    band.band = &resolution.bands[b];
                    blockCount += std::size_t{band.blocks.Width()} * band.blocks.Height();
                }
        }
    }
    m_blocks.resize(blockCount);
    const std::size_t layers = tile.coding.layers;
    // One table holds a byte per layer for each block, and zero means that nothing has been taken.
    // A tile without blocks still asks for one byte.
    uint8_t* layerSteps =
        static_cast<uint8_t*>(m_store.allocate(std::max<std::size_t>(blockCount * layers, 1), 1));
    std::fill_n(layerSteps, blockCount * layers, uint8_t{0});
    for (JP2_Stored_Block& block : m_blocks) {
        block.layerSteps = layerSteps;
        layerSteps += layers;
    }
}

// Precincts of a resolution lie bandCount apart. With a first band of 6, three bands and precinct
// 2, the result is 6 + 2 * 3 = 12.
std::size_t JP2_Packet_Writer::First_Band(uint32_t component, uint32_t resolution, uint64_t precinct) const {
    return m_firstBand[m_firstResolution[component] + resolution] +
           precinct * m_tile.components[component].resolutions[resolution].bandCount;
}

void JP2_Packet_Writer::Store(uint32_t component, const JP2_Band& band, uint32_t column, uint32_t row,
                              const JP2_Coded_Block& block) {
    const JP2_Resolution& resolution = m_tile.components[component].resolutions[band.resolution];
    // The index follows from the address, so band must be the element in the tile's own array and
    // not a copy.
    const uint32_t b = static_cast<uint32_t>(&band - resolution.bands.data());
    const uint64_t precinct = resolution.Precinct_Of_Block(b, column, row);
    const Precinct_Band& place = m_bands[First_Band(component, band.resolution, precinct) + b];
    JP2_Stored_Block& stored =
        m_blocks[place.firstBlock + std::size_t{row - place.blocks.y0} * place.blocks.Width() +
                 (column - place.blocks.x0)];
    stored.bitplanes = static_cast<uint8_t>(block.bitplanes);
    // A block without passes keeps its zero layer steps, so no layer includes it.
    if (block.passes.empty()) return;

    stored.bytes = Keep(m_store, block.bytes);
    if (m_layered) {
        JP2_Pass_Hull(block.passes, m_steps);
    } else {
        // A single step covers the whole block, and layer 0 takes it.
        m_steps.assign(
            1, {0, static_cast<uint32_t>(block.bytes.size()), static_cast<uint32_t>(block.passes.size())});
        stored.layerSteps[0] = 1;
    }
    stored.steps = Keep(m_store, std::span<const JP2_Pass_Step>(m_steps));
    if (m_tile.components[component].coding.style & JP2_STYLE_TERMINATE) {
        m_leaves.clear();
        for (const JP2_Pass& pass : block.passes) m_leaves.push_back(pass.length);
        stored.passLengths = Keep(m_store, std::span<const uint32_t>(m_leaves));
    }
}

uint32_t JP2_Packet_Writer::Excess_Bitplanes(uint32_t component) const {
    uint32_t excess = 0;
    const std::size_t begin = First_Band(component, 0, 0);
    const std::size_t end =
        component + 1 < m_tile.components.size() ? First_Band(component + 1, 0, 0) : m_bands.size();
    for (std::size_t i = begin; i < end; ++i) {
        const std::size_t count = std::size_t{m_bands[i].blocks.Width()} * m_bands[i].blocks.Height();
        const uint32_t announced = m_bands[i].band->magnitudeBits;
        // The comparison keeps the unsigned difference from wrapping. A block of 12 bit-planes in
        // a band that announces 10 gives 2.
        for (const JP2_Stored_Block& block : std::span(m_blocks).subspan(m_bands[i].firstBlock, count))
            if (block.bitplanes > announced) excess = std::max(excess, block.bitplanes - announced);
    }
    return excess;
}

std::pair<std::size_t, std::size_t> JP2_Packet_Writer::Bands_Of(const JP2_Packet& packet) const {
    const std::size_t first = First_Band(packet.component, packet.resolution, packet.precinct);
    return {first, first + m_tile.components[packet.component].resolutions[packet.resolution].bandCount};
}

template <typename Action>
void JP2_Packet_Writer::For_Contributions(const JP2_Packet& packet, Action action) const {
    const auto [first, end] = Bands_Of(packet);
    // Blocks follow one another in band order, so the first block of the next band ends the range.
    const std::size_t lastBlock = end < m_bands.size() ? m_bands[end].firstBlock : m_blocks.size();
    for (std::size_t i = m_bands[first].firstBlock; i < lastBlock; ++i)
        action(m_blocks[i].Contribution(packet.layer));
}

uint64_t JP2_Packet_Writer::Body_Length(const JP2_Packet& packet) const {
    uint64_t length = 0;
    For_Contributions(packet, [&length](std::span<const uint8_t> bytes) { length += bytes.size(); });
    return length;
}

int32_t JP2_Packet_Writer::Write_Body(const JP2_Packet& packet, JP2_Write_Sink& sink) const {
    int32_t result = JP2_Success;
    For_Contributions(packet, [&](std::span<const uint8_t> bytes) {
        // The walk can't be broken off, so after a failure the remaining blocks are passed over
        // and the first error is returned.
        if (result == JP2_Success && !bytes.empty()) result = sink.Append(bytes);
    });
    return result;
}

void JP2_Packet_Writer::Form_Header(const JP2_Packet& packet, JP2_Vector<uint8_t>& out) {
    if (m_tile.coding.sop) {
        JP2_Put(out, uint32_t{0xFF910004});
        // A header formed just to be measured counts too, so Restart_Numbering has to come before
        // the packets that are written. The number wraps after 65535.
        JP2_Put(out, m_packetNumber++);
    }
    const uint32_t layer = packet.layer;
    const uint8_t style = m_tile.components[packet.component].coding.style;
    JP2_Bit_Writer writer(out);
    // The packet is marked as not empty even if no block contributes; the bits below then say so
    // block by block.
    writer.Put_Bit(1);
    const auto [first, end] = Bands_Of(packet);
    for (std::size_t i = first; i < end; ++i) {
        Precinct_Band& band = m_bands[i];
        if (layer == 0) Start_Band(band);
        JP2_Stored_Block* block = m_blocks.data() + band.firstBlock;
        for (uint32_t y = 0; y < band.blocks.Height(); ++y) {
            for (uint32_t x = 0; x < band.blocks.Width(); ++x, ++block) {
                // A block that an earlier layer included needs one bit. Otherwise the inclusion
                // tree tells whether this layer is its first, and if so its missing bit-planes
                // follow.
                const uint32_t before = block->Steps_Before(layer);
                if (before != 0) {
                    writer.Put_Bit(block->layerSteps[layer] != before);
                } else if (band.inclusion.Encode(writer, x, y, layer + 1)) {
                    band.zeroPlanes.Encode_Value(writer, x, y);
                }
                if (block->layerSteps[layer] != before) Put_Contribution(writer, *block, layer, style);
            }
        }
    }
    writer.Flush();
    if (m_tile.coding.eph) JP2_Put(out, uint16_t{0xFF92});
}

// Resets what forming headers changes, so that the same precinct can be formed again. A block's
// inclusion leaf is the first layer that takes a step of it, or the number of layers if none does.
void JP2_Packet_Writer::Start_Band(Precinct_Band& band) {
    const uint32_t across = band.blocks.Width(), down = band.blocks.Height();
    const std::span<JP2_Stored_Block> blocks(m_blocks.data() + band.firstBlock, std::size_t{across} * down);
    m_leaves.clear();
    for (JP2_Stored_Block& block : blocks) {
        block.lengthBits = 3;
        uint32_t layer = 0;
        while (layer < m_tile.coding.layers && block.layerSteps[layer] == 0) ++layer;
        m_leaves.push_back(layer);
    }
    band.inclusion.Init(m_leaves, across, down);

    m_leaves.clear();
    // With 11 bit-planes announced and 8 coded the leaf is 3. More coded than announced would wrap
    // around.
    for (const JP2_Stored_Block& block : blocks)
        m_leaves.push_back(band.band->magnitudeBits - block.bitplanes);
    band.zeroPlanes.Init(m_leaves, across, down);
}

// Number of passes and lengths of the codeword segments (B.10.6 and B.10.7).
void JP2_Packet_Writer::Put_Contribution(JP2_Bit_Writer& writer, JP2_Stored_Block& block, uint32_t layer,
                                         uint8_t style) const {
    // The layer must add at least one pass: passesEach would otherwise be zero and the loops below
    // could not work.
    const uint32_t firstPass = block.Passes(block.Steps_Before(layer));
    const uint32_t endPass = block.Passes(block.layerSteps[layer]);
    PutPassCount(writer, endPass - firstPass);

    const bool terminated = style & JP2_STYLE_TERMINATE;
    const uint32_t passesEach = terminated ? 1 : endPass - firstPass;
    const auto segmentLength = [&](uint32_t pass) {
        if (!terminated) return static_cast<uint32_t>(block.Contribution(layer).size());
        return block.passLengths[pass] - (pass == 0 ? 0 : block.passLengths[pass - 1]);
    };
    // A length takes lengthBits + extraBits bits. For 5 passes and 100 bytes, extraBits is 2 and
    // the length needs 7 bits, so lengthBits must be 5: starting from 3, two ones and a zero are
    // written, then 100 in 7 bits. The increase is announced once for all segments, hence the
    // maximum over them, and it stays for later layers.
    const uint32_t extraBits = Bits(passesEach) - 1;
    uint32_t needed = block.lengthBits;
    for (uint32_t pass = firstPass; pass < endPass; pass += passesEach) {
        const uint32_t bits = Bits(segmentLength(pass));
        if (bits > extraBits) needed = std::max(needed, bits - extraBits);
    }
    for (; block.lengthBits < needed; ++block.lengthBits) writer.Put_Bit(1);
    writer.Put_Bit(0);
    for (uint32_t pass = firstPass; pass < endPass; pass += passesEach)
        writer.Put_Bits(segmentLength(pass), needed + extraBits);
}
