#include "mrc/segmentation.h"

#include "mrc/analysis/luma.h"

#include <algorithm>
#include <array>
#include <utility>

namespace TIFF {
namespace {

constexpr std::uint32_t kBlocksOfArea = 16; // each way
constexpr std::uint32_t kLeastBlockSize = 4;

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
};

// The pixels of a block, by what they are.
enum Kind { kInk, kInkEdge, kPaperEdge, kPaper };
using CBlockSums = std::array<CSum, 4>;

// The colours of a layer, block by block, as far as they are known.
class CBlockColors {
public:
    CBlockColors(std::size_t width, std::size_t height, std::size_t samples)
        : m_width(width), m_height(height), m_samples(samples), m_colors(width * height * samples),
          m_knowledge(width * height) {}

    // Edges are mixed with what is behind them, and count only where there is nothing better.
    void Set(std::size_t block, const CSum& core, const CSum& edge) {
        const CSum& sum = core.count > 0 ? core : edge;
        if (sum.count == 0) return;
        m_knowledge[block] = core.count > 0 ? kCore : kEdge;
        for (std::size_t i = 0; i < m_samples; ++i)
            m_colors[block * m_samples + i] = static_cast<unsigned char>(sum.colors[i] / sum.count);
    }

    // What lies next to a core has its colour.
    void GrowCores() {
        const CBlockColors old = *this;
        for (std::size_t y = 0; y < m_height; ++y)
            for (std::size_t x = 0; x < m_width; ++x)
                if (old.m_knowledge[y * m_width + x] != kCore)
                    Set(y * m_width + x,
                        old.AddUp(std::max<std::size_t>(x, 1) - 1, std::max<std::size_t>(y, 1) - 1, x + 2,
                                  y + 2, kCore),
                        {});
    }

    // Unknown blocks take on the mean around them: that of the smallest square where a colour is known.
    std::vector<unsigned char> Complete(const std::array<unsigned char, 3>& substitute) && {
        if (std::ranges::find(m_knowledge, kNothing) == m_knowledge.end()) return std::move(m_colors);
        if (m_knowledge.size() == 1)
            return {substitute.begin(), substitute.begin() + static_cast<std::ptrdiff_t>(m_samples)};
        CBlockColors squares((m_width + 1) / 2, (m_height + 1) / 2, m_samples);
        for (std::size_t y = 0; y < squares.m_height; ++y)
            for (std::size_t x = 0; x < squares.m_width; ++x)
                squares.Set(y * squares.m_width + x, AddUp(2 * x, 2 * y, 2 * x + 2, 2 * y + 2, kEdge), {});
        const std::size_t width = squares.m_width;
        const std::vector<unsigned char> around = std::move(squares).Complete(substitute);
        for (std::size_t block = 0; block < m_knowledge.size(); ++block) {
            const std::size_t square = block / m_width / 2 * width + block % m_width / 2;
            if (m_knowledge[block] == kNothing)
                std::copy_n(&around[square * m_samples], m_samples, &m_colors[block * m_samples]);
        }
        return std::move(m_colors);
    }

private:
    enum Knowledge : std::uint8_t { kNothing, kEdge, kCore };

    // The blocks of a rectangle of which enough is known.
    [[nodiscard]] CSum AddUp(std::size_t left, std::size_t top, std::size_t right, std::size_t bottom,
                             Knowledge least) const {
        CSum sum;
        for (std::size_t y = top; y < std::min(bottom, m_height); ++y)
            for (std::size_t x = left; x < std::min(right, m_width); ++x) {
                const std::size_t block = y * m_width + x;
                if (m_knowledge[block] < least) continue;
                for (std::size_t i = 0; i < m_samples; ++i) sum.colors[i] += m_colors[block * m_samples + i];
                ++sum.count;
            }
        return sum;
    }

    std::size_t m_width, m_height, m_samples;
    std::vector<unsigned char> m_colors;
    std::vector<Knowledge> m_knowledge;
};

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

// One row of blocks. Most are nothing but paper.
template <std::size_t samples>
std::vector<CBlockSums> AddUp(const COCRImage& page, const COCRImage& mask, const CSegmentationInfo& info,
                              std::uint32_t row) {
    std::vector<CBlockSums> blocks(info.GetBlocksPerRow());
    const std::uint32_t top = row * info.blockSize, bottom = std::min(top + info.blockSize, page.height);
    for (std::uint32_t y = top; y < bottom; ++y) {
        const unsigned char* const pixels = page.GetRow(y);
        const unsigned char* const isLight = mask.GetRow(y);
        const unsigned char* const ink = info.foreground.pixels.GetRow(y);
        const unsigned char* const paper = info.background.pixels.GetRow(y);
        CBlockSums* block = blocks.data();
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
    info.blockSize = std::max(areaSize / kBlocksOfArea, kLeastBlockSize);
    info.foreground.pixels = Erode(Invert(mask));
    info.background.pixels = Erode(Erode(mask));

    const std::size_t samples = info.samplesPerPixel, blocksPerRow = info.GetBlocksPerRow();
    CBlockColors foreground(blocksPerRow, info.GetBlockRows(), samples), background = foreground;
    for (std::uint32_t row = 0; row < info.GetBlockRows(); ++row) {
        const std::vector<CBlockSums> blocks =
            samples == 3 ? AddUp<3>(page, mask, info, row) : AddUp<1>(page, mask, info, row);
        for (std::size_t i = 0; i < blocks.size(); ++i) {
            foreground.Set(row * blocksPerRow + i, blocks[i][kInk], blocks[i][kInkEdge]);
            background.Set(row * blocksPerRow + i, blocks[i][kPaper], blocks[i][kPaperEdge]);
        }
    }
    foreground.GrowCores();
    background.GrowCores();
    const auto [darkest, brightest] = FindRange(page);
    info.foreground.colors = std::move(foreground).Complete(darkest);
    info.background.colors = std::move(background).Complete(brightest);
    return info;
}

} // namespace TIFF
