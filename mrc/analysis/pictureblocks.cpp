#include "mrc/analysis/pictureblocks.h"

#include "mrc/analysis/blockstatistics.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace TIFF {
namespace {

constexpr std::size_t kChannels = 3;
// Levels by which a block's middle tones may differ from the paper's colour, for it to be passed over as
// paper. With fewer, shaded paper is examined, which takes long; more overlook the light parts of
// photographs.
constexpr int kPaperTolerance = 22;

using CColor = std::array<int, kChannels>;
using CBlock = std::array<CBlockValues, kChannels>;

// The median of each channel over every `step`th row.
CColor ComputeMedianColor(const COCRImage& page, std::size_t step) {
    // Neighbours are often equal: with counts of their own they needn't wait for each other.
    std::array<std::array<std::array<std::uint32_t, 256>, kChannels>, 2> counts{};
    std::uint64_t pixels = 0;
    for (std::size_t y = 0; y < page.height; y += step, pixels += page.width) {
        const unsigned char* pixel = page.GetRow(y);
        for (std::size_t x = 0; x < page.width; ++x, pixel += kChannels)
            for (std::size_t channel = 0; channel < kChannels; ++channel)
                ++counts[x % 2][channel][pixel[channel]];
    }
    CColor median{};
    for (std::size_t channel = 0; channel < kChannels; ++channel) {
        std::uint64_t sum = 0;
        for (std::size_t value = 0;; ++value) {
            sum += std::uint64_t{counts[0][channel][value]} + counts[1][channel][value];
            if (sum >= pixels / 2) {
                median[channel] = static_cast<int>(value);
                break;
            }
        }
    }
    return median;
}

// How many samples of some rows keep to the limits of their channel, column by column.
class CSampleCounts {
public:
    CSampleCounts(const COCRImage& page, const CColor& lowest, const CColor& highest)
        : m_page(page), m_lowest(page.GetRowSize()), m_highest(m_lowest), m_notBelow(m_lowest),
          m_notAbove(m_lowest) {
        for (std::size_t i = 0; i < m_lowest.size(); ++i) {
            m_lowest[i] = static_cast<std::uint8_t>(lowest[i % kChannels]);
            m_highest[i] = static_cast<std::uint8_t>(highest[i % kChannels]);
        }
    }
    // Up to 255 rows before they are cleared.
    template <std::size_t rows>
    void Add(std::size_t top) {
        Count<rows>(m_page.GetRow(top), m_lowest, m_highest.data(), m_notBelow.data(), m_notAbove.data());
    }
    void Clear() {
        std::ranges::fill(m_notBelow, 0);
        std::ranges::fill(m_notAbove, 0);
    }
    // Of the columns of samples from `first` up to `last`, by channel.
    [[nodiscard]] CColor GetNotBelow(std::size_t first, std::size_t last) const {
        return AddUp(m_notBelow, first, last);
    }
    [[nodiscard]] CColor GetNotAbove(std::size_t first, std::size_t last) const {
        return AddUp(m_notAbove, first, last);
    }

private:
    template <std::size_t rows>
    static void Count(const unsigned char* samples, std::span<const std::uint8_t> lowest,
                      const std::uint8_t* highest, std::uint8_t* __restrict notBelow,
                      std::uint8_t* __restrict notAbove) {
        const std::size_t size = lowest.size();
        for (std::size_t i = 0; i < size; ++i) {
            std::uint8_t low = notBelow[i], high = notAbove[i];
            for (std::size_t y = 0; y < rows; ++y) {
                const unsigned char sample = samples[y * size + i];
                low = static_cast<std::uint8_t>(low + (sample >= lowest[i]));
                high = static_cast<std::uint8_t>(high + (sample <= highest[i]));
            }
            notBelow[i] = low;
            notAbove[i] = high;
        }
    }
    static CColor AddUp(const std::vector<std::uint8_t>& counts, std::size_t first, std::size_t last) {
        CColor sums{};
        for (std::size_t i = first; i < last; i += kChannels)
            for (std::size_t channel = 0; channel < kChannels; ++channel)
                sums[channel] += counts[i + channel];
        return sums;
    }
    const COCRImage& m_page;
    std::vector<std::uint8_t> m_lowest, m_highest, m_notBelow, m_notAbove;
};

// In which direction the median of each channel lies from a colour.
CColor CompareWithMedian(const COCRImage& page, const CColor& color) {
    CSampleCounts counts(page, color, color);
    std::array<std::uint64_t, kChannels> notBelow{}, notAbove{};
    const auto flush = [&] {
        const CColor low = counts.GetNotBelow(0, page.GetRowSize());
        const CColor high = counts.GetNotAbove(0, page.GetRowSize());
        for (std::size_t channel = 0; channel < kChannels; ++channel) {
            notBelow[channel] += static_cast<std::uint64_t>(low[channel]);
            notAbove[channel] += static_cast<std::uint64_t>(high[channel]);
        }
        counts.Clear();
    };
    constexpr std::uint32_t mostRows = 248; // in whole blocks, with room for the last ones
    std::uint32_t y = 0;
    for (; y + kBlockSize <= page.height; y += kBlockSize) {
        if (y % mostRows == 0) flush();
        counts.Add<kBlockSize>(y);
    }
    for (; y < page.height; ++y) counts.Add<1>(y);
    flush();
    const std::uint64_t pixels = std::uint64_t{page.width} * page.height, half = pixels / 2;
    CColor direction;
    for (std::size_t channel = 0; channel < kChannels; ++channel)
        direction[channel] = notAbove[channel] < half ? 1 : pixels - notBelow[channel] >= half ? -1 : 0;
    return direction;
}

// Some of the rows tell nearly all. Comparing is several times faster than counting samples by their value.
CColor ComputeMedianColor(const COCRImage& page) {
    // One row in so many makes the first guess, which is corrected by up to so many levels before all are
    // counted. Both change only the time that it takes.
    constexpr std::size_t fewRows = 16;
    constexpr int mostSteps = 3;
    CColor median = ComputeMedianColor(page, fewRows);
    for (int step = 0; step <= mostSteps; ++step) {
        const CColor direction = CompareWithMedian(page, median);
        if (direction == CColor{}) return median;
        for (std::size_t channel = 0; channel < kChannels; ++channel) median[channel] += direction[channel];
    }
    return ComputeMedianColor(page, 1);
}

CBlock ReadBlock(const COCRImage& page, int column, int row) {
    CBlock block;
    std::size_t pixel = 0;
    for (std::size_t y = 0; y < kBlockSize; ++y) {
        const unsigned char* from = page.GetRow(static_cast<std::size_t>(row) * kBlockSize + y) +
                                    static_cast<std::size_t>(column) * kBlockSize * kChannels;
        for (std::size_t x = 0; x < kBlockSize; ++x, ++pixel)
            for (CBlockValues& channel : block) channel[pixel] = *from++;
    }
    return block;
}

// Tells which blocks show paper: where the middle quarter of the sorted samples, from the 38th to the 62nd
// percentile, comes near its colour.
class CPaperSearch {
public:
    CPaperSearch(const COCRImage& page, CColor paper)
        : m_counts(page, Shift(paper, 1 - kPaperTolerance), Shift(paper, kPaperTolerance - 1)) {}

