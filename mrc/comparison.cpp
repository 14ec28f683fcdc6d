#include "mrc/comparison.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/pictureregions.h"
#include "mrc/selection.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace TIFF {
namespace {

constexpr int kTolerance = 48;     // between a drawn sample and those around it on the page
constexpr int kLostTolerance = 72; // between one of the page and those drawn around it
constexpr std::uint32_t kTileSize = 64;
// Pixels of a tile. Next to a damaged one, a few are enough.
constexpr int kMostChanged = kTileSize * kTileSize / 32, kMostChangedBeside = kTileSize * kTileSize / 400;
constexpr double kMostDamage = 1.0 / 3; // of the page

// Rows of a layer at the width of the page.
template <std::size_t samples>
class CLayerRows {
public:
    CLayerRows(const COCRImage& layer, const COCRImage& page)
        : m_layer(layer), m_page(page), m_row(page.GetRowSize()) {
        for (std::uint64_t x = 0; x < page.width; ++x)
            m_positions.push_back(static_cast<std::uint32_t>(x * layer.width / page.width * samples));
    }

    const unsigned char* Read(std::uint32_t y) {
        const auto row = static_cast<std::int64_t>(std::uint64_t{y} * m_layer.height / m_page.height);
        if (row == m_number) return m_row.data();
        m_number = row;
        const unsigned char* const from = m_layer.GetRow(static_cast<std::size_t>(row));
        unsigned char* to = m_row.data();
        for (const std::uint32_t position : m_positions) {
            std::memcpy(to, from + position, samples); // copy_n would call a function for it
            to += samples;
        }
        return m_row.data();
    }

private:
    const COCRImage& m_layer;
    const COCRImage& m_page;
    std::vector<unsigned char> m_row;
    std::vector<std::uint32_t> m_positions; // in the layer's row, of each pixel
    std::int64_t m_number = -1;
};

// By value, so that loops become vector code.
unsigned char GetLower(unsigned char a, unsigned char b) {
    return a < b ? a : b;
}
unsigned char GetHigher(unsigned char a, unsigned char b) {
    return a > b ? a : b;
}

bool AreAlike(const unsigned char* a, const unsigned char* b, std::size_t count) {
    unsigned char largest = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const unsigned char first = a[i], second = b[i];
        const auto difference = static_cast<unsigned char>(first > second ? first - second : second - first);
        largest = difference > largest ? difference : largest;
    }
    return largest <= kTolerance;
}

// What stands on a page at and next to the pixels of one row of a tile.
template <std::size_t samples>
class CSurroundings {
public:
    CSurroundings(const COCRImage& page, std::uint32_t left, std::uint32_t right, std::uint32_t y) {
        std::array<unsigned char, (kTileSize + 2) * samples> darkest, lightest{}; // a pixel more on each side
        darkest.fill(255);
        const std::size_t first = left > 0 ? 0 : samples;
        const std::size_t last = (std::min(right + 1, page.width) - left + 1) * samples;
        for (std::uint32_t row = y > 0 ? y - 1 : 0; row < std::min(y + 2, page.height); ++row) {
            const unsigned char* from = page.GetRow(row) + left * samples + first - samples;
            for (std::size_t i = first; i < last; ++i, ++from) {
                darkest[i] = GetLower(darkest[i], *from);
                lightest[i] = GetHigher(lightest[i], *from);
            }
        }
        for (std::size_t i = 0; i < m_darkest.size(); ++i) {
            m_darkest[i] = GetLower(GetLower(darkest[i], darkest[i + samples]), darkest[i + 2 * samples]);
            m_lightest[i] =
                GetHigher(GetHigher(lightest[i], lightest[i + samples]), lightest[i + 2 * samples]);
        }
    }
    // How far a sample is from everything around it.
    [[nodiscard]] unsigned char GetDistance(unsigned char sample, std::size_t i) const {
        return static_cast<unsigned char>((GetHigher(m_darkest[i], sample) - sample) +
                                          (GetHigher(m_lightest[i], sample) - m_lightest[i]));
    }

private:
    std::array<unsigned char, kTileSize * samples> m_darkest, m_lightest;
};

// Pixels that come near nothing around them on the other page.
template <std::size_t samples>
int CountStrange(const unsigned char* before, const unsigned char* after, const CSurroundings<samples>& page,
                 const CSurroundings<samples>& drawn, std::size_t width) {
    std::array<unsigned char, kTileSize * samples> strange{};
    for (std::size_t i = 0; i < width * samples; ++i)
        strange[i] = static_cast<unsigned char>((page.GetDistance(after[i], i) > kTolerance) |
                                                (drawn.GetDistance(before[i], i) > kLostTolerance));
    int count = 0;
    for (std::size_t i = 0; i < strange.size(); i += samples)
        count += std::any_of(&strange[i], &strange[i] + samples, [](unsigned char is) { return is != 0; });
    return count;
}

