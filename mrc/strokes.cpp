// Pages are compared as planes: small, slightly smoothed gray images, one below the other, each with a margin
// in which its edges go on. The first has the brightness. Pages in colour have a second one with the darkest
// channel of each pixel, which shows inks that are nearly as bright as paper, such as yellow.
#include "mrc/strokes.h"

#include "common/widevectors.h"
#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/luma.h"
#include "mrc/analysis/pictureregions.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace TIFF {
namespace {

constexpr double kInch = 25.4; // millimetres

// Pixels an inch that are left at least when a page is reduced to planes. With fewer, a pale line melts into
// the letters that it crosses; more take longer.
constexpr double kLeastResolution = 125;
// Pixels each way that become one of a plane, at most: the sum of more rows wouldn't fit in 16 bits.
constexpr double kLargestReduction = 256;
// Sixteenths that each neighbour weighs when grain is smoothed away; the means of a reduced page need less of
// that. With less, faint writing drowns in the grain; more blurs black print over the pale marks beside it.
constexpr std::uint8_t kSmoothing = 4, kSmoothingOfMeans = 2;

// Millimetres from the middle of a stroke to its ground. Less overlooks the broad strokes of a soft pencil;
// more takes stains and shadows for strokes.
constexpr double kReach = 0.5;
constexpr int kLeastReach = 2, kMostReach = 5; // the same in pixels, whatever resolution a page claims

// Levels by which a stroke stands out on paper without grain, and how many times the grain comes on top.
// Higher ones let faint writing go; with lower ones, fibres and the ripples of JPEG are kept at a high price.
constexpr double kLeastDepth = 6, kGrainFactor = 3;
// Levels of grain, at most: what seems to be more is print that leaves no paper bare. A higher one lets pale
// marks go there; a lower one takes the noise of a poor camera for writing.
constexpr double kMostGrain = 4;
// How many times as much a stroke has to stand out in the darkest channel. A lower one takes the fringes that
// JPEG leaves around print on tinted paper for strokes; a higher one overlooks yellow ink.
constexpr double kColorFactor = 3;
// The share of its depth that is left of a stroke that can still be read. Coding makes all thin strokes
// somewhat paler, so that a higher one finds damage everywhere; a lower one lets figures blur.
constexpr double kLeastLeft = 0.5;
// The same where strokes fade, of which the smoothing of the planes hides a part. A lower one lets pale rules
// go; with a higher one, engravings and dense print don't shrink at all.
constexpr double kLeastUnfaded = 0.6;

// Losses are added up in cells of so many pixels of a plane each way, some 3 mm. Damaged places are made of
// whole cells: smaller ones would mend half a letter, larger ones cost bytes. With a multiple of 16, the JPEG
// blocks of a picture fall on those of the scan, which loses least.
constexpr std::uint32_t kCellSize = 16;
// Millimetres of stroke that are damage when a cell and its neighbours lose them. More lets a minus sign go;
// less is missing from the serifs of any page in layers.
constexpr double kLeastLoss = 1;
// How many times a pixel counts where bare paper has taken its place. Of a line through a word, hardly more
// can be seen than the bits in the spaces: a lower one overlooks it, a higher one makes damage of one serif.
constexpr int kErasedWeight = 3;
// Pixels that a cell may lose without belonging to the damage beside it. With none, pictures spread over
// sound text; with more, they end before a pale line does.
constexpr int kStrayLoss = 1;

// Pixels of a row that are searched at once.
constexpr std::size_t kLanes = 16;
using CLanes [[gnu::vector_size(kLanes)]] = std::uint8_t;

// Pixels around a plane, as far as anything looks from its last lanes.
constexpr std::uint32_t kMargin = kCellSize + 2 * kMostReach;

CLanes Load(const std::uint8_t* pixels) {
    CLanes lanes;
    std::memcpy(&lanes, pixels, sizeof lanes);
    return lanes;
}
CLanes GetLower(CLanes a, CLanes b) {
    return a < b ? a : b;
}
CLanes GetHigher(CLanes a, CLanes b) {
    return a > b ? a : b;
}
bool IsAny(auto answers) {
    return std::bit_cast<std::array<std::uint64_t, 2>>(answers) != std::array<std::uint64_t, 2>{};
}
auto GetValues(CLanes lanes) {
    return std::bit_cast<std::array<std::uint8_t, kLanes>>(lanes);
}

KALVEX_WIDE_VECTORS
void AddRow(const unsigned char* row, std::size_t count, std::uint16_t* __restrict sums) {
    for (std::size_t i = 0; i < count; ++i) sums[i] = static_cast<std::uint16_t>(sums[i] + row[i]);
}

// The means of `count` squares, from the sums of their columns.
KALVEX_WIDE_VECTORS
void TakeMeans(const std::uint16_t* sums, std::size_t channels, std::size_t side, std::size_t count,
               std::uint8_t* __restrict to) {
    const auto take = [&](std::size_t step, std::size_t size) {
        for (std::size_t x = 0; x < count; ++x)
            for (std::size_t channel = 0; channel < step; ++channel) {
                std::uint32_t sum = 0;
                for (std::size_t i = 0; i < size; ++i) sum += sums[(x * size + i) * step + channel];
                to[x * step + channel] = static_cast<std::uint8_t>((sum + size * size / 2) / (size * size));
            }
    };
    // Only known sizes become vector code.
    if (side != 2) return take(channels, side);
    channels == 3 ? take(3, 2) : take(1, 2);
}

KALVEX_WIDE_VECTORS
void TakeDarkestChannel(const unsigned char* pixels, std::size_t count, std::uint8_t* __restrict to) {
    for (std::size_t x = 0; x < count; ++x, pixels += 3) {
        const std::uint8_t red = pixels[0], green = pixels[1], blue = pixels[2];
        const std::uint8_t darker = red < green ? red : green;
        to[x] = darker < blue ? darker : blue;
    }
}

// Mixes each pixel with its neighbours on both sides, of which each weighs so many sixteenths.
KALVEX_WIDE_VECTORS
void Smooth(const std::uint8_t* before, const std::uint8_t* pixels, const std::uint8_t* behind,
            std::uint8_t weight, std::size_t count, std::uint8_t* __restrict to) {
    for (std::size_t x = 0; x < count; ++x) {
        const auto sum =
            static_cast<std::uint16_t>((before[x] + behind[x]) * weight + pixels[x] * (16 - 2 * weight) + 8);
        to[x] = static_cast<std::uint8_t>(sum >> 4);
    }
}

// Makes a plane of its rows, which come one after the other.
class CPlaneWriter {
public:
    // `plane` is its first row, that of the margin.
    CPlaneWriter(std::uint8_t* plane, std::size_t width, std::uint8_t smoothing)
        : m_first(plane + kMargin * (width + 2 * kMargin)), m_next(m_first), m_width(width),
          m_pitch(width + 2 * kMargin), m_smoothing(smoothing), m_row(m_pitch + 2) {}

