#include "mrc/analysis/blankpage.h"

#include "mrc/analysis/blockstatistics.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

namespace TIFF {
namespace {

// Levels by which a block may differ from the paper and still be empty. With fewer, grain and the back of the
// sheet count as content; with more, a page of faint writing counts as blank.
constexpr int kTolerance = 35;

// Without the outer tenth on each side, where scanners leave shadows. In blocks.
struct CInnerArea {
    std::size_t left, top, width, height;

    explicit CInnerArea(const COCRImage& page)
        : left(page.width / 10 / kBlockSize), top(page.height / 10 / kBlockSize),
          width(ComputeLength(page.width, left)), height(ComputeLength(page.height, top)) {}

private:
    // On small pages the blocks may reach further than four fifths, but not beyond the page.
    static std::size_t ComputeLength(std::size_t size, std::size_t start) {
        return std::min((size * 4 / 5 + kBlockSize - 1) / kBlockSize, size / kBlockSize - start);
    }
};

bool IsBitonalBlank(const COCRImage& page, const CInnerArea& area) {
    std::size_t white = 0, black = 0;
    for (std::size_t row = area.top; row < area.top + area.height; ++row)
        for (std::size_t column = area.left; column < area.left + area.width; ++column) {
            int bits = 0;
            for (std::size_t y = 0; y < kBlockSize; ++y)
                bits += std::popcount(page.GetRow(row * kBlockSize + y)[column]);
            black += bits <= 2;
            white += bits >= kBlockPixels - 2;
        }
    return std::max(white, black) * 1000 > area.width * area.height * 995;
}

// The sample at which as many as `rank` are reached, of a channel in an area of pixels.
int FindRanked(const COCRImage& page, std::size_t left, std::size_t top, std::size_t width,
               std::size_t height, std::size_t channel, std::size_t rank) {
    const std::size_t channels = page.bitsPerPixel / 8;
    std::array<std::size_t, 256> counts{};
    for (std::size_t y = top; y < top + height; ++y)
        for (std::size_t x = left; x < left + width; ++x) ++counts[page.GetRow(y)[x * channels + channel]];
    int value = 0;
    for (std::size_t sum = counts[0]; sum < rank;) sum += counts[static_cast<std::size_t>(++value)];
    return value;
}

bool IsGrayOrColorBlank(const COCRImage& page, const CInnerArea& area) {
    const std::size_t channels = page.bitsPerPixel / 8;
    std::array<int, 3> paper{};
    for (std::size_t channel = 0; channel < channels; ++channel)
        paper[channel] =
            FindRanked(page, area.left * kBlockSize, area.top * kBlockSize, area.width * kBlockSize,
                       area.height * kBlockSize, channel, area.width * area.height * kBlockPixels / 2);
    const auto isPaper = [&](std::size_t column, std::size_t row) {
        for (std::size_t channel = 0; channel < channels; ++channel) {
            const auto find = [&](std::size_t rank) {
                return FindRanked(page, column * kBlockSize, row * kBlockSize, kBlockSize, kBlockSize,
                                  channel, rank);
            };
            if (paper[channel] >= find(3) + kTolerance || paper[channel] <= find(60) - kTolerance)
                return false; // the 5th and 95th percentile
        }
        return true;
    };
    std::size_t specks = 0;
    for (std::size_t row = area.top; row < area.top + area.height; ++row)
        for (std::size_t column = area.left; column < area.left + area.width; ++column) {
            specks += !isPaper(column, row);
            if (specks > area.width * area.height / 500) return false;
        }
    return true;
}

} // namespace

bool IsBlankPage(const COCRImage& page) {
    const CInnerArea area(page);
    return page.bitsPerPixel == 1 ? IsBitonalBlank(page, area) : IsGrayOrColorBlank(page, area);
}

} // namespace TIFF