// What readers will see, a few rows at a time.
template <std::size_t samples>
class CDrawnPage {
public:
    CDrawnPage(const COCRImage& page, const CPageLayers& layers)
        : m_page(page), m_layers(layers), m_foreground(layers.foreground, page),
          m_background(layers.background, page) {}

    // Those from `top` up to `bottom`.
    [[nodiscard]] COCRImage Draw(std::uint32_t top, std::uint32_t bottom) {
        COCRImage drawn(m_page.width, bottom - top, m_page.bitsPerPixel);
        for (std::uint32_t y = top; y < bottom; ++y) {
            unsigned char* const row = drawn.GetRow(y - top);
            SelectPixels<samples>(row, m_layers.mask.GetRow(y), m_foreground.Read(y), m_background.Read(y),
                                  m_page.width);
            for (const auto& [place, pixels] : m_layers.pictures)
                if (std::cmp_greater_equal(y, place.top) && std::cmp_less(y, place.bottom))
                    std::copy_n(m_page.GetRow(y) + static_cast<std::size_t>(place.left) * samples,
                                pixels.GetRowSize(), row + static_cast<std::size_t>(place.left) * samples);
        }
        return drawn;
    }

private:
    const COCRImage& m_page;
    const CPageLayers& m_layers;
    CLayerRows<samples> m_foreground, m_background;
};

// How many pixels have changed in each tile, up to 255. The edges of letters may move a little: what stands
// next to a pixel is no difference. But thin strokes, which have paper next to every pixel, mustn't vanish.
template <std::size_t samples>
CByteImage CountChanges(const COCRImage& page, const CPageLayers& layers) {
    CByteImage changes(static_cast<int>((page.width + kTileSize - 1) / kTileSize),
                       static_cast<int>((page.height + kTileSize - 1) / kTileSize));
    CDrawnPage<samples> drawnPage(page, layers);
    for (std::uint32_t top = 0; top < page.height; top += kTileSize) {
        const std::uint32_t bottom = std::min(top + kTileSize, page.height);
        const std::uint32_t first = top > 0 ? top - 1 : 0; // with the rows around them
        const COCRImage drawn = drawnPage.Draw(first, std::min(bottom + 1, page.height));
        for (std::uint32_t y = top; y < bottom; ++y)
            for (std::uint32_t left = 0; left < page.width; left += kTileSize) {
                const std::uint32_t right = std::min(left + kTileSize, page.width);
                const unsigned char* before = page.GetRow(y) + left * samples;
                const unsigned char* after = drawn.GetRow(y - first) + left * samples;
                if (AreAlike(before, after, (right - left) * samples)) continue;
                std::uint8_t& count =
                    changes.At(static_cast<int>(left / kTileSize), static_cast<int>(top / kTileSize));
                const int strange = CountStrange<samples>(before, after, {page, left, right, y},
                                                          {drawn, left, right, y - first}, right - left);
                count = static_cast<std::uint8_t>(std::min(count + strange, 255));
            }
    }
    return changes;
}

// Damaged tiles, and those around them as far as the damage reaches.
CByteImage MarkDamage(const CByteImage& changes) {
    CByteImage damage(changes.GetWidth(), changes.GetHeight());
    std::vector<std::pair<int, int>> open;
    const auto mark = [&](int x, int y, int most) {
        if (changes.At(x, y) <= most || std::exchange(damage.At(x, y), 1)) return;
        open.emplace_back(x, y);
    };
    for (int y = 0; y < damage.GetHeight(); ++y)
        for (int x = 0; x < damage.GetWidth(); ++x) mark(x, y, kMostChanged);
    while (!open.empty()) {
        const auto [x, y] = open.back();
        open.pop_back();
        for (int nextY = std::max(y - 1, 0); nextY < std::min(y + 2, damage.GetHeight()); ++nextY)
            for (int nextX = std::max(x - 1, 0); nextX < std::min(x + 2, damage.GetWidth()); ++nextX)
                mark(nextX, nextY, kMostChangedBeside);
    }
    return damage;
}

} // namespace

std::vector<CRegion> FindDamage(const COCRImage& page, const CPageLayers& layers) {
    const auto width = static_cast<std::int32_t>(page.width), height = static_cast<std::int32_t>(page.height);
    std::vector<CRegion> regions = ExtractRegions(
        MarkDamage(page.bitsPerPixel == 24 ? CountChanges<3>(page, layers) : CountChanges<1>(page, layers)));
    double area = 0;
    for (CRegion& region : regions) {
        const auto size = static_cast<std::int32_t>(kTileSize);
        region = {region.left * size, region.top * size, std::min(region.right * size, width),
                  std::min(region.bottom * size, height)};
        area += double{1} * region.GetWidth() * region.GetHeight();
    }
    if (area > kMostDamage * width * height) return {{0, 0, width, height}};
    return regions;
}

} // namespace TIFF
