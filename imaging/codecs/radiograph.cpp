/*
 * Judges from the brightness of its pixels whether an image looks like a radiograph.
 * IsLikeRadiograph reads the rows into a histogram, and the steps after that change this histogram
 * in place: it is scaled to a fixed number of pixels, then stretched over the whole range, and at
 * last compared with a curve of usual counts. The order matters, because the curve holds for
 * scaled and stretched counts. An image with colours or an unreadable row ends the test early with
 * false.
 */
#include "imaging/codecs/radiograph.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace PDF {
namespace {

constexpr std::int64_t kPixels = 65536; // that histograms are scaled to
constexpr double kLargestDistance = 25000;
constexpr int kLargestTint = 3;                 // between the samples of a gray pixel
constexpr std::size_t kFirst = 10, kLast = 254; // what is darker or brighter may be frame and background

using CHistogram = std::array<std::int64_t, 256>;

// Points of two curves over the brightness: how many pixels a radiograph has there, and how much that varies.
struct CPoint {
    double brightness, value;
};
// Both tables must rise in brightness and reach from kFirst to kLast, so that Interpolate never
// has to go beyond their ends.
constexpr CPoint kUsualCounts[] = {{10, 139.368421},  {11, 148.842105},  {12, 143.315789},  {50, 273.157895},
                                   {100, 369.578947}, {107, 426.526316}, {128, 364.0},      {150, 270.105263},
                                   {200, 119.789474}, {243, 68.263158},  {250, 129.157895}, {254, 95.473684}};
constexpr CPoint kTolerances[] = {{10, 0.692021},  {11, 0.692955},  {12, 0.804005},  {50, 0.696493},
                                  {100, 0.443253}, {128, 0.349436}, {150, 0.549759}, {200, 0.589499},
                                  {250, 1.072498}, {254, 1.189809}};

template <std::size_t N>
double Interpolate(const CPoint (&points)[N], std::size_t brightness) {
    // Finds the first point at or above the brightness and goes along the line from the one
    // before. For kTolerances, 225 lies midway between 200 and 250 and gives about 0.831.
    const auto x = static_cast<double>(brightness);
    std::size_t i = 1;
    while (i < N - 1 && points[i].brightness < x) ++i;
    const CPoint &from = points[i - 1], &to = points[i];
    return from.value + (to.value - from.value) * (x - from.brightness) / (to.brightness - from.brightness);
}

std::int64_t Round(double value) {
    return static_cast<std::int64_t>(value + 0.5);
}

// False for images with colours.
bool CountPixels(CCodec& codec, CHistogram& counts) {
    const std::uint32_t components = codec.image.components;
    std::vector<unsigned char> row(codec.GetRowSize());
    for (std::uint32_t y = 0; y < codec.image.height; ++y) {
        if (!codec.ReadRow(row.data())) return false;
        for (std::size_t i = 0; i < row.size(); i += components) {
            const auto [least, most] = std::minmax_element(&row[i], &row[i] + components);
            if (*most - *least > kLargestTint) return false;
            // The samples of a pixel differ by kLargestTint at most, so the first can stand for
            // all.
            ++counts[row[i]];
        }
    }
    return true;
}

// As if the image had kPixels pixels; what rounding takes from one count the next one gets.
void Normalise(CHistogram& counts, double pixels) {
    const double scale = pixels / kPixels;
    std::int64_t sum = 0, before = 0;
    for (std::int64_t& count : counts) {
        sum += count;
        // Rounding the running sum instead of each count keeps the total right. At a scale of 2,
        // the counts 1, 1, 1 have the sums 1, 2, 3, which become 1, 1, 2 and so the counts 1, 0,
        // 1.
        const std::int64_t now = Round(static_cast<double>(sum) / scale);
        count = now - before;
        before = now;
    }
}

// Spreads the brightness that occurs over the whole range.
void Stretch(CHistogram& counts) {
    const auto isUsed = [](std::int64_t count) { return count != 0; };
    const auto low = std::find_if(counts.begin(), counts.end(), isUsed) - counts.begin();
    const auto high = counts.rend() - std::find_if(counts.rbegin(), counts.rend(), isUsed) - 1;
    // Without any pixels low is 256 and high is -1, so an empty histogram leaves here too.
    if (high - low < 3 || high - low == 255) return;
    const double width = 255.0 / static_cast<double>(high - low);
    CHistogram stretched{};
    auto source = static_cast<std::size_t>(low);
    std::int64_t given = 0; // of the source's count
    for (std::size_t i = 0; i < stretched.size(); ++i) {
        // How far the end of this place, measured in the old brightness, lies beyond the source's
        // end. From 50 to 200 the width is 1.7: the first place gives 1 / 1.7 - 1, below 0, and
        // takes a share of the source; the second gives 2 / 1.7 - 1 = 0.18 and takes the rest of
        // it and 0.18 of the next count.
        const double end = static_cast<double>(i + 1) / width - static_cast<double>(source - low + 1);
        if (end > 0) {
            const std::int64_t next = source < 255 ? counts[source + 1] : 0;
            const std::int64_t part = Round(end * static_cast<double>(next));
            stretched[i] = counts[source] - given + part;
            ++source;
            given = part;
        } else {
            stretched[i] = Round(static_cast<double>(counts[source]) / width);
            given += stretched[i];
        }
    }
    counts = stretched;
}

double GetDistance(const CHistogram& counts) {
    // Pure black and pure white speak for a radiograph and lower the distance, which may become
    // negative.
    double distance = -25.0 * static_cast<double>(counts[0]) - 20.0 * static_cast<double>(counts[255]);
    for (std::size_t i = 2; i < kFirst; ++i) distance += 5.0 * static_cast<double>(counts[i]);
    // A deviation weighs more where the tolerance is small: at 128 the usual count is 364, and 100
    // pixels more or less add 100 / 0.349436, about 286.
    for (std::size_t i = kFirst; i <= kLast; ++i)
        distance += std::abs(Interpolate(kUsualCounts, i) - static_cast<double>(counts[i])) /
                    Interpolate(kTolerances, i);
    return distance;
}

} // namespace

bool IsLikeRadiograph(CCodec& codec) {
    const CCodecImage& image = codec.image;
    const bool isGray = image.colorModel == eCodecGray, isRGB = image.colorModel == eCodecRGB;
    // CountPixels takes each byte for a sample and an index of the histogram.
    if (image.bitsPerComponent != 8 || (!isGray && !isRGB)) return false;
    CHistogram counts{};
    if (!CountPixels(codec, counts)) return false;
    Normalise(counts, static_cast<double>(image.width) * image.height);
    Stretch(counts);
    return GetDistance(counts) < kLargestDistance;
}

} // namespace PDF