    void Add(const std::uint8_t* pixels) {
        std::copy_n(pixels, m_width, &m_row[kMargin + 1]);
        std::fill_n(m_row.data(), kMargin + 1, pixels[0]);
        std::fill_n(&m_row[kMargin + 1 + m_width], kMargin + 1, pixels[m_width - 1]);
        Smooth(&m_row[0], &m_row[1], &m_row[2], m_smoothing, m_pitch, m_next);
        m_next += m_pitch;
    }

    // Smooths from top to bottom as well, and fills the margins there.
    void Finish() {
        for (std::size_t i = 0; i < kMargin; ++i) {
            std::copy_n(m_first, m_pitch, m_first - (i + 1) * m_pitch);
            std::copy_n(m_next - m_pitch, m_pitch, m_next + i * m_pitch);
        }
        std::vector<std::uint8_t> above(m_first, m_first + m_pitch), old(m_pitch);
        for (std::uint8_t* row = m_first; row != m_next; row += m_pitch, std::swap(above, old)) {
            std::copy_n(row, m_pitch, old.begin());
            Smooth(above.data(), old.data(), row + m_pitch, m_smoothing, m_pitch, row);
        }
    }

private:
    std::uint8_t *m_first, *m_next; // rows
    std::size_t m_width, m_pitch;
    std::uint8_t m_smoothing;
    std::vector<std::uint8_t> m_row;
};

// Looks in the planes of a coded page for the lines in those of its scan.
class CLineSearch {
public:
    CLineSearch(const COCRImage& scan, const COCRImage& seen, std::size_t planes, double resolution,
                CStrokes::Harm harm)
        : m_scan(scan.pixels.data()), m_seen(seen.pixels.data()), m_planes(planes), m_pitch(scan.width),
          m_planeSize(scan.pixels.size() / planes), m_width(scan.width - 2 * kMargin),
          m_height(scan.height / planes - 2 * kMargin),
          m_millimetre(std::clamp(resolution / kInch, kLeastReach / kReach, kMostReach / kReach)),
          m_reach(static_cast<int>(std::lround(kReach * m_millimetre))), m_grain(MeasureGrain()),
          m_harm(harm), m_leastLeft(harm == CStrokes::Harm::Fading ? kLeastUnfaded : kLeastLeft) {
        const int slanted = std::max(static_cast<int>(std::lround(m_reach / std::sqrt(2.0))), kLeastReach);
        m_directions = {{{1, m_pitch, m_reach},
                         {m_pitch, 1, m_reach},
                         {m_pitch + 1, m_pitch - 1, slanted},
                         {m_pitch - 1, m_pitch + 1, slanted}}};
    }

