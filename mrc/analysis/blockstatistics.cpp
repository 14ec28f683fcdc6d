/*
 * Sorts the 64 samples of each block and finds where to split them into a dark and a light class.
 * Sixteen blocks go through a sorting network side by side, then four at a time through a search
 * in floats. Where two splits are too close for floats to tell apart, FindOtsuSplitStepByStep
 * decides with running variances in doubles. IsTwoToneBlock needs the results of both steps: the
 * sorted values and the split.
 */
#include "mrc/analysis/blockstatistics.h"

#include <algorithm>
#include <cstring>

namespace TIFF {
namespace {

// Blocks lie side by side in vectors, so that each step is taken in all of them at once.
constexpr std::size_t kLanes = 16;
using CByteLanes [[gnu::vector_size(kLanes)]] = std::uint8_t;
using CLaneValues = std::array<CByteLanes, kBlockPixels>;

// Floats take four bytes, so a vector as wide as the byte lanes holds four blocks.
constexpr std::size_t kFloats = 4;
using CFloatLanes [[gnu::vector_size(kFloats * sizeof(float))]] = float;

// Batcher's odd-even merge sort: pairs of places whose values have to be in order.
constexpr auto kSortingNetwork = [] {
    // 543 is the exact number of pairs for 64 values; another block size needs another number. The
    // test on 2 * sorted keeps a pair within one merged run: when runs of 2 are merged at distance
    // 1, (1, 2) is taken, but (3, 4) would join two runs and is left out.
    std::array<std::array<std::uint8_t, 2>, 543> pairs{};
    std::size_t count = 0;
    for (int sorted = 1; sorted < kBlockPixels; sorted *= 2)
        for (int distance = sorted; distance > 0; distance /= 2)
            for (int start = distance % sorted; start + distance < kBlockPixels; start += 2 * distance)
                for (int i = start; i < std::min(start + distance, kBlockPixels - distance); ++i)
                    if (i / (2 * sorted) == (i + distance) / (2 * sorted))
                        pairs[count++] = {static_cast<std::uint8_t>(i),
                                          static_cast<std::uint8_t>(i + distance)};
    return pairs;
}();

// The pairs don't depend on the values, so all lanes can take the same steps, each choosing its
// smaller and larger value without a branch.
void Sort(CLaneValues& values) {
    for (const auto [low, high] : kSortingNetwork) {
        const CByteLanes a = values[low], b = values[high];
        values[low] = a < b ? a : b;
        values[high] = a < b ? b : a;
    }
}

// The splits of some of the lanes. Both classes vary the least where their means are the farthest apart, and
// sums tell that at once. All sums are whole numbers that a float holds.
struct CSplitLanes {
    // `distance` is the difference of the class means times the sizes of both classes.
    CFloatLanes index{}, distance{}; // of the best split
    CFloatLanes best{}, second{};    // how good these splits are
    CFloatLanes sum{}, squares{};

    explicit CSplitLanes(const float* sorted) {
        const auto get = [&](std::size_t i) {
            CFloatLanes values;
            // Value i of all sixteen blocks lies together, so the next value of the same block is
            // kLanes floats further on.
            std::memcpy(&values, sorted + i * kLanes, sizeof(values));
            return values;
        };
        for (std::size_t i = 0; i < kBlockPixels; ++i) {
            const CFloatLanes values = get(i);
            sum += values;
            // At most 64 * 255 * 255 = 4161600, below the 2^24 up to which floats hold every whole
            // number.
            squares += values * values;
        }
        CFloatLanes here{}, position{};
        for (std::size_t i = 0; i < kWeights.size(); ++i, position += 1.0F) {
            // After n values this is 64 times their sum less n times the sum of all.
            here += get(i) * float{kBlockPixels} - sum;
            const CFloatLanes quality = here * here * static_cast<float>(kWeights[i]);
            // Whichever loses, the new split or the best so far, competes for second place. This
            // has to come before `best` is replaced.
            const CFloatLanes worse = quality < best ? quality : best;
            second = worse > second ? worse : second;
            index = quality > best ? position : index;
            distance = quality > best ? here : distance;
            best = quality > best ? quality : best;
        }
    }

