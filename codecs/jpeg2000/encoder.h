// Encodes the image that a compression handle describes: pulls its rows tile by tile, and writes each tile as
// soon as its last row has come. Only the coded data of one tile is ever held.
#pragma once

#include "codecs/jpeg2000/blockencoder.h"
#include "codecs/jpeg2000/compressor.h"
#include "codecs/jpeg2000/packetwriter.h"
#include "codecs/jpeg2000/wavelet.h"

// As far as the first `rows` rows of the image allow; it stays in the handle in between.
int32_t JP2_Encode_Rows(JP2_Compress_Handle& handle, uint32_t rows);
int32_t JP2_Encode_Image(JP2_Compress_Handle& handle);

// One image on its way. After a failure it can't go on.
class JP2_Encoder {
public:
    explicit JP2_Encoder(JP2_Compress_Handle& handle);

    // In this order; Encode_Rows may come several times, at last with all rows.
    int32_t Write_Headers();
    int32_t Encode_Rows(uint32_t rows);
    int32_t Finish();

private:
    // The tile whose rows are coming.
    struct Current_Tile {
        Current_Tile(JP2_Encoder& encoder, uint32_t index);

        JP2_Tile tile;
        uint32_t nextRow; // on the reference grid
        bool layered;
        JP2_Packet_Writer packets;
        JP2_Vector<JP2_Owned<JP2_Forward_Wavelet>> wavelets; // by component
    };

    int32_t Plan_Target_Size();
    int32_t Pull_Row(Current_Tile& current);
    int32_t Pull_Samples(const JP2_Tile& tile, uint32_t component, uint32_t y, void* row);
    int32_t Finish_Tile(Current_Tile& current);
    static int32_t Announce_Bitplanes(JP2_Tile& tile, const JP2_Packet_Writer& packets);
    int32_t Write_Tile(const JP2_Tile& tile, JP2_Packet_Writer& packets);
    std::size_t Header_Length(const JP2_Tile& tile) const;

    // The tile with its geometry and quantisation.
    JP2_Tile Make_Tile(uint32_t index);
    uint64_t Tile_Target(const JP2_Tile& tile) const;

    JP2_Compress_Handle& m_handle;
    const JP2_Image& m_image;
    std::pmr::memory_resource* m_memory;
    JP2_Tile m_first;
    JP2_Owned<JP2_Block_Encoder> m_coder;
    uint64_t m_sharedBytes = 0;         // of the target size, to be divided by area
    uint32_t m_lengthsOffset = 0;       // of the entries of TLM; 0 without it
    JP2_Vector<uint32_t> m_tileLengths; // of the tiles that are written
    JP2_Vector<uint32_t> m_samples;
    JP2_Owned<Current_Tile> m_current;
};
