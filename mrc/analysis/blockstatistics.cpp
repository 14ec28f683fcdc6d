#include "mrc/analysis/blockstatistics.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace TIFF {

CRunningVariance::CRunningVariance(const std::uint8_t* values, int count) : m_count(count) {
    int sum = 0;
    for (int i = 0; i < count; ++i) sum += values[i];
    m_mean = static_cast<double>(sum) / count;
    for (int i = 0; i < count; ++i) m_variance += (values[i] - m_mean) * (values[i] - m_mean);
    m_variance /= count;
}

void CRunningVariance::Add(double value) {
    const double mean = m_mean + (value - m_mean) / (m_count + 1);
    m_variance = (value * value - m_variance - m_mean * m_mean) / (m_count + 1) +
                 (m_mean * m_mean + m_variance - mean * mean);
    m_mean = mean;
    ++m_count;
}

void CRunningVariance::Remove(double value) {
    const double mean = m_mean + (m_mean - value) / (m_count - 1);
    m_variance = (m_variance + m_mean * m_mean - value * value) / (m_count - 1) +
                 (m_mean * m_mean + m_variance - mean * mean);
    m_mean = mean;
    --m_count;
}

// Counting beats comparing: the values of a block lie close together.
void SortBlock(CBlockValues& values) {
    std::array<std::uint8_t, 256> counts{};
    std::array<std::uint64_t, 4> present{};
    for (const std::uint8_t value : values) {
        ++counts[value];
        present[value / 64] |= std::uint64_t{1} << value % 64;
    }
    // Whole runs are written at a time, and the next one over what is too much.
    constexpr std::size_t run = 16;
    std::array<std::uint8_t, kBlockPixels + run> sorted;
    std::size_t end = 0;
    for (std::size_t i = 0; i < present.size(); ++i)
        for (std::uint64_t left = present[i]; left != 0; left &= left - 1) {
            const std::size_t value = i * 64 + static_cast<std::size_t>(std::countr_zero(left));
            const std::size_t start = std::exchange(end, end + counts[value]);
            for (std::size_t to = start; to < end; to += run)
                std::memset(&sorted[to], static_cast<int>(value), run);
        }
    std::copy_n(sorted.begin(), values.size(), values.begin());
}

COtsuSplit FindOtsuSplitStepByStep(const CBlockValues& sorted) {
    CRunningVariance lower, upper(sorted.data(), kBlockPixels);
    COtsuSplit best{0, upper.GetVariance()};
    for (int i = 0; i < kBlockPixels - 1; ++i) {
        lower.Add(sorted[static_cast<std::size_t>(i)]);
        upper.Remove(sorted[static_cast<std::size_t>(i)]);
        const double variance = (lower.GetWeighted() + upper.GetWeighted()) / kBlockPixels;
        if (variance < best.variance) best = {i, variance};
    }
    return best;
}

// Both classes vary the least where their means are the farthest apart, and sums tell that at once.
COtsuSplit FindOtsuSplit(const CBlockValues& sorted) {
    constexpr double kTie = 1e-9; // of the best one; rounding decides
    static constexpr auto kWeights = [] {
        std::array<double, kBlockPixels - 1> weights{};
        for (int i = 1; i < kBlockPixels; ++i)
            weights[static_cast<std::size_t>(i) - 1] = 1.0 / (i * (kBlockPixels - i));
        return weights;
    }();
    int sum = 0, squares = 0;
    for (const int value : sorted) {
        sum += value;
        squares += value * value;
    }
    std::array<double, kBlockPixels - 1> distances;
    for (int i = 0, lower = 0; i < kBlockPixels - 1; ++i) {
        lower += sorted[static_cast<std::size_t>(i)];
        const double distance = lower * kBlockPixels - sum * (i + 1);
        distances[static_cast<std::size_t>(i)] = distance * distance * kWeights[static_cast<std::size_t>(i)];
    }
    const auto best = std::ranges::max_element(distances);
    const auto rivals =
        std::ranges::count_if(distances, [&](double distance) { return distance >= *best * (1 - kTie); });
    if (rivals > 1) return FindOtsuSplitStepByStep(sorted);
    constexpr double kSquare = kBlockPixels * kBlockPixels;
    return {static_cast<int>(best - distances.begin()),
            (static_cast<double>(kBlockPixels * squares - sum * sum) - *best) / kSquare};
}

bool IsTwoToneBlock(const CBlockValues& sorted, int split, int most) {
    const std::uint8_t* lowerEnd = &sorted[static_cast<std::size_t>(split)]; // its largest value
    const std::uint8_t* upperEnd = lowerEnd + 1;                             // its smallest one
    const double middle = (*lowerEnd + *upperEnd) / 2.0;
    const double lowerRange = middle - sorted.front();
    const double upperRange = sorted.back() - middle;
    CRunningVariance lower(sorted.data(), split + 1);
    CRunningVariance upper(upperEnd, kBlockPixels - 1 - split);
    const double before = (upper.GetWeighted() + lower.GetWeighted()) / kBlockPixels;
    for (int removed = 1; removed <= most; ++removed) {
        const bool takesUpper = (middle - *lowerEnd) / lowerRange > (*upperEnd - middle) / upperRange;
        CRunningVariance& tone = takesUpper ? upper : lower;
        if (tone.GetCount() == 1) return false;
        tone.Remove(takesUpper ? *upperEnd++ : *lowerEnd--);
        const double after = (lower.GetWeighted() + upper.GetWeighted()) / (kBlockPixels - removed);
        if (before * 0.8 * (most - removed) / most > after) return true;
    }
    return false;
}

} // namespace TIFF