    // How many pixels of the middles of strokes make damage.
    [[nodiscard]] int GetLeastLoss() const { return static_cast<int>(std::ceil(kLeastLoss * m_millimetre)); }

    // How many of them a cell has lost, as far as that matters.
    [[nodiscard]] int CountLosses(int column, int row) const {
        const std::size_t left = static_cast<std::size_t>(column) * kCellSize,
                          top = static_cast<std::size_t>(row) * kCellSize;
        if (left >= m_width || top >= m_height) return 0; // what was too little for a pixel of a plane
        int most = 0;
        for (std::size_t plane = 0; plane < m_planes; ++plane) {
            const std::uint8_t least = GetLeastDepth(plane);
            // A line that owes more of its depth to its brightness is found in the first plane.
            if (GetContrast(plane, left, top) < least - (plane > 0 ? GetLeastDepth(0) : 0)) continue;
            int count = 0;
            const std::size_t bottom = std::min(top + kCellSize, m_height);
            std::array<std::array<CLosses, 3>, 2> rows{}; // of both kinds: the last three
            for (std::size_t y = top; y <= bottom && count < GetLeastLoss(); ++y)
                for (const std::uint8_t inversion : {kDark, kLight}) {
                    auto& [above, row, below] = rows[inversion == kDark ? 0 : 1];
                    above = std::exchange(row, below);
                    below = y == bottom ? CLosses()
                                        : FindLosses({GetPosition(plane, left, y), inversion, least},
                                                     std::min(kLanes, m_width - left));
                    count += Weigh(row, above.lost | below.lost);
                }
            most = std::max(most, count);
        }
        return most;
    }

private:
    static_assert(kCellSize == kLanes);
    // What samples are combined with, so that either kind of line is darker than its ground.
    static constexpr std::uint8_t kDark = 0, kLight = 0xFF;

    struct CDirection {
        std::ptrdiff_t across, along; // steps in a plane
        int reach;                    // steps from the middle of a line to its ground
    };
    // Where to look, and for what.
    struct CProbe {
        std::size_t position;
        std::uint8_t inversion, leastDepth;
    };

    // Pixels side by side, a bit for each.
    struct CLosses {
        std::uint32_t lost = 0, erased = 0;

        // Those that touch another one, of the rows above and below as well.
        [[nodiscard]] CLosses GetTouching(std::uint32_t rows) const {
            const std::uint32_t around = lost << 1 | lost >> 1 | rows << 1 | rows | rows >> 1;
            return {lost & around, erased & around};
        }
    };

    // Of a stroke several pixels are gone, whereas of the ripples that JPEG leaves around letters one is lost
    // here and one there. Where strokes fade, such ones don't count at all.
    [[nodiscard]] int Weigh(const CLosses& losses, std::uint32_t rows) const {
        const CLosses touching = losses.GetTouching(rows);
        return std::popcount(m_harm == CStrokes::Harm::Fading ? touching.lost : losses.lost) +
               (kErasedWeight - 1) * std::popcount(touching.erased);
    }

    [[nodiscard]] std::size_t GetPosition(std::size_t plane, std::size_t x, std::size_t y) const {
        return plane * m_planeSize + (y + kMargin) * static_cast<std::size_t>(m_pitch) + x + kMargin;
    }

