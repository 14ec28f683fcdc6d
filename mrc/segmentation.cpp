#include "mrc/segmentation.h"

#include "mrc/analysis/luma.h"

#include <algorithm>
#include <array>
#include <utility>

namespace TIFF {
namespace {

using CColor = std::array<unsigned char, 3>; // gray pages use the first

struct CRange {
    CColor darkest{255, 255, 255};
    CColor brightest{};
};

// Of each channel by itself. Whole rows are compared at once, whatever their channels.
CRange FindRange(const COCRImage& page) {
    const std::size_t size = page.GetRowSize();
    std::vector<unsigned char> lowest(size, 255), highest(size, 0);
    for (std::size_t y = 0; y < page.height; ++y) {
        const unsigned char* const row = page.GetRow(y);
        for (std::size_t x = 0; x < size; ++x) lowest[x] = std::min(lowest[x], row[x]);
        for (std::size_t x = 0; x < size; ++x) highest[x] = std::max(highest[x], row[x]);
    }
    CRange range;
    const std::size_t samples = page.bitsPerPixel / 8;
    for (std::size_t x = 0; x < size; ++x) {
        range.darkest[x % samples] = std::min(range.darkest[x % samples], lowest[x]);
        range.brightest[x % samples] = std::max(range.brightest[x % samples], highest[x]);
    }
    return range;
}

std::int32_t ChooseThreshold(const COCRImage& page) {
    const auto [darkest, brightest] = FindRange(page);
    CColor middle{};
    for (std::size_t i = 0; i < middle.size(); ++i)
        middle[i] = static_cast<unsigned char>((darkest[i] + brightest[i]) / 2);
    const int brightness = page.bitsPerPixel == 24 ? ComputeLuma(middle[0], middle[1], middle[2]) : middle[0];
    return brightness * 6 / 5;
}

struct CSum {
    std::array<std::uint64_t, 3> colors{};
    std::uint64_t count = 0;

    void Add(const unsigned char* pixel, std::size_t samples) {
        for (std::size_t i = 0; i < samples; ++i) colors[i] += pixel[i];
        ++count;
    }
};

// The pixels of a block, by what they are.
enum Kind { kInk, kInkEdge, kPaperEdge, kPaper };
using CBlockSums = std::array<CSum, 4>;

// Of the first kind that the block has.
void WriteMean(unsigned char* to, std::size_t samples, const CSum& sure, const CSum& edge,
               const CColor& substitute) {
    const CSum& sum = sure.count > 0 ? sure : edge;
    for (std::size_t i = 0; i < samples; ++i)
        to[i] = sum.count > 0 ? static_cast<unsigned char>(sum.colors[i] / sum.count) : substitute[i];
}

// Leaves the bits whose neighbours are all set. Beyond the edges everything counts as set.
COCRImage Erode(const COCRImage& bits) {
    const std::size_t size = bits.GetRowSize();
    COCRImage rows = bits;
    const unsigned padding = 0xFF >> ((bits.width - 1) % 8 + 1);
    for (std::size_t y = 0; y < bits.height; ++y) {
        unsigned char* const row = rows.GetRow(y);
        row[size - 1] |= static_cast<unsigned char>(padding);
        unsigned before = 1;
        for (std::size_t x = 0; x < size; ++x) {
            const unsigned byte = row[x];
            const unsigned after = x + 1 < size ? row[x + 1] >> 7 : 1;
            row[x] = static_cast<unsigned char>(byte & (byte >> 1 | before << 7) & (byte << 1 | after));
            before = byte & 1;
        }
    }
    COCRImage eroded = rows;
    for (std::size_t y = 0; y < bits.height; ++y) {
        const unsigned char* const above = rows.GetRow(y > 0 ? y - 1 : y);
        const unsigned char* const below = rows.GetRow(y + 1 < bits.height ? y + 1 : y);
        unsigned char* const row = eroded.GetRow(y);
        for (std::size_t x = 0; x < size; ++x) row[x] &= above[x] & below[x];
    }
    return eroded;
}

bool HasBit(const unsigned char* row, std::uint32_t x) {
    return (row[x / 8] >> (7 - x % 8) & 1) != 0;
}

} // namespace

COCRImage CreateMask(const COCRImage& page, std::int32_t threshold) {
    if (threshold < 0) threshold = ChooseThreshold(page);
    return Binarize(page, threshold - 1);
}

CSegmentationInfo Segment(const COCRImage& page, const COCRImage& mask, std::uint32_t blockSize) {
    CSegmentationInfo info;
    info.width = page.width;
    info.height = page.height;
    info.samplesPerPixel = page.bitsPerPixel / 8;
    info.blockSize = blockSize;
    info.foreground.pixels = Erode(Invert(mask));
    info.background.pixels = Erode(Erode(mask));
    const std::size_t samples = info.samplesPerPixel;
    const std::size_t blocksPerRow = info.GetBlocksPerRow();
    info.foreground.colors.resize(blocksPerRow * info.GetBlockRows() * samples);
    info.background.colors.resize(info.foreground.colors.size());

    const auto [darkest, brightest] = FindRange(page);
    std::vector<CBlockSums> sums(blocksPerRow);
    for (std::uint32_t y = 0; y < page.height; ++y) {
        const unsigned char* pixel = page.GetRow(y);
        const unsigned char* const ink = info.foreground.pixels.GetRow(y);
        const unsigned char* const paper = info.background.pixels.GetRow(y);
        for (std::uint32_t x = 0, block = 0; x < page.width; ++block)
            for (const std::uint32_t end = std::min(page.width, x + blockSize); x < end;
                 ++x, pixel += samples) {
                const Kind kind = HasBit(paper, x)            ? kPaper
                                  : HasBit(ink, x)            ? kInk
                                  : HasBit(mask.GetRow(y), x) ? kPaperEdge
                                                              : kInkEdge;
                sums[block][kind].Add(pixel, samples);
            }
        if ((y + 1) % blockSize != 0 && y + 1 < page.height) continue;
        std::size_t position = y / blockSize * blocksPerRow * samples;
        for (const CBlockSums& block : sums) {
            WriteMean(&info.foreground.colors[position], samples, block[kInk], block[kInkEdge], darkest);
            WriteMean(&info.background.colors[position], samples, block[kPaper], block[kPaperEdge],
                      brightest);
            position += samples;
        }
        std::ranges::fill(sums, CBlockSums{});
    }
    return info;
}

} // namespace TIFF
