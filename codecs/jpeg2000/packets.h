// Reads the packets of one tile (ISO/IEC 15444-1 B.9 and B.10): what each of them adds to which code-blocks,
// and where those bytes lie. The bytes themselves stay in the stream until a code-block is asked for.
#pragma once

#include "codecs/jpeg2000/codestream.h"
#include "codecs/jpeg2000/tagtree.h"
#include "codecs/jpeg2000/tier1.h"
#include "common/budget.h"

class JP2_Packet_Reader {
public:
    // The tile must be built and stay as it is. Resolutions above `neededResolution` are passed over where
    // the progression allows it. The budget is that of the whole picture: where no packet is left in it, this
    // one's data count as damaged.
    JP2_Packet_Reader(std::pmr::memory_resource* memory, JP2_Stream& stream, const JP2_Tile& tile,
                      uint32_t neededResolution, common::Budget& packetBudget);

    // Reads the packets of a tile-part, whose data lies in [position, end). The parts must come in order,
    // with all progression changes and packed headers known so far. Damage ends the reading quietly: what was
    // read before counts.
    void Read_Tile_Part(uint32_t position, uint32_t end, const JP2_Coding_Headers& headers,
                        std::span<const uint8_t> packedHeaders);

    bool Read_Codeblock(uint32_t component, const JP2_Band& band, uint32_t column, uint32_t row,
                        JP2_Codeblock_Data& data);

    // After the last tile-part and code-block: whether a packet is missing or can't be read, or one of these
    // code-blocks was cut.
    bool Lacks_Data(const JP2_Coding_Headers& headers) { return m_isDamaged || Advance(headers); }

private:
    static constexpr uint32_t none = UINT32_MAX;

    // A run of passes that one packet adds to one codeword segment.
    struct Piece {
        uint32_t position;
        uint32_t length;
        uint32_t available; // less than the length where the tile-part ends before
        uint32_t next;
        uint16_t passes;
        bool startsSegment;
    };
    struct Codeblock {
        uint32_t firstPiece = none, lastPiece = none;
        uint32_t passes = 0;
        uint32_t newPieces = none; // those of the packet being read
        uint32_t bitplanes = 0;
        uint8_t lengthBits = 3;
        bool included = false;
    };
    struct Precinct_Band {
        explicit Precinct_Band(std::pmr::memory_resource* memory)
            : codeblocks(memory), inclusion(memory), zeroPlanes(memory) {}

        JP2_Rect blocks;
        JP2_Vector<Codeblock> codeblocks;
        JP2_Tag_Tree_Decoder inclusion, zeroPlanes;
    };
    struct Precinct {
        explicit Precinct(std::pmr::memory_resource* memory) : bands(memory) {}

        uint32_t layersRead = 0;
        JP2_Vector<Precinct_Band> bands; // made by the first packet that isn't empty
    };

    // The next packet in order that wasn't read yet; false after the last one.
    bool Advance(const JP2_Coding_Headers& headers);
    Precinct& Touch(const JP2_Packet& packet);
    int32_t Make_Bands(const JP2_Packet& packet, Precinct& precinct);
    int32_t Read_Header(JP2_Bit_Reader& reader, const JP2_Packet& packet, Precinct& precinct);
    int32_t Read_Contribution(JP2_Bit_Reader& reader, uint8_t style, Codeblock& block);
    void Place_Body(Precinct& precinct, uint32_t& position, uint32_t end);

    std::pmr::memory_resource* m_memory;
    JP2_Stream& m_stream;
    const JP2_Tile& m_tile;
    uint32_t m_neededResolution;
    common::Budget& m_packetBudget;

    JP2_Packet_Walk m_walk;
    JP2_Packet m_packet;
    bool m_hasPacket = false;
    bool m_walking = false;
    bool m_finished = false;
    bool m_isDamaged = false;
    std::size_t m_change = 0;      // the next progression change to take
    uint32_t m_packedPosition = 0; // in the packed headers
    uint64_t m_codeblockCount = 0;
    uint64_t m_precinctCount = 0, m_maxPrecincts = 0;

    JP2_Vector<JP2_Vector<Precinct>> m_precincts; // by resolution within component; grows as packets arrive
    JP2_Vector<uint32_t> m_firstResolution;       // of each component in m_precincts
    JP2_Vector<Piece> m_pieces;
    JP2_Vector<uint8_t> m_bytes;
    JP2_Vector<JP2_Segment> m_segments;
};
