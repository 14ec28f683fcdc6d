#include "mrc/analysis/pageblocks.h"

#include "mrc/analysis/blockstatistics.h"
#include "mrc/analysis/luma.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace TIFF {
namespace {

// Blocks that vary less than this, or hardly more than the paper does by itself, hold one tone and tell
// nothing about a threshold. On clean pages the limit is low, for the sake of text that is hardly darker than
// the paper.
constexpr double kMostNeededVariance = 200, kLeastNeededVariance = 40;
constexpr double kNoiseFactor = 5;

// The brightness of the pixels of one row of blocks. Blocks that reach beyond the page repeat its last
// pixels.
class CGrayBand {
public:
    explicit CGrayBand(const COCRImage& page)
        : m_page(page), m_rowSize((page.width + kBlockSize - 1) / kBlockSize * kBlockSize),
          m_pixels(m_rowSize * kBlockSize) {}

    void Read(std::size_t band) {
        for (std::size_t y = 0; y < kBlockSize; ++y) {
            const unsigned char* from =
                m_page.GetRow(std::min<std::size_t>(band * kBlockSize + y, m_page.height - 1));
            std::uint8_t* const to = &m_pixels[y * m_rowSize];
            if (m_page.bitsPerPixel == 24)
                for (std::size_t x = 0; x < m_page.width; ++x, from += 3)
                    to[x] = ComputeLuma(from[0], from[1], from[2]);
            else
                std::copy_n(from, m_page.width, to);
            std::fill(to + m_page.width, to + m_rowSize, to[m_page.width - 1]);
        }
    }
    [[nodiscard]] CBlockValues GetBlock(std::size_t column) const {
        CBlockValues values;
        for (std::size_t y = 0; y < kBlockSize; ++y)
            std::copy_n(&m_pixels[y * m_rowSize + column * kBlockSize], kBlockSize,
                        values.begin() + y * kBlockSize);
        return values;
    }

private:
    const COCRImage& m_page;
    std::size_t m_rowSize;
    std::vector<std::uint8_t> m_pixels;
};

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

} // namespace

CPageBlocks MeasureBlocks(const COCRImage& page) {
    const CByteImage map(static_cast<int>((page.width + kBlockSize - 1) / kBlockSize),
                         static_cast<int>((page.height + kBlockSize - 1) / kBlockSize));
    CPageBlocks blocks{map, map, map};
    std::vector<double> variances(blocks.thresholds.GetBytes().size());
    CGrayBand band(page);
    for (int y = 0; y < map.GetHeight(); ++y) {
        band.Read(static_cast<std::size_t>(y));
        for (int x = 0; x < map.GetWidth(); ++x) {
            const CBlockValues values = band.GetBlock(static_cast<std::size_t>(x));
            std::uint8_t darkest = 255, lightest = 0;
            for (const std::uint8_t value : values) darkest = value < darkest ? value : darkest;
            for (const std::uint8_t value : values) lightest = value > lightest ? value : lightest;
            blocks.darkest.At(x, y) = darkest;
            blocks.lightest.At(x, y) = lightest;
            if (x == map.GetWidth() - 1 || y == map.GetHeight() - 1) continue;
            double& variance = variances[static_cast<std::size_t>(y) * map.GetWidth() + x];
            variance = ComputeVariance(values);
            if (variance > kLeastNeededVariance) blocks.thresholds.At(x, y) = ComputeThreshold(values);
        }
    }
    const double needed = ComputeNeededVariance(variances);
    for (std::size_t i = 0; i < variances.size(); ++i)
        if (variances[i] <= needed) blocks.thresholds.GetBytes()[i] = 0;
    return blocks;
}

} // namespace TIFF
