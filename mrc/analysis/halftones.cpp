#include "mrc/analysis/halftones.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/blockstatistics.h"
#include "mrc/analysis/luma.h"
#include "mrc/analysis/pictureregions.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <utility>

namespace TIFF {
namespace {

// Blocks on each side of the tiles that are searched for dots. Smaller ones hold too few to show a lattice;
// larger ones miss small photographs.
constexpr int kTileBlocks = 6;
// Tiles on each side of a photograph. With fewer, regular patterns in text count as one; more miss small
// portraits.
constexpr int kLeastTiles = 2;
// Levels between ink and paper in a block with dots. A lower one searches grainy paper, which takes long; a
// higher one misses dots that the scanner has blurred.
constexpr int kLeastContrast = 50;
// Pixels between two dots, at most. Fewer miss coarse screens; more take longer, and find lattices in rows of
// letters.
constexpr int kMostDistance = 12;
// And at least. Closer dots have no pixel between them that could be compared; a higher limit misses fine
// screens.
constexpr int kLeastDistance = 4;
constexpr int kTileSize = kTileBlocks * kBlockSize;
constexpr int kMiddleSize = kTileSize - 2 * kMostDistance;

// How much a tile's middle differs from what lies so many pixels beside and below it.
class CDifferences {
public:
    CDifferences(const COCRImage& page, int left, int top) {
        for (int y = 0; y < kTileSize; ++y)
            ReadLuma(page, static_cast<std::size_t>(left), static_cast<std::size_t>(top) + y, kTileSize,
                     m_tile[y].data());
        for (int y = 0; y <= kMostDistance; ++y)
            for (int x = -kMostDistance; x <= kMostDistance; ++x)
                m_sums[y][x + kMostDistance] = Compute(x, y);
    }
    [[nodiscard]] int Get(int x, int y) const { return m_sums[y][x + kMostDistance]; }

private:
    [[nodiscard]] int Compute(int x, int y) const {
        int sum = 0;
        for (int row = kMostDistance; row < kMostDistance + kMiddleSize; ++row) {
            const std::uint8_t* const a = &m_tile[row][kMostDistance];
            const std::uint8_t* const b = &m_tile[row + y][kMostDistance + x];
            for (int i = 0; i < kMiddleSize; ++i) sum += std::abs(a[i] - b[i]);
        }
        return sum;
    }

    std::array<std::array<std::uint8_t, kTileSize>, kTileSize> m_tile;
    std::array<std::array<int, 2 * kMostDistance + 1>, kMostDistance + 1> m_sums;
};

// The dots form a lattice of squares, at any angle: the tile looks the same a step further in two directions
// at right angles, but not half way, nor in the middle of a square. It has to differ twice as much there:
// less finds dots in text, more misses those of a noisy scan.
bool HasDots(const CDifferences& differences) {
    for (int y = 0; y <= kMostDistance; ++y)
        for (int x = 1; x <= kMostDistance; ++x) {
            const int square = x * x + y * y;
            if (square < kLeastDistance * kLeastDistance || square > kMostDistance * kMostDistance) continue;
            const int same = std::max(differences.Get(x, y), differences.Get(-y, x));
            const int other = std::min({differences.Get(x / 2, y / 2), differences.Get(-y / 2, x / 2),
                                        differences.Get((x - y) / 2, (x + y) / 2)});
            if (same * 2 < other) return true;
        }
    return false;
}

CByteImage MarkInk(const CPageBlocks& blocks) {
    CByteImage ink(blocks.darkest.GetWidth(), blocks.darkest.GetHeight());
    for (int y = 0; y < ink.GetHeight(); ++y)
        for (int x = 0; x < ink.GetWidth(); ++x)
            ink.At(x, y) = blocks.darkest.At(x, y) + kLeastContrast < blocks.lightest.At(x, y);
    return ink;
}

int CountInk(const CByteImage& ink, const CRegion& region) {
    int count = 0;
    for (int y = region.top; y < region.bottom; ++y)
        for (int x = region.left; x < region.right; ++x) count += ink.At(x, y);
    return count;
}

// Tiles that an edge runs through aren't full of dots.
void Grow(CRegion& region, const CByteImage& ink) {
    const auto isInky = [&](const CRegion& line) {
        return line.left >= 0 && line.top >= 0 && line.right <= ink.GetWidth() &&
               line.bottom <= ink.GetHeight() && CountInk(ink, line) * 2 > line.GetWidth() * line.GetHeight();
    };
    for (bool hasGrown = true; std::exchange(hasGrown, false);) {
        const auto& [left, top, right, bottom] = region;
        for (const CRegion& line : {CRegion{left - 1, top, left, bottom},
                                    {left, top - 1, right, top},
                                    {right, top, right + 1, bottom},
                                    {left, bottom, right, bottom + 1}}) {
            if (!isInky(line)) continue;
            region = {std::min(left, line.left), std::min(top, line.top), std::max(right, line.right),
                      std::max(bottom, line.bottom)};
            hasGrown = true;
        }
    }
}

} // namespace

std::vector<CRegion> FindHalftones(const COCRImage& page, const CPageBlocks& blocks) {
    const CByteImage ink = MarkInk(blocks);
    CByteImage tiles(static_cast<int>(page.width) / kTileSize, static_cast<int>(page.height) / kTileSize);
    for (int y = 0; y < tiles.GetHeight(); ++y)
        for (int x = 0; x < tiles.GetWidth(); ++x) {
            const int left = x * kTileBlocks, top = y * kTileBlocks;
            const CRegion tile{left, top, left + kTileBlocks, top + kTileBlocks};
            tiles.At(x, y) = CountInk(ink, tile) == kTileBlocks * kTileBlocks &&
                             HasDots(CDifferences(page, x * kTileSize, y * kTileSize));
        }
    std::vector<CRegion> regions = ExtractRegions(std::move(tiles));
    std::erase_if(regions, [](const CRegion& region) {
        return region.GetWidth() < kLeastTiles || region.GetHeight() < kLeastTiles;
    });
    for (CRegion& region : regions) {
        region = {region.left * kTileBlocks, region.top * kTileBlocks, region.right * kTileBlocks,
                  region.bottom * kTileBlocks};
        Grow(region, ink);
        region = Enlarge(region, kBlockSize, page.width, page.height);
    }
    return regions;
}

} // namespace TIFF
