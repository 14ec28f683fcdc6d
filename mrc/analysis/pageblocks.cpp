#include "mrc/analysis/pageblocks.h"

#include "mrc/analysis/blockstatistics.h"
#include "mrc/analysis/grayband.h"

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

namespace TIFF {
namespace {

constexpr int kVarianceUnit = kBlockPixels * kBlockPixels; // keeps variances whole
// How many times the paper's own variance a block needs to count as two tones, and so to have a threshold.
// With a lower factor grain gets into the mask; with a higher one faint text counts as paper.
constexpr int kNoiseFactor = 5;
// The bounds of that variance. A higher upper one loses text on pages with hardly any bare paper; a smaller
// lower one lets the ripples of JPEG into the masks of clean pages.
constexpr int kMostNeededVariance = 200 * kVarianceUnit, kLeastNeededVariance = 40 * kVarianceUnit;
// JPEG surrounds ink with ripples. Unlike faint print, they darken single pixels but hardly the whole block,
// whose mean therefore counts twice. What both lack to paper is a ripple up to this share of the contrast
// beside it. With a lower share, specks stand between letters; with a higher one, pencil marks beside black
// print are left out of the mask.
constexpr double kRippleShare = 0.2;

struct CVariance {
    int sum = 0, squares = 0;

    explicit CVariance(const CBlockValues& values) {
        for (const int value : values) {
            sum += value;
            squares += value * value;
        }
    }
    [[nodiscard]] int Get() const { return kBlockPixels * squares - sum * sum; }
};

struct CTones {
    std::uint8_t dark, light, threshold; // half way between the two classes
};

std::vector<CTones> FindTones(std::vector<CBlockValues> blocks) {
    const std::vector<COtsuSplit> splits = SortAndSplit(blocks);
    std::vector<CTones> tones;
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        const CBlockValues& values = blocks[i];
        const auto split = static_cast<std::size_t>(splits[i].index);
        tones.push_back({values[split / 2], values[(split + kBlockPixels) / 2],
                         static_cast<std::uint8_t>((values[split] + values[split + 1]) / 2)});
    }
    return tones;
}

// Even between dense text a quarter of the blocks is paper, and what varies there is noise.
int ComputeNeededVariance(std::vector<int> variances) {
    const auto noise = variances.begin() + static_cast<std::ptrdiff_t>(variances.size() / 4);
    std::ranges::nth_element(variances, noise);
    return std::clamp(std::min(*noise, kMostNeededVariance) * kNoiseFactor, kLeastNeededVariance,
                      kMostNeededVariance);
}

// Blocks that have a second tone only by ripples are paper.
void DropRipples(CPageBlocks& blocks, const CByteImage& means) {
    CByteImage& thresholds = blocks.thresholds;
    for (int y = 0; y < thresholds.GetHeight(); ++y)
        for (int x = 0; x < thresholds.GetWidth(); ++x) {
            if (thresholds.At(x, y) == 0) continue;
            // Too dark whatever is beside it, as most text is.
            if (blocks.lightTones.At(x, y) - blocks.darkest.At(x, y) >= 255 * kRippleShare) continue;
            int darkest = 255, paper = 0;
            VisitNeighbours(thresholds, x, y, [&](int nextX, int nextY) {
                darkest = std::min<int>(darkest, blocks.darkest.At(nextX, nextY));
                paper = std::max<int>(paper, blocks.lightTones.At(nextX, nextY));
            });
            const int depth = paper - blocks.darkest.At(x, y) + 2 * (paper - means.At(x, y));
            if (depth < (paper - darkest) * kRippleShare) thresholds.At(x, y) = 0;
        }
}

} // namespace

CPageBlocks MeasureBlocks(const COCRImage& page) {
    const CByteImage map(static_cast<int>((page.width + kBlockSize - 1) / kBlockSize),
                         static_cast<int>((page.height + kBlockSize - 1) / kBlockSize));
    CPageBlocks blocks{map, map, map, map, map};
    CByteImage means = map;
    std::vector<int> variances(blocks.thresholds.GetBytes().size());
    CGrayBand band(page);
    for (int y = 0; y < map.GetHeight(); ++y) {
        band.Read(static_cast<std::size_t>(y));
        std::vector<CBlockValues> varied;
        std::vector<int> columns; // of these
        for (int x = 0; x < map.GetWidth(); ++x) {
            const CBlockValues values = band.GetBlock(static_cast<std::size_t>(x));
            std::uint8_t darkest = 255, lightest = 0;
            for (const std::uint8_t value : values) darkest = value < darkest ? value : darkest;
            for (const std::uint8_t value : values) lightest = value > lightest ? value : lightest;
            blocks.darkest.At(x, y) = darkest;
            blocks.lightest.At(x, y) = lightest;
            const CVariance measure(values);
            means.At(x, y) = blocks.darkTones.At(x, y) = blocks.lightTones.At(x, y) =
                static_cast<std::uint8_t>(measure.sum / kBlockPixels);
            if (x == map.GetWidth() - 1 || y == map.GetHeight() - 1) continue;
            int& variance = variances[static_cast<std::size_t>(y) * map.GetWidth() + x];
            variance = measure.Get();
            if (variance <= kLeastNeededVariance) continue;
            varied.push_back(values);
            columns.push_back(x);
        }
        const std::vector<CTones> tones = FindTones(std::move(varied));
        for (std::size_t i = 0; i < columns.size(); ++i) {
            blocks.thresholds.At(columns[i], y) = tones[i].threshold;
            blocks.darkTones.At(columns[i], y) = tones[i].dark;
            blocks.lightTones.At(columns[i], y) = tones[i].light;
        }
    }
    const int needed = ComputeNeededVariance(variances);
    for (std::size_t i = 0; i < variances.size(); ++i)
        if (variances[i] <= needed) blocks.thresholds.GetBytes()[i] = 0;
    DropRipples(blocks, means);
    return blocks;
}

} // namespace TIFF
