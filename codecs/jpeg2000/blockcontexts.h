// Context modelling of the code-block coders (ISO/IEC 15444-1 Annex D), shared by both directions.
//
// A block is coded in stripes of four rows. One 64-bit word describes the four samples of a stripe's column
// and all that their contexts depend on. Everything about row r sits 3r bits above its place for row 0, so
// that one shift serves all rows:
//
//   0-8    3 x 3 neighbourhood, row by row from the upper left; bit 4 is the sample itself. A set bit is a
//          significant sample. The neighbourhoods of the four rows overlap up to bit 17.
//   18-24  signs (1 negative) of the neighbours above (18), to the left (20), to the right (22), below (24)
//          and, at 21, of the sample itself. They overlap likewise.
//   36     visited: coded by the current bit-plane's significance propagation pass
//   37     refined at least once
#pragma once

#include "codecs/jpeg2000/mqcoder.h"
#include "codecs/jpeg2000/structure.h"

#include <array>
#include <cstdint>

inline constexpr uint32_t JP2_T1_MAX_SAMPLES = 4096;
inline constexpr uint32_t JP2_T1_MAX_EDGE = 1024;
// Columns of a block with one spare column at each side of a stripe, and a spare stripe above and below.
inline constexpr uint32_t JP2_T1_MAX_COLUMNS = 3 * (JP2_T1_MAX_EDGE + 2);

namespace T1 {

using Column = uint64_t;

inline constexpr Column kSelf = Column{1} << 4;
inline constexpr Column kNeighbours = 0x1EF;
inline constexpr Column kAnySignificant = 0x3FFFF;
inline constexpr int kVisited = 36;
inline constexpr int kRefined = 37;
// One bit for each row, in the places that the shifts by 3r lead to.
inline constexpr Column kAllRows = 0x249;

inline constexpr uint32_t kFirstRefinement = 15; // one more with a significant neighbour
inline constexpr uint32_t kLaterRefinement = 17;

// Rows of the stripe that lie inside a block with `left` rows from the stripe's top on.
inline Column Rows(uint32_t left) {
    return left >= 4 ? kAllRows : kAllRows & ((Column{1} << (3 * left)) - 1);
}

inline Column Significant(Column column) {
    return column >> 4 & kAllRows;
}
inline Column Visited(Column column) {
    return column >> kVisited & kAllRows;
}

// Rows whose sample has a significant neighbour.
inline Column With_Neighbours(Column column) {
    const Column lines = column | column >> 1 | column >> 2;
    return (lines | lines >> 6 | column >> 3 | column >> 5) & kAllRows;
}

// Records that the sample in the row at `shift` = 3r became significant. `column` is the working copy of
// `*place`; `stride` is the distance between stripes. Vertically causal contexts keep the stripe above
// ignorant.
inline void Mark_Significant(Column* place, Column& column, std::ptrdiff_t stride, int shift, Column negative,
                             bool causal) {
    column |= (kSelf | negative << 21) << shift;
    // The signs above and below a row are those of its neighbours in the same column, hence no extra bits.
    place[-1] |= (Column{1} << 5 | negative << 22) << shift;
    place[1] |= (Column{1} << 3 | negative << 20) << shift;
    if (shift == 0 && !causal) {
        Column* above = place - stride;
        above[-1] |= Column{1} << 17;
        above[0] |= Column{1} << 16 | negative << 33;
        above[1] |= Column{1} << 15;
    } else if (shift == 9) {
        Column* below = place + stride;
        below[-1] |= Column{1} << 2;
        below[0] |= Column{1} << 1 | negative << 18;
        below[1] |= Column{1} << 0;
    }
}

// Index into Sign_Contexts for the row that was shifted down.
inline uint32_t Sign_Index(Column shifted) {
    return static_cast<uint32_t>((shifted & 0xAA) | (shifted >> 18 & 0x55));
}

// Context of a significance decision by the 3 x 3 neighbourhood (Table D.1).
using Zero_Contexts = std::array<uint8_t, 512>;
const Zero_Contexts& Zero_Contexts_Of(JP2_Orientation orientation);

// 2 * context + the bit that turns a sign into the decision (Table D.3).
extern const std::array<uint8_t, 256> Sign_Contexts;

} // namespace T1
