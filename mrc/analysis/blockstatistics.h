// Statistics of the samples of small blocks, which decide between text, photographs and paper.
//
// Whether a block counts as one or the other can hang on the last bit of a result: the order of operations is
// part of what these functions promise.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace TIFF {

// Pixels on each side: about two strokes of print, and as many as a byte of a mask has, on which the code
// relies.
inline constexpr int kBlockSize = 8;
inline constexpr int kBlockPixels = kBlockSize * kBlockSize;

using CBlockValues = std::array<std::uint8_t, kBlockPixels>;

// Mean and variance of a set of values that join and leave it one at a time.
class CRunningVariance {
public:
    void Add(double value);
    void Remove(double value); // not the last one

    [[nodiscard]] int GetCount() const { return m_count; }
    [[nodiscard]] double GetMean() const { return m_mean; }
    [[nodiscard]] double GetVariance() const { return m_variance; }
    // What the set contributes to the variance within several sets.
    [[nodiscard]] double GetWeighted() const { return m_count * m_variance; }

    CRunningVariance() = default;
    // Of values that are there from the beginning.
    CRunningVariance(const std::uint8_t* values, int count);

private:
    int m_count = 0;
    double m_mean = 0;
    double m_variance = 0;
};

// Where sorted values are split so that both classes vary the least (Otsu's method).
struct COtsuSplit {
    int index = 0;       // the last value of the lower class
    double variance = 0; // within the classes
};
// Sorts the values of each block and splits them. Many blocks at once are several times faster than one.
[[nodiscard]] std::vector<COtsuSplit> SortAndSplit(std::span<CBlockValues> blocks);
// The plain way, which also decides between splits that are equally good.
[[nodiscard]] COtsuSplit FindOtsuSplitStepByStep(const CBlockValues& sorted);

// Whether the block, sorted and split, consists of two tones and what lies between them along their edges, as
// text does: some of the values between the tones can go, up to `most`, and what remains varies much less.
[[nodiscard]] bool IsTwoToneBlock(const CBlockValues& sorted, int split, int most);

} // namespace TIFF
