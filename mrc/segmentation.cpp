#include "mrc/segmentation.h"

#include "mrc/selection.h"

#include <algorithm>
#include <array>
#include <bit>
#include <deque>
#include <numeric>
#include <utility>

namespace TIFF {
namespace {

using SGeometry = CResampleFilter::SGeometry;

// Pixels over which the colour in the core of a stroke spreads to its edges. With fewer, letters get pale
// rims; more carry one ink into the next.
constexpr std::uint32_t kReach = 4;

// Pixels over which the colour of bare paper spreads to that between small letters, which blur darkens. With
// fewer, a shadow lies behind text; more carry paper into tinted fields. Whatever a layer's resolution, it
// spreads over at least and at most so many cells; larger squares couldn't be added up.
constexpr std::uint32_t kPaperReach = 8, kLeastPaperCells = 2, kMostPaperCells = 5;

// Cells each way, as much as a short word, over which the weight of strokes is balanced. In smaller fields
// the ink wavers from letter to letter; larger ones treat bold and thin print alike.
constexpr std::size_t kFieldSize = 8;
// The share of its contrast by which ink may become paler for that. With more, thin letters fade; with less,
// text looks bolder than on the page.
constexpr double kMostPaling = 0.1;

// For a mask with one threshold for the whole page. Blur makes thin strokes paler than the darkest ink, so it
// lies a fifth above the middle: lower, they break; higher, shaded paper counts as ink.
std::int32_t ChooseThreshold(const COCRImage& page) {
    return ComputeMiddleBrightness(page) * 6 / 5;
}

struct CSum {
    std::array<std::int64_t, 3> colors{};
    std::int64_t count = 0;

    CSum& operator+=(const CSum& other) {
        for (std::size_t i = 0; i < colors.size(); ++i) colors[i] += other.colors[i];
        count += other.count;
        return *this;
    }
};

// Adds up the samples in the square around each cell.
class CSquareSums {
public:
    CSquareSums(std::size_t width, std::size_t samples, std::size_t reach)
        : m_samples(samples), m_reach(reach), m_rows((2 * reach + 1) * width * samples),
          m_columns((width + 2 * reach) * samples), m_sums(width * samples) {}

    // Takes the next row, and returns the sums for the one that is as many rows above as the squares reach.
    const std::vector<std::uint16_t>& Add(const unsigned char* row) {
        const std::size_t size = m_sums.size();
        unsigned char* const oldest = &m_rows[m_next];
        std::uint16_t* const columns = &m_columns[m_reach * m_samples];
        for (std::size_t i = 0; i < size; ++i)
            columns[i] = static_cast<std::uint16_t>(columns[i] + row[i] - oldest[i]);
        std::copy_n(row, size, oldest);
        m_next = (m_next + size) % m_rows.size();

        std::ranges::fill(m_sums, 0);
        for (std::size_t i = 0; i <= 2 * m_reach; ++i)
            for (std::size_t x = 0; x < size; ++x)
                m_sums[x] = static_cast<std::uint16_t>(m_sums[x] + m_columns[i * m_samples + x]);
        return m_sums;
    }

private:
    std::size_t m_samples, m_reach;
    std::vector<unsigned char> m_rows; // that the squares cover
    std::size_t m_next = 0;
    std::vector<std::uint16_t> m_columns, m_sums;
};

// The colours of a layer, cell by cell, as far as they are known.
template <std::size_t samples>
class CCellColors {
public:
    CCellColors(std::size_t width, std::size_t height)
        : m_width(width), m_height(height), m_colors(MakeSamples(width * height * samples)),
          m_knowledge(MakeSamples(width * height)) {}

    void Set(std::size_t cell, const CSum& sum) {
        m_knowledge[cell] = kKnown;
        const double share = 1.0 / static_cast<double>(sum.count);
        for (std::size_t i = 0; i < samples; ++i) // half more, lest a whole mean comes out a little less
            m_colors[cell * samples + i] =
                static_cast<unsigned char>((static_cast<double>(sum.colors[i]) + 0.5) * share);
    }
    // Edges are mixed with what is behind them. Hardly any is so far from a core that its colour matters.
    void SetEdge(std::size_t cell) { m_knowledge[cell] = kEdge; }

