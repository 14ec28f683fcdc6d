#include "mrc/segmentation.h"

#include "mrc/analysis/luma.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <utility>

namespace TIFF {
namespace {

constexpr std::uint32_t kBlocksOfArea = 4; // each way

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
    void Add(const CSum& other) {
        for (std::size_t i = 0; i < colors.size(); ++i) colors[i] += other.colors[i];
        count += other.count;
    }
};

// The pixels of a block, by what they are.
enum Kind { kInk, kInkEdge, kPaperEdge, kPaper };
using CBlockSums = std::array<CSum, 4>;

// Of the first that has pixels.
void WriteMean(unsigned char* to, std::size_t samples, std::initializer_list<const CSum*> sums,
               const CColor& substitute) {
    const auto* const sum =
        std::ranges::find_if(sums, [](const CSum* candidate) { return candidate->count > 0; });
    for (std::size_t i = 0; i < samples; ++i)
        to[i] =
            sum != sums.end() ? static_cast<unsigned char>((*sum)->colors[i] / (*sum)->count) : substitute[i];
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

std::vector<CBlockSums> AddUp(const COCRImage& page, const COCRImage& mask, const CSegmentationInfo& info) {
    std::vector<CBlockSums> blocks(std::size_t{info.GetBlocksPerRow()} * info.GetBlockRows());
    const std::size_t samples = info.samplesPerPixel;
    for (std::uint32_t y = 0; y < page.height; ++y) {
        const unsigned char* pixel = page.GetRow(y);
        const unsigned char* const ink = info.foreground.pixels.GetRow(y);
        const unsigned char* const paper = info.background.pixels.GetRow(y);
        CBlockSums* block = &blocks[std::size_t{y / info.blockSize} * info.GetBlocksPerRow()];
        for (std::uint32_t x = 0; x < page.width; ++block)
            for (const std::uint32_t end = std::min(page.width, x + info.blockSize); x < end;
                 ++x, pixel += samples) {
                const Kind kind = HasBit(paper, x)            ? kPaper
                                  : HasBit(ink, x)            ? kInk
                                  : HasBit(mask.GetRow(y), x) ? kPaperEdge
                                                              : kInkEdge;
                (*block)[kind].Add(pixel, samples);
            }
    }
    return blocks;
}

} // namespace

COCRImage CreateMask(const COCRImage& page, std::int32_t threshold) {
    if (threshold < 0) threshold = ChooseThreshold(page);
    return Binarize(page, threshold - 1);
}

CSegmentationInfo Segment(const COCRImage& page, const COCRImage& mask, std::uint32_t areaSize) {
    CSegmentationInfo info;
    info.width = page.width;
    info.height = page.height;
    info.samplesPerPixel = page.bitsPerPixel / 8;
    info.blockSize = std::max(areaSize / kBlocksOfArea, 1u);
    info.foreground.pixels = Erode(Invert(mask));
    info.background.pixels = Erode(Erode(mask));
    const std::vector<CBlockSums> blocks = AddUp(page, mask, info);

    const std::size_t samples = info.samplesPerPixel, blocksPerRow = info.GetBlocksPerRow();
    const std::size_t areasPerRow = blocksPerRow / kBlocksOfArea + 1;
    std::vector<CBlockSums> areas(areasPerRow * (info.GetBlockRows() / kBlocksOfArea + 1));
    const auto getArea = [&](std::size_t block) -> CBlockSums& {
        return areas[block / blocksPerRow / kBlocksOfArea * areasPerRow +
                     block % blocksPerRow / kBlocksOfArea];
    };
    for (std::size_t i = 0; i < blocks.size(); ++i)
        for (std::size_t kind = 0; kind < blocks[i].size(); ++kind) getArea(i)[kind].Add(blocks[i][kind]);

    info.foreground.colors.resize(blocks.size() * samples);
    info.background.colors.resize(blocks.size() * samples);
    const auto [darkest, brightest] = FindRange(page);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        const CBlockSums &block = blocks[i], &area = getArea(i);
        WriteMean(&info.foreground.colors[i * samples], samples,
                  {&block[kInk], &block[kInkEdge], &area[kInk], &area[kInkEdge]}, darkest);
        WriteMean(&info.background.colors[i * samples], samples,
                  {&block[kPaper], &block[kPaperEdge], &area[kPaper], &area[kPaperEdge]}, brightest);
    }
    return info;
}

} // namespace TIFF
