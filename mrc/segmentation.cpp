#include "mrc/segmentation.h"

#include "mrc/analysis/luma.h"
#include "mrc/selection.h"

#include <algorithm>
#include <array>
#include <utility>

namespace TIFF {
namespace {

using SGeometry = CResampleFilter::SGeometry;

constexpr std::uint32_t kReach = 4; // pixels, hardly more than a stroke

std::int32_t ChooseThreshold(const COCRImage& page) {
    const auto [darkest, brightest] = FindRange(page);
    std::array<unsigned char, 3> middle{};
    for (std::size_t i = 0; i < middle.size(); ++i)
        middle[i] = static_cast<unsigned char>((darkest[i] + brightest[i]) / 2);
    const int brightness = page.bitsPerPixel == 24 ? ComputeLuma(middle[0], middle[1], middle[2]) : middle[0];
    return brightness * 6 / 5;
}

struct CSum {
    std::array<double, 3> colors{}; // whole numbers, which divide faster so
    double count = 0;
};

// The pixels of a cell, by what they are.
enum Kind { kInk, kInkEdge, kPaperEdge, kPaper };
using CCellSums = std::array<CSum, 4>;

// The colours of a layer, cell by cell, as far as they are known.
class CCellColors {
public:
    CCellColors(std::size_t width, std::size_t height, std::size_t samples)
        : m_width(width), m_height(height), m_samples(samples), m_colors(width * height * samples),
          m_knowledge(width * height) {}

    // Edges are mixed with what is behind them, and count only where there is nothing better.
    void Set(std::size_t cell, const CSum& core, const CSum& edge) {
        if (core.count > 0)
            Store(cell, core, kCore);
        else if (edge.count > 0)
            Store(cell, edge, kEdge);
    }

    // Edges get the mean around them, up to so many cells away.
    void BlurEdges(std::size_t reach) {
        const CCellColors old = *this;
        for (std::size_t cell = 0; cell < m_knowledge.size(); ++cell)
            if (m_knowledge[cell] == kEdge)
                Store(cell, old.AddUpAround(cell % m_width, cell / m_width, reach, kEdge), kEdge);
    }

    void ReplaceEdges(const auto& find) {
        for (std::size_t cell = 0; cell < m_knowledge.size(); ++cell)
            if (m_knowledge[cell] == kEdge) Store(cell, find(cell % m_width, cell / m_width), kEdge);
    }

    // What lies near a core has its colour.
    void SpreadCores(std::size_t reach) {
        for (std::size_t y = 0; y < m_height; ++y) {
            const std::vector<Knowledge> best = FindBest(y, reach);
            for (std::size_t x = 0; x < m_width; ++x)
                if (best[x] == kCore && m_knowledge[y * m_width + x] != kCore)
                    Store(y * m_width + x, AddUpAround(x, y, reach, kCore), kNearCore);
        }
    }

    // What a page has for a layer of which it shows nothing.
    using CSubstitute = decltype(&CColorRange::darkest);

    // Unknown cells take on the mean around them: that of the smallest square where a colour is known.
    std::vector<unsigned char> Complete(const COCRImage& page, CSubstitute substitute) && {
        if (std::ranges::find(m_knowledge, kNothing) == m_knowledge.end()) return std::move(m_colors);
        if (m_knowledge.size() == 1) {
            const CColorRange range = FindRange(page);
            std::copy_n((range.*substitute).begin(), m_samples, m_colors.begin());
            return std::move(m_colors);
        }
        CCellColors squares((m_width + 1) / 2, (m_height + 1) / 2, m_samples);
        for (std::size_t y = 0; y < squares.m_height; ++y)
            for (std::size_t x = 0; x < squares.m_width; ++x)
                squares.Set(y * squares.m_width + x, AddUp(2 * x, 2 * y, 2 * x + 2, 2 * y + 2, kEdge), {});
        const std::size_t width = squares.m_width;
        const std::vector<unsigned char> around = std::move(squares).Complete(page, substitute);
        for (std::size_t cell = 0; cell < m_knowledge.size(); ++cell) {
            const std::size_t square = cell / m_width / 2 * width + cell % m_width / 2;
            if (m_knowledge[cell] == kNothing)
                std::copy_n(&around[square * m_samples], m_samples, &m_colors[cell * m_samples]);
        }
        return std::move(m_colors);
    }

private:
    enum Knowledge : std::uint8_t { kNothing, kEdge, kNearCore, kCore };

