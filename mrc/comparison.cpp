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

// Levels by which a drawn sample may differ from all those around it on the page. A higher one lets wrong
// colours pass; a lower one makes pictures of sound text, whose ink is evened out.
constexpr int kTolerance = 48;
// The same for a sample of the page and those drawn around it. A higher one lets dark details vanish; a lower
// one finds damage in the blurred edges of all letters. What is paler is the matter of CStrokes.
constexpr int kLostTolerance = 72;
// Pixels over which coarse layers mix the colours on both sides of an edge. With fewer, every tinted field is
// damage; more excuse wrong colours in fine drawings.
constexpr std::uint32_t kBlur = 4;
// Pixels around each that may look like it instead. With fewer, letters that a mask makes a little bolder are
// damage; with more, neighbours excuse the loss of thin strokes.
constexpr std::uint32_t kReach = 2;
// Pixels each way of the tiles in which changes are counted, and of which damaged places are made. Larger
// ones cost bytes; smaller ones make many small pictures. It is a multiple of 64.
constexpr std::uint32_t kTileSize = 64;
// Pixels that may change in a sound tile, and in one next to damage. Higher ones let spoilt drawings pass or
// cut them in two; lower ones make pictures of specks, and let them spread over text.
constexpr int kMostChanged = kTileSize * kTileSize / 32, kMostChangedBeside = kTileSize * kTileSize / 400;

std::size_t CountTiles(std::uint32_t pixels) {
    return (std::size_t{pixels} + kTileSize - 1) / kTileSize;
}

// Rows of a layer at the width of the page, in whole tiles.
template <std::size_t samples>
class CLayerRows {
public:
    CLayerRows(const COCRImage& layer, const COCRImage& page)
        : m_layer(layer), m_pageHeight(page.height), m_source(layer.GetRowSize() + kSpare),
          m_positions(CountTiles(page.width) * kTileSize), m_row(m_positions.size() * samples + kSpare) {
        for (std::uint64_t x = 0; x < page.width; ++x)
            m_positions[x] = static_cast<std::uint32_t>(x * layer.width / page.width * samples);
    }

    const unsigned char* Read(std::uint32_t y) {
        const auto row = static_cast<std::int64_t>(std::uint64_t{y} * m_layer.height / m_pageHeight);
        if (row == std::exchange(m_number, row)) return m_row.data();
        std::copy_n(m_layer.GetRow(static_cast<std::size_t>(row)), m_layer.GetRowSize(), m_source.data());
        const unsigned char* const from = m_source.data();
        const std::uint32_t* position = m_positions.data();
        unsigned char* to = m_row.data();
        for (std::size_t left = m_positions.size(); left > 0; left -= 8, position += 8, to += 8 * samples)
            for (std::size_t i = 0; i < 8; ++i) // the compiler unrolls this
                std::memcpy(to + i * samples, from + position[i], samples + kSpare);
        return m_row.data();
    }

private:
    // Four bytes are copied faster than three. The next pixel takes the place of the last one.
    static constexpr std::size_t kSpare = samples == 3 ? 1 : 0;

    const COCRImage& m_layer;
    std::uint32_t m_pageHeight;
    std::vector<unsigned char> m_source;
    std::vector<std::uint32_t> m_positions; // in the layer's row, of each pixel
    std::vector<unsigned char> m_row;
    std::int64_t m_number = -1;
};

// What readers will see.
template <std::size_t samples>
class CDrawnPage {
public:
    CDrawnPage(const COCRImage& page, const CPageLayers& layers)
        : m_page(page), m_layers(layers), m_foreground(layers.foreground, page),
          m_background(layers.background, page), m_mask(CountTiles(page.width) * kTileSize / 8) {}

    // A row, in whole tiles.
    void Draw(std::uint32_t y, unsigned char* row) {
        std::copy_n(m_layers.mask.GetRow(y), m_layers.mask.GetRowSize(), m_mask.data());
        SelectPixels<samples>(row, m_mask, m_foreground.Read(y), m_background.Read(y));
        for (const CRegion& place : m_layers.pictures)
            if (std::cmp_greater_equal(y, place.top) && std::cmp_less(y, place.bottom))
                std::copy_n(m_page.GetRow(y) + static_cast<std::size_t>(place.left) * samples,
                            static_cast<std::size_t>(place.GetWidth()) * samples,
                            row + static_cast<std::size_t>(place.left) * samples);
    }

private:
    const COCRImage& m_page;
    const CPageLayers& m_layers;
    CLayerRows<samples> m_foreground, m_background;
    std::vector<unsigned char> m_mask; // a row of it
};

