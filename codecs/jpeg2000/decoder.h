// The decompression handle and the decoding of a region of the image, tile by tile and row by row.
#pragma once

#include "codecs/jpeg2000/channels.h"
#include "codecs/jpeg2000/codestream.h"
#include "codecs/jpeg2000/output.h"
#include "common/budget.h"

struct JP2_Decompress_Handle {
    static constexpr uint32_t validTag = 67890;

    JP2_Decompress_Handle(const JP2_Memory& callbacks, JP2_Read_Callback read, void* readContext)
        : memory(callbacks), stream(&memory, read, readContext), file(&memory), codestream(&memory),
          channels(&memory) {}
    JP2_Decompress_Handle(const JP2_Decompress_Handle&) = delete;
    JP2_Decompress_Handle& operator=(const JP2_Decompress_Handle&) = delete;

    // Boxes, main header, channels: everything up to the first tile.
    int32_t Open();

    // Where a component's area (or a part of it) lies in the output.
    JP2_Rect Scale(const JP2_Rect& area) const;
    JP2_Rect Output_Bounds(uint32_t component) const;

    // What the packets of a tile are counted against. Tiles may be read one after the other in many regions;
    // who goes back to an earlier one starts anew.
    common::Budget& Packet_Budget(uint32_t tile);

    uint32_t tag = validTag;
    JP2_Memory memory;
    JP2_Stream stream;
    JP2_File_Info file;
    JP2_Codestream codestream;
    JP2_Channels channels;
    uint32_t reduce = 1;
    JP2_Output_Settings output;
    bool lacksData = false; // the last region
    common::Budget packetBudget{0};
    uint32_t nextTile = UINT32_MAX;
    JP2_Progress_Callback progress = nullptr;
    void* progressContext = nullptr;
};

int32_t JP2_Decode_Region(JP2_Decompress_Handle& handle, JP2_Region& region);
