// The order in which the packets of a tile follow each other (ISO/IEC 15444-1 B.12).
#pragma once

#include "codecs/jpeg2000/structure.h"

// One entry of a POC marker segment, or the whole tile. Ends are exclusive.
struct JP2_Progression_Change {
    JP2_Progression order = JP2_Progression::LRCP;
    uint32_t firstComponent = 0, endComponent = 16384;
    uint32_t firstResolution = 0, endResolution = JP2_MAX_LEVELS + 1;
    uint32_t endLayer = 65535;
};

struct JP2_Packet {
    uint32_t component = 0;
    uint32_t resolution = 0;
    uint64_t precinct = 0;
    uint32_t layer = 0;
};

// Steps from packet to packet. Only resolutions that have precincts take part, so each step costs little
// however the tile is cut. The tile must outlive the walk and stay as it is.
class JP2_Packet_Walk {
public:
    explicit JP2_Packet_Walk(std::pmr::memory_resource* memory) : m_parts(memory), m_queue(memory) {}

    void Start(const JP2_Tile& tile, const JP2_Progression_Change& limits);
    // False after the last packet.
    bool Next(JP2_Packet& packet);

private:
    // One resolution of one component, and the precinct that comes next in it.
    struct Part {
        uint32_t component;
        uint32_t resolution;
        const JP2_Resolution* geometry;
        uint64_t precinct;
        uint64_t x, y; // where that precinct starts on the reference grid
    };
    bool Next_Group();
    bool Next_By_Layer(JP2_Packet& packet);
    bool Next_By_Position(JP2_Packet& packet);
    void Locate(Part& part) const;
    bool Later(uint32_t a, uint32_t b) const;

    const JP2_Tile* m_tile = nullptr;
    JP2_Progression_Change m_limits;
    uint32_t m_layers = 0;
    uint32_t m_layer = 0;
    std::size_t m_part = 0;
    std::size_t m_groupStart = 0, m_groupEnd = 0;
    uint64_t m_precinct = 0;
    JP2_Vector<Part> m_parts;
    JP2_Vector<uint32_t> m_queue; // a heap over m_parts, the next position on top
};
