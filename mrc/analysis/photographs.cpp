#include "mrc/analysis/photographs.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/luma.h"
#include "mrc/analysis/pictureregions.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>

namespace TIFF {
namespace {

// Pixels on each side of a cell. In larger ones the ground between letters has no room, so that drawings seem
// to have no plain parts; smaller ones tell nothing about their variance.
constexpr int kCellSize = 4;
constexpr int kCellPixels = kCellSize * kCellSize;
// Cells on each side of the tiles by which photographs are found within a drawing. Smaller ones have too few
// runs to judge by; larger ones take in much of the drawing.
constexpr int kTileSize = 8;
// Steps from cell to cell over which tones are seen to drift. Over fewer they hardly do; more find no room
// between the edges of a photograph.
constexpr int kRunLength = 4;
// The same for the gentle tones of large photographs. With fewer, skies count as plain fields; with more,
// uneven light counts as drift.
constexpr int kLongRunLength = 16;
// Levels from one end of a run to the other that are a drift, on clean pages. With fewer, noise makes
// photographs of drawings; with more, gentle photographs count as drawings.
constexpr int kLeastDrift = 5;
// The standard deviation of the tones of a photograph that has no edges. A lower one takes a field in uneven
// light for one; a higher one misses haze and sky.
constexpr double kLeastDeviation = 3;
// Cells along the sides of a region that are left out of that. With fewer, the region's own edges count; more
// leave too little of a small one.
constexpr int kMargin = 4;
// Tiles on each side of a photograph within a drawing. With fewer, crowded labels count as one; more leave
// small ones to the layers.
constexpr int kLeastTiles = 3;

// What the cells of an area are like.
struct CTones {
    std::int64_t cells = 0, plain = 0;
    std::int64_t runs = 0, drifting = 0; // of plain cells
    std::int64_t longRuns = 0, longDrifting = 0;

    CTones& operator+=(const CTones& other) {
        cells += other.cells;
        plain += other.plain;
        runs += other.runs;
        drifting += other.drifting;
        longRuns += other.longRuns;
        longDrifting += other.longDrifting;
        return *this;
    }
};

// A region in small cells.
class CCells {
public:
    CCells(const COCRImage& page, const CRegion& region)
        : m_width(region.GetWidth() / kCellSize), m_height(region.GetHeight() / kCellSize),
          m_sums(static_cast<std::size_t>(m_width) * m_height), m_variances(m_sums.size()) {
        for (int y = 0; y < m_height; ++y) Measure(page, region.left, region.top + y * kCellSize, y);
        m_mostPlain = ComputeMostPlain();
        m_leastDrift = kCellPixels * (kLeastDrift * kPlain + m_mostPlain - kPlain) / kPlain;
    }

    [[nodiscard]] int GetWidth() const { return m_width; }
    [[nodiscard]] int GetHeight() const { return m_height; }
    [[nodiscard]] CTones GetTones(int x, int y) const {
        const std::size_t cell = static_cast<std::size_t>(y) * m_width + x;
        CTones tones{.cells = 1};
        if (m_variances[cell] > m_mostPlain) return tones;
        tones.plain = 1;
        const auto addRuns = [&](std::size_t step, int most) {
            int length = 0;
            while (length < std::min(most, kLongRunLength) &&
                   m_variances[cell + static_cast<std::size_t>(length + 1) * step] <= m_mostPlain)
                ++length;
            if (length < kRunLength) return;
            ++tones.runs;
            tones.drifting += IsDrifting(cell, cell + kRunLength * step, step) ? 1 : 0;
            if (length < kLongRunLength) return;
            ++tones.longRuns;
            tones.longDrifting += IsDrifting(cell, cell + kLongRunLength * step, step) ? 1 : 0;
        };
        addRuns(1, m_width - 1 - x);
        addRuns(static_cast<std::size_t>(m_width), m_height - 1 - y);
        return tones;
    }
    [[nodiscard]] std::size_t GetCount() const { return m_variances.size(); }
    [[nodiscard]] std::size_t CountEdges() const {
        // Of a cell that an edge runs through. A lower one counts texture, and photographs are coded as
        // coarsely as drawings; a higher one misses pale lines, and drawings cost more.
        constexpr int leastVariance = 200;
        return static_cast<std::size_t>(
            std::ranges::count_if(m_variances, [](int variance) { return variance >= leastVariance; }));
    }
    // As smooth photographs do. The outermost cells may have the edges of the region itself.
    [[nodiscard]] bool VaryWithoutEdges() const {
        double count = 0, edges = 0, sum = 0, squares = 0;
        for (int y = kMargin; y < m_height - kMargin; ++y)
            for (int x = kMargin; x < m_width - kMargin; ++x) {
                const std::size_t cell = static_cast<std::size_t>(y) * m_width + x;
                const double tone = m_sums[cell] / double{kCellPixels};
                ++count;
                edges += m_variances[cell] > m_mostPlain;
                sum += tone;
                squares += tone * tone;
            }
        return edges * 100 < count &&
               squares * count - sum * sum > kLeastDeviation * kLeastDeviation * count * count;
    }

private:
    // The variance that plain cells of a clean page may have; noise raises it up to five times. With a lower
    // one, no field of a drawing is plain; with a higher one, texture is.
    static constexpr int kPlain = 20;