// Some rows of a page, one below the other. Their first and last pixels stand there more often, so that each
// pixel has others around it, and there is room for whole tiles.
template <std::size_t samples>
class CRows {
public:
    explicit CRows(std::size_t width) : m_size(width * samples) {
        for (std::vector<unsigned char>& row : m_rows)
            row.resize(m_size + (2 * kReach + kTileSize) * samples);
    }
    // Moves on to the next row, which `draw` puts where it is told.
    template <typename Draw>
    void Add(const Draw& draw) {
        std::rotate(m_rows.begin(), m_rows.begin() + 1, m_rows.end());
        unsigned char* const row = m_rows.back().data();
        unsigned char* const first = row + kReach * samples;
        draw(first);
        for (std::size_t i = 0; i < kReach * samples; ++i) {
            row[i] = first[i % samples];
            first[m_size + i] = first[m_size - samples + i % samples];
        }
    }
    // Each begins with the pixels before the first one.
    [[nodiscard]] const auto& Get() const { return m_rows; }
    [[nodiscard]] const unsigned char* GetMiddle() const { return &m_rows[kReach][kReach * samples]; }

private:
    std::size_t m_size;
    std::array<std::vector<unsigned char>, 2 * kReach + 1> m_rows;
};

// By value, so that loops become vector code.
unsigned char GetLower(unsigned char a, unsigned char b) {
    return a < b ? a : b;
}
unsigned char GetHigher(unsigned char a, unsigned char b) {
    return a > b ? a : b;
}
// How far the first is above the second.
unsigned char GetExcess(unsigned char a, unsigned char b) {
    return static_cast<unsigned char>(GetHigher(a, b) - b);
}

// One row of a tile.
template <std::size_t samples>
bool AreAlike(const unsigned char* a, const unsigned char* b) {
    unsigned char largest = 0;
    for (std::size_t i = 0; i < kTileSize * samples; ++i)
        largest = GetHigher(largest, GetExcess(a[i], b[i]) | GetExcess(b[i], a[i]));
    return largest <= kTolerance;
}

// What stands on a page at and next to the pixels of one row of a tile.
template <std::size_t samples>
class CSurroundings {
public:
    CSurroundings(const CRows<samples>& page, std::size_t start) {
        std::array<const unsigned char*, 2 * kReach + 1> rows;
        std::ranges::transform(page.Get(), rows.begin(), [&](const auto& row) { return &row[start]; });
        // Column by column, which unlike row by row becomes vector code.
        std::array<unsigned char, (kTileSize + 2 * kReach) * samples> darkest, lightest;
        for (std::size_t i = 0; i < darkest.size(); ++i) {
            unsigned char lowest = 255, highest = 0;
            for (const unsigned char* const row : rows) {
                lowest = GetLower(lowest, row[i]);
                highest = GetHigher(highest, row[i]);
            }
            darkest[i] = lowest;
            lightest[i] = highest;
        }
        m_darkest.fill(255);
        for (std::size_t step = 0; step <= 2 * kReach * samples; step += samples)
            for (std::size_t i = 0; i < m_darkest.size(); ++i) {
                m_darkest[i] = GetLower(m_darkest[i], darkest[i + step]);
                m_lightest[i] = GetHigher(m_lightest[i], lightest[i + step]);
            }
    }
    // How far a sample is from everything around it.
    [[nodiscard]] unsigned char GetDistance(unsigned char sample, std::size_t i) const {
        return GetExcess(m_darkest[i], sample) | GetExcess(sample, m_lightest[i]);
    }

private:
    std::array<unsigned char, kTileSize * samples> m_darkest, m_lightest{};
};

// Whether a pixel's colour lies between those that the page has as near as coarse layers mix them.
template <std::size_t samples>
bool IsMixed(const COCRImage& page, std::uint32_t x, std::uint32_t y, const unsigned char* color) {
    std::array<unsigned char, samples> darkest, lightest{};
    darkest.fill(255);
    const std::uint32_t left = std::max(x, kBlur) - kBlur, right = std::min(x + kBlur + 1, page.width);
    for (std::uint32_t row = std::max(y, kBlur) - kBlur; row < std::min(y + kBlur + 1, page.height); ++row) {
        const unsigned char* const pixels = page.GetRow(row);
        for (std::size_t i = left * samples; i < right * samples; i += samples)
            for (std::size_t k = 0; k < samples; ++k) {
                darkest[k] = GetLower(darkest[k], pixels[i + k]);
                lightest[k] = GetHigher(lightest[k], pixels[i + k]);
            }
    }
    for (std::size_t k = 0; k < samples; ++k)
        if ((GetExcess(darkest[k], color[k]) | GetExcess(color[k], lightest[k])) > kTolerance) return false;
    return true;
}