    // By how many levels pixels of the paper differ from those a stroke's width away. Even between dense text
    // a quarter of all short runs is paper.
    [[nodiscard]] double MeasureGrain() const {
        constexpr std::size_t rowDistance = 7; // no divisor of the height of JPEG's blocks
        std::vector<int> runs;
        for (std::size_t y = 0; y < m_height; y += rowDistance)
            for (std::size_t x = 0; x + kLanes <= m_width; x += kLanes) {
                const std::uint8_t* const pixels = m_scan + GetPosition(0, x, y);
                int sum = 0;
                for (std::size_t i = 0; i < kLanes; ++i) sum += std::abs(pixels[i] - (pixels + m_reach)[i]);
                runs.push_back(sum);
            }
        if (runs.empty()) return 0;
        const auto quarter = runs.begin() + static_cast<std::ptrdiff_t>(runs.size() / 4);
        std::ranges::nth_element(runs, quarter);
        return std::min(static_cast<double>(*quarter) / kLanes, kMostGrain);
    }

    [[nodiscard]] std::uint8_t GetLeastDepth(std::size_t plane) const {
        const double depth = (kLeastDepth + kGrainFactor * m_grain) * (plane == 0 ? 1 : kColorFactor);
        return static_cast<std::uint8_t>(std::min(std::round(depth), 255.0));
    }

    // Between the darkest and the lightest pixel in and around a cell; in the second plane, only what colour
    // adds to that. Most cells are bare paper, and most others have no colour.
    [[nodiscard]] int GetContrast(std::size_t plane, std::size_t left, std::size_t top) const {
        const std::uint8_t* const corner = m_scan + GetPosition(0, left, top);
        CLanes darkest = ~CLanes{}, lightest{};
        for (std::ptrdiff_t y = -m_reach; y < std::ptrdiff_t{kCellSize} + m_reach; ++y)
            for (const int x : {-m_reach, m_reach}) {
                const std::uint8_t* const first = corner + y * m_pitch + x;
                CLanes pixels = Load(first);
                if (plane > 0) pixels -= GetLower(pixels, Load(first + m_planeSize));
                darkest = GetLower(darkest, pixels);
                lightest = GetHigher(lightest, pixels);
            }
        return std::ranges::max(GetValues(lightest)) - std::ranges::min(GetValues(darkest));
    }

    // How much darker pixels are than the ground on both their sides, which is up to `reach` steps away.
    [[nodiscard]] static CLanes GetDepths(const std::uint8_t* pixels, std::uint8_t inversion,
                                          std::ptrdiff_t step, int reach) {
        const CLanes middle = Load(pixels) ^ inversion;
        CLanes before = middle, behind = middle;
        for (int i = 1; i <= reach; ++i) {
            before = GetHigher(before, Load(pixels - i * step) ^ inversion);
            behind = GetHigher(behind, Load(pixels + i * step) ^ inversion);
        }
        return GetLower(before, behind) - middle;
    }

    // The same, but 0 for pixels that aren't in the middle of a line of that direction.
    [[nodiscard]] CLanes GetLineDepths(const CProbe& probe, const CDirection& direction) const {
        const auto& [across, along, reach] = direction;
        const std::uint8_t* const pixels = m_scan + probe.position;
        const auto get = [&](std::ptrdiff_t step) { return Load(pixels + step) ^ probe.inversion; };
        const CLanes depths = GetDepths(pixels, probe.inversion, across, reach);
        const auto isLowest = get(0) <= GetLower(get(-across), get(across));
        // The flank of something darker is lowest across its slope, too, but isn't level.
        const CLanes slopes = GetHigher(get(-along), get(along)) - GetLower(get(-along), get(along));
        return (isLowest & (slopes <= depths) & (depths >= probe.leastDepth)) ? depths : CLanes{};
    }

    // What is left of such lines. They may have moved aside by a pixel, grown wider or changed their hue. But
    // they have to run the same way: black print doesn't stand in for a line that crosses it.
    [[nodiscard]] CLanes GetSeenDepths(const CProbe& probe, const CDirection& direction) const {
        CLanes depths{};
        for (std::size_t plane = 0; plane <= probe.position / m_planeSize; ++plane)
            for (const std::ptrdiff_t shift : {-direction.across, std::ptrdiff_t{0}, direction.across})
                depths = GetHigher(depths, GetDepths(m_seen + probe.position - plane * m_planeSize + shift,
                                                     probe.inversion, direction.across, direction.reach + 1));
        return depths;
    }

