/*
 * Compares the filter that turns grey images into black and white with a plain second version of
 * the same dithering rules. The same noise goes through the filter and, as a CPicture, through
 * MakeBitonal, and the packed bytes must be equal. MakeBitonal visits the pixels row by row:
 * IsWhite decides one, then Spread hands its error to pixels still to come, so the order of visits
 * is part of the result. A further test ends the input too early and expects a failure.
 */
#include "pdf/images/bitonal.h"
#include "tests/pdf/images/pictures.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// The whole picture in memory, and each rule written out.
struct CPicture {
    int width, height;
    std::vector<int> samples;

    // Get and At don't check their position, so callers ask Has first wherever a neighbour may lie
    // outside.
    bool Has(int x, int y) const { return x >= 0 && x < width && y >= 0 && y < height; }
    int Get(int x, int y) const { return samples[static_cast<std::size_t>(y * width + x)]; }
    int& At(int x, int y) { return samples[static_cast<std::size_t>(y * width + x)]; }
    // Shares for pixels outside are dropped. The sum is limited after each single addition: 250 +
    // 10 stays at 255, and a later -10 makes 245, not 250.
    void Add(int x, int y, int error) {
        if (Has(x, y)) At(x, y) = std::clamp(At(x, y) + error, 0, 255);
    }
};

// Both tables hold each rank from 0 to 15 once. A pixel is white if its level is above the rank at
// its place.
constexpr int kBayer[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
constexpr int kSpiral[4][4] = {{6, 7, 8, 9}, {5, 0, 1, 10}, {4, 3, 2, 11}, {15, 14, 13, 12}};

// Mean level of a block from 0 to 16, rounded by the 8 added to each sample. A block cut by the
// edge is averaged over the pixels it has. The count can't be 0, as the block is chosen by a pixel
// inside the picture.
int GetBlockLevel(const CPicture& picture, int left, int top) {
    int sum = 0;
    int count = 0;
    for (int y = top; y < top + 4; ++y) {
        for (int x = left; x < left + 4; ++x) {
            if (!picture.Has(x, y)) continue;
            sum += picture.Get(x, y) + 8;
            ++count;
        }
    }
    return sum / (count * 16);
}

void Spread(CPicture& picture, int x, int y, bool isAtkinson) {
    const int sample = picture.Get(x, y);
    // A sample of 100 turns black and leaves 100 to spread; one of 200 turns white and leaves -55.
    const int error = sample < 128 ? sample : sample - 255;
    if (isAtkinson) {
        const int part = error / 8;
        const int neighbours[][2] = {{1, 0}, {2, 0}, {-1, 1}, {0, 1}, {1, 1}};
        for (const auto& [dx, dy] : neighbours) picture.Add(x + dx, y + dy, part);
        // Three quarters of the error are passed on. For 100, five neighbours get 12 each and this
        // one 75 - 60 = 15, which takes up what the division lost.
        picture.Add(x, y + 2, error * 3 / 4 - 5 * part);
        return;
    }
    // The last neighbour gets whatever the others didn't take. An error of 100 gives 43, 18, 31
    // and 8; in the first column, where there is no pixel to the lower left, the last share is 26.
    int rest = error;
    const auto give = [&](int dx, int dy, int part) {
        if (!picture.Has(x + dx, y + dy)) return;
        picture.Add(x + dx, y + dy, part);
        rest -= part;
    };
    give(1, 0, error * 7 / 16);
    give(-1, 1, error * 3 / 16);
    give(0, 1, error * 5 / 16);
    give(1, 1, rest);
}

bool IsWhite(const CPicture& picture, int x, int y, int mode) {
    const int sample = picture.Get(x, y);
    switch (mode) {
    case 2:
        // The table is read by column first here and by row first in mode 3. It isn't symmetric,
        // so exchanging the indices would change the pattern.
        return GetBlockLevel(picture, x / 4 * 4, y / 4 * 4) > kBayer[x % 4][y % 4];
    case 3:
        return (sample + 8) / 16 > kBayer[y % 4][x % 4];
    case 4:
    case 5:
        // Samples from 191 are white and those below 64 black at any place; the spiral decides
        // only between them. A sample of 100 has level 6 and is white at ranks 0 to 5.
        return sample >= 191 || (sample >= 64 && (sample + 8) / 16 > kSpiral[y % 4][x % 4]);
    default:
        return sample >= 128;
    }
}

// Takes the picture by value because spreading errors changes its samples. Each row starts on a
// new byte, so 17 pixels need 3; the leftmost pixel is the highest bit, and unused bits stay 0.
std::vector<unsigned char> MakeBitonal(CPicture picture, int mode) {
    const int rowSize = (picture.width + 7) / 8;
    std::vector<unsigned char> packed(static_cast<std::size_t>(rowSize * picture.height));
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            if (IsWhite(picture, x, y, mode))
                packed[static_cast<std::size_t>(y * rowSize + x / 8)] |=
                    static_cast<unsigned char>(128 >> x % 8);
            if (mode == 1 || mode >= 6) Spread(picture, x, y, mode == 6);
        }
    }
    return packed;
}

} // namespace

TEST(ConvertToBitonal, DithersAsTheRulesSay) {
    CColorSpaceCache cache;
    for (int mode = 0; mode <= 7; ++mode) { // the last one doesn't exist
        // The small sizes don't fill a block of 4 x 4; widths such as 17 and 130 end within a byte
        // and within a block.
        for (const auto& [width, height] : {std::pair{1, 1}, {3, 2}, {8, 3}, {17, 9}, {130, 66}}) {
            const CImageFormat format{cache.GetDevice("DeviceGray"), 8, width, height};
            const std::vector<unsigned char> samples =
                MakeNoise(format.GetRowSize() * static_cast<unsigned>(height));
            CConvertToBitonalFilter filter(MakeSource(samples), format, static_cast<TDitheringMode>(mode));
            const CPicture picture{width, height, {samples.begin(), samples.end()}};
            const COutput output = ReadFilter(filter);
            // A mode that doesn't exist must give the same result as mode 1.
            EXPECT_EQ(output.samples, MakeBitonal(picture, mode == 7 ? 1 : mode))
                << "mode " << mode << ", " << width << " x " << height;
            EXPECT_FALSE(output.hasFailed);
        }
    }
}

TEST(ConvertToBitonal, FailsWhenRowsAreMissing) {
    CColorSpaceCache cache;
    const CImageFormat format{cache.GetDevice("DeviceGray"), 8, 10, 10};
    for (int mode = 0; mode < 7; ++mode) {
        // 95 bytes are nine and a half rows of ten, so the full output of 10 rows with 2 bytes
        // each must not be reached.
        CConvertToBitonalFilter filter(MakeSource(MakeNoise(95)), format, static_cast<TDitheringMode>(mode));
        const COutput output = ReadFilter(filter);
        EXPECT_TRUE(output.hasFailed) << mode;
        EXPECT_LT(output.samples.size(), 20u) << mode;
    }
}
