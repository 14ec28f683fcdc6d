// Decides how much of each code-block goes into which quality layer of a tile: always what lowers the error
// most for its bytes, until the layer's budget is spent.
#pragma once

#include "codecs/jpeg2000/packetwriter.h"

// What may still be written without limit.
constexpr uint64_t JP2_UNLIMITED = UINT64_MAX;

// What the packets of one layer take although no code-block adds anything to them.
uint64_t JP2_Empty_Layer_Length(const JP2_Tile& tile);

// Bytes for the packets of each layer, each about twice those of the one before. `target` is for all of them;
// 0 means none: then the last layer takes all that is left.
void JP2_Rate_Layer_Budgets(const JP2_Tile& tile, uint64_t target, JP2_Vector<uint64_t>& budgets);

// Fills the layers of a tile whose blocks are complete. No layer exceeds its budget unless its packet headers
// alone do.
void JP2_Rate_Allocate_Tile(const JP2_Tile& tile, std::span<uint64_t> budgets, JP2_Packet_Writer& packets);