    // Each pixel is judged by the deepest line through it.
    [[nodiscard]] CLosses FindLosses(const CProbe& first, std::size_t count) const {
        CLanes depths{}, left{};
        for (const CDirection& direction : m_directions) {
            const CLanes lines = GetLineDepths(first, direction);
            const auto isDeeper = lines > depths;
            if (!IsAny(isDeeper)) continue;
            depths = GetHigher(depths, lines);
            left = isDeeper ? GetSeenDepths(first, direction) : left;
        }
        // Three quarters tell for all lanes at once that nothing is lost.
        static_assert(std::max(kLeastLeft, kLeastUnfaded) <= 0.75);
        if (!IsAny(left < depths - depths / 4)) return {};
        CLosses losses;
        for (std::size_t i = 0; i < count; ++i) {
            if (left[i] >= m_leastLeft * (depths[i] - m_grain)) continue;
            const CProbe probe{first.position + i, first.inversion, first.leastDepth};
            if ((probe.inversion == kLight && !IsOnDarkGround(probe.position, depths[i])) || !IsLong(probe))
                continue;
            const int paling =
                (m_seen[probe.position] ^ probe.inversion) - (m_scan[probe.position] ^ probe.inversion);
            // Hardly a trace of it is left, and it is the line that has changed, not its ground.
            const bool isErased = left[i] * 4 < depths[i] && paling * 4 > depths[i] * 3;
            losses.lost |= 1u << i;
            if (isErased) losses.erased |= 1u << i;
        }
        return losses;
    }

    // Paper between two dark strokes is a light line as well. Around a light stroke, most is its ground.
    [[nodiscard]] bool IsOnDarkGround(std::size_t position, int depth) const {
        const std::uint8_t* const middle = m_scan + position;
        const int reach = 2 * m_reach, side = 2 * reach + 1, ground = *middle - depth;
        int count = 0;
        for (std::ptrdiff_t y = -reach; y <= reach; ++y)
            for (std::ptrdiff_t x = -reach; x <= reach; ++x)
                count += 2 * std::abs(middle[y * m_pitch + x] - ground) < depth;
        return 2 * count >= side * side;
    }

    // Whether what stands out together with a pixel spans a millimetre, unlike dust and grain.
    [[nodiscard]] bool IsLong(const CProbe& probe) const {
        const auto standsOut = [&](int x, int y) {
            return std::ranges::any_of(m_directions, [&](const CDirection& direction) {
                return GetDepths(m_scan + probe.position + y * m_pitch + x, probe.inversion, direction.across,
                                 direction.reach)[0] >= probe.leastDepth;
            });
        };
        std::vector<std::pair<int, int>> found = {{0, 0}};
        CRegion box{0, 0, 1, 1};
        for (std::size_t i = 0; i < found.size(); ++i) {
            const auto [fromX, fromY] = found[i];
            for (int y = fromY - 1; y <= fromY + 1; ++y)
                for (int x = fromX - 1; x <= fromX + 1; ++x) {
                    if (std::ranges::find(found, std::pair(x, y)) != found.end() || !standsOut(x, y))
                        continue;
                    found.emplace_back(x, y);
                    box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
                           std::max(box.bottom, y + 1)};
                    if (std::max(box.GetWidth(), box.GetHeight()) >= m_millimetre) return true;
                }
        }
        return false;
    }

    const std::uint8_t *m_scan, *m_seen;
    std::size_t m_planes;
    std::ptrdiff_t m_pitch;
    std::size_t m_planeSize, m_width, m_height; // the last two without margins
    double m_millimetre;                        // pixels
    int m_reach;
    double m_grain;
    CStrokes::Harm m_harm;
    double m_leastLeft;
    std::array<CDirection, 4> m_directions;
};

