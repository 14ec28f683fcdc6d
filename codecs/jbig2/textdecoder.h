// Decodes the symbol instances of a text region into a bitmap (T.88 6.4).
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "codecs/jbig2/contextdecoder.h"
#include "codecs/jbig2/huffman.h"
#include "codecs/jbig2/region.h"
#include "codecs/jbig2/symboldictionary.h"
#include "codecs/jbig2/worklimit.h"

namespace jbig2 {

// The Huffman tables of a text region, in the order in which user tables are assigned.
struct JB2_Text_Tables {
    enum Field { FS, DS, DT, RDW, RDH, RDX, RDY, RSIZE, FieldCount };

    explicit JB2_Text_Tables(JB2_Host& host);

    std::array<JB2_Huffman_Table, FieldCount> tables;
    JB2_Huffman_Table symbolIds;
};

// What the instances are coded with; all of it belongs to the caller.
struct JB2_Text_Coders {
    JB2_MQ_Contexts& contexts;
    JB2_MQ_Decoder* mq = nullptr;        // of arithmetic coding
    JB2_Read_Bit_Buffer* bits = nullptr; // of Huffman coding, with the tables
    const JB2_Text_Tables* tables = nullptr;
    std::optional<unsigned> plainCodeLength{}; // symbol numbers are plain bits instead of symbolIds codes
};

// `header.region` isn't looked at: the bitmap to draw into has the region's size and its default pixels.
[[nodiscard]] std::int32_t JB2_Decode_Text(JB2_Host& host, const JB2_Text_Region_Header& header,
                                           const JB2_Vector<JB2_Symbol*>& symbols, JB2_Text_Coders& coders,
                                           JB2_Work_Limit& work, JB2_Bitmap& bitmap);

// Takes the bytes of an embedded refinement (its size comes first) off `bits`; -19 when there are fewer.
[[nodiscard]] std::int32_t JB2_Huffman_Decode_Refinement_Size(JB2_Host& host, JB2_Read_Bit_Buffer& bits,
                                                              const JB2_Huffman_Table& sizes,
                                                              std::optional<JB2_MQ_Decoder>& mq);

// Decodes the text region of a segment into `bitmap`, with the dictionaries that it needs.
[[nodiscard]] std::int32_t JB2_Decode_Text_Region(JB2_Segment& segment, const JB2_Text_Region_Header& header,
                                                  JB2_Work_Limit& work, JB2_Bitmap& bitmap);

} // namespace jbig2
