/*
 * Compresses an image tile by tile, pulling rows from the caller's input callback as they are
 * needed. JP2_Encode_Rows creates the encoder, writes the main header and keeps the encoder in the
 * handle between calls; JP2_Encode_Image runs the remaining rows and ends the codestream. A tile's
 * rows pass through colour transform and wavelets to the packet writer. After its last row the
 * guard bits are settled, rate allocation divides the passes among layers where needed, and header
 * and packets are written.
 */
#include "codecs/jpeg2000/encoder.h"

#include "codecs/jpeg2000/codestreamwriter.h"
#include "codecs/jpeg2000/rateallocation.h"
#include "codecs/jpeg2000/samples.h"

#include <bit>

namespace {

constexpr uint32_t maxNarrowBits = 14; // magnitude bits that 16-bit rows can hold

} // namespace

// Make_Tile runs while the object is still under construction, so m_handle, m_image and m_memory
// must be declared, and thereby initialised, ahead of m_first.
JP2_Encoder::JP2_Encoder(JP2_Compress_Handle& handle)
    : m_handle(handle), m_image(handle.image), m_memory(&handle.memory), m_first(Make_Tile(0)),
      m_coder(JP2_New<JP2_Block_Encoder>(m_memory)), m_tileLengths(m_memory), m_samples(m_memory) {}

// Builds a tile from the settings alone, so the same index can be built again: for planning the
// size, for coding, and as m_first, which tile headers are written against.
JP2_Tile JP2_Encoder::Make_Tile(uint32_t index) {
    const JP2_Tile_Settings& settings = m_handle.tileSettings[index];
    JP2_Tile tile(m_memory);
    tile.index = index;
    tile.bounds = m_image.Tile_Bounds(index);
    tile.coding.progression = settings.progression;
    tile.coding.layers = settings.layers;
    tile.coding.sop = settings.sopEph & 1;
    tile.coding.eph = settings.sopEph & 2;
    tile.coding.colorTransform = m_handle.colorTransform;
    for (uint32_t c = 0; c < m_image.components.size(); ++c) {
        const JP2_Component_Settings& from = m_handle.Settings(index, c);
        JP2_Tile_Component& component = tile.components.emplace_back(m_memory);
        component.component = m_image.components[c];
        component.coding.levels = from.levels;
        component.coding.xcb = from.xcb;
        component.coding.ycb = from.ycb;
        component.coding.style = from.style;
        component.coding.reversible = from.reversible;
        component.coding.quantization = from.quantization;
        component.coding.guardBits = from.guardBits;
        component.bounds = m_image.Component_Area(tile.bounds, c);
        component.Build();
    }
    JP2_Quantise_Setup(tile, m_handle.rate, m_handle.file.colorSpace, 1);

    for (JP2_Tile_Component& component : tile.components) {
        // Narrow irreversible rows are only precise enough where a sample unit is at least four of theirs.
        const bool precise =
            component.coding.reversible || component.coding.guardBits + component.component.depth <= 9;
        component.wide = m_image.wideSamples || !precise || component.Max_Magnitude_Bits() > maxNarrowBits;
    }
    if (tile.coding.colorTransform) {
        // The colour transform works on three rows together, so they must share one format: a
        // single wide component widens all three. At least three components must exist.
        const bool wide = std::any_of(tile.components.begin(), tile.components.begin() + 3,
                                      [](const JP2_Tile_Component& component) { return component.wide; });
        for (std::size_t c = 0; c < 3; ++c) tile.components[c].wide = wide;
    }
    return tile;
}

int32_t JP2_Encoder::Write_Headers() {
    if (const int32_t result = JP2_Write_File_Header(m_handle.sink, m_image, m_handle.file)) return result;
    JP2_Vector<uint8_t> header(m_memory);
    JP2_Codestream_Write_Main_Header(header, m_image, m_first);
    if (m_handle.tileLengths && m_image.Tile_Count() <= JP2_TLM_MAX_TILES) {
        // Taken before the TLM segment is added, while header.size() is still the place where it
        // will start. Finish puts the real tile lengths there.
        m_lengthsOffset =
            m_handle.sink.Extent() + static_cast<uint32_t>(header.size()) + JP2_TLM_ENTRIES_OFFSET;
        JP2_Codestream_Write_TLM(header, m_image.Tile_Count());
    }
    if (const int32_t result = m_handle.sink.Append(header)) return result;
    // The plan starts from the extent of the sink, so the headers must be in it first.
    return m_handle.rate.mode == 2 ? Plan_Target_Size() : JP2_Success;
}

