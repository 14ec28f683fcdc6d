#include "mrc/analysis/textmask.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/blockstatistics.h"
#include "mrc/analysis/luma.h"

#include <algorithm>

namespace TIFF {
namespace {

// Blocks that vary less than this, or hardly more than the paper does by itself, hold one tone and tell
// nothing about a threshold. On clean pages the limit is low, for the sake of text that is hardly darker than
// the paper.
constexpr double kMostNeededVariance = 200, kLeastNeededVariance = 40;
constexpr double kNoiseFactor = 5;
constexpr int kFillPasses = 5;
constexpr int kSmoothingRadius = 4;

int GetGray(const COCRImage& page, const unsigned char* pixel) {
    return page.bitsPerPixel == 24 ? ComputeLuma(pixel[0], pixel[1], pixel[2]) : *pixel;
}

// Half way between the darkest and the lightest value of each channel.
std::uint8_t ComputeGlobalThreshold(const COCRImage& page) {
    const auto [darkest, brightest] = FindRange(page);
    std::uint8_t middle[3]{};
    for (std::size_t i = 0; i < page.bitsPerPixel / 8; ++i)
        middle[i] = static_cast<std::uint8_t>((brightest[i] - darkest[i]) / 2 + darkest[i]);
    return page.bitsPerPixel == 24 ? ComputeLuma(middle[0], middle[1], middle[2]) : middle[0];
}

// What is known about each block.
struct CBlocks {
    CByteImage thresholds, darkest, lightest;