    void Store(std::size_t cell, const CSum& sum, Knowledge knowledge) {
        m_knowledge[cell] = knowledge;
        for (std::size_t i = 0; i < m_samples; ++i)
            m_colors[cell * m_samples + i] = static_cast<unsigned char>(sum.colors[i] / sum.count);
    }

    // The best that is known near each cell of a row. Most of a layer's cells are far from any core.
    [[nodiscard]] std::vector<Knowledge> FindBest(std::size_t y, std::size_t reach) const {
        const auto improve = [](Knowledge* to, const Knowledge* from, std::size_t count) {
            for (std::size_t i = 0; i < count; ++i) to[i] = from[i] > to[i] ? from[i] : to[i];
        };
        std::vector<Knowledge> column(m_width);
        for (std::size_t row = std::max(y, reach) - reach; row < std::min(y + reach + 1, m_height); ++row)
            improve(column.data(), &m_knowledge[row * m_width], m_width);
        std::vector<Knowledge> best = column;
        for (std::size_t i = 1; i <= std::min(reach, m_width - 1); ++i) {
            improve(&best[i], column.data(), m_width - i);
            improve(best.data(), &column[i], m_width - i);
        }
        return best;
    }
    // The cells of a rectangle of which enough is known.
    [[nodiscard]] CSum AddUp(std::size_t left, std::size_t top, std::size_t right, std::size_t bottom,
                             Knowledge least) const {
        CSum sum;
        for (std::size_t y = top; y < std::min(bottom, m_height); ++y)
            for (std::size_t x = left; x < std::min(right, m_width); ++x) {
                const std::size_t cell = y * m_width + x;
                if (m_knowledge[cell] < least) continue;
                for (std::size_t i = 0; i < m_samples; ++i) sum.colors[i] += m_colors[cell * m_samples + i];
                ++sum.count;
            }
        return sum;
    }

    [[nodiscard]] CSum AddUpAround(std::size_t x, std::size_t y, std::size_t reach, Knowledge least) const {
        return AddUp(std::max(x, reach) - reach, std::max(y, reach) - reach, x + reach + 1, y + reach + 1,
                     least);
    }