// Pixels of a tile's row that come near nothing around them on the other page.
template <std::size_t samples>
int CountStrange(const COCRImage& page, std::uint32_t y, const CRows<samples>& rows,
                 const CRows<samples>& drawn, std::size_t left, std::size_t width) {
    const std::size_t start = left * samples;
    const unsigned char* const before = rows.GetMiddle() + start;
    const unsigned char* const after = drawn.GetMiddle() + start;
    if (AreAlike<samples>(before, after)) return 0;

    const CSurroundings<samples> aroundBefore(rows, start), aroundAfter(drawn, start);
    std::array<unsigned char, kTileSize * samples> strange, lost;
    unsigned char any = 0;
    for (std::size_t i = 0; i < strange.size(); ++i) {
        strange[i] = GetExcess(aroundBefore.GetDistance(after[i], i), kTolerance);
        lost[i] = GetExcess(aroundAfter.GetDistance(before[i], i), kLostTolerance);
        any |= strange[i] | lost[i];
    }
    if (any == 0) return 0;
    const auto isSet = [](unsigned char is) { return is != 0; };
    int count = 0;
    for (std::size_t x = 0; x < width; ++x) {
        const std::size_t i = x * samples;
        count += std::any_of(&lost[i], &lost[i] + samples, isSet) ||
                 (std::any_of(&strange[i], &strange[i] + samples, isSet) &&
                  !IsMixed<samples>(page, static_cast<std::uint32_t>(left + x), y, &after[i]));
    }
    return count;
}

// How many pixels have changed in each tile; in damaged ones only some of them. The edges of letters may move
// a little: what stands next to a pixel is no difference. But thin strokes, which have paper next to every
// pixel, mustn't vanish.
template <std::size_t samples>
CByteImage CountChanges(const COCRImage& page, const CPageLayers& layers) {
    CByteImage changes(static_cast<int>(CountTiles(page.width)), static_cast<int>(CountTiles(page.height)));
    CDrawnPage<samples> drawnPage(page, layers);
    CRows<samples> before(page.width), after(page.width);
    const auto read = [&](std::uint32_t y) {
        before.Add([&](unsigned char* row) { std::copy_n(page.GetRow(y), page.GetRowSize(), row); });
        after.Add([&](unsigned char* row) { drawnPage.Draw(y, row); });
    };
    for (std::uint32_t i = 0; i <= kReach; ++i)
        read(0); // the first and the last row stand there more often, too
    for (std::uint32_t y = 1; y < kReach; ++y) read(std::min(y, page.height - 1));
    for (std::uint32_t y = 0; y < page.height; ++y) {
        read(std::min(y + kReach, page.height - 1));
        std::size_t left = 0;
        for (std::uint8_t& count : changes.GetRow(static_cast<int>(y / kTileSize))) {
            const std::size_t width = std::min<std::size_t>(kTileSize, page.width - left);
            if (count <= kMostChanged)
                count = static_cast<std::uint8_t>(count +
                                                  CountStrange<samples>(page, y, before, after, left, width));
            left += kTileSize;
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
        VisitNeighbours(damage, x, y, [&](int nextX, int nextY) { mark(nextX, nextY, kMostChangedBeside); });
    }
    return damage;
}

// Both look at the same rows, in one go.
std::vector<CRegion> FindLostWriting(const CStrokes& strokes, const CInk& ink, const COCRImage& page,
                                     CStrokes::Harm harm, const CStrokes::CRowReader& seen) {
    CChangedLetters letters(ink, page);
    std::vector<CRegion> lost = strokes.FindLost(page.width, harm, [&](std::uint32_t y) {
        const unsigned char* const row = seen(y);
        letters.AddRow(row);
        return row;
    });
    const std::vector<CRegion> changed = letters.Find();
    lost.insert(lost.end(), changed.begin(), changed.end());
    MergeRegions(lost);
    return lost;
}

template <std::size_t samples>
std::vector<CRegion> FindLostWriting(const CStrokes& strokes, const CInk& ink, const COCRImage& page,
                                     const CPageLayers& layers) {
    CDrawnPage<samples> drawnPage(page, layers);
    std::vector<unsigned char> row(CountTiles(page.width) * kTileSize * samples);
    return FindLostWriting(strokes, ink, page, CStrokes::Harm::Cutting, [&](std::uint32_t y) {
        drawnPage.Draw(y, row.data());
        return row.data();
    });
}

// Samples, side by side or one below the other, that have all become lighter or all darker.
struct CRun {
    int length = 0; // below 0 for darker ones

    // Whether so many make a blotch.
    bool Add(int change) {
        // Levels by which a sample may change unnoticed, and samples in a row that make a blotch. Higher ones
        // leave blotches; lower ones take lost grain for them, and cost bytes.
        constexpr int tolerance = 5, leastLength = 8;
        const int sign = change > tolerance ? 1 : change < -tolerance ? -1 : 0;
        length = length * sign > 0 ? length + sign : sign;
        return std::abs(length) >= leastLength;
    }
};

} // namespace