// Takes off the target size what is written in any case.
int32_t JP2_Encoder::Plan_Target_Size() {
    constexpr uint64_t endMarker = 2;
    uint64_t fixed = m_handle.sink.Extent() + endMarker;
    for (uint32_t t = 0; t < m_image.Tile_Count(); ++t) {
        const JP2_Tile tile = Make_Tile(t);
        // A tile costs its header and the empty packets of its layers even if it gets no data.
        fixed += Header_Length(tile) + JP2_Empty_Layer_Length(tile) * tile.coding.layers;
    }
    if (m_handle.rate.targetSize < fixed) return JP2_Requested_File_Size_Too_Small;
    m_sharedBytes = m_handle.rate.targetSize - fixed;
    return JP2_Success;
}

std::size_t JP2_Encoder::Header_Length(const JP2_Tile& tile) const {
    JP2_Vector<uint8_t> header(m_memory);
    JP2_Codestream_Write_Tile_Header(header, m_first, tile);
    return header.size();
}

uint64_t JP2_Encoder::Tile_Target(const JP2_Tile& tile) const {
    if (m_handle.rate.mode != 2) return 0;
    // Shares go by area: in a 100 by 100 image, a tile of 50 by 50 gets a quarter of the shared
    // bytes, on top of its own empty layers.
    const double share = static_cast<double>(tile.bounds.Width()) / (m_image.xsiz - m_image.xosiz) *
                         tile.bounds.Height() / (m_image.ysiz - m_image.yosiz);
    return JP2_Empty_Layer_Length(tile) * tile.coding.layers +
           static_cast<uint64_t>(share * static_cast<double>(m_sharedBytes));
}

// With one layer and no target size nothing has to be cut, so the wavelets get no distortion
// tables. They all share one block encoder.
JP2_Encoder::Current_Tile::Current_Tile(JP2_Encoder& encoder, uint32_t index)
    : tile(encoder.Make_Tile(index)), nextRow(tile.bounds.y0),
      layered(encoder.m_handle.rate.mode == 2 || tile.coding.layers > 1),
      packets(encoder.m_memory, tile, layered), wavelets(encoder.m_memory) {
    for (uint32_t c = 0; c < tile.components.size(); ++c)
        wavelets.push_back(JP2_New<JP2_Forward_Wavelet>(
            encoder.m_memory, encoder.m_memory, tile.components[c],
            layered ? &encoder.m_handle.distortion : nullptr, *encoder.m_coder, packets.Blocks_Of(c)));
}

int32_t JP2_Encoder::Encode_Rows(uint32_t rows) {
    // Rows count from the top of the image, not from the last call. The sum needs 64 bits because
    // JP2_Encode_Image passes UINT32_MAX.
    const uint64_t end = uint64_t{m_image.yosiz} + rows;
    while (m_tileLengths.size() < m_image.Tile_Count()) {
        if (!m_current)
            m_current = JP2_New<Current_Tile>(m_memory, *this, static_cast<uint32_t>(m_tileLengths.size()));
        for (; m_current->nextRow < m_current->tile.bounds.y1; ++m_current->nextRow) {
            // Leaves the tile half done; m_current and its nextRow carry on at the next call.
            // Tiles side by side ask for the same rows again, each for its own columns.
            if (m_current->nextRow >= end) return JP2_Success;
            if (const int32_t result = Pull_Row(*m_current)) return result;
        }
        if (const int32_t result = Finish_Tile(*m_current)) return result;
        m_current.reset();
    }
    return JP2_Success;
}

