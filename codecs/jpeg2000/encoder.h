// Encodes the image that a compression handle describes: pulls its rows tile by tile, and writes each tile as
// soon as its last row has come. Only the coded data of one tile is ever held.
#pragma once

#include "codecs/jpeg2000/compressor.h"

int32_t JP2_Encode_Image(JP2_Compress_Handle& handle);