    // What lies near a core has its colour.
    void SpreadCores(std::size_t reach) {
        CSquareSums colors(m_width, samples, reach), knowledge(m_width, 1, reach);
        const std::vector<unsigned char> nothing(m_width * samples);
        for (std::size_t y = 0; y < m_height + reach; ++y) {
            const bool isInside = y < m_height;
            const auto& sums = colors.Add(isInside ? &m_colors[y * m_width * samples] : nothing.data());
            const auto& counts = knowledge.Add(isInside ? &m_knowledge[y * m_width] : nothing.data());
            if (y < reach) continue;
            for (std::size_t x = 0, cell = (y - reach) * m_width; x < m_width; ++x, ++cell) {
                CSum sum{{}, counts[x] % kEdge};
                if (sum.count == 0 || m_knowledge[cell] == kKnown) continue;
                std::copy_n(&sums[x * samples], samples, sum.colors.begin());
                Set(cell, sum);
            }
        }
    }

    // Asks for the colours of the edges that no core is near.
    void FindEdges(const auto& find) {
        auto edge = m_knowledge.begin();
        while ((edge = std::find(edge, m_knowledge.end(), kEdge)) != m_knowledge.end()) {
            const std::size_t cell = edge - m_knowledge.begin();
            Set(cell, find(cell % m_width, cell / m_width));
        }
    }

    // What a page has for a layer of which it shows nothing.
    using CSubstitute = decltype(&CColorRange::darkest);

    // Unknown cells take on the mean around them: that of the smallest square where a colour is known.
    std::vector<unsigned char> Complete(const COCRImage& page, CSubstitute substitute) && {
        if (std::ranges::find(m_knowledge, kNothing) == m_knowledge.end()) return std::move(m_colors);
        if (m_knowledge.size() == 1) {
            const CColorRange range = FindRange(page);
            std::copy_n((range.*substitute).begin(), samples, m_colors.begin());
            return std::move(m_colors);
        }
        CCellColors squares((m_width + 1) / 2, (m_height + 1) / 2);
        for (std::size_t y = 0, square = 0; y < m_height; y += 2) {
            const std::vector<std::uint16_t> colors = AddUpPair(m_colors, y);
            const std::vector<std::uint16_t> counts = AddUpPair(m_knowledge, y);
            for (std::size_t x = 0; x < m_width; x += 2, ++square) {
                CSum sum{{}, counts[x] + counts[x + 1]};
                if (sum.count == 0) continue;
                for (std::size_t i = 0; i < samples; ++i)
                    sum.colors[i] = colors[x * samples + i] + colors[(x + 1) * samples + i];
                squares.Set(square, sum);
            }
        }
        const std::size_t width = squares.m_width;
        const std::vector<unsigned char> around = std::move(squares).Complete(page, substitute);
        for (std::size_t y = 0; y < m_height; ++y) {
            const unsigned char* const from = &around[y / 2 * width * samples];
            const unsigned char* const knowledge = &m_knowledge[y * m_width];
            unsigned char* const to = &m_colors[y * m_width * samples];
            for (std::size_t x = 0, end = m_width; x < end; ++x)
                if (knowledge[x] == kNothing) std::copy_n(from + x / 2 * samples, samples, to + x * samples);
        }
        return std::move(m_colors);
    }

private:
    // Like colours these are added up. No square has so many cells that the known ones would make an edge.
    enum : unsigned char { kNothing, kKnown, kEdge = 128 };

    // A row and the next one, with a column of nothing behind the last.
    [[nodiscard]] std::vector<std::uint16_t> AddUpPair(const std::vector<unsigned char>& rows,
                                                       std::size_t y) const {
        const std::size_t size = rows.size() / m_height;
        std::vector<std::uint16_t> sums(size + samples);
        for (std::size_t i = y * size; i < std::min(y + 2, m_height) * size; i += size)
            for (std::size_t x = 0; x < size; ++x)
                sums[x] = static_cast<std::uint16_t>(sums[x] + rows[i + x]);
        return sums;
    }

