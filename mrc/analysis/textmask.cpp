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

// The brightness of a page's pixels, for a row of blocks at a time.
class CGrayBands {
public:
    explicit CGrayBands(const COCRImage& page) : m_page(page) {
        if (page.bitsPerPixel == 24) m_band.resize(std::size_t{page.width} * kBlockSize);
    }

    // Its rows follow each other without gaps; the last band may have fewer than the others.
    const std::uint8_t* Read(int band) {
        const std::size_t top = static_cast<std::size_t>(band) * kBlockSize;
        const std::uint8_t* from = m_page.GetRow(top);
        if (m_page.bitsPerPixel == 8) return from;
        const std::size_t rows = std::min<std::size_t>(kBlockSize, m_page.height - top);
        for (std::size_t i = 0; i < rows * m_page.width; ++i, from += 3)
            m_band[i] = ComputeLuma(from[0], from[1], from[2]);
        return m_band.data();
    }

private:
    const COCRImage& m_page;
    std::vector<std::uint8_t> m_band;
};

// Half way between the darkest and the lightest value of each channel.
std::uint8_t ComputeGlobalThreshold(const COCRImage& page) {
    const auto [darkest, brightest] = FindRange(page);
    std::uint8_t middle[3]{};
    for (std::size_t i = 0; i < page.bitsPerPixel / 8; ++i)
        middle[i] = static_cast<std::uint8_t>((brightest[i] - darkest[i]) / 2 + darkest[i]);
    return page.bitsPerPixel == 24 ? ComputeLuma(middle[0], middle[1], middle[2]) : middle[0];
}

CBlockValues ReadBlock(const std::uint8_t* from, std::size_t rowSize) {
    CBlockValues values;
    for (std::size_t y = 0; y < kBlockSize; ++y)
        std::copy_n(from + y * rowSize, kBlockSize, values.begin() + y * kBlockSize);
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
CByteImage ComputeBlockThresholds(CGrayBands& gray, const COCRImage& page) {
    CByteImage map(static_cast<int>((page.width + kBlockSize - 1) / kBlockSize),
                   static_cast<int>((page.height + kBlockSize - 1) / kBlockSize));
    std::vector<double> variances(map.GetBytes().size());
    for (int y = 0; y < map.GetHeight() - 1; ++y) {
        const std::uint8_t* const band = gray.Read(y);
        for (int x = 0; x < map.GetWidth() - 1; ++x) {
            const CBlockValues values = ReadBlock(band + x * kBlockSize, page.width);
            double& variance = variances[static_cast<std::size_t>(y) * map.GetWidth() + x];
            variance = ComputeVariance(values);
            if (variance > kLeastNeededVariance) map.At(x, y) = ComputeThreshold(values);
        }
    }
    const double needed = ComputeNeededVariance(variances);
    for (std::size_t i = 0; i < variances.size(); ++i)
        if (variances[i] <= needed) map.GetBytes()[i] = 0;
    return map;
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

CByteImage ComputeThresholds(const COCRImage& page, CGrayBands& gray) {
    CByteImage map = ComputeBlockThresholds(gray, page);
    for (int pass = 0; pass < kFillPasses; ++pass) GrowThresholds(map);
    FillBorders(map);
    if (std::ranges::find(map.GetBytes(), 0) != map.GetBytes().end())
        std::ranges::replace(map.GetBytes(), 0, ComputeGlobalThreshold(page));
    Smooth(map);
    return map;
}

// A block is as wide as a byte of the mask.
void FillMaskRow(const std::uint8_t* from, std::span<const std::uint8_t> limits, std::size_t width,
                 unsigned char* to) {
    for (const std::uint8_t limit : limits) {
        const std::size_t count = std::min<std::size_t>(width, kBlockSize);
        unsigned bits = 0;
        for (std::size_t i = 0; i < count; ++i) bits |= unsigned{from[i] >= limit} << (kBlockSize - 1 - i);
        *to++ = static_cast<unsigned char>(bits);
        from += count;
        width -= count;
    }
}

} // namespace

COCRImage ComputeMask(const COCRImage& page) {
    CGrayBands gray(page);
    const CByteImage thresholds = ComputeThresholds(page, gray);
    COCRImage mask(page.width, page.height, 1);
    for (int band = 0; band < thresholds.GetHeight(); ++band) {
        const std::uint8_t* from = gray.Read(band);
        const auto limits = thresholds.GetRow(band);
        const std::size_t top = static_cast<std::size_t>(band) * kBlockSize;
        for (std::size_t y = top; y < std::min<std::size_t>(top + kBlockSize, page.height); ++y) {
            FillMaskRow(from, limits, page.width, mask.GetRow(y));
            from += page.width;
        }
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
