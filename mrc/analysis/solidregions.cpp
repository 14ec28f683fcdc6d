#include "mrc/analysis/solidregions.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/blockstatistics.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

namespace TIFF {
namespace {

// Blocks on each side of a photograph. With fewer, bold headings and logos count as one; more leave small
// photographs to the layers.
constexpr int kLeastBlocks = 12;
// Levels by which the lightest pixel of a block is darker than paper, if none shows there. With fewer,
// shading counts as a photograph; more cut off its light parts.
constexpr int kLeastContrast = 18;
// The darkest that shaded paper gets, as a share of the lightest. A lower one takes a photograph across the
// whole page for paper; a higher one takes a fold's shadow for a photograph.
constexpr double kDarkestPaper = .7;
// Levels from one block to the next where a photograph ends. With fewer, shadows count as photographs; with
// more, pale photographs count as shadows.
constexpr int kLeastStep = 10;
// The standard deviation of the brightness of the blocks of a photograph. A lower one makes pictures of plain
// tinted fields; a higher one misses calm photographs.
constexpr double kLeastDeviation = 4;

// A tenth of the values are lighter.
int FindPaper(const std::vector<std::uint8_t>& values) {
    std::array<std::size_t, 256> counts{};
    for (const std::uint8_t value : values) ++counts[value];
    int paper = 0;
    for (std::size_t sum = counts[0]; sum <= values.size() * 9 / 10;)
        sum += counts[static_cast<std::size_t>(++paper)];
    return paper;
}

// Shadows of a book's fold and of a lamp run along a page: the paper of a place is as dark as that of its row
// or its column.
CByteImage MarkSolidBlocks(const CByteImage& lightest) {
    const int width = lightest.GetWidth(), height = lightest.GetHeight();
    std::vector<int> columns, rows;
    for (int x = 0; x < width; ++x) {
        std::vector<std::uint8_t> column;
        for (int y = 0; y < height; ++y) column.push_back(lightest.At(x, y));
        columns.push_back(FindPaper(column));
    }
    for (int y = 0; y < height; ++y)
        rows.push_back(FindPaper({lightest.GetRow(y).begin(), lightest.GetRow(y).end()}));
    const int darkest = static_cast<int>(kDarkestPaper * std::ranges::max(rows));
    CByteImage solid(width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const int paper = std::max(
                std::min(columns[static_cast<std::size_t>(x)], rows[static_cast<std::size_t>(y)]), darkest);
            solid.At(x, y) = lightest.At(x, y) + kLeastContrast < paper;
        }
    return solid;
}

// Blocks that hang together.
struct CArea {
    CRegion box;
    double count = 0, sum = 0, squares = 0; // of their brightness

    void Add(int x, int y, double brightness) {
        box = count == 0 ? CRegion{x, y, x + 1, y + 1}
                         : CRegion{std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
                                   std::max(box.bottom, y + 1)};
        ++count;
        sum += brightness;
        squares += brightness * brightness;
    }
    // Frames and lines leave most of their box to something else.
    [[nodiscard]] bool IsPhotograph() const {
        const double mean = sum / count;
        return box.GetWidth() >= kLeastBlocks && box.GetHeight() >= kLeastBlocks &&
               count * 2 > double{1} * box.GetWidth() * box.GetHeight() &&
               squares / count - mean * mean > kLeastDeviation * kLeastDeviation;
    }
};

// The shadow of a hand or of a crumpled page covers a part of it and begins gently, a photograph with a step
// on most sides.
bool IsShadow(const CRegion& box, const CByteImage& solid, const CByteImage& lightest) {
    if (box.GetWidth() * 4 > solid.GetWidth() * 3 && box.GetHeight() * 4 > solid.GetHeight() * 3)
        return false;
    int borders = 0, edges = 0;
    const auto enter = [&](int x, int y, int stepX, int stepY) { // a row or a column, all of which have some
        while (!solid.At(x, y)) {
            x += stepX;
            y += stepY;
        }
        const int outerX = x - stepX, outerY = y - stepY;
        if (outerX < 0 || outerY < 0 || outerX == solid.GetWidth() || outerY == solid.GetHeight()) return;
        ++borders;
        edges += lightest.At(x, y) + kLeastStep <= lightest.At(outerX, outerY);
    };
    for (int y = box.top; y < box.bottom; ++y) {
        enter(box.left, y, 1, 0);
        enter(box.right - 1, y, -1, 0);
    }
    for (int x = box.left; x < box.right; ++x) {
        enter(x, box.top, 0, 1);
        enter(x, box.bottom - 1, 0, -1);
    }
    return edges * 2 < borders;
}

// Clears the blocks that it takes.
CArea TakeArea(CByteImage& solid, const CByteImage& lightest, int x, int y) {
    CArea area;
    std::vector<std::pair<int, int>> open;
    const auto take = [&](int blockX, int blockY) {
        const bool isInside =
            blockX >= 0 && blockY >= 0 && blockX < solid.GetWidth() && blockY < solid.GetHeight();
        if (!isInside || !std::exchange(solid.At(blockX, blockY), 0)) return;
        area.Add(blockX, blockY, lightest.At(blockX, blockY));
        open.emplace_back(blockX, blockY);
    };
    take(x, y);
    while (!open.empty()) {
        const auto [blockX, blockY] = open.back();
        open.pop_back();
        take(blockX - 1, blockY);
        take(blockX + 1, blockY);
        take(blockX, blockY - 1);
        take(blockX, blockY + 1);
    }
    return area;
}

} // namespace

std::vector<CRegion> FindSolidRegions(const COCRImage& page, const CPageBlocks& blocks) {
    const CByteImage solid = MarkSolidBlocks(blocks.lightest);
    CByteImage left = solid;
    std::vector<CRegion> regions;
    for (int y = 0; y < solid.GetHeight(); ++y)
        for (int x = 0; x < solid.GetWidth(); ++x) {
            if (!left.At(x, y)) continue;
            const CArea area = TakeArea(left, blocks.lightest, x, y);
            if (!area.IsPhotograph() || IsShadow(area.box, solid, blocks.lightest)) continue;
            // The blocks around it have its edge and some paper.
            regions.push_back({std::max(area.box.left - 1, 0) * kBlockSize,
                               std::max(area.box.top - 1, 0) * kBlockSize,
                               std::min((area.box.right + 1) * kBlockSize, static_cast<int>(page.width)),
                               std::min((area.box.bottom + 1) * kBlockSize, static_cast<int>(page.height))});
        }
    return regions;
}

} // namespace TIFF
