// The marker segments of a codestream as they are read (ISO/IEC 15444-1 Annex A).
#pragma once

#include "codecs/jpeg2000/packetwalk.h"
#include "codecs/jpeg2000/stream.h"

// Packet headers moved out of the packets into PPM or PPT segments, which may come in any order.
class JP2_Packed_Headers {
public:
    explicit JP2_Packed_Headers(std::pmr::memory_resource* memory) : m_segments(memory) {}

    void Add(uint32_t index, uint32_t position, uint32_t length) {
        m_segments.push_back({index, position, length});
    }
    bool Empty() const { return m_segments.empty(); }
    // Appends the bytes of all segments in the order of their index, and forgets them.
    void Join(JP2_Stream& stream, JP2_Vector<uint8_t>& bytes);

private:
    struct Segment {
        uint32_t index;
        uint32_t position;
        uint32_t length;
    };
    JP2_Vector<Segment> m_segments;
};

// What COD, COC, QCD, QCC, RGN and POC say: once for the image, then changed by a tile's own headers.
struct JP2_Coding_Headers {
    // From which segment a value came last. A lower one never replaces a higher one, in whatever order they
    // come.
    enum Rank : uint8_t { Default, MainGeneral, MainComponent, TileGeneral, TileComponent };
    struct Component {
        JP2_Component_Coding coding;
        Rank style = Default;
        Rank quantization = Default;
    };

    explicit JP2_Coding_Headers(std::pmr::memory_resource* memory) : components(memory), changes(memory) {}
    // A plain copy would leave the handle's memory.
    JP2_Coding_Headers(const JP2_Coding_Headers& other, std::pmr::memory_resource* memory)
        : tile(other.tile), components(other.components, memory), changes(other.changes, memory) {}
    JP2_Coding_Headers(const JP2_Coding_Headers&) = delete;
    JP2_Coding_Headers& operator=(const JP2_Coding_Headers&) = delete;

    JP2_Tile_Coding tile;
    JP2_Vector<Component> components;
    // A tile's own changes stand before those of the main header.
    JP2_Vector<JP2_Progression_Change> changes;
    std::size_t tileChanges = 0;
};

// One tile-part as SOT announces it.
struct JP2_Tile_Part {
    static constexpr uint32_t toTheEnd = UINT32_MAX;

    uint32_t tile = 0;
    uint32_t header = 0;      // the first marker behind SOT
    uint32_t end = toTheEnd;  // of the tile-part's data
    uint32_t packedStart = 0; // its packet headers in the main header's PPM data
    uint32_t packedLength = 0;
};

struct JP2_Codestream {
    explicit JP2_Codestream(std::pmr::memory_resource* memory)
        : image(memory), headers(memory), packedHeaders(memory), tileParts(memory) {}

    JP2_Image image;
    JP2_Coding_Headers headers;
    JP2_Vector<uint8_t> packedHeaders; // all PPM data
    uint32_t firstTilePart = 0;
    JP2_Vector<JP2_Tile_Part> tileParts; // by tile, then in the order of the data

    int32_t Read_Main_Header(JP2_Stream& stream, uint32_t position);
    // Lists the tile-parts. Damage ends the list and is no failure.
    void Find_Tile_Parts(JP2_Stream& stream);
    std::span<const JP2_Tile_Part> Parts_Of_Tile(uint32_t tile) const;
    // Reads a tile-part's header into the tile's own copy of the coding headers. `data` receives where the
    // packets start, `packed` the packet headers found in PPT segments. Coding changes are only taken from
    // the first part.
    int32_t Read_Tile_Part_Header(JP2_Stream& stream, const JP2_Tile_Part& part, bool first,
                                  JP2_Coding_Headers& tile, JP2_Vector<uint8_t>& packed,
                                  uint32_t& data) const;
};
