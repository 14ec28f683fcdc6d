#include "mrc/analysis/pictureblocks.h"

#include "mrc/analysis/blockstatistics.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

namespace TIFF {
namespace {

constexpr std::size_t kChannels = 3;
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

// Comparing all samples is much faster than counting them by their value.
bool IsMedianColor(const COCRImage& page, const CColor& color) {
    constexpr std::uint32_t mostRows = 255; // that bytes can count
    const std::size_t size = page.GetRowSize();
    std::vector<std::uint8_t> median(size), below(size), upTo(size);
    for (std::size_t i = 0; i < size; ++i) median[i] = static_cast<std::uint8_t>(color[i % kChannels]);
    std::array<std::uint64_t, kChannels> samplesBelow{}, samplesUpTo{};
    for (std::uint32_t y = 0; y < page.height;) {
        std::ranges::fill(below, 0);
        std::ranges::fill(upTo, 0);
        for (const std::uint32_t end = std::min(page.height, y + mostRows); y < end; ++y) {
            const unsigned char* const row = page.GetRow(y);
            for (std::size_t i = 0; i < size; ++i) {
                below[i] = static_cast<std::uint8_t>(below[i] + (row[i] < median[i]));
                upTo[i] = static_cast<std::uint8_t>(upTo[i] + (row[i] <= median[i]));
            }
        }
        for (std::size_t i = 0; i < size; ++i) {
            samplesBelow[i % kChannels] += below[i];
            samplesUpTo[i % kChannels] += upTo[i];
        }
    }
    const std::uint64_t half = std::uint64_t{page.width} * page.height / 2;
    return std::ranges::all_of(samplesBelow, [&](std::uint64_t count) { return count < half; }) &&
           std::ranges::all_of(samplesUpTo, [&](std::uint64_t count) { return count >= half; });
}

CColor ComputeMedianColor(const COCRImage& page) {
    constexpr std::size_t fewRows = 16;
    const CColor guess = ComputeMedianColor(page, fewRows);
    return IsMedianColor(page, guess) ? guess : ComputeMedianColor(page, 1);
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
    CPaperSearch(const COCRImage& page, const CColor& paper)
        : m_page(page), m_darkest(page.GetRowSize()), m_brightest(m_darkest), m_below(m_darkest),
          m_above(m_darkest) {
        for (std::size_t i = 0; i < m_darkest.size(); ++i) {
            const int color = paper[i % kChannels];
            m_darkest[i] = static_cast<std::uint8_t>(std::max(color - kPaperTolerance + 1, 0));
            m_brightest[i] = static_cast<std::uint8_t>(std::min(color + kPaperTolerance - 1, 255));
        }
    }
    void ReadBand(int band) {
        std::ranges::fill(m_below, 0);
        std::ranges::fill(m_above, 0);
        for (int y = 0; y < kBlockSize; ++y) {
            const unsigned char* const row = m_page.GetRow(static_cast<std::size_t>(band) * kBlockSize + y);
            for (std::size_t i = 0; i < m_below.size(); ++i) {
                m_below[i] = static_cast<std::uint8_t>(m_below[i] + (row[i] <= m_brightest[i]));
                m_above[i] = static_cast<std::uint8_t>(m_above[i] + (row[i] >= m_darkest[i]));
            }
        }
    }
    [[nodiscard]] bool IsPaper(int column) const {
        constexpr int leastBelow = 24, leastAbove = 26; // of 64 samples
        const std::size_t left = static_cast<std::size_t>(column) * kBlockSize * kChannels;
        CColor below{}, above{};
        for (std::size_t i = left; i < left + kBlockSize * kChannels; i += kChannels)
            for (std::size_t channel = 0; channel < kChannels; ++channel) {
                below[channel] += m_below[i + channel];
                above[channel] += m_above[i + channel];
            }
        return std::ranges::min(below) >= leastBelow && std::ranges::min(above) >= leastAbove;
    }

private:
    const COCRImage& m_page;
    // Of each sample in a row, and how many of a band keep to them.
    std::vector<std::uint8_t> m_darkest, m_brightest, m_below, m_above;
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
        std::size_t p = 0, q = 1;
        if (std::abs(a[1][2]) >= std::abs(a[p][q])) p = 1, q = 2;
        if (std::abs(a[0][2]) >= std::abs(a[p][q])) p = 0, q = 2;
        if (!(std::abs(a[p][q]) > 0.0001 * norm)) break;
        const double theta = (a[q][q] - a[p][p]) / (2 * a[p][q]);
        const double t = theta == 0 ? 1 : 1 / (theta + std::copysign(std::sqrt(theta * theta + 1), theta));
        const double c = 1 / std::sqrt(t * t + 1), s = t * c;
        const double pp = a[p][p], qq = a[q][q], pq = a[p][q];
        a[p][p] = c * c * pp - 2 * c * s * pq + s * s * qq;
        a[q][q] = s * s * pp + 2 * c * s * pq + c * c * qq;
        a[p][q] = a[q][p] = 0;
        const std::size_t r = 3 - p - q;
        const double rp = a[r][p], rq = a[r][q];
        a[r][p] = a[p][r] = c * rp - s * rq;
        a[r][q] = a[q][r] = c * rq + s * rp;
        for (std::size_t i = 0; i < kChannels; ++i) {
            const double fromP = turn[p][i], fromQ = turn[q][i];
            turn[p][i] = c * fromP + s * fromQ;
            turn[q][i] = c * fromQ - s * fromP;
        }
    }
    std::size_t axis = 0;
    if (a[1][1] >= a[0][0]) axis = 1;
    if (a[2][2] >= a[axis][axis]) axis = 2;
    const double other1 = a[(axis + 1) % 3][(axis + 1) % 3], other2 = a[(axis + 2) % 3][(axis + 2) % 3];
    return {{turn[0][axis], turn[1][axis], turn[2][axis]}, std::sqrt(other1 * other1 + other2 * other2)};
}

CBlockValues Project(const CBlock& block, const std::array<double, kChannels>& direction) {
    constexpr double longest = 1.732; // of the axis from black to white
    CBlockValues values;
    for (std::size_t i = 0; i < kBlockPixels; ++i) {
        const double value =
            (direction[0] * block[0][i] + direction[1] * block[1][i] + direction[2] * block[2][i]) / longest;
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

bool IsPicture(const CBlockValues& sorted, const COtsuSplit& split, double otherVariance) {
    const auto& [index, variance] = split;
    if (otherVariance > 6 && variance > 15 && variance < 600 && !IsTwoToneBlock(sorted, index, 17))
        return true;
    return variance > 37 && variance < 400 && !IsTwoToneBlock(sorted, index, 21);
}

} // namespace

// The last blocks of rows and columns may be cut; they are taken for what their neighbours are.
CByteImage ClassifyBlocks(const COCRImage& page) {
    CByteImage map(static_cast<int>((page.width + kBlockSize - 1) / kBlockSize),
                   static_cast<int>((page.height + kBlockSize - 1) / kBlockSize));
    CPaperSearch search(page, ComputeMedianColor(page));
    const int right = map.GetWidth() - 1, bottom = map.GetHeight() - 1;
    if (right == 0 || bottom == 0) return map;
    for (int y = 0; y < bottom; ++y) {
        search.ReadBand(y);
        CCandidates candidates;
        for (int x = 0; x < right; ++x)
            if (!search.IsPaper(x)) candidates.Add(x, ReadBlock(page, x, y));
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
