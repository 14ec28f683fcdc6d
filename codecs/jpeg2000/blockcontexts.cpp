/*
 * Builds, at compile time, the tables that map a sample's neighbourhood to its coding context.
 * Zero_Contexts_Of picks the significance table for a subband orientation, and Sign_Contexts
 * serves sign decisions. The index layouts must agree with the bit places of the column words in
 * the header.
 */
#include "codecs/jpeg2000/blockcontexts.h"

#include <algorithm>

namespace T1 {
namespace {

constexpr uint32_t DiagonalLabel(int sides, int diagonals) {
    if (diagonals >= 3) return 8;
    if (diagonals == 2) return sides >= 1 ? 7 : 6;
    if (diagonals == 1) return sides >= 2 ? 5 : 3 + sides;
    return std::min(sides, 2);
}

constexpr uint32_t StraightLabel(int along, int across, int diagonals) {
    if (along == 2) return 8;
    if (along == 1) return across >= 1 ? 7 : diagonals >= 1 ? 6 : 5;
    if (across > 0) return 2 + across;
    return std::min(diagonals, 2);
}

// Bit 4, the sample itself, is never looked at. HL swaps the directions: two significant
// horizontal neighbours alone give label 8 for LL but 4 for HL. Adding 1 makes the contexts 1 to
// 9, clear of the sign contexts 10 to 14.
constexpr Zero_Contexts BuildZeroContexts(JP2_Orientation orientation) {
    Zero_Contexts contexts{};
    for (uint32_t i = 0; i < contexts.size(); ++i) {
        const auto bit = [i](int n) { return static_cast<int>(i >> n & 1); };
        const int horizontal = bit(3) + bit(5);
        const int vertical = bit(1) + bit(7);
        const int diagonals = bit(0) + bit(2) + bit(6) + bit(8);
        const uint32_t label =
            orientation == JP2_Orientation::HH   ? DiagonalLabel(horizontal + vertical, diagonals)
            : orientation == JP2_Orientation::HL ? StraightLabel(vertical, horizontal, diagonals)
                                                 : StraightLabel(horizontal, vertical, diagonals);
        contexts[i] = static_cast<uint8_t>(label + 1);
    }
    return contexts;
}

// Indexed by Sign_Index. A lone negative left neighbour sets bits 3 and 2, index 12: horizontal is
// -1, label 12, flip 1, so the entry is 2 * 13 + 1 = 27.
constexpr std::array<uint8_t, 256> BuildSignContexts() {
    std::array<uint8_t, 256> contexts{};
    for (uint32_t i = 0; i < contexts.size(); ++i) {
        // Each neighbour has its sign below its significance.
        const auto contribution = [i](int n) {
            if (!(i >> (n + 1) & 1)) return 0;
            return i >> n & 1 ? -1 : 1;
        };
        const int vertical = std::clamp(contribution(0) + contribution(6), -1, 1);
        const int horizontal = std::clamp(contribution(2) + contribution(4), -1, 1);
        const bool flip = horizontal < 0 || (horizontal == 0 && vertical < 0);
        const int label = horizontal == 0 ? 9 + vertical * vertical : 12 + horizontal * vertical;
        contexts[i] = static_cast<uint8_t>(2 * (label + 1) + flip);
    }
    return contexts;
}

constexpr Zero_Contexts kStraight = BuildZeroContexts(JP2_Orientation::LL);
constexpr Zero_Contexts kTurned = BuildZeroContexts(JP2_Orientation::HL);
constexpr Zero_Contexts kDiagonal = BuildZeroContexts(JP2_Orientation::HH);

} // namespace

// Linkable from other files because the header declares it extern; constexpr alone would make it
// internal.
constexpr std::array<uint8_t, 256> Sign_Contexts = BuildSignContexts();

// Orientations other than HL and HH share one table, just as BuildZeroContexts treats them alike.
const Zero_Contexts& Zero_Contexts_Of(JP2_Orientation orientation) {
    switch (orientation) {
    case JP2_Orientation::HL:
        return kTurned;
    case JP2_Orientation::HH:
        return kDiagonal;
    default:
        return kStraight;
    }
}

} // namespace T1