    std::size_t m_width, m_height;
    std::vector<unsigned char> m_colors; // black where unknown
    std::vector<unsigned char> m_knowledge;
};

using CBits = std::vector<unsigned char>;

// Finds the pixels of one kind, light or dark, that have only their kind around them. Beyond the edges of the
// page there is paper: strokes that end there are blurred as well.
class CCoreFinder {
public:
    CCoreFinder(const COCRImage& mask, bool isLight, std::size_t reach)
        : m_mask(mask), m_inversion(isLight ? 0 : 0xFF), m_beyond(isLight ? 0xFF : 0), m_reach(reach),
          m_row(mask.GetRowSize() + 2, m_beyond), m_cores(mask.GetRowSize()) {}

    // The result is valid until the next call.
    const CBits& Find(std::size_t y) {
        const std::size_t size = m_cores.size();
        const unsigned char padding = 0xFF >> ((m_mask.width - 1) % 8 + 1), inversion = m_inversion;
        unsigned char* const bits = &m_row[1]; // with a byte on each side
        unsigned char* const cores = m_cores.data();
        const bool isOnEdge = y < m_reach || y + m_reach >= m_mask.height;
        std::fill_n(cores, size, isOnEdge ? m_beyond : 0xFF);
        for (std::size_t i = std::max(y, m_reach) - m_reach;
             i < std::min<std::size_t>(y + m_reach + 1, m_mask.height); ++i) {
            const unsigned char* const row = m_mask.GetRow(i);
            for (std::size_t x = 0; x < size; ++x) cores[x] &= row[x] ^ inversion;
        }
        for (std::size_t i = 0; i < m_reach; ++i) {
            std::copy_n(cores, size, bits);
            bits[size - 1] = static_cast<unsigned char>((bits[size - 1] & ~padding) | (m_beyond & padding));
            for (std::size_t x = 0; x < size; ++x) {
                const unsigned before = bits[x - 1], byte = bits[x], after = bits[x + 1];
                cores[x] =
                    static_cast<unsigned char>(byte & (byte >> 1 | before << 7) & (byte << 1 | after >> 7));
            }
        }
        cores[size - 1] &= static_cast<unsigned char>(~padding);
        return m_cores;
    }

private:
    const COCRImage& m_mask;
    unsigned char m_inversion, m_beyond;
    std::size_t m_reach;
    CBits m_row, m_cores;
};

// The columns in which any of several rows has a bit set. They are asked for from left to right.
class CBitColumns {
public:
    explicit CBitColumns(std::size_t bytes) : m_bits(bytes + 1) { m_bits.back() = 0xFF; } // ends a search

    void Add(const unsigned char* row, unsigned char inversion) {
        unsigned char* const bits = m_bits.data();
        for (std::size_t i = 0, size = m_bits.size() - 1; i < size; ++i) bits[i] |= row[i] ^ inversion;
    }
    [[nodiscard]] bool HasAny(std::uint32_t left, std::uint32_t right) {
        if (m_next <= left) m_next = Find(left);
        return m_next < right;
    }

private:
    [[nodiscard]] std::uint32_t Find(std::uint32_t x) const {
        std::uint32_t i = x / 8;
        unsigned byte = m_bits[i] & 0xFF >> x % 8;
        while (byte == 0) byte = m_bits[++i];
        return i * 8 + static_cast<std::uint32_t>(std::countl_zero(static_cast<unsigned char>(byte)));
    }

    CBits m_bits;
    std::uint32_t m_next = 0;
};

constexpr std::uint32_t kMostRows = 255; // whose sums and counts fit

// Counts pixels column by column, eight at a time.
class CColumnCounts {
public:
    explicit CColumnCounts(std::size_t bytes) : m_counts(bytes) {}