    void Measure(const COCRImage& page, int left, int top, int row) {
        const std::size_t size = static_cast<std::size_t>(m_width) * kCellSize;
        std::vector<std::uint8_t> gray(size);
        std::vector<std::uint16_t> sums(size);
        std::vector<std::uint32_t> squares(size);
        for (int y = top; y < top + kCellSize; ++y) {
            ReadLuma(page, static_cast<std::size_t>(left), static_cast<std::size_t>(y), size, gray.data());
            for (std::size_t x = 0; x < size; ++x) {
                sums[x] = static_cast<std::uint16_t>(sums[x] + gray[x]);
                squares[x] += std::uint32_t{gray[x]} * gray[x];
            }
        }
        std::size_t cell = static_cast<std::size_t>(row) * m_width;
        for (std::size_t x = 0; x < size; x += kCellSize, ++cell) {
            int sum = 0, square = 0;
            for (std::size_t i = x; i < x + kCellSize; ++i) {
                sum += sums[i];
                square += static_cast<int>(squares[i]);
            }
            m_sums[cell] = static_cast<std::int16_t>(sum);
            m_variances[cell] =
                static_cast<std::uint8_t>(std::min((square - sum * sum / kCellPixels) / kCellPixels, 255));
        }
    }

    // A quarter of the cells has hardly more than noise.
    [[nodiscard]] int ComputeMostPlain() const {
        std::array<std::size_t, 256> counts{};
        for (const std::uint8_t variance : m_variances) ++counts[variance];
        int noise = 0;
        for (std::size_t sum = counts[0]; sum < m_variances.size() / 4;)
            sum += counts[static_cast<std::size_t>(++noise)];
        return std::clamp(noise * 5, kPlain, 5 * kPlain);
    }

    [[nodiscard]] bool IsDrifting(std::size_t first, std::size_t last, std::size_t step) const {
        const int drift = std::abs(m_sums[last] - m_sums[first]);
        if (drift < m_leastDrift) return false;
        // At a faint edge nearly all of it happens at once.
        int jump = 0;
        for (std::size_t i = first; i + 2 * step <= last; i += step)
            jump = std::max(jump, std::abs(m_sums[i + 2 * step] - m_sums[i]));
        return jump * 4 <= drift * 3;
    }

    int m_width, m_height;
    std::vector<std::int16_t> m_sums;
    std::vector<std::uint8_t> m_variances;
    int m_mostPlain = 0;
    int m_leastDrift = 0; // of sums; more where there is noise
};

// A region in tiles.
class CTiles {
public:
    explicit CTiles(const CCells& cells)
        : m_isPhotograph((cells.GetWidth() + kTileSize - 1) / kTileSize,
                         (cells.GetHeight() + kTileSize - 1) / kTileSize),
          m_tones(m_isPhotograph.GetBytes().size()) {
        for (int y = 0; y < cells.GetHeight(); ++y)
            for (int x = 0; x < cells.GetWidth(); ++x)
                GetTones(x / kTileSize, y / kTileSize) += cells.GetTones(x, y);
        for (std::size_t i = 0; i < m_tones.size(); ++i) {
            const CTones& tones = m_tones[i];
            // More than a tenth of the runs drift, or hardly a cell is plain. Asking less finds photographs
            // in shaded drawings; asking more breaks real ones into pieces.
            m_isPhotograph.GetBytes()[i] = tones.drifting * 10 > tones.runs || tones.plain * 16 < tones.cells;
            m_all += tones;
        }
    }

