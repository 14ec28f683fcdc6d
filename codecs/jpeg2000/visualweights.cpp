/*
 * Looks up a band's weight in constant tables by viewing mode, component, orientation and level.
 * JP2_Visual_Weight first turns the reversed modes into plain ones, then the band's resolution
 * into a place among the five weighted levels, and reads one entry. Modes without a table and
 * bands below the weighted levels get 1, which changes nothing.
 */
#include "codecs/jpeg2000/visualweights.h"

namespace {

struct Weights {
    std::array<float, 5> straight; // HL and LH, the finest level last
    std::array<float, 5> diagonal; // HH
};

constexpr std::array<Weights, 5> kAchromatic = {{
    {{1, 1, 1, 1, 0.560805f}, {1, 1, 1, 0.727172f, 0.284173f}},
    {{1, 1, 1, 0.560841f, 0.178494f}, {1, 1, 0.727293f, 0.284193f, 0.043631f}},
    {{1, 1, 0.564344f, 0.179609f, 0.014774f}, {1, 0.731668f, 0.285968f, 0.043903f, 0.000573f}},
    {{1, 0.575745f, 0.183237f, 0.015072f, 0.000033f}, {0.746449f, 0.291745f, 0.04479f, 0.000585f, 0}},
    {{0.593279f, 0.188818f, 0.015531f, 0.000034f, 0}, {0.30063f, 0.046154f, 0.000602f, 0, 0}},
}};

// Twice the distance is one level more, so each mode reads its five weights one place further on.
struct ComponentWeights {
    std::array<float, 9> straight;
    std::array<float, 9> diagonal;
};

constexpr std::array<ComponentWeights, 3> kComponents = {{
    {{1, 1, 1, 0.998276f, 0.756353f, 0.422486f, 0.121548f, 0.005745f, 0},
     {1, 1, 1, 0.996555f, 0.573057f, 0.20888f, 0.023937f, 0, 0}},
    {{0.883196f, 0.793487f, 0.650482f, 0.450739f, 0.230503f, 0.067038f, 0.006896f, 0.000105f, 0},
     {0.833582f, 0.712295f, 0.5317f, 0.309177f, 0.113786f, 0.017877f, 0.000581f, 0.000001f, 0}},
    {{0.910877f, 0.841032f, 0.725657f, 0.552901f, 0.336166f, 0.134589f, 0.024984f, 0.001128f, 0.000004f},
     {0.872378f, 0.77618f, 0.625103f, 0.418938f, 0.200507f, 0.051412f, 0.004163f, 0.00004f, 0}},
}};

} // namespace

float JP2_Visual_Weight(uint32_t mode, std::size_t table, const JP2_Band& band, uint32_t levels) {
    const bool reversed = mode == 8 || mode == 9;
    if (reversed) mode -= 7;
    if (mode < 1 || mode > 5) return 1;
    // With more than five levels the lowest ones stay unweighted.
    const int place = band.resolution - 1 - std::max(static_cast<int>(levels) - 5, 0);
    // Resolution 0 always ends here. With 7 levels, resolutions 0 to 2 get 1, and 3 to 7 take
    // places 0 to 4.
    if (place < 0) return 1;

    // In mode 8 the finest of five levels, place 4, reads entry 0 of mode 1: 1 instead of 0.560805
    // for achromatic HL.
    const std::size_t level = static_cast<std::size_t>(reversed ? 4 - place : place);
    const bool diagonal = band.orientation == JP2_Orientation::HH;
    if (table == JP2_ACHROMATIC) {
        const Weights& weights = kAchromatic[mode - 1];
        return diagonal ? weights.diagonal[level] : weights.straight[level];
    }
    // Here `table` must be 0 to 2. Mode 3 at level 4 reads entry 6, and mode 5 at level 4 reads
    // entry 8, the last of the nine.
    const ComponentWeights& weights = kComponents[table];
    return diagonal ? weights.diagonal[mode - 1 + level] : weights.straight[mode - 1 + level];
}