    void Clear() { std::ranges::fill(m_counts, 0); }
    // Those whose bits are set in a byte of a mask.
    void Add(std::size_t byte, unsigned bits) {
        m_counts[byte] += std::bit_cast<std::uint64_t>(kWideBits<1>[bits]) & 0x0101010101010101;
    }
    [[nodiscard]] std::int64_t Get(std::uint32_t left, std::uint32_t right) const {
        const auto* const counts = reinterpret_cast<const unsigned char*>(m_counts.data());
        return std::accumulate(counts + left, counts + right, std::int64_t{0});
    }

private:
    std::vector<std::uint64_t> m_counts; // a byte for each column
};

// Adds up pixels in the same way.
template <std::size_t samples>
class CColumnSums {
public:
    explicit CColumnSums(std::size_t bytes) : m_colors(bytes * 8 * samples), m_counts(bytes) {}

    void Clear() {
        std::ranges::fill(m_colors, 0);
        m_counts.Clear();
    }
    // Of the eight pixels that a byte of a mask stands for, those whose bits are set.
    void Add(std::size_t byte, unsigned bits, const unsigned char* __restrict pixels) {
        std::uint16_t* __restrict const colors = &m_colors[byte * 8 * samples];
        const unsigned char* __restrict const wideBits = kWideBits<samples>[bits].data();
        for (std::size_t i = 0; i < 8 * samples; ++i)
            colors[i] = static_cast<std::uint16_t>(colors[i] + (pixels[i] & wideBits[i]));
        m_counts.Add(byte, bits);
    }
    [[nodiscard]] CSum Get(std::uint32_t left, std::uint32_t right) const {
        const std::uint16_t* const columns = m_colors.data();
        CSum sum{{}, m_counts.Get(left, right)};
        for (std::size_t x = left; x < right; ++x)
            for (std::size_t i = 0; i < samples; ++i) sum.colors[i] += columns[x * samples + i];
        return sum;
    }

private:
    std::vector<std::uint16_t> m_colors;
    CColumnCounts m_counts;
};

// Scanners blur strokes. Drawn in the colour of their cores and as wide as the mask has them, they would be
// heavier than on the page.
template <std::size_t samples>
class CStrokeWeights {
public:
    CStrokeWeights(std::size_t width, std::size_t height)
        : m_width(width), m_height(height), m_columns(width / kFieldSize + 3),
          m_fields(m_columns * (height / kFieldSize + 3)) {}

    // All pixels in and around the strokes of a cell, and how many of them the mask makes dark.
    void Add(std::size_t column, std::size_t row, const CSum& strokes, std::int64_t dark) {
        const auto& colors = strokes.colors;
        m_cells.push_back({static_cast<std::uint32_t>(row * m_width + column),
                           static_cast<float>(std::accumulate(colors.begin(), colors.end(), std::int64_t{0})),
                           static_cast<float>(strokes.count), static_cast<float>(dark)});
    }

    // Makes ink so much paler that text is as dark as on the page when seen from afar.
    void Balance(std::vector<unsigned char>& foreground, const std::vector<unsigned char>& background) && {
        for (const auto& [cell, brightness, pixels, dark] : m_cells) {
            const std::size_t start = cell * samples;
            const unsigned char *const paper = &background[start], *const ink = &foreground[start];
            const int light = std::accumulate(paper, paper + samples, 0);
            const int contrast = light - std::accumulate(ink, ink + samples, 0);
            if (contrast > 0)
                m_fields[GetField(cell % m_width, cell / m_width)] +=
                    {double{pixels} * light - brightness, double{dark} * contrast};
        }
        for (std::size_t row = 0; row < m_height; row += kFieldSize)
            for (std::size_t column = 0; column < m_width; column += kFieldSize) {
                const int paling = ComputePaling(GetField(column, row));
                if (paling == 0) continue;
                const std::size_t size = std::min(kFieldSize, m_width - column) * samples;
                for (std::size_t y = row; y < std::min(row + kFieldSize, m_height); ++y) {
                    const std::size_t start = (y * m_width + column) * samples;
                    for (std::size_t i = start; i < start + size; ++i)
                        foreground[i] = static_cast<unsigned char>(
                            foreground[i] + paling * (background[i] - foreground[i]) / kWhole);
                }
            }
    }

private:
    static constexpr int kWhole = 1024; // palings are parts of it

