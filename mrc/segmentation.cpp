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

// Of each channel by itself.
CRange FindRange(const COCRImage& page) {
    CRange range;
    const std::size_t samples = page.bitsPerPixel / 8;
    for (std::size_t i = 0; i < page.pixels.size(); i += samples)
        for (std::size_t channel = 0; channel < samples; ++channel) {
            const unsigned char value = page.pixels[i + channel];
            range.darkest[channel] = std::min(range.darkest[channel], value);
            range.brightest[channel] = std::max(range.brightest[channel], value);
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
    void Write(unsigned char* to, std::size_t samples, const CColor& substitute) const {
        for (std::size_t i = 0; i < samples; ++i)
            to[i] = count > 0 ? static_cast<unsigned char>(colors[i] / count) : substitute[i];
    }
};

} // namespace

COCRImage CreateMask(const COCRImage& page, std::int32_t threshold) {
    if (threshold < 0) threshold = ChooseThreshold(page);
    COCRImage mask(page.width, page.height, 1);
    mask.resolutionX = page.resolutionX;
    mask.resolutionY = page.resolutionY;
    const std::size_t samples = page.bitsPerPixel / 8;
    for (std::uint32_t y = 0; y < page.height; ++y) {
        const unsigned char* pixel = page.GetRow(y);
        unsigned char* const row = mask.GetRow(y);
        for (std::uint32_t x = 0; x < page.width; ++x, pixel += samples) {
            const int brightness = samples == 3 ? ComputeLuma(pixel[0], pixel[1], pixel[2]) : pixel[0];
            if (brightness >= threshold) row[x / 8] |= static_cast<unsigned char>(0x80 >> x % 8);
        }
    }
    return mask;
}

CSegmentationInfo Segment(const COCRImage& page, COCRImage mask, std::uint32_t blockSize) {
    CSegmentationInfo info;
    info.width = page.width;
    info.height = page.height;
    info.samplesPerPixel = page.bitsPerPixel / 8;
    info.blockSize = blockSize;
    info.mask = std::move(mask);
    const std::size_t samples = info.samplesPerPixel;
    const std::size_t blocksPerRow = info.GetBlocksPerRow();
    info.foreground.resize(blocksPerRow * info.GetBlockRows() * samples);
    info.background.resize(info.foreground.size());

    const auto [darkest, brightest] = FindRange(page);
    std::vector<std::array<CSum, 2>> sums(blocksPerRow); // foreground and background
    for (std::uint32_t y = 0; y < page.height; ++y) {
        const unsigned char* pixel = page.GetRow(y);
        const unsigned char* const bits = info.mask.GetRow(y);
        for (std::uint32_t x = 0, block = 0; x < page.width; ++block)
            for (const std::uint32_t end = std::min(page.width, x + blockSize); x < end;
                 ++x, pixel += samples)
                sums[block][bits[x / 8] >> (7 - x % 8) & 1].Add(pixel, samples);
        if ((y + 1) % blockSize != 0 && y + 1 < page.height) continue;
        const std::size_t row = y / blockSize * blocksPerRow;
        for (std::size_t block = 0; block < blocksPerRow; ++block) {
            const std::size_t position = (row + block) * samples;
            sums[block][0].Write(&info.foreground[position], samples, darkest);
            sums[block][1].Write(&info.background[position], samples, brightest);
        }
        std::ranges::fill(sums, std::array<CSum, 2>{});
    }
    return info;
}

} // namespace TIFF
