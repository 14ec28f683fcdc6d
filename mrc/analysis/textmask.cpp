#include "mrc/analysis/textmask.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/blockstatistics.h"
#include "mrc/analysis/grayband.h"
#include "mrc/analysis/grounds.h"
#include "mrc/analysis/luma.h"

#include <algorithm>
#include <array>
#include <utility>

namespace TIFF {
namespace {

// Blocks over which thresholds spread from text into plain paper, beyond which the page's own holds. With
// fewer, shaded paper beside text turns dark; more carry the threshold of faint print into grain.
constexpr int kFillPasses = 5;
// Blocks around each over which thresholds are evened out. With fewer, strokes change their width from block
// to block; more lag behind shadows and tinted fields.
constexpr int kSmoothingRadius = 4;
// Pixels over which a scanner blurs black ink. With fewer, the rims of black letters count as faint text and
// make them bold; with more, faint strokes beside them count as rims and are left out of the mask.
constexpr int kBlur = 3;
// Blur makes hairlines paler than stems and narrow gaps darker than paper, so that no threshold keeps both.
// Each pixel is therefore moved away from the four that lie so many pixels around it. Nearer ones bring out
// the grain; further ones lie in the next stroke.
constexpr std::ptrdiff_t kSharpeningReach = 2;
// Sixteenths of its difference from each of them by which it moves. With fewer, hairlines break and cost
// pictures; with more, the edges of letters get ragged and cost bytes.
constexpr int kSharpening = 3;

// Lets thresholds grow by a block in each direction into those that have none.
void GrowThresholds(CByteImage& map) {
    const CByteImage old = map;
    for (int y = 1; y < map.GetHeight() - 1; ++y)
        for (int x = 1; x < map.GetWidth() - 1; ++x) {
            if (old.At(x, y) != 0) continue;
            int sum = 0, count = 0;
            for (int dy = -1; dy <= 1; ++dy)
                for (int dx = -1; dx <= 1; ++dx) {
                    const int value = old.At(x + dx, y + dy);
                    sum += value;
                    count += value != 0;
                }
            if (count > 0) map.At(x, y) = static_cast<std::uint8_t>(sum / count);
        }
}

// Pages of a single row or column of blocks have no inner neighbours to take thresholds from.
void FillBorders(CByteImage& map) {
    const int right = map.GetWidth() - 1, bottom = map.GetHeight() - 1;
    const auto fill = [](std::uint8_t& cell, std::uint8_t neighbour) {
        if (cell == 0) cell = neighbour;
    };
    if (bottom > 0)
        for (int x = 0; x <= right; ++x) {
            fill(map.At(x, 0), map.At(x, 1));
            fill(map.At(x, bottom), map.At(x, bottom - 1));
        }
    if (right > 0)
        for (int y = 1; y < bottom; ++y) {
            fill(map.At(0, y), map.At(1, y));
            fill(map.At(right, y), map.At(right - 1, y));
        }
}

void Smooth(CByteImage& map) {
    const std::vector<std::uint16_t> sums = SumNeighbours(map, kSmoothingRadius);
    for (int y = kSmoothingRadius; y < map.GetHeight() - kSmoothingRadius; ++y)
        for (int x = kSmoothingRadius; x < map.GetWidth() - kSmoothingRadius; ++x)
            map.At(x, y) =
                static_cast<std::uint8_t>(sums[static_cast<std::size_t>(y) * map.GetWidth() + x] / 255);
}

// The darkest pixel in a block or so near that blur would carry its ink there.
int FindDarkestNear(const COCRImage& page, int x, int y) {
    constexpr std::size_t size = kBlockSize + 2 * kBlur;
    const std::size_t left = std::max(x * kBlockSize, kBlur) - kBlur;
    const std::size_t top = std::max(y * kBlockSize, kBlur) - kBlur;
    const std::size_t width = std::min<std::size_t>(size, page.width - left);
    std::array<std::uint8_t, size> row;
    std::uint8_t darkest = 255;
    for (std::size_t i = top; i < std::min<std::size_t>(top + size, page.height); ++i) {
        ReadLuma(page, left, i, width, row.data());
        for (std::size_t k = 0; k < width; ++k) darkest = row[k] < darkest ? row[k] : darkest;
    }
    return darkest;
}

// Faint letters and rules between black ones have a threshold of their own, half way from what is darkest
// around them to the paper.
void RaiseForFaintText(CPageBlocks& blocks, const CByteImage& measured, const COCRImage& page) {
    for (int y = 0; y < measured.GetHeight(); ++y)
        for (int x = 0; x < measured.GetWidth(); ++x) {
            if (measured.At(x, y) == 0) continue;
            int darkest = 255, lightest = 0;
            for (int nextY = std::max(y - 1, 0); nextY < std::min(y + 2, measured.GetHeight()); ++nextY)
                for (int nextX = std::max(x - 1, 0); nextX < std::min(x + 2, measured.GetWidth()); ++nextX) {
                    darkest = std::min<int>(darkest, blocks.darkest.At(nextX, nextY));
                    lightest = std::max<int>(lightest, blocks.lightest.At(nextX, nextY));
                }
            // A block that is paler than its neighbours by a quarter of their contrast may have faint text,
            // or just the edge of a black letter: the pixels near it tell.
            if (blocks.darkest.At(x, y) - darkest > (lightest - darkest) / 4)
                darkest = FindDarkestNear(page, x, y);
            std::uint8_t& threshold = blocks.thresholds.At(x, y);
            threshold = std::max(threshold, static_cast<std::uint8_t>((darkest + lightest) / 2));
        }
}

// Those of a row of a block, which is as wide as a byte of the mask.
unsigned char FindLightPixels(const std::uint8_t* row, std::ptrdiff_t pitch, int limit) {
    constexpr std::ptrdiff_t reach = kSharpeningReach;
    int bits = 0;
    for (int x = 0; x < kBlockSize; ++x) {
        const int around = row[x - reach] + row[x + reach] + row[x - reach * pitch] + row[x + reach * pitch];
        const int sharpened = row[x] + ((kSharpening * (4 * row[x] - around) + 8) >> 4);
        bits |= (sharpened >= limit) << (kBlockSize - 1 - x);
    }
    return static_cast<unsigned char>(bits);
}

} // namespace

void CompleteThresholds(CPageBlocks& blocks, const COCRImage& page) {
    CByteImage& map = blocks.thresholds;
    const CByteImage measured = map;
    for (int pass = 0; pass < kFillPasses; ++pass) GrowThresholds(map);
    FillBorders(map);
    if (std::ranges::find(map.GetBytes(), 0) != map.GetBytes().end())
        std::ranges::replace(map.GetBytes(), 0, ComputeMiddleBrightness(page));
    Smooth(map);
    RaiseForFaintText(blocks, measured, page);
    SeparateTextFromGrounds(blocks, measured);
}

COCRImage ComputeMask(const COCRImage& page, const CPageBlocks& blocks) {
    const CByteImage& thresholds = blocks.thresholds;
    COCRImage mask(page.width, page.height, 1);
    CGrayBand band(page, kSharpeningReach);
    for (int y = 0; y < thresholds.GetHeight(); ++y) {
        const std::size_t top = static_cast<std::size_t>(y) * kBlockSize;
        const std::size_t rows = std::min<std::size_t>(kBlockSize, page.height - top);
        bool isRead = false;
        for (int x = 0; x < thresholds.GetWidth(); ++x) {
            const std::uint8_t limit = thresholds.At(x, y);
            if (blocks.lightest.At(x, y) < limit) continue;
            const auto column = static_cast<std::size_t>(x);
            const std::size_t width = std::min<std::size_t>(kBlockSize, page.width - column * kBlockSize);
            const auto all = static_cast<unsigned char>(0xFF00 >> width);
            if (blocks.darkest.At(x, y) >= limit) {
                for (std::size_t i = 0; i < rows; ++i) mask.GetRow(top + i)[column] = all;
                continue;
            }
            if (!std::exchange(isRead, true)) band.Read(static_cast<std::size_t>(y));
            const std::uint8_t* pixels = band.GetPixels(column);
            for (std::size_t i = 0; i < rows; ++i, pixels += band.GetPitch())
                mask.GetRow(top + i)[column] = FindLightPixels(pixels, band.GetPitch(), limit) & all;
        }
    }
    return mask;
}

void FillRegions(COCRImage& mask, std::span<const CRegion> regions) {
    for (const CRegion& region : regions) {
        if (region.GetWidth() <= 0) continue;
        const auto first = static_cast<std::size_t>(region.left / 8);
        const auto last = static_cast<std::size_t>((region.right - 1) / 8);
        const int left = 0xFF >> region.left % 8, right = 0xFF00 >> ((region.right - 1) % 8 + 1);
        for (std::int32_t y = region.top; y < region.bottom; ++y) {
            unsigned char* const row = mask.GetRow(static_cast<std::size_t>(y));
            row[first] = static_cast<unsigned char>(row[first] | (first == last ? left & right : left));
            if (first == last) continue;
            std::fill(row + first + 1, row + last, 0xFF);
            row[last] = static_cast<unsigned char>(row[last] | right);
        }
    }
}

} // namespace TIFF