    struct CCell {
        std::uint32_t number;
        float brightness, pixels, dark;
    };
    struct CWeight {
        double seen = 0, drawn = 0;

        CWeight& operator+=(const CWeight& other) {
            seen += other.seen;
            drawn += other.drawn;
            return *this;
        }
    };

    // There are empty ones all around.
    [[nodiscard]] std::size_t GetField(std::size_t column, std::size_t row) const {
        return (row / kFieldSize + 1) * m_columns + column / kFieldSize + 1;
    }
    // By the field and those around it, so that the colour hardly changes from one to the next.
    [[nodiscard]] int ComputePaling(std::size_t field) const {
        CWeight sum;
        for (const std::size_t middle : {field - m_columns, field, field + m_columns})
            for (std::size_t i = middle - 1; i <= middle + 1; ++i) sum += m_fields[i];
        if (sum.drawn <= 0) return 0;
        return static_cast<int>(kWhole * std::clamp(1 - sum.seen / sum.drawn, 0.0, kMostPaling));
    }

    std::size_t m_width, m_height, m_columns;
    std::vector<CWeight> m_fields;
    std::deque<CCell> m_cells; // megabytes, which a vector would move again and again
};

// What the cells of a page consist of.
template <std::size_t samples>
class CCellReader {
public:
    CCellReader(const COCRImage& page, const COCRImage& mask, const SGeometry& geometry)
        : m_page(page), m_isLight(mask), m_geometry(geometry), m_inkFinder(mask, false, 1),
          m_paperFinder(mask, true, 2), m_ink(mask.GetRowSize()), m_paper(mask.GetRowSize()),
          m_strokes(mask.GetRowSize()), m_dark(mask.GetRowSize()),
          m_lastPixels(mask.GetRowSize() * 8 * samples) {
        for (std::uint32_t x = 0; x <= geometry.width; ++x) m_columns.push_back(geometry.GetColumn(x));
    }

    // Sets the cells of a row.
    void Read(std::uint32_t row, CCellColors<samples>& foreground, CCellColors<samples>& background,
              CStrokeWeights<samples>& weights) {
        const std::size_t size = m_isLight.GetRowSize();
        CBitColumns ink(size), dark(size), light(size), strokes(size);
        ClearSums();
        m_above.clear();
        const std::uint32_t top = GetTop(row), bottom = GetTop(row + 1);
        for (std::uint32_t y = top; y < bottom; ++y) {
            if (y > top && (y - top) % kMostRows == 0) MakeRoom();
            const CBits& inkBits = m_inkFinder.Find(y);
            const CBits& paperBits = m_paperFinder.Find(y);
            AddRow(GetPixels(y), inkBits, paperBits, m_isLight.GetRow(y));
            ink.Add(inkBits.data(), 0);
            strokes.Add(paperBits.data(), 0xFF);
            dark.Add(m_isLight.GetRow(y), 0xFF);
            light.Add(m_isLight.GetRow(y), 0);
        }
        const bool isTall = !m_above.empty();
        for (std::size_t i = 0, cell = std::size_t{row} * m_geometry.width; i < m_geometry.width;
             ++i, ++cell) {
            const std::uint32_t left = m_columns[i], right = m_columns[i + 1];
            const bool hasStrokes = strokes.HasAny(left, right);
            CCell sums = hasStrokes ? GetSums(left, right) : CCell{.paper = m_paper.Get(left, right)};
            if (isTall) sums += m_above[i];
            if (hasStrokes) weights.Add(i, row, sums.strokes, sums.dark);
            if (sums.paper.count > 0)
                background.Set(cell, sums.paper);
            else if (light.HasAny(left, right))
                background.SetEdge(cell);

            if (ink.HasAny(left, right))
                foreground.Set(cell, sums.ink);
            else if (dark.HasAny(left, right))
                foreground.SetEdge(cell);
        }
    }

