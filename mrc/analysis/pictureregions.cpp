#include "mrc/analysis/pictureregions.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/blockstatistics.h"
#include "mrc/analysis/pictureblocks.h"
#include "mrc/analysis/regionedges.h"

#include <algorithm>

namespace TIFF {
namespace {

// Blocks on each side of a picture. With fewer, smudges and bold words become pictures; more leave small ones
// to the layers. RefineEdges needs room for its search on both sides.
constexpr int kLeastBlocks = 8;
// Blocks around each that have a say in whether it belongs to a picture. With fewer, pictures fall into
// pieces; more join them to the text beside them.
constexpr int kSmoothingRadius = 3;
// How much of their weight, of 255, has to be for it. A lower one lets pictures grow over text; a higher one
// loses those with plain parts.
constexpr int kSmoothingThreshold = 95;

COCRImage MakeColored(const COCRImage& gray) {
    COCRImage colored(gray.width, gray.height, 24);
    unsigned char* to = colored.pixels.data();
    for (const unsigned char sample : gray.pixels) to = std::fill_n(to, 3, sample);
    return colored;
}

// Removes single blocks and closes small gaps.
void Smooth(CByteImage& map) {
    const std::vector<std::uint16_t> sums = SumNeighbours(map, kSmoothingRadius);
    for (int y = kSmoothingRadius; y < map.GetHeight() - kSmoothingRadius; ++y)
        for (int x = kSmoothingRadius; x < map.GetWidth() - kSmoothingRadius; ++x)
            map.At(x, y) = sums[static_cast<std::size_t>(y) * map.GetWidth() + x] > kSmoothingThreshold;
}

// The box around all marked blocks that hang together, corners included, with (x, y). Clears them, a run of
// neighbours in a row at a time.
CRegion TakeRegion(CByteImage& map, int x, int y) {
    CRegion box{x, y, x + 1, y + 1};
    std::vector<std::pair<int, int>> open = {{x, y}};
    while (!open.empty()) {
        const auto [start, row] = open.back();
        open.pop_back();
        const std::span<std::uint8_t> blocks = map.GetRow(row);
        if (!blocks[static_cast<std::size_t>(start)]) continue; // another run has come by
        const auto begin = blocks.begin() + start;
        const auto isClear = [](std::uint8_t block) { return block == 0; };
        const auto right = std::find_if(begin, blocks.end(), isClear);
        const auto left = std::find_if(std::reverse_iterator(begin), blocks.rend(), isClear).base();
        std::fill(left, right, 0);
        const CRegion run{static_cast<int>(left - blocks.begin()), row,
                          static_cast<int>(right - blocks.begin()), row + 1};
        box = {std::min(box.left, run.left), std::min(box.top, row), std::max(box.right, run.right),
               std::max(box.bottom, row + 1)};
        for (const int next : {row - 1, row + 1}) {
            if (next < 0 || next == map.GetHeight()) continue;
            const std::span<const std::uint8_t> beside = map.GetRow(next);
            bool isInRun = false;
            for (int i = std::max(run.left - 1, 0); i < std::min(run.right + 1, map.GetWidth()); ++i) {
                const bool isSet = beside[static_cast<std::size_t>(i)] != 0;
                if (isSet && !isInRun) open.emplace_back(i, next);
                isInRun = isSet;
            }
        }
    }
    return box;
}

std::vector<CRegion> TakeRegions(CByteImage& map) {
    std::vector<CRegion> regions;
    for (int y = 0; y < map.GetHeight(); ++y)
        for (int x = 0; x < map.GetWidth(); ++x)
            if (map.At(x, y)) regions.push_back(TakeRegion(map, x, y));
    return regions;
}

} // namespace

// A noisy page has thousands of small regions, too many to compare each with each: filled boxes that overlap
// or touch hang together in the map and so become one region in the next round.
std::vector<CRegion> ExtractRegions(CByteImage map) {
    std::vector<CRegion> regions = TakeRegions(map);
    while (true) {
        for (const CRegion& region : regions)
            for (int y = region.top; y < region.bottom; ++y)
                std::ranges::fill(map.GetRow(y).subspan(static_cast<std::size_t>(region.left),
                                                        static_cast<std::size_t>(region.GetWidth())),
                                  1);
        std::vector<CRegion> merged = TakeRegions(map);
        if (merged.size() == regions.size()) return merged;
        regions = std::move(merged);
    }
}

CRegion Enlarge(const CRegion& cells, std::uint32_t cellSize, std::uint32_t width, std::uint32_t height) {
    const auto size = static_cast<std::int32_t>(cellSize);
    return {cells.left * size, cells.top * size,
            std::min(cells.right * size, static_cast<std::int32_t>(width)),
            std::min(cells.bottom * size, static_cast<std::int32_t>(height))};
}

std::vector<CRegion> FindPictureRegions(const COCRImage& page, std::span<const CRegion> known) {
    if (page.bitsPerPixel == 8) return FindPictureRegions(MakeColored(page), known);
    CByteImage map = ClassifyBlocks(page, known);
    Smooth(map);
    std::vector<CRegion> regions = ExtractRegions(std::move(map));
    std::erase_if(regions, [](const CRegion& region) {
        return region.GetWidth() < kLeastBlocks || region.GetHeight() < kLeastBlocks;
    });
    for (CRegion& region : regions) region = RefineEdges(page, region);
    MergeRegions(regions);
    return regions;
}

// Takes in one region after the other. Those before it are apart, so that only the one that has just grown
// can touch others.
void MergeRegions(std::vector<CRegion>& regions) {
    const auto touches = [](const CRegion& a, const CRegion& b) {
        return a.right >= b.left && b.right >= a.left && a.bottom >= b.top && b.bottom >= a.top;
    };
    for (std::size_t count = 1; count <= regions.size(); ++count) {
        std::size_t grown = count - 1;
        for (std::size_t i = 0; i < count;) {
            if (i == grown || !touches(regions[i], regions[grown])) {
                ++i;
                continue;
            }
            const auto [first, last] = std::minmax({i, grown});
            const CRegion &a = regions[first], &b = regions[last];
            regions[first] = {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
                              std::max(a.bottom, b.bottom)};
            regions.erase(regions.begin() + static_cast<std::ptrdiff_t>(last));
            --count;
            grown = first;
            i = 0;
        }
    }
}

} // namespace TIFF
