// The marker segments of a codestream as they are written (ISO/IEC 15444-1 Annex A).
#pragma once

#include "codecs/jpeg2000/stream.h"
#include "codecs/jpeg2000/structure.h"

// Where the length of a tile-part (Psot) stands in its header. It is written as 0, to be filled in.
constexpr std::size_t JP2_PSOT_OFFSET = 6;
// Bytes of a TLM marker segment before its lengths, and how many tiles one segment can list.
constexpr uint32_t JP2_TLM_ENTRIES_OFFSET = 6;
constexpr uint32_t JP2_TLM_MAX_TILES = 16382;

// From SOC on. What it says about coding are the settings of the first tile.
void JP2_Codestream_Write_Main_Header(JP2_Vector<uint8_t>& out, const JP2_Image& image,
                                      const JP2_Tile& first);
// Room for the length of every tile, which follow once they are known.
void JP2_Codestream_Write_TLM(JP2_Vector<uint8_t>& out, uint32_t tiles);
// From SOT to SOD. Holds only what differs from the first tile.
void JP2_Codestream_Write_Tile_Header(JP2_Vector<uint8_t>& out, const JP2_Tile& first, const JP2_Tile& tile);
void JP2_Codestream_Write_EOC(JP2_Vector<uint8_t>& out);