    // The darkest pixel of ink in a cell or next to it.
    [[nodiscard]] CSum FindDarkest(std::size_t column, std::size_t row) const {
        const std::uint32_t left = std::max(m_columns[column], 1u) - 1;
        const std::uint32_t right = std::min(m_columns[column + 1] + 1, m_page.width);
        const std::uint32_t top = std::max(GetTop(row), 1u) - 1;
        const std::uint32_t bottom = std::min(GetTop(row + 1) + 1, m_page.height);
        CSum darkest;
        int brightness = 3 * 255 + 1;
        for (std::uint32_t y = top; y < bottom; ++y)
            for (std::uint32_t x = left; x < right; ++x) {
                if (IsLight(x, y)) continue;
                const unsigned char* const pixel = m_page.GetRow(y) + x * samples;
                const int sum = std::accumulate(pixel, pixel + samples, 0);
                if (sum >= brightness) continue;
                brightness = sum;
                std::copy_n(pixel, samples, darkest.colors.begin());
                darkest.count = 1;
            }
        return darkest;
    }

    // The mean of the light pixels in a cell and in those around it up to so many cells away.
    [[nodiscard]] CSum FindPale(std::size_t column, std::size_t row, std::size_t reach) const {
        const std::uint32_t left = m_columns[std::max(column, reach) - reach];
        const std::uint32_t right = m_columns[std::min<std::size_t>(column + reach + 1, m_geometry.width)];
        const std::uint32_t top = GetTop(std::max(row, reach) - reach);
        const std::uint32_t bottom = GetTop(std::min<std::size_t>(row + reach + 1, m_geometry.height));
        CSum pale;
        for (std::uint32_t y = top; y < bottom; ++y)
            for (std::uint32_t x = left; x < right; ++x) {
                const int isLight = IsLight(x, y); // without a branch that noise makes unpredictable
                const unsigned char* const pixel = m_page.GetRow(y) + x * samples;
                for (std::size_t i = 0; i < samples; ++i) pale.colors[i] += isLight * pixel[i];
                pale.count += isLight;
            }
        return pale;
    }

private:
    struct CCell {
        CSum ink = {}, paper = {}, strokes = {};
        std::int64_t dark = 0;

        CCell& operator+=(const CCell& other) {
            ink += other.ink;
            paper += other.paper;
            strokes += other.strokes;
            dark += other.dark;
            return *this;
        }
    };

    [[nodiscard]] CCell GetSums(std::uint32_t left, std::uint32_t right) const {
        return {m_ink.Get(left, right), m_paper.Get(left, right), m_strokes.Get(left, right),
                m_dark.Get(left, right)};
    }
    void ClearSums() {
        m_ink.Clear();
        m_paper.Clear();
        m_strokes.Clear();
        m_dark.Clear();
    }

    // Cells may have more rows than can be added up at once.
    void MakeRoom() {
        m_above.resize(m_geometry.width);
        for (std::size_t i = 0; i < m_above.size(); ++i)
            m_above[i] += GetSums(m_columns[i], m_columns[i + 1]);
        ClearSums();
    }

    void AddRow(const unsigned char* pixels, const CBits& ink, const CBits& paper,
                const unsigned char* light) {
        for (std::size_t i = 0; i < paper.size(); ++i, pixels += 8 * samples) {
            m_paper.Add(i, paper[i], pixels); // hardly ever none
            if (paper[i] == 0xFF) continue;
            m_strokes.Add(i, paper[i] ^ 0xFF, pixels);
            m_dark.Add(i, light[i] ^ 0xFF);
            if (ink[i] != 0) m_ink.Add(i, ink[i], pixels);
        }
    }

    // A row that can be read in steps of eight pixels. Behind all but the last ones the page goes on.
    [[nodiscard]] const unsigned char* GetPixels(std::uint32_t y) {
        const std::size_t start = y * m_page.GetRowSize();
        if (start + m_lastPixels.size() <= m_page.pixels.size()) return &m_page.pixels[start];
        std::copy_n(&m_page.pixels[start], m_page.GetRowSize(), m_lastPixels.begin());
        return m_lastPixels.data();
    }

    [[nodiscard]] std::uint32_t GetTop(std::size_t row) const {
        return m_geometry.GetRow(static_cast<std::uint32_t>(row));
    }
    [[nodiscard]] bool IsLight(std::uint32_t x, std::uint32_t y) const {
        return (m_isLight.GetRow(y)[x / 8] >> (7 - x % 8) & 1) != 0;
    }

