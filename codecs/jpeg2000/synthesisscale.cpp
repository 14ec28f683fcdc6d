/*
 * Multiplies together the factors missing along a band's way through the irreversible transform; a
 * reversible one needs none.
 */
#include "codecs/jpeg2000/synthesisscale.h"

float JP2_Synthesis_Scale(const JP2_Tile_Component& component, uint32_t top, const JP2_Band& band) {
    constexpr float k = 1.2301741f;
    constexpr float inverseK = 0.8128931f;
    if (component.coding.reversible) return 1;

    // A direction with a single sample isn't filtered.
    float scale = 1;
    // Above its own resolution the band is part of the low-pass input in both directions: from
    // resolution 0 to a top of 2 that makes k to the fourth, about 2.29.
    for (uint32_t r = top; r > band.resolution; --r) {
        const JP2_Rect& bounds = component.resolutions[r].bounds;
        if (bounds.Width() > 1) scale *= k;
        if (bounds.Height() > 1) scale *= k;
    }
    if (band.resolution == 0) return scale;
    const JP2_Rect& bounds = component.resolutions[band.resolution].bounds;
    if (bounds.Width() > 1) scale *= band.orientation == JP2_Orientation::LH ? k : inverseK;
    if (bounds.Height() > 1) scale *= band.orientation == JP2_Orientation::HL ? k : inverseK;
    return scale;
}