    void ReadBand(int band) {
        m_counts.Clear();
        m_counts.Add<kBlockSize>(static_cast<std::size_t>(band) * kBlockSize);
    }
    [[nodiscard]] bool IsPaper(int column) const {
        constexpr int leastBelow = 24, leastAbove = 26; // of 64 samples
        constexpr std::size_t size = kBlockSize * kChannels;
        const std::size_t left = static_cast<std::size_t>(column) * size;
        return std::ranges::min(m_counts.GetNotAbove(left, left + size)) >= leastBelow &&
               std::ranges::min(m_counts.GetNotBelow(left, left + size)) >= leastAbove;
    }

private:
    static CColor Shift(CColor color, int distance) {
        for (int& channel : color) channel = std::clamp(channel + distance, 0, 255);
        return color;
    }
    CSampleCounts m_counts;
};

using CMatrix = std::array<std::array<double, kChannels>, kChannels>;

CMatrix ComputeCovariance(const CBlock& block) {
    std::array<std::array<std::int16_t, kBlockPixels>, kChannels> distances; // from the mean
    for (std::size_t channel = 0; channel < kChannels; ++channel) {
        int sum = 0;
        for (const std::uint8_t value : block[channel]) sum += value;
        const int mean = (sum + kBlockPixels / 2) / kBlockPixels;
        for (std::size_t i = 0; i < kBlockPixels; ++i)
            distances[channel][i] = static_cast<std::int16_t>(block[channel][i] - mean);
    }
    CMatrix covariance{};
    for (std::size_t i = 0; i < kChannels; ++i)
        for (std::size_t j = i; j < kChannels; ++j) {
            int sum = 0;
            for (std::size_t pixel = 0; pixel < kBlockPixels; ++pixel)
                sum += distances[i][pixel] * distances[j][pixel];
            covariance[i][j] = covariance[j][i] = static_cast<double>(sum) / kBlockPixels;
        }
    return covariance;
}

// The direction in which the colours vary the most, and how much they do in the two others.
struct CPrincipalAxis {
    std::array<double, kChannels> direction;
    double otherVariance;
};

// Turns a symmetric matrix in the plane of two axes so that its element there becomes 0.
template <std::size_t p, std::size_t q>
void Turn(CMatrix& a, CMatrix& turn) {
    const double theta = (a[q][q] - a[p][p]) / (2 * a[p][q]);
    const double t = theta == 0 ? 1 : 1 / (theta + std::copysign(std::sqrt(theta * theta + 1), theta));
    const double c = 1 / std::sqrt(t * t + 1), s = t * c;
    const double pp = a[p][p], qq = a[q][q], pq = a[p][q];
    a[p][p] = c * c * pp - 2 * c * s * pq + s * s * qq;
    a[q][q] = s * s * pp + 2 * c * s * pq + c * c * qq;
    a[p][q] = a[q][p] = 0;
    constexpr std::size_t r = 3 - p - q;
    const double rp = a[r][p], rq = a[r][q];
    a[r][p] = a[p][r] = c * rp - s * rq;
    a[r][q] = a[q][r] = c * rq + s * rp;
    for (std::size_t i = 0; i < kChannels; ++i) {
        const double fromP = turn[p][i], fromQ = turn[q][i];
        turn[p][i] = c * fromP + s * fromQ;
        turn[q][i] = c * fromQ - s * fromP;
    }
}

// Turns the matrix in one plane after the other until only its diagonal remains (Jacobi's method). After more
// than one turn the direction only comes near the true axis; the limits in IsPicture go with this one.
CPrincipalAxis FindPrincipalAxis(CMatrix a) {
    CMatrix turn{};
    for (std::size_t i = 0; i < kChannels; ++i) turn[i][i] = 1;
    double norm = 0;
    for (const auto& row : a)
        for (const double element : row) norm += element * element;
    norm = std::sqrt(norm);

    while (true) {
        const double xy = std::abs(a[0][1]), yz = std::abs(a[1][2]), xz = std::abs(a[0][2]);
        const double largest = std::max({xy, yz, xz});
        if (!(largest > 0.0001 * norm)) break;
        if (xz == largest)
            Turn<0, 2>(a, turn);
        else if (yz == largest)
            Turn<1, 2>(a, turn);
        else
            Turn<0, 1>(a, turn);
    }
    std::size_t axis = 0;
    if (a[1][1] >= a[0][0]) axis = 1;
    if (a[2][2] >= a[axis][axis]) axis = 2;
    const double other1 = a[(axis + 1) % 3][(axis + 1) % 3], other2 = a[(axis + 2) % 3][(axis + 2) % 3];
    return {{turn[0][axis], turn[1][axis], turn[2][axis]}, std::sqrt(other1 * other1 + other2 * other2)};
}

CBlockValues Project(const CBlock& block, const std::array<double, kChannels>& direction) {
    constexpr double longest = 1.732; // of the axis from black to white
    const double red = direction[0] / longest, green = direction[1] / longest, blue = direction[2] / longest;
    CBlockValues values;
    for (std::size_t i = 0; i < kBlockPixels; ++i) {
        const double value = red * block[0][i] + green * block[1][i] + blue * block[2][i];
        // Below 0 the values go on from 255 downwards.
        values[i] = static_cast<std::uint8_t>(static_cast<int>(value < 255 ? value : 255));
    }
    return values;
}

// The blocks of one row that may belong to a picture, each along its principal axis.
struct CCandidates {
    std::vector<int> columns;
    std::vector<double> otherVariances;
    std::vector<CBlockValues> values;