    [[nodiscard]] const CTones& GetAll() const { return m_all; }
    [[nodiscard]] std::vector<CRegion> FindPhotographs() const {
        std::vector<CRegion> regions = ExtractRegions(m_isPhotograph);
        std::erase_if(regions, [](const CRegion& region) {
            return region.GetWidth() < kLeastTiles || region.GetHeight() < kLeastTiles;
        });
        return regions;
    }
    [[nodiscard]] CTones GetRest(std::span<const CRegion> photographs) {
        CTones rest;
        for (int y = 0; y < m_isPhotograph.GetHeight(); ++y)
            for (int x = 0; x < m_isPhotograph.GetWidth(); ++x) {
                const auto isHere = [&](const CRegion& region) {
                    return x >= region.left && x < region.right && y >= region.top && y < region.bottom;
                };
                if (std::ranges::none_of(photographs, isHere)) rest += GetTones(x, y);
            }
        return rest;
    }

private:
    [[nodiscard]] CTones& GetTones(int x, int y) {
        return m_tones[static_cast<std::size_t>(y) * m_isPhotograph.GetWidth() + x];
    }

    CByteImage m_isPhotograph;
    std::vector<CTones> m_tones;
    CTones m_all;
};

// In a drawing there are plain fields and edges between them. Hardly anything drifts, or nothing does outside
// of the photographs that it holds. Where little is plain, small letters stand so close to other things that
// layers would harm them: that counts as a photograph, too.
//
// So a drawing has five plain cells in eight, and one long run in 40 may drift outside its photographs; of
// the short ones, one in 50 of all, or one in 400 outside. Laxer shares send photographs into layers, where
// they fall apart; stricter ones make pictures of tables and maps, which cost more and are less sharp.
std::vector<CRegion> SelectPhotographs(const COCRImage& page, const CRegion& region) {
    const CCells cells(page, region);
    CTiles tiles(cells);
    const CTones& all = tiles.GetAll();
    if (all.plain * 8 < all.cells * 5 || cells.VaryWithoutEdges()) return {region};
    std::vector<CRegion> photographs = tiles.FindPhotographs();
    const CTones rest = tiles.GetRest(photographs);
    const bool isDrawing =
        rest.longDrifting * 40 <= rest.longRuns &&
        (all.drifting * 50 <= all.runs || (rest.runs * 2 > all.runs && rest.drifting * 400 <= rest.runs));
    if (!isDrawing) return {region};
    for (auto& [left, top, right, bottom] : photographs) { // with the tiles that have their edges
        constexpr int size = kTileSize * kCellSize;
        left = region.left + std::max(left - 1, 0) * size;
        top = region.top + std::max(top - 1, 0) * size;
        right = std::min(region.left + (right + 1) * size, region.right);
        bottom = std::min(region.top + (bottom + 1) * size, region.bottom);
    }
    return photographs;
}

} // namespace

std::vector<CRegion> SelectPhotographs(const COCRImage& page, std::span<const CRegion> regions) {
    std::vector<CRegion> photographs;
    for (const CRegion& region : regions) {
        const std::vector<CRegion> found = SelectPhotographs(page, region);
        photographs.insert(photographs.end(), found.begin(), found.end());
    }
    return photographs;
}

// Lines, letters and dots of ink fill a third of the cells of drawings, and most where dots are printed, but
// hardly a tenth of photographs. The limit is two in seven: above that drawings get more quality than they
// need, below it busy photographs get too little.
bool AreContinuousTones(const COCRImage& page, std::span<const CRegion> pictures) {
    std::size_t count = 0, edges = 0;
    for (const CRegion& picture : pictures) {
        const CCells cells(page, picture);
        count += cells.GetCount();
        edges += cells.CountEdges();
    }
    return edges * 7 < count * 2;
}

} // namespace TIFF
