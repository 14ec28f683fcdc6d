#include "mrc/analysis/regionedges.h"

#include "mrc/analysis/blockstatistics.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>
#include <vector>

namespace TIFF {
namespace {

// Pixels on each side of an edge between blocks within which the true edge is looked for. Fewer miss it; more
// find the text beside a picture, or edges within it.
constexpr int kReach = 22;
// The brightness from which even lines of pixels are paper. A lower one cuts light skies off pictures; a
// higher one leaves margins of paper on them.
constexpr int kWhite = 231;

// The brightness of lines of pixels, from outside the region inwards.
using CProfile = std::vector<int>;

int ComputeAverage(const std::array<std::uint64_t, 3>& sums, std::uint64_t count) {
    return static_cast<int>(0.299 * static_cast<double>(sums[0] / count) +
                            0.587 * static_cast<double>(sums[1] / count) +
                            0.114 * static_cast<double>(sums[2] / count));
}

CProfile ComputeColumns(const COCRImage& page, const CRegion& window) {
    std::vector<std::array<std::uint64_t, 3>> sums(static_cast<std::size_t>(window.GetWidth()));
    for (int y = window.top; y < window.bottom; ++y) {
        const unsigned char* pixel = page.GetRow(static_cast<std::size_t>(y)) + std::size_t{3} * window.left;
        for (auto& column : sums)
            for (std::uint64_t& sum : column) sum += *pixel++;
    }
    CProfile profile;
    for (const auto& column : sums)
        profile.push_back(ComputeAverage(column, static_cast<std::uint64_t>(window.GetHeight())));
    return profile;
}

CProfile ComputeRows(const COCRImage& page, const CRegion& window) {
    CProfile profile;
    for (int y = window.top; y < window.bottom; ++y) {
        const unsigned char* pixel = page.GetRow(static_cast<std::size_t>(y)) + std::size_t{3} * window.left;
        std::array<std::uint64_t, 3> sums{};
        for (int x = window.left; x < window.right; ++x)
            for (std::uint64_t& sum : sums) sum += *pixel++;
        profile.push_back(ComputeAverage(sums, static_cast<std::uint64_t>(window.GetWidth())));
    }
    return profile;
}

// Where white paper, if there is some, ends for the last time.
int FindEndOfPaper(std::span<const int> profile) {
    int end = 0, steps = 0;
    for (int i = 0; i + 1 < static_cast<int>(profile.size()); ++i) {
        const int value = profile[static_cast<std::size_t>(i)];
        steps = value >= kWhite && value == profile[static_cast<std::size_t>(i) + 1] ? steps + 1 : 0;
        if (steps >= 2) end = i;
    }
    return end;
}

// Levels by which the brightness has to step at an edge. With fewer, grain makes edges; with more, pale
// pictures keep a margin.
constexpr int kLeastStep = 13;
// The same where a picture seems to reach the border of the page. With fewer, edges within it cut it short;
// with more, it keeps a narrow margin.
constexpr int kLeastStepAtBorder = 30;

// How many lines to leave out. A region at the border of the page stays there unless a step is really strong.
int LocateEdge(std::span<const int> profile, bool isAtBorder) {
    const int start = FindEndOfPaper(profile);
    int position = start + 2, strongest = kLeastStep;
    for (int i = start + 1; i + 2 < static_cast<int>(profile.size()); ++i) {
        const int* const p = &profile[static_cast<std::size_t>(i)];
        const int step = (std::abs(p[-1] + p[0] - p[1] - p[2]) + 1) / 2;
        if (step > strongest) {
            strongest = step;
            position = i + 1;
        }
    }
    return isAtBorder && strongest < kLeastStepAtBorder ? 0 : position;
}

} // namespace

CRegion RefineEdges(const COCRImage& page, const CRegion& blocks) {
    const int width = static_cast<int>(page.width), height = static_cast<int>(page.height);
    // The last block may reach beyond the page.
    const CRegion box{blocks.left * kBlockSize, blocks.top * kBlockSize,
                      std::min(blocks.right * kBlockSize, width),
                      std::min(blocks.bottom * kBlockSize, height)};
    const CRegion outer{std::max(box.left - kReach, 0), std::max(box.top - kReach, 0),
                        std::min(box.right + kReach, width), std::min(box.bottom + kReach, height)};

    CRegion left = outer, top = outer, right = outer, bottom = outer;
    left.right = box.left + kReach;
    top.bottom = box.top + kReach;
    right.left = box.right - kReach;
    bottom.top = box.bottom - kReach;
    const CProfile leftProfile = ComputeColumns(page, left), topProfile = ComputeRows(page, top);
    CProfile rightProfile = ComputeColumns(page, right), bottomProfile = ComputeRows(page, bottom);
    std::ranges::reverse(rightProfile);
    std::ranges::reverse(bottomProfile);
    return {outer.left + LocateEdge(leftProfile, box.left <= kReach),
            outer.top + LocateEdge(topProfile, box.top <= kReach),
            outer.right - LocateEdge(rightProfile, width - box.right <= kReach),
            outer.bottom - LocateEdge(bottomProfile, height - box.bottom <= kReach)};
}

} // namespace TIFF