int32_t JP2_Encoder::Finish_Tile(Current_Tile& current) {
    JP2_Tile& tile = current.tile;
    JP2_Packet_Writer& packets = current.packets;
    current.wavelets.clear();
    // Measured before the guard bits can change, as in Plan_Target_Size; what the header grows by
    // then comes off the tile's target.
    const std::size_t planned = Header_Length(tile);
    if (const int32_t result = Announce_Bitplanes(tile, packets)) return result;
    if (current.layered) {
        const std::size_t added = Header_Length(tile) - planned;
        const uint64_t target = Tile_Target(tile);
        JP2_Vector<uint64_t> budgets(m_memory);
        // Subtracts only where the result stays above zero, so the 0 that Tile_Target returns
        // without a target size passes unchanged.
        JP2_Rate_Layer_Budgets(tile, target > added ? target - added : target, budgets);
        JP2_Rate_Allocate_Tile(tile, budgets, packets);
    }
    return Write_Tile(tile, packets);
}

// Saturated patterns can exceed the nominal range by more than the guard bits allow, above all behind the
// reversible colour transform. The tile's own header then announces more of them.
int32_t JP2_Encoder::Announce_Bitplanes(JP2_Tile& tile, const JP2_Packet_Writer& packets) {
    constexpr uint32_t maxGuardBits = 7;
    for (uint32_t c = 0; c < tile.components.size(); ++c) {
        JP2_Tile_Component& component = tile.components[c];
        JP2_Component_Coding& coding = component.coding;
        while (const uint32_t excess = packets.Excess_Bitplanes(c)) {
            // The codestream has three bits for this number, so more than 7 cannot be announced.
            if (coding.guardBits + excess > maxGuardBits) return JP2_Fatal;
            coding.guardBits = static_cast<uint8_t>(coding.guardBits + excess);
            // The bands must follow the new guard bits: at exponent 8, going from 2 to 3 raises
            // the magnitude bits from 9 to 10.
            for (JP2_Resolution& resolution : component.resolutions)
                for (JP2_Band& band : resolution.bands)
                    band.magnitudeBits = coding.exponents[band.index] + coding.guardBits - 1u;
        }
    }
    return JP2_Success;
}

int32_t JP2_Encoder::Pull_Row(Current_Tile& current) {
    const JP2_Tile& tile = current.tile;
    const uint32_t y = current.nextRow, transformed = tile.coding.colorTransform ? 3 : 0;
    std::array<void*, 3> colors{}; // which wait for each other
    for (uint32_t c = 0; c < tile.components.size(); ++c) {
        // A component with a vertical step of 2 has samples on even grid rows only.
        if (y % m_image.components[c].yrsiz != 0) continue;
        if (tile.components[c].bounds.Empty()) continue;
        void* const row = current.wavelets[c]->Next_Line();
        if (const int32_t result = Pull_Samples(tile, c, y, row)) return result;
        if (c >= transformed) {
            if (const int32_t result = current.wavelets[c]->Line_Written()) return result;
            continue;
        }
        colors[c] = row;
        // All three colours must be in place before the transform, and the wavelets may take their
        // lines only after it. Components 0 to 2 therefore need samples on the same rows.
        if (c != 2) continue;
        JP2_Forward_Color_Transform(tile.components[0], colors, tile.components[0].bounds.Width());
        for (std::size_t i = 0; i < transformed; ++i)
            if (const int32_t result = current.wavelets[i]->Line_Written()) return result;
    }
    return JP2_Success;
}

int32_t JP2_Encoder::Pull_Samples(const JP2_Tile& tile, uint32_t c, uint32_t y, void* row) {
    const JP2_Tile_Component& component = tile.components[c];
    const JP2_Rect image =
        m_image.Component_Area({m_image.xosiz, m_image.yosiz, m_image.xsiz, m_image.ysiz}, c);
    const uint32_t width = component.bounds.Width();
    if (m_samples.size() < width) m_samples.resize(width);
    // Row and column count the component's own samples from the corner of the image: with yrsiz 2
    // and no offset, grid row 10 is row 5.
    const int32_t result =
        m_handle.input(m_samples.data(), static_cast<uint16_t>(c), y / component.component.yrsiz - image.y0,
                       component.bounds.x0 - image.x0, width, m_handle.inputContext);
    if (result != JP2_Success) return result;
    const bool swapBytes = m_handle.bigEndian != (std::endian::native == std::endian::big);
    JP2_Convert_Input(component, m_samples.data(), swapBytes, row, width);
    return JP2_Success;
}

