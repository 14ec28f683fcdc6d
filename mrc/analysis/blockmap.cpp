/*
 * Smooths a map of blocks with a pyramid of whole-number weights, which SumNeighbours gets from
 * MakePyramidKernel and applies without dividing by their total.
 */
#include "mrc/analysis/blockmap.h"

#include <algorithm>
#include <cstdlib>

namespace TIFF {
namespace {

// The weights of the square rings around a cell, itself first.
std::vector<int> MakePyramidKernel(int radius) {
    std::vector<int> weights(static_cast<std::size_t>(radius) + 1);
    weights[0] = 255;
    for (int ring = 1; ring <= radius; ++ring) {
        // A ring has 8 * ring cells, so each ring weighs about 255 / (radius + 1) before its
        // weight is rounded, and the centre takes what is left. Radius 1 gives 16 to each
        // neighbour and 127 to the centre.
        const int share = 4 * (radius + 1) * ring;
        const int weight = (share + 255) / (2 * share);
        weights[static_cast<std::size_t>(ring)] = weight;
        weights[0] -= 8 * ring * weight;
    }
    return weights;
}

} // namespace

// A map of 255 throughout gives 255 * 255 = 65025, which still fits 16 bits.
std::vector<std::uint16_t> SumNeighbours(const CByteImage& image, int radius) {
    const int width = image.GetWidth(), height = image.GetHeight();
    std::vector<std::uint16_t> sums(static_cast<std::size_t>(width) * height);
    const std::vector<int> weights = MakePyramidKernel(radius);
    for (int y = radius; y < height - radius; ++y) {
        std::uint16_t* const to = &sums[static_cast<std::size_t>(y) * width];
        for (int dy = -radius; dy <= radius; ++dy) {
            const std::uint8_t* const from = image.GetRow(y + dy).data();
            for (int dx = -radius; dx <= radius; ++dx) {
                const int weight = weights[static_cast<std::size_t>(std::max(std::abs(dx), std::abs(dy)))];
                for (int x = radius; x < width - radius; ++x)
                    to[x] = static_cast<std::uint16_t>(to[x] + weight * from[x + dx]);
            }
        }
    }
    return sums;
}

} // namespace TIFF