bool HasBlotches(const COCRImage& colors, const COCRImage& seen) {
    // One sample in so many may lie in a blotch. A higher number codes plain paper twice and finer than it
    // needs; a lower one leaves tables blotchy.
    constexpr std::size_t share = 200;
    const std::size_t size = colors.GetRowSize(), samples = colors.bitsPerPixel / 8;
    std::size_t blotches = 0;
    std::vector<CRun> columns(size);
    for (std::size_t y = 0; y < colors.height; ++y) {
        std::array<CRun, 3> row;
        for (std::size_t x = 0; x < size; ++x) {
            const int change = seen.GetRow(y)[x] - colors.GetRow(y)[x];
            blotches += row[x % samples].Add(change) ? 1 : 0;
            blotches += columns[x].Add(change) ? 1 : 0;
        }
    }
    return blotches * share > colors.pixels.size();
}

bool HasWrongHues(const COCRImage& colors, const COCRImage& seen) {
    // Levels by which the channels of a pixel may drift apart. A higher one lets blue ink turn gray; a lower
    // one spends bytes on hues that nobody tells apart.
    constexpr int tolerance = 24;
    // One pixel in so many may drift further. A lower number overlooks a signature in another ink; a higher
    // one codes most foregrounds twice.
    constexpr std::size_t share = 100;
    if (colors.bitsPerPixel != 24) return false;
    std::size_t wrong = 0;
    for (std::size_t i = 0; i < colors.pixels.size(); i += 3) {
        const auto getChange = [&](std::size_t channel) {
            return seen.pixels[i + channel] - colors.pixels[i + channel];
        };
        const auto [least, most] = std::minmax({getChange(0), getChange(1), getChange(2)});
        wrong += most - least > tolerance;
    }
    return wrong * 3 * share > colors.pixels.size();
}

double GetShareOfEdges(const COCRImage& background) {
    const std::size_t samples = background.bitsPerPixel / 8;
    std::size_t edges = 0;
    for (std::size_t y = 1; y < background.height; ++y) {
        const unsigned char *const row = background.GetRow(y), *const above = background.GetRow(y - 1);
        for (std::size_t x = samples; x < background.GetRowSize(); x += samples) {
            int step = 0;
            for (std::size_t i = x; i < x + samples; ++i)
                step = std::max({step, std::abs(row[i] - above[i]), std::abs(row[i] - row[i - samples])});
            edges += step > kTolerance;
        }
    }
    return static_cast<double>(edges) / background.width / background.height;
}

std::vector<CRegion> FindDamage(const COCRImage& page, const CPageLayers& layers) {
    std::vector<CRegion> regions = ExtractRegions(
        MarkDamage(page.bitsPerPixel == 24 ? CountChanges<3>(page, layers) : CountChanges<1>(page, layers)));
    for (CRegion& region : regions) region = Enlarge(region, kTileSize, page.width, page.height);
    return regions;
}

std::vector<CRegion> FindLostWriting(const CStrokes& strokes, const CInk& ink, const COCRImage& page,
                                     const CPageLayers& layers) {
    return page.bitsPerPixel == 24 ? FindLostWriting<3>(strokes, ink, page, layers)
                                   : FindLostWriting<1>(strokes, ink, page, layers);
}

std::optional<std::vector<CRegion>> FindLostWriting(const CStrokes& strokes, const CInk& ink,
                                                    const COCRImage& page, CCodedLayer& whole) {
    const BSE::CByteStreamPtr seen = whole.GetSampleStream();
    if (!seen || !seen->Rewind()) return std::nullopt;
    std::vector<unsigned char> row(page.GetRowSize());
    bool isRead = true;
    std::vector<CRegion> lost =
        FindLostWriting(strokes, ink, page, CStrokes::Harm::Fading, [&](std::uint32_t) {
            isRead = isRead && seen->ReadAll(row.data(), row.size()) == row.size();
            return row.data();
        });
    return isRead ? std::optional(std::move(lost)) : std::nullopt;
}

} // namespace TIFF