    void Add(int column, const CBlock& block) {
        // Too little for a variance of 15 in IsPicture, which is at most a third of it, whole numbers allowed
        // for.
        constexpr double leastVariance = 34;
        const CMatrix covariance = ComputeCovariance(block);
        if (covariance[0][0] + covariance[1][1] + covariance[2][2] < leastVariance) return;
        const CPrincipalAxis axis = FindPrincipalAxis(covariance);
        columns.push_back(column);
        otherVariances.push_back(axis.otherVariance);
        values.push_back(Project(block, axis.direction));
    }
};

// A block of a photograph has many tones, and not just two with an edge between them.
bool IsPicture(const CBlockValues& sorted, const COtsuSplit& split, double otherVariance) {
    // The variance of colours beside their main direction, from which a block is more than one ink on paper.
    // A lower one takes the colour noise of scanners for that; a higher one misses muted photographs.
    constexpr double leastColorVariance = 6;
    // The variance within the darker and the lighter class of pixels. Below the least there is only grain,
    // above the most there are sharp edges of print: wider bounds make pictures of text, narrower ones leave
    // holes in photographs. So do fewer and more pixels that may lie between the two tones of text.
    struct CLimits {
        double least, most;
        int between;
    };
    constexpr CLimits colored{15, 600, 17}, any{37, 400, 21};
    const auto isWithin = [&](const CLimits& limits) {
        return split.variance > limits.least && split.variance < limits.most &&
               !IsTwoToneBlock(sorted, split.index, limits.between);
    };
    return (otherVariance > leastColorVariance && isWithin(colored)) || isWithin(any);
}

// All but a margin, in which whatever reaches out of the region is found as if it weren't known.
void MarkInside(CByteImage& map, const CRegion& region) {
    // Blocks. With fewer, what hangs on a known photograph is cut off from it; more take longer.
    constexpr int margin = 8;
    const int left = region.left / kBlockSize + margin, right = region.right / kBlockSize - margin;
    if (left >= right) return;
    for (int y = region.top / kBlockSize + margin; y < region.bottom / kBlockSize - margin; ++y)
        std::fill(map.GetRow(y).begin() + left, map.GetRow(y).begin() + right, 1);
}

} // namespace

