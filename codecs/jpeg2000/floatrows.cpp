/*
 * Lifts, quantises or colour-transforms a row of floats; no element depends on another, so the
 * loops suit wide vectors.
 */
#include "codecs/jpeg2000/floatrows.h"

#include "common/widevectors.h"

#include <algorithm>

KALVEX_WIDE_VECTORS
void JP2_Lift_Floats(float* __restrict samples, const float* a, const float* b, uint32_t count,
                     float factor) {
    for (uint32_t i = 0; i < count; ++i) samples[i] += factor * (a[i] + b[i]);
}

KALVEX_WIDE_VECTORS
void JP2_Quantise_Floats(const float* row, uint32_t count, float step, uint32_t* __restrict coefficients) {
    for (uint32_t i = 0; i < count; ++i) {
        // 2147483520 is the largest float below 2^31; 2^31 itself would overflow the cast.
        const auto index = static_cast<int32_t>(std::clamp(row[i] / step, -2147483520.f, 2147483520.f));
        const uint32_t sign = static_cast<uint32_t>(index >> 31);
        // -3 has a sign of all ones, is negated to 3 and becomes 0x80000003; -0.4 truncates to 0
        // and keeps no sign.
        coefficients[i] = ((static_cast<uint32_t>(index) ^ sign) - sign) | (sign & 0x80000000);
    }
}

KALVEX_WIDE_VECTORS
void JP2_Transform_Float_Colors(float* __restrict r, float* __restrict g, float* __restrict b,
                                uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        // All three are read before the first is overwritten.
        const double red = r[i], green = g[i], blue = b[i];
        r[i] = static_cast<float>(0.299 * red + 0.587 * green + 0.114 * blue);
        g[i] = static_cast<float>(0.5 * blue - (0.33126 * green + 0.16875 * red));
        b[i] = static_cast<float>(0.5 * red - 0.41869 * green - 0.08131 * blue);
    }
}