    std::size_t m_width, m_height, m_samples;
    std::vector<unsigned char> m_colors;
    std::vector<Knowledge> m_knowledge;
};

// Leaves the bits whose neighbours are all set. Beyond the edges everything counts as set.
COCRImage Erode(COCRImage bits) {
    const std::size_t size = bits.GetRowSize();
    const unsigned padding = 0xFF >> ((bits.width - 1) % 8 + 1);
    std::vector<unsigned char> old(size + 2, 0xFF); // a row, with a byte on each side
    for (std::size_t y = 0; y < bits.height; ++y) {
        unsigned char* const row = bits.GetRow(y);
        row[size - 1] |= static_cast<unsigned char>(padding);
        std::copy_n(row, size, old.begin() + 1);
        for (std::size_t x = 0; x < size; ++x) {
            const unsigned before = old[x], byte = old[x + 1], after = old[x + 2];
            row[x] = static_cast<unsigned char>(byte & (byte >> 1 | before << 7) & (byte << 1 | after >> 7));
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

// Adds up the pixels of one kind in each column, eight at a time.
template <std::size_t samples>
class CColumnSums {
public:
    static constexpr std::uint32_t kMostRows = 255; // whose sums and counts fit

    explicit CColumnSums(std::size_t bytes) : m_colors(bytes * 8 * samples), m_counts(bytes * 8) {}

    // Those whose bits are set.
    void Add(const unsigned char* pixels, std::size_t byte, unsigned bits) {
        std::uint16_t* const colors = &m_colors[byte * 8 * samples];
        for (std::size_t i = 0; i < 8 * samples; ++i)
            colors[i] = static_cast<std::uint16_t>(colors[i] + (pixels[i] & kWideBits<samples>[bits][i]));
        std::uint8_t* const counts = &m_counts[byte * 8];
        for (std::size_t i = 0; i < 8; ++i)
            counts[i] = static_cast<std::uint8_t>(counts[i] - kWideBits<1>[bits][i]); // these are 0 or -1
        m_isEmpty = false;
    }
    // Moves what was added to the cells between the given columns.
    void MoveTo(std::vector<CCellSums>& cells, Kind kind, const std::vector<std::uint32_t>& columns) {
        if (std::exchange(m_isEmpty, true)) return;
        for (std::size_t cell = 0, x = 0; cell < cells.size(); ++cell) {
            std::array<std::uint32_t, samples + 1> sums{};
            for (; x < columns[cell + 1]; ++x) {
                for (std::size_t i = 0; i < samples; ++i) sums[i] += m_colors[x * samples + i];
                sums[samples] += m_counts[x];
            }
            CSum& sum = cells[cell][kind];
            for (std::size_t i = 0; i < samples; ++i) sum.colors[i] += sums[i];
            sum.count += sums[samples];
        }
        std::ranges::fill(m_colors, 0);
        std::ranges::fill(m_counts, 0);
    }

private:
    std::vector<std::uint16_t> m_colors;
    std::vector<std::uint8_t> m_counts;
    bool m_isEmpty = true;
};

// What the cells of a page consist of, row by row.
template <std::size_t samples>
class CCellReader {
public:
    CCellReader(const COCRImage& page, const COCRImage& mask, const SGeometry& geometry)
        : m_page(page), m_isLight(mask), m_ink(Erode(Invert(mask))), m_paper(Erode(Erode(mask))),
          m_geometry(geometry), m_kinds(4, CColumnSums<samples>(mask.GetRowSize())) {
        for (std::uint32_t x = 0; x <= geometry.width; ++x) m_columns.push_back(geometry.GetColumn(x));
    }

    [[nodiscard]] std::vector<CCellSums> Read(std::uint32_t row) {
        std::vector<CCellSums> cells(m_geometry.width);
        const std::uint32_t bottom = m_geometry.GetRow(row + 1);
        for (std::uint32_t y = m_geometry.GetRow(row); y < bottom;) {
            for (const std::uint32_t end = std::min(bottom, y + CColumnSums<samples>::kMostRows); y < end;
                 ++y)
                AddRow(y);
            for (const Kind kind : {kInk, kInkEdge, kPaperEdge, kPaper})
                m_kinds[kind].MoveTo(cells, kind, m_columns);
        }
        return cells;
    }

    // The darkest pixel of ink in a cell or next to it.
    [[nodiscard]] CSum FindDarkest(std::size_t column, std::uint32_t row) const {
        CSum darkest;
        const std::uint32_t left = std::max(m_columns[column], 1u) - 1;
        const std::uint32_t right = std::min(m_columns[column + 1] + 1, m_page.width);
        const std::uint32_t top = std::max(m_geometry.GetRow(row), 1u) - 1;
        const std::uint32_t bottom = std::min(m_geometry.GetRow(row + 1) + 1, m_page.height);
        for (std::uint32_t y = top; y < bottom; ++y)
            for (std::uint32_t x = left; x < right; ++x) {
                if ((m_isLight.GetRow(y)[x / 8] >> (7 - x % 8) & 1) != 0) continue;
                CSum pixel{{}, 1};
                std::copy_n(m_page.GetRow(y) + x * samples, samples, pixel.colors.begin());
                const auto getBrightness = [](const CSum& sum) {
                    return sum.colors[0] + sum.colors[1] + sum.colors[2];
                };
                if (darkest.count == 0 || getBrightness(pixel) < getBrightness(darkest)) darkest = pixel;
            }
        return darkest;
    }

private:
    void AddRow(std::uint32_t y) {
        const std::size_t size = m_isLight.GetRowSize();
        const unsigned char* const pixels = m_page.GetRow(y);
        std::array<unsigned char, 8 * samples> last{}; // with what the row lacks to eight pixels
        for (std::size_t i = 0; i + 1 < size; ++i) AddPixels(pixels + i * last.size(), y, i, 0xFF);
        std::copy(pixels + (size - 1) * last.size(), pixels + m_page.GetRowSize(), last.begin());
        AddPixels(last.data(), y, size - 1, 0xFF00 >> ((m_page.width - 1) % 8 + 1) & 0xFF);
    }
    // Most bytes are nothing but paper.
    void AddPixels(const unsigned char* pixels, std::uint32_t y, std::size_t byte, unsigned all) {
        const unsigned paper = m_paper.GetRow(y)[byte] & all;
        if (paper == all) return m_kinds[kPaper].Add(pixels, byte, all);
        const unsigned ink = m_ink.GetRow(y)[byte] & all;
        const unsigned edge = all & ~(ink | paper), isLight = m_isLight.GetRow(y)[byte];
        const std::array<unsigned, 4> bits{ink, edge & ~isLight, edge & isLight, paper};
        for (std::size_t kind = 0; kind < bits.size(); ++kind)
            if (bits[kind] != 0) m_kinds[kind].Add(pixels, byte, bits[kind]);
    }

    const COCRImage& m_page;
    const COCRImage& m_isLight;
    COCRImage m_ink, m_paper; // without their edges
    const SGeometry& m_geometry;
    std::vector<CColumnSums<samples>> m_kinds;
    std::vector<std::uint32_t> m_columns; // where the cells begin
};

template <std::size_t samples>
CColorLayers Split(const COCRImage& page, const COCRImage& mask, const SGeometry& geometry) {
    CCellColors foreground(geometry.width, geometry.height, samples), background = foreground;
    CCellReader<samples> reader(page, mask, geometry);
    for (std::uint32_t row = 0; row < geometry.height; ++row) {
        const std::vector<CCellSums> cells = reader.Read(row);
        for (std::size_t i = 0; i < cells.size(); ++i) {
            foreground.Set(row * cells.size() + i, cells[i][kInk], cells[i][kInkEdge]);
            background.Set(row * cells.size() + i, cells[i][kPaper], cells[i][kPaperEdge]);
        }
    }
    const std::uint32_t reach = std::max(kReach * 16 / geometry.sixteenths, 1u);
    foreground.SpreadCores(reach);
    // Thin strokes are all edge, and as black as thick ones where they are darkest.
    foreground.ReplaceEdges(
        [&](std::size_t x, std::size_t y) { return reader.FindDarkest(x, static_cast<std::uint32_t>(y)); });
    if (reach > 1) background.BlurEdges(reach - 1);
    background.SpreadCores(reach);
    CColorLayers layers;
    for (COCRImage* const layer : {&layers.foreground, &layers.background}) {
        layer->width = geometry.width;
        layer->height = geometry.height;
        layer->bitsPerPixel = page.bitsPerPixel;
    }
    layers.foreground.pixels = std::move(foreground).Complete(page, &CColorRange::darkest);
    layers.background.pixels = std::move(background).Complete(page, &CColorRange::brightest);
    return layers;
}

} // namespace

COCRImage CreateMask(const COCRImage& page, std::int32_t threshold) {
    if (threshold < 0) threshold = ChooseThreshold(page);
    return Binarize(page, threshold - 1);
}

CColorLayers SplitColors(const COCRImage& page, const COCRImage& mask, const SGeometry& geometry) {
    return page.bitsPerPixel == 24 ? Split<3>(page, mask, geometry) : Split<1>(page, mask, geometry);
}

} // namespace TIFF