// The header holds the length of all packets, so these are formed before anything is written.
int32_t JP2_Encoder::Write_Tile(const JP2_Tile& tile, JP2_Packet_Writer& packets) {
    JP2_Vector<uint8_t> header(m_memory);
    JP2_Codestream_Write_Tile_Header(header, m_first, tile);
    JP2_Progression_Change order;
    order.order = tile.coding.progression;
    JP2_Packet_Walk walk(m_memory);
    JP2_Packet packet;
    JP2_Vector<uint8_t> packetHeaders(m_memory);
    JP2_Vector<std::size_t> headerEnds(m_memory);
    uint64_t length = header.size();
    packets.Restart_Numbering();
    walk.Start(tile, order);
    while (walk.Next(packet)) {
        packets.Form_Header(packet, packetHeaders);
        // The headers lie end to end in one buffer: lengths of 3 and 5 bytes leave the ends 3 and
        // 8, by which the second walk cuts them apart.
        headerEnds.push_back(packetHeaders.size());
        length += packets.Body_Length(packet);
    }
    length += packetHeaders.size();
    if (length > UINT32_MAX) return JP2_Failure_Write;

    // This entry also moves Encode_Rows on, since it takes the count of lengths as the index of
    // the next tile.
    m_tileLengths.push_back(static_cast<uint32_t>(length));
    common::StoreBigEndian(header.data() + JP2_PSOT_OFFSET, m_tileLengths.back());
    if (const int32_t result = m_handle.sink.Append(header)) return result;
    std::size_t begin = 0, index = 0;
    // Must visit the packets in the same order as the first walk, because headerEnds is read by
    // position.
    walk.Start(tile, order);
    while (walk.Next(packet)) {
        const std::size_t end = headerEnds[index++];
        const std::span<const uint8_t> bytes = std::span(packetHeaders).subspan(begin, end - begin);
        if (const int32_t result = m_handle.sink.Append(bytes)) return result;
        if (const int32_t result = packets.Write_Body(packet, m_handle.sink)) return result;
        begin = end;
    }
    return JP2_Success;
}

int32_t JP2_Encoder::Finish() {
    JP2_Vector<uint8_t> bytes(m_memory);
    JP2_Codestream_Write_EOC(bytes);
    if (const int32_t result = m_handle.sink.Append(bytes)) return result;
    // An offset of 0 means there is no TLM segment to fill. Otherwise its entries are overwritten
    // in place, in the order of the tiles.
    if (m_lengthsOffset != 0) {
        bytes.clear();
        for (const uint32_t length : m_tileLengths) JP2_Put(bytes, length);
        if (const int32_t result = m_handle.sink.Write(bytes, m_lengthsOffset)) return result;
    }
    return m_handle.sink.Flush();
}

int32_t JP2_Encode_Rows(JP2_Compress_Handle& handle, uint32_t rows) {
    if (handle.compressed) return JP2_Success;
    JP2_Owned<JP2_Encoder> encoder = std::move(handle.encoder); // only success brings it back
    if (!encoder) {
        // An error drops the encoder, so a later call finds none, but a sink that already holds
        // data, and cannot start over.
        if (handle.sink.Extent() != 0) return JP2_Fatal; // half an image stands there already
        if (const int32_t result = handle.Check_Parameters()) return result;
        encoder = JP2_New<JP2_Encoder>(&handle.memory, handle);
        if (const int32_t result = encoder->Write_Headers()) return result;
    }
    if (const int32_t result = encoder->Encode_Rows(rows)) return result;
    handle.encoder = std::move(encoder);
    return JP2_Success;
}

int32_t JP2_Encode_Image(JP2_Compress_Handle& handle) {
    if (handle.compressed) return JP2_Success;
    if (const int32_t result = JP2_Encode_Rows(handle, UINT32_MAX)) return result;
    // JP2_Encode_Rows has just succeeded, so the encoder is there. Taken out of the handle, it is
    // freed on return whatever Finish reports.
    const JP2_Owned<JP2_Encoder> encoder = std::move(handle.encoder);
    const int32_t result = encoder->Finish();
    // Once this is set, further calls of both functions do nothing and report success.
    handle.compressed = result == JP2_Success;
    return result;
}
