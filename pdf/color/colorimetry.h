// The formulas that both engines share: sRGB and how four inks mix.
#pragma once

#include "pdf/color/cms.h"

#include <algorithm>
#include <cmath>

namespace PDF {

using CTriple = std::array<double, 3>;
using CMatrix = std::array<CTriple, 3>; // by rows

[[nodiscard]] inline CTriple operator*(const CMatrix& matrix, const CTriple& vector) {
    CTriple product;
    for (std::size_t i = 0; i < 3; ++i)
        product[i] = matrix[i][0] * vector[0] + matrix[i][1] * vector[1] + matrix[i][2] * vector[2];
    return product;
}

// What isn't a number becomes 0.
[[nodiscard]] inline double ClampToUnit(double value) {
    return value > 0 ? std::min(value, 1.0) : 0.0;
}

[[nodiscard]] inline double DecodeSRGB(double value) {
    return value < 0.03928 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
}
[[nodiscard]] inline double EncodeSRGB(double value) {
    return value <= 0.00304 ? 12.92 * value : 1.055 * std::pow(value, 1 / 2.4) - 0.055;
}

// The brightness of a device colour, in bytes.
[[nodiscard]] constexpr int ComputeGray(int red, int green, int blue) {
    return (306 * red + 601 * green + 116 * blue + 512) >> 10;
}

// The inverse of the curve by which L*, a* and b* grow with X, Y and Z.
[[nodiscard]] inline double DecodeLab(double value) {
    return value >= 6.0 / 29 ? value * value * value : (value - 16.0 / 116) * 0.12841854934601665;
}

using CInks = std::array<double, 4>;

// Neugebauer's model: dots of the inks overlap by chance, so each of their combinations covers a share of the
// paper.
[[nodiscard]] inline CTriple MixInks(const SNeugebauerTable& table, const CInks& inks) {
    enum { C = 1, M = 2, Y = 4, K = 8 };
    constexpr int combinations[] = {0,     C,     M,     Y,         K,         C | M,     C | Y,     C | K,
                                    M | Y, M | K, Y | K, C | M | Y, C | M | K, C | Y | K, M | Y | K, 15};
    CTriple color{};
    for (std::size_t entry = 0; entry < table.size(); ++entry) {
        double share = 1;
        for (int i = 0; i < 4; ++i) {
            const double ink = inks[static_cast<std::size_t>(i)];
            share *= combinations[entry] >> i & 1 ? ink : 1 - ink;
        }
        for (std::size_t i = 0; i < 3; ++i) color[i] += share * table[entry][i];
    }
    std::ranges::transform(color, color.begin(), ClampToUnit);
    return color;
}

// As much black as goes. The other inks share the light that it leaves; where that is next to nothing, they
// fade out with it, or the slightest tint would print black in full colours.
[[nodiscard]] inline CInks SeparateInks(const CTriple& rgb) {
    const CTriple inks{1 - rgb[0], 1 - rgb[1], 1 - rgb[2]};
    const double black = std::ranges::min(inks);
    const double light = std::max(1 - black, 1.0 / 16);
    return {(inks[0] - black) / light, (inks[1] - black) / light, (inks[2] - black) / light, black};
}

} // namespace PDF