    explicit CBlocks(const COCRImage& page)
        : thresholds(static_cast<int>((page.width + kBlockSize - 1) / kBlockSize),
                     static_cast<int>((page.height + kBlockSize - 1) / kBlockSize)),
          darkest(thresholds), lightest(thresholds) {}
};

CBlockValues ReadBlock(const COCRImage& page, int column, int row) {
    CBlockValues values;
    const std::size_t samples = page.bitsPerPixel / 8;
    auto to = values.begin();
    for (std::size_t y = 0; y < kBlockSize; ++y) {
        const unsigned char* from = page.GetRow(static_cast<std::size_t>(row) * kBlockSize + y) +
                                    static_cast<std::size_t>(column) * kBlockSize * samples;
        for (std::size_t x = 0; x < kBlockSize; ++x, from += samples)
            *to++ = static_cast<std::uint8_t>(GetGray(page, from));
    }
    return values;
}

double ComputeVariance(const CBlockValues& values) {
    int sum = 0, squares = 0;
    for (const int value : values) {
        sum += value;
        squares += value * value;
    }
    return static_cast<double>(kBlockPixels * squares - sum * sum) / (kBlockPixels * kBlockPixels);
}

// Half way between both tones.
std::uint8_t ComputeThreshold(CBlockValues values) {
    SortBlock(values);
    const auto split = static_cast<std::size_t>(FindOtsuSplit(values).index);
    return static_cast<std::uint8_t>((values[split] + values[split + 1]) / 2);
}

// Even between dense text a quarter of the blocks is paper, and what varies there is noise.
double ComputeNeededVariance(std::vector<double> variances) {
    const auto noise = variances.begin() + static_cast<std::ptrdiff_t>(variances.size() / 4);
    std::ranges::nth_element(variances, noise);
    return std::clamp(*noise * kNoiseFactor, kLeastNeededVariance, kMostNeededVariance);
}

// Thresholds of the blocks that have two tones, and 0 for the others. The last block of each row and column
// may be cut and has none.
void MeasureBlocks(CBlocks& blocks, const COCRImage& page) {
    CByteImage& map = blocks.thresholds;
    std::vector<double> variances(map.GetBytes().size());
    for (int y = 0; y < map.GetHeight() - 1; ++y)
        for (int x = 0; x < map.GetWidth() - 1; ++x) {
            const CBlockValues values = ReadBlock(page, x, y);
            std::uint8_t darkest = 255, lightest = 0;
            for (const std::uint8_t value : values) darkest = value < darkest ? value : darkest;
            for (const std::uint8_t value : values) lightest = value > lightest ? value : lightest;
            blocks.darkest.At(x, y) = darkest;
            blocks.lightest.At(x, y) = lightest;
            double& variance = variances[static_cast<std::size_t>(y) * map.GetWidth() + x];
            variance = ComputeVariance(values);
            if (variance > kLeastNeededVariance) map.At(x, y) = ComputeThreshold(values);
        }
    const double needed = ComputeNeededVariance(variances);
    for (std::size_t i = 0; i < variances.size(); ++i)
        if (variances[i] <= needed) map.GetBytes()[i] = 0;
}

// Lets thresholds grow by a block in each direction into those that have none.
void GrowThresholds(CByteImage& map) {
    const CByteImage old = map;
    for (int y = 1; y < map.GetHeight() - 1; ++y)
        for (int x = 1; x < map.GetWidth() - 1; ++x) {
            if (old.At(x, y) != 0) continue;
            int sum = 0, count = 0;
            for (int dy = -1; dy <= 1; ++dy)
                for (int dx = -1; dx <= 1; ++dx) {
                    const int value = old.At(x + dx, y + dy);
                    sum += value;
                    count += value != 0;
                }
            if (count > 0) map.At(x, y) = static_cast<std::uint8_t>(sum / count);
        }
}

// Pages of a single row or column of blocks have no inner neighbours to take thresholds from.
void FillBorders(CByteImage& map) {
    const int right = map.GetWidth() - 1, bottom = map.GetHeight() - 1;
    const auto fill = [](std::uint8_t& cell, std::uint8_t neighbour) {
        if (cell == 0) cell = neighbour;
    };
    if (bottom > 0)
        for (int x = 0; x <= right; ++x) {
            fill(map.At(x, 0), map.At(x, 1));
            fill(map.At(x, bottom), map.At(x, bottom - 1));
        }
    if (right > 0)
        for (int y = 1; y < bottom; ++y) {
            fill(map.At(0, y), map.At(1, y));
            fill(map.At(right, y), map.At(right - 1, y));
        }
}

void Smooth(CByteImage& map) {
    const std::vector<std::int32_t> sums = SumNeighbours(map, kSmoothingRadius);
    for (int y = kSmoothingRadius; y < map.GetHeight() - kSmoothingRadius; ++y)
        for (int x = kSmoothingRadius; x < map.GetWidth() - kSmoothingRadius; ++x)
            map.At(x, y) =
                static_cast<std::uint8_t>(sums[static_cast<std::size_t>(y) * map.GetWidth() + x] / 255);
}

void FillThresholds(CByteImage& map, const COCRImage& page) {
    for (int pass = 0; pass < kFillPasses; ++pass) GrowThresholds(map);
    FillBorders(map);
    if (std::ranges::find(map.GetBytes(), 0) != map.GetBytes().end())
        std::ranges::replace(map.GetBytes(), 0, ComputeGlobalThreshold(page));
    Smooth(map);
}

// A block is as wide as a byte of the mask.
void FillMaskBlock(COCRImage& mask, const COCRImage& page, std::size_t column, std::size_t row, int limit) {
    const std::size_t samples = page.bitsPerPixel / 8, left = column * kBlockSize;
    const std::size_t count = std::min<std::size_t>(kBlockSize, page.width - left);
    const std::size_t bottom = std::min<std::size_t>((row + 1) * kBlockSize, page.height);
    for (std::size_t y = row * kBlockSize; y < bottom; ++y) {
        const unsigned char* from = page.GetRow(y) + left * samples;
        int bits = 0;
        for (std::size_t x = 0; x < count; ++x, from += samples)
            bits |= (GetGray(page, from) >= limit) << (kBlockSize - 1 - x);
        mask.GetRow(y)[column] = static_cast<unsigned char>(bits);
    }
}

} // namespace

COCRImage ComputeMask(const COCRImage& page) {
    CBlocks blocks(page);
    MeasureBlocks(blocks, page);
    FillThresholds(blocks.thresholds, page);
    COCRImage mask(page.width, page.height, 1);
    const int right = blocks.thresholds.GetWidth() - 1, bottom = blocks.thresholds.GetHeight() - 1;
    for (int y = 0; y <= bottom; ++y)
        for (int x = 0; x <= right; ++x) {
            const std::uint8_t limit = blocks.thresholds.At(x, y);
            const auto column = static_cast<std::size_t>(x), row = static_cast<std::size_t>(y);
            const bool isMeasured = x < right && y < bottom;
            if (isMeasured && blocks.lightest.At(x, y) < limit) continue;
            if (isMeasured && blocks.darkest.At(x, y) >= limit)
                for (std::size_t i = 0; i < kBlockSize; ++i) mask.GetRow(row * kBlockSize + i)[column] = 0xFF;
            else
                FillMaskBlock(mask, page, column, row, limit);
        }
    return mask;
}

void FillRegions(COCRImage& mask, std::span<const CRegion> regions) {
    for (const CRegion& region : regions)
        for (std::int32_t y = region.top; y < region.bottom; ++y) {
            unsigned char* const row = mask.GetRow(static_cast<std::size_t>(y));
            for (std::int32_t x = region.left; x < region.right; ++x)
                row[x / 8] = static_cast<unsigned char>(row[x / 8] | 0x80 >> x % 8);
        }
}

} // namespace TIFF