// The last blocks of rows and columns may be cut; they are taken for what their neighbours are.
CByteImage ClassifyBlocks(const COCRImage& page, std::span<const CRegion> known) {
    CByteImage map(static_cast<int>((page.width + kBlockSize - 1) / kBlockSize),
                   static_cast<int>((page.height + kBlockSize - 1) / kBlockSize));
    for (const CRegion& region : known) MarkInside(map, region);
    CPaperSearch search(page, ComputeMedianColor(page));
    const int right = map.GetWidth() - 1, bottom = map.GetHeight() - 1;
    if (right == 0 || bottom == 0) return map;
    for (int y = 0; y < bottom; ++y) {
        search.ReadBand(y);
        CCandidates candidates;
        for (int x = 0; x < right; ++x)
            if (!map.At(x, y) && !search.IsPaper(x)) candidates.Add(x, ReadBlock(page, x, y));
        const std::vector<COtsuSplit> splits = SortAndSplit(candidates.values);
        for (std::size_t i = 0; i < splits.size(); ++i)
            map.At(candidates.columns[i], y) =
                IsPicture(candidates.values[i], splits[i], candidates.otherVariances[i]);
        map.At(right, y) = map.At(right - 1, y);
    }
    std::ranges::copy(map.GetRow(bottom - 1), map.GetRow(bottom).begin());
    return map;
}

} // namespace TIFF
