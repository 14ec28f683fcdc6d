#include "mrc/segmentation.h"

#include "mrc/analysis/luma.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <utility>

namespace TIFF {
namespace {

constexpr std::uint32_t kBlocksOfArea = 4; // each way

std::int32_t ChooseThreshold(const COCRImage& page) {
    const auto [darkest, brightest] = FindRange(page);
    std::array<unsigned char, 3> middle{};
    for (std::size_t i = 0; i < middle.size(); ++i)
        middle[i] = static_cast<unsigned char>((darkest[i] + brightest[i]) / 2);
    const int brightness = page.bitsPerPixel == 24 ? ComputeLuma(middle[0], middle[1], middle[2]) : middle[0];
    return brightness * 6 / 5;
}

struct CSum {
    std::array<std::uint64_t, 3> colors{};
    std::uint64_t count = 0;

    template <std::size_t samples>
    void Add(const unsigned char* pixels, std::uint32_t number) {
        std::array<std::uint64_t, 3> sums{};
        for (const unsigned char* const end = pixels + number * samples; pixels < end; pixels += samples)
            for (std::size_t i = 0; i < samples; ++i) sums[i] += pixels[i];
        for (std::size_t i = 0; i < samples; ++i) colors[i] += sums[i];
        count += number;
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
               const std::array<unsigned char, 3>& substitute) {
    const auto* const sum =
        std::ranges::find_if(sums, [](const CSum* candidate) { return candidate->count > 0; });
    for (std::size_t i = 0; i < samples; ++i)
        to[i] =
            sum != sums.end() ? static_cast<unsigned char>((*sum)->colors[i] / (*sum)->count) : substitute[i];
}

// Leaves the bits whose neighbours are all set. Beyond the edges everything counts as set.
COCRImage Erode(COCRImage bits) {
    const std::size_t size = bits.GetRowSize();
    const unsigned padding = 0xFF >> ((bits.width - 1) % 8 + 1);
    for (std::size_t y = 0; y < bits.height; ++y) {
        unsigned char* const row = bits.GetRow(y);
        row[size - 1] |= static_cast<unsigned char>(padding);
        unsigned before = 1;
        for (std::size_t x = 0; x < size; ++x) {
            const unsigned byte = row[x];
            const unsigned after = x + 1 < size ? row[x + 1] >> 7 : 1;
            row[x] = static_cast<unsigned char>(byte & (byte >> 1 | before << 7) & (byte << 1 | after));
            before = byte & 1;
        }
    }
    std::vector<unsigned char> above(size, 0xFF), present(size);
    for (std::size_t y = 0; y < bits.height; ++y) {
        unsigned char* const row = bits.GetRow(y);
        const unsigned char* const below = y + 1 < bits.height ? row + size : row;
        std::copy_n(row, size, present.begin());
        for (std::size_t x = 0; x < size; ++x) row[x] &= above[x] & below[x];
        above.swap(present);
    }
    return bits;
}

bool HasBit(const unsigned char* row, std::uint32_t x) {
    return (row[x / 8] >> (7 - x % 8) & 1) != 0;
}

// Those from `x` up to `end`.
bool AreAllSet(const unsigned char* row, std::uint32_t x, std::uint32_t end) {
    const unsigned first = 0xFF >> x % 8, last = 0xFF00 >> ((end - 1) % 8 + 1) & 0xFF;
    x /= 8;
    end = (end - 1) / 8;
    if (x == end) return (row[x] & first & last) == (first & last);
    return (row[x] & first) == first && (row[end] & last) == last &&
           std::all_of(row + x + 1, row + end, [](unsigned char byte) { return byte == 0xFF; });
}

// Rows of blocks from `first` up to `last`. Most blocks are nothing but paper.
template <std::size_t samples>
std::vector<CBlockSums> AddUp(const COCRImage& page, const COCRImage& mask, const CSegmentationInfo& info,
                              std::uint32_t first, std::uint32_t last) {
    std::vector<CBlockSums> blocks(std::size_t{info.GetBlocksPerRow()} * (last - first));
    const auto bottom = static_cast<std::uint32_t>(
        std::min<std::uint64_t>(std::uint64_t{last} * info.blockSize, page.height));
    for (std::uint32_t y = first * info.blockSize; y < bottom; ++y) {
        const unsigned char* const pixels = page.GetRow(y);
        const unsigned char* const isLight = mask.GetRow(y);
        const unsigned char* const ink = info.foreground.pixels.GetRow(y);
        const unsigned char* const paper = info.background.pixels.GetRow(y);
        CBlockSums* block = &blocks[std::size_t{y / info.blockSize - first} * info.GetBlocksPerRow()];
        for (std::uint32_t x = 0; x < page.width; ++block) {
            const std::uint32_t end = std::min(page.width, x + info.blockSize);
            if (AreAllSet(paper, x, end)) {
                (*block)[kPaper].Add<samples>(pixels + x * samples, end - x);
                x = end;
            }
            for (; x < end; ++x) {
                const Kind kind = HasBit(paper, x)     ? kPaper
                                  : HasBit(ink, x)     ? kInk
                                  : HasBit(isLight, x) ? kPaperEdge
                                                       : kInkEdge;
                (*block)[kind].Add<samples>(pixels + x * samples, 1);
            }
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

    const std::size_t samples = info.samplesPerPixel, blocksPerRow = info.GetBlocksPerRow();
    info.foreground.colors.resize(blocksPerRow * info.GetBlockRows() * samples);
    info.background.colors.resize(info.foreground.colors.size());
    const auto [darkest, brightest] = FindRange(page);
    unsigned char *foreground = info.foreground.colors.data(), *background = info.background.colors.data();
    for (std::uint32_t first = 0; first < info.GetBlockRows(); first += kBlocksOfArea) {
        const std::uint32_t last = std::min(first + kBlocksOfArea, info.GetBlockRows());
        const std::vector<CBlockSums> blocks =
            samples == 3 ? AddUp<3>(page, mask, info, first, last) : AddUp<1>(page, mask, info, first, last);
        std::vector<CBlockSums> areas(blocksPerRow / kBlocksOfArea + 1);
        for (std::size_t i = 0; i < blocks.size(); ++i)
            for (std::size_t kind = 0; kind < blocks[i].size(); ++kind)
                areas[i % blocksPerRow / kBlocksOfArea][kind].Add(blocks[i][kind]);
        for (std::size_t i = 0; i < blocks.size(); ++i, foreground += samples, background += samples) {
            const CBlockSums &block = blocks[i], &area = areas[i % blocksPerRow / kBlocksOfArea];
            WriteMean(foreground, samples, {&block[kInk], &block[kInkEdge], &area[kInk], &area[kInkEdge]},
                      darkest);
            WriteMean(background, samples,
                      {&block[kPaper], &block[kPaperEdge], &area[kPaper], &area[kPaperEdge]}, brightest);
        }
    }
    return info;
}

} // namespace TIFF