    const COCRImage& m_page;
    const COCRImage& m_isLight;
    const SGeometry& m_geometry;
    std::vector<std::uint32_t> m_columns; // where the cells begin
    CCoreFinder m_inkFinder, m_paperFinder;
    CColumnSums<samples> m_ink, m_paper, m_strokes; // these are all that isn't surely paper
    CColumnCounts m_dark;
    std::vector<CCell> m_above; // what had to make room
    std::vector<unsigned char> m_lastPixels;
};

// Noise makes ink waver from cell to cell, which nobody sees but costs a lot to code. Each cell comes nearer
// to those around it, other inks aside.
void EvenOut(COCRImage& layer) {
    // Levels by which cells of one ink differ at most. A higher one mixes different inks; a lower one leaves
    // noise, which costs bytes.
    constexpr std::int16_t sameInk = 40;
    if (layer.width < 3) return;
    const std::size_t samples = layer.bitsPerPixel / 8, size = layer.GetRowSize();
    // The row above and this one as they were, and the one below.
    std::vector<unsigned char> old(3 * size);
    std::vector<std::int16_t> differences(size - 2 * samples);
    for (std::size_t y = 1; y + 1 < layer.height; ++y) {
        if (y == 1)
            std::copy_n(layer.GetRow(0), 2 * size, old.begin());
        else
            std::shift_left(old.begin(), old.end(), static_cast<std::ptrdiff_t>(size));
        std::copy_n(layer.GetRow(y + 1), size, &old[2 * size]);
        const unsigned char* const middle = &old[size + samples];
        std::ranges::fill(differences, 0);
        for (const unsigned char* const row : {middle - size, middle, middle + size})
            for (const unsigned char* const neighbour : {row - samples, row, row + samples})
                for (std::size_t i = 0; i < differences.size(); ++i) {
                    const auto difference = static_cast<std::int16_t>(neighbour[i] - middle[i]);
                    const bool isSame = difference <= sameInk && difference >= -sameInk;
                    differences[i] = static_cast<std::int16_t>(differences[i] + difference * isSame);
                }
        unsigned char* const to = layer.GetRow(y) + samples;
        for (std::size_t i = 0; i < differences.size(); ++i)
            to[i] = static_cast<unsigned char>(middle[i] + differences[i] / 9);
    }
}

template <std::size_t samples>
CColorLayers Split(const COCRImage& page, const COCRImage& mask, const SGeometry& geometry) {
    CCellColors<samples> foreground(geometry.width, geometry.height),
        background(geometry.width, geometry.height);
    CCellReader<samples> reader(page, mask, geometry);
    CStrokeWeights<samples> weights(geometry.width, geometry.height);
    for (std::uint32_t row = 0; row < geometry.height; ++row)
        reader.Read(row, foreground, background, weights);

    const std::uint32_t reach = std::max(kReach * 16 / geometry.sixteenths, 1u);
    foreground.SpreadCores(reach);
    // Thin strokes are all edge, and as black as thick ones where they are darkest.
    foreground.FindEdges([&](std::size_t x, std::size_t y) { return reader.FindDarkest(x, y); });
    background.SpreadCores(std::clamp((kPaperReach * 16 + geometry.sixteenths - 1) / geometry.sixteenths,
                                      kLeastPaperCells, kMostPaperCells));
    background.FindEdges([&](std::size_t x, std::size_t y) { return reader.FindPale(x, y, reach - 1); });

    CColorLayers layers;
    for (COCRImage* const layer : {&layers.foreground, &layers.background}) {
        layer->width = geometry.width;
        layer->height = geometry.height;
        layer->bitsPerPixel = page.bitsPerPixel;
    }
    layers.foreground.pixels = std::move(foreground).Complete(page, &CColorRange::darkest);
    layers.background.pixels = std::move(background).Complete(page, &CColorRange::brightest);
    EvenOut(layers.foreground);
    std::move(weights).Balance(layers.foreground.pixels, layers.background.pixels);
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