    [[nodiscard]] COtsuSplit Get(std::size_t lane, const CBlockValues& sorted) const {
        constexpr float tie = 1e-6F; // of the best one; rounding decides
        // A block of one value ends here too, as both qualities are 0.
        if (second[lane] >= best[lane] * (1 - tie)) return FindOtsuSplitStepByStep(sorted);
        constexpr double square = kBlockPixels * kBlockPixels;
        // This is 64 * 64 times the variance of the whole block; what lies between the classes is
        // then taken off. For 32 values of 10 and 32 of 20, `all` is 102400 and `distance` -10240;
        // the square over 32 * 32 is 102400 as well, which leaves a variance of 0 at index 31.
        const double all = double{kBlockPixels} * squares[lane] - double{sum[lane]} * sum[lane];
        const double between = double{distance[lane]} * distance[lane];
        const auto split = static_cast<std::size_t>(index[lane]);
        return {static_cast<int>(split), (all - between * kWeights[split]) / square};
    }

private:
    static constexpr auto kWeights = [] {
        std::array<double, kBlockPixels - 1> weights{};
        for (int i = 1; i < kBlockPixels; ++i)
            weights[static_cast<std::size_t>(i) - 1] = 1.0 / (i * (kBlockPixels - i));
        return weights;
    }();
};

// At most as many blocks as there are lanes.
void SortAndSplit(std::span<CBlockValues> blocks, COtsuSplit* splits) {
    // Lanes without a block stay 0; they are sorted along, but not copied back.
    CLaneValues values{};
    for (std::size_t lane = 0; lane < blocks.size(); ++lane)
        for (std::size_t i = 0; i < values.size(); ++i) values[i][lane] = blocks[lane][i];
    Sort(values);
    for (std::size_t lane = 0; lane < blocks.size(); ++lane)
        for (std::size_t i = 0; i < values.size(); ++i) blocks[lane][i] = values[i][lane];

    std::array<float, kBlockPixels * kLanes> numbers;
    std::array<std::uint8_t, kBlockPixels * kLanes> bytes;
    std::memcpy(bytes.data(), values.data(), bytes.size());
    std::ranges::copy(bytes, numbers.begin());
    for (std::size_t first = 0; first < blocks.size(); first += kFloats) {
        const CSplitLanes lanes(&numbers[first]);
        for (std::size_t lane = 0; lane < std::min(kFloats, blocks.size() - first); ++lane)
            splits[first + lane] = lanes.Get(lane, blocks[first + lane]);
    }
}

} // namespace

// The count must not be 0, as the mean divides by it.
CRunningVariance::CRunningVariance(const std::uint8_t* values, int count) : m_count(count) {
    int sum = 0;
    for (int i = 0; i < count; ++i) sum += values[i];
    m_mean = static_cast<double>(sum) / count;
    for (int i = 0; i < count; ++i) m_variance += (values[i] - m_mean) * (values[i] - m_mean);
    m_variance /= count;
}

void CRunningVariance::Add(double value) {
    const double mean = m_mean + (value - m_mean) / (m_count + 1);
    // Works on the mean of the squares, which is the variance plus the squared mean, so the old
    // mean is still needed here. Adding 20 to a single 10 gives 150 - 125 = 25.
    m_variance = (value * value - m_variance - m_mean * m_mean) / (m_count + 1) +
                 (m_mean * m_mean + m_variance - mean * mean);
    m_mean = mean;
    ++m_count;
}

void CRunningVariance::Remove(double value) {
    // Divides by the count that remains, so at least two values must be there.
    const double mean = m_mean + (m_mean - value) / (m_count - 1);
    m_variance = (m_variance + m_mean * m_mean - value * value) / (m_count - 1) +
                 (m_mean * m_mean + m_variance - mean * mean);
    m_mean = mean;
    --m_count;
}

COtsuSplit FindOtsuSplitStepByStep(const CBlockValues& sorted) {
    CRunningVariance lower, upper(sorted.data(), kBlockPixels);
    COtsuSplit best{0, upper.GetVariance()};
    // Stops one value early, so that the upper class keeps one. Of equal splits the first stays,
    // as only a smaller variance replaces it.
    for (int i = 0; i < kBlockPixels - 1; ++i) {
        lower.Add(sorted[static_cast<std::size_t>(i)]);
        upper.Remove(sorted[static_cast<std::size_t>(i)]);
        const double variance = (lower.GetWeighted() + upper.GetWeighted()) / kBlockPixels;
        if (variance < best.variance) best = {i, variance};
    }
    return best;
}

std::vector<COtsuSplit> SortAndSplit(std::span<CBlockValues> blocks) {
    std::vector<COtsuSplit> splits(blocks.size());
    for (std::size_t i = 0; i < blocks.size(); i += kLanes) {
        const std::size_t count = std::min(blocks.size() - i, kLanes);
        SortAndSplit(blocks.subspan(i, count), &splits[i]);
    }
    return splits;
}

bool IsTwoToneBlock(const CBlockValues& sorted, int split, int most) {
    // `split` may be at most 62, so that the upper tone has a value.
    const std::uint8_t* lowerEnd = &sorted[static_cast<std::size_t>(split)]; // its largest value
    const std::uint8_t* upperEnd = lowerEnd + 1;                             // its smallest one
    const double middle = (*lowerEnd + *upperEnd) / 2.0;
    const double lowerRange = middle - sorted.front();
    const double upperRange = sorted.back() - middle;
    CRunningVariance lower(sorted.data(), split + 1);
    CRunningVariance upper(upperEnd, kBlockPixels - 1 - split);
    const double before = (upper.GetWeighted() + lower.GetWeighted()) / kBlockPixels;
    for (int removed = 1; removed <= most; ++removed) {
        // Takes the value nearer to the middle, measured against the range of its own tone. With
        // tones from 0 to 80 and 140 to 200 the middle is 110; 30 / 110 is less than 30 / 90, so
        // 80 goes first.
        const bool takesUpper = (middle - *lowerEnd) / lowerRange > (*upperEnd - middle) / upperRange;
        CRunningVariance& tone = takesUpper ? upper : lower;
        // A tone has to keep one value; this also stops the pointers from leaving the block.
        if (tone.GetCount() == 1) return false;
        tone.Remove(takesUpper ? *upperEnd++ : *lowerEnd--);
        // With `most` at 10, five removals must bring this below 0.4 of `before`.
        const double after = (lower.GetWeighted() + upper.GetWeighted()) / (kBlockPixels - removed);
        // With nothing removed the variance would have to fall to four fifths, and the more is removed the
        // lower. A higher share takes photographs for text, a lower one blurred text for photographs.
        if (before * 0.8 * (most - removed) / most > after) return true;
    }
    return false;
}

} // namespace TIFF