// The cells that have lost too much together with their neighbours, and all around them. A stroke that has
// begun to fade is followed through the cells that have lost more than a stray pixel.
CByteImage MarkDamage(const CByteImage& losses, int least) {
    CByteImage damage(losses.GetWidth(), losses.GetHeight());
    std::vector<std::pair<int, int>> open;
    for (int y = 0; y < losses.GetHeight(); ++y)
        for (int x = 0; x < losses.GetWidth(); ++x) {
            if (losses.At(x, y) == 0) continue;
            int sum = 0;
            VisitNeighbours(losses, x, y, [&](int nextX, int nextY) { sum += losses.At(nextX, nextY); });
            if (sum >= least) open.emplace_back(x, y);
        }
    while (!open.empty()) {
        const auto [x, y] = open.back();
        open.pop_back();
        VisitNeighbours(losses, x, y, [&](int nextX, int nextY) {
            if (!std::exchange(damage.At(nextX, nextY), 1) && losses.At(nextX, nextY) > kStrayLoss)
                open.emplace_back(nextX, nextY);
        });
    }
    return damage;
}

std::size_t CountPlanes(std::uint32_t channels) {
    return channels == 3 ? 2 : 1;
}

} // namespace

CStrokes::CStrokes(const COCRImage& page, double resolution)
    : m_width(page.width), m_height(page.height), m_channels(page.bitsPerPixel / 8),
      m_reduction(std::min(
          {static_cast<std::uint32_t>(std::clamp(resolution / kLeastResolution, 1.0, kLargestReduction)),
           m_width, m_height})),
      m_resolution(resolution / m_reduction),
      m_planes(MakePlanes([&](std::uint32_t y) { return page.GetRow(y); }, 1)) {}

std::vector<CRegion> CStrokes::FindLost(std::uint32_t width, Harm harm, const CRowReader& seen) const {
    const std::uint32_t scale = width / m_width, size = kCellSize * m_reduction;
    const COCRImage planes = MakePlanes(seen, scale);
    const CLineSearch search(m_planes, planes, CountPlanes(m_channels), m_resolution, harm);
    CByteImage losses(static_cast<int>((m_width + size - 1) / size),
                      static_cast<int>((m_height + size - 1) / size));
    for (int y = 0; y < losses.GetHeight(); ++y)
        for (int x = 0; x < losses.GetWidth(); ++x)
            losses.At(x, y) =
                static_cast<std::uint8_t>(std::min(search.CountLosses(x, y), search.GetLeastLoss()));
    std::vector<CRegion> regions = ExtractRegions(MarkDamage(losses, search.GetLeastLoss()));
    for (CRegion& region : regions) region = Enlarge(region, size * scale, m_width * scale, m_height * scale);
    return regions;
}

COCRImage CStrokes::MakePlanes(const CRowReader& read, std::uint32_t scale) const {
    const std::uint32_t width = m_width / m_reduction, height = m_height / m_reduction,
                        side = m_reduction * scale;
    const std::uint32_t rows = height + 2 * kMargin;
    const std::size_t count = CountPlanes(m_channels);
    COCRImage planes(width + 2 * kMargin, static_cast<std::uint32_t>(rows * count), 8);
    const std::uint8_t smoothing = m_reduction > 1 ? kSmoothingOfMeans : kSmoothing;
    std::vector<CPlaneWriter> writers;
    for (std::size_t i = 0; i < count; ++i) writers.emplace_back(planes.GetRow(i * rows), width, smoothing);

    std::vector<std::uint16_t> sums(std::size_t{width} * side * m_channels);
    std::vector<std::uint8_t> means(std::size_t{width} * m_channels), gray(width);
    const auto readReduced = [&](std::uint32_t y) -> const std::uint8_t* {
        if (side == 1) return read(y);
        std::ranges::fill(sums, 0);
        for (std::uint32_t i = 0; i < side; ++i) AddRow(read(y * side + i), sums.size(), sums.data());
        TakeMeans(sums.data(), m_channels, side, width, means.data());
        return means.data();
    };
    for (std::uint32_t y = 0; y < height; ++y) {
        const std::uint8_t* const row = readReduced(y);
        if (m_channels == 1) {
            writers[0].Add(row);
            continue;
        }
        ComputeLuma(row, gray.size(), gray.data());
        writers[0].Add(gray.data());
        TakeDarkestChannel(row, gray.size(), gray.data());
        writers[1].Add(gray.data());
    }
    for (CPlaneWriter& writer : writers) writer.Finish();
    return planes;
}

} // namespace TIFF
