#include "pdf/images/scalingloss.h"

#include "pdf/images/resample.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <numeric>
#include <utility>

namespace PDF {
namespace {

// Lengths are in millimetres on the page.
constexpr double kInch = 25.4;

// What counts as a lost stroke of one colour.
struct CStrokeRule {
    double shortest;     // a lost piece of this length is one
    double widestGap;    // within a piece, which may be a dotted line; wider, and dust joins up
    double longestSpeck; // longer pieces are fragments, see kMostFragments
};
// Ink is the rarer colour. Its millimetre is short of the two ends, which stay where they touch another
// stroke.
constexpr CStrokeRule kInk = {0.8, 0.12, 0.4};
// Dithering moves the dots of a light gray, which would join up across gaps.
constexpr CStrokeRule kDitheredInk = {kInk.shortest, 0, kInk.longestSpeck};
// Narrow gaps between letters close on every scan, and mean nothing: only whole strokes count.
constexpr CStrokeRule kPaper = {1, 0, 1};

// Fragments are the dashes of a line, the hairlines of small letters, or the gaps in a stroke that falls
// apart. They are a stroke when they add up to this length, within kNeighborhood to each side.
constexpr double kMostFragments = 1.5;
constexpr double kNeighborhood = 5;

// Tones are compared in square tiles of this side: large enough to hold a few dots of a halftone.
constexpr double kTileSide = 1;

// An area has changed its tone when all tiles of a square have, in the same direction. Text gets bolder or
// thinner by a tenth in single tiles, but not between its lines: the larger the square, the less it may
// change.
struct CToneLimit {
    int tiles;         // on a side
    double change;     // black to white is 1
    double partOfDots; // and at least this part of the rarer colour has gone
};
constexpr CToneLimit kToneLimits[] = {{3, 0.15, 0}, {4, 0.07, 0}, {6, 0.04, 0}, {3, 0.015, 0.5}};

// Some dozens of bytes are held for each column, and a few bytes of a file can claim any width.
constexpr int kWidestImage = 1 << 17;

// A byte a pixel with one of these bits. Both are set where a byte tells the colours of several pixels.
using CColors = std::vector<unsigned char>;
constexpr unsigned char kBlack = 1;
constexpr unsigned char kWhite = 2;

// One direction of the two images.
struct CAxis {
    int pixels;
    int boxes;
    double pixelLength;

    [[nodiscard]] int GetStart(int box) const { return ComputeBoxStart(pixels, boxes, box); }
    [[nodiscard]] int CountPixels(double length) const {
        return static_cast<int>(std::min<double>(length / pixelLength + 0.5, pixels));
    }
    [[nodiscard]] int CountBoxesOfTile() const {
        return std::max(static_cast<int>(std::int64_t{CountPixels(kTileSide)} * boxes / pixels), 1);
    }
    // How far an edge may move, in pixels: by half a box, rounded up, or with dithering by a whole one.
    [[nodiscard]] int GetReach(bool isDithered) const {
        return isDithered ? pixels / boxes : (pixels - 1) / boxes / 2 + 1;
    }
};

// Joins the lost pixels of one colour into pieces, row by row, and measures these.
class CLostStrokes {
public:
    CLostStrokes(unsigned char color, const CAxis& x, const CAxis& y, const CStrokeRule& rule)
        : m_color(color), m_rule(rule), m_x(x), m_y(y), m_stepX(x.CountPixels(rule.widestGap) + 1),
          m_stepY(y.CountPixels(rule.widestGap) + 1), m_columns(static_cast<std::size_t>(x.pixels)) {}

    void AddRow(const CColors& lost, int row) {
        int left = 0;
        int right = -1;
        for (int x = 0; x < m_x.pixels; ++x) {
            if ((lost[static_cast<std::size_t>(x)] & m_color) == 0) continue;
            if (right >= 0 && x - right > m_stepX) AddRun(left, std::exchange(right, -1), row);
            if (right < 0) left = x;
            right = x;
        }
        if (right >= 0) AddRun(left, right, row);
    }
    [[nodiscard]] bool IsFound() const { return m_isFound; }
    [[nodiscard]] unsigned char GetColor() const { return m_color; }

private:
    // The pixels at its bounds belong to it.
    struct CPiece {
        int left = 0;
        int right = 0;
        int top = 0;
        int bottom = -1; // no piece
    };
    struct CFragment {
        int column;
        int row;
        double length;
    };

    // A run continues the pieces that end just above it.
    void AddRun(int left, int right, int row) {
        CPiece piece{left, right, row, row};
        double known = 0;
        for (int x = std::max(left - m_stepX, 0); x <= std::min(right + m_stepX, m_x.pixels - 1); ++x) {
            const CPiece& above = m_columns[static_cast<std::size_t>(x)];
            if (above.bottom < 0 || row - above.bottom > m_stepY) continue;
            piece = {std::min(piece.left, above.left), std::max(piece.right, above.right),
                     std::min(piece.top, above.top), row};
            known = std::max(known, GetLength(above));
        }
        std::fill(m_columns.begin() + left, m_columns.begin() + right + 1, piece);
        const double length = GetLength(piece);
        m_isFound |= length >= m_rule.shortest;
        if (length > known) AddFragment({left, row, length - known});
    }

    // 0 for a speck.
    [[nodiscard]] double GetLength(const CPiece& piece) const {
        const double length = std::hypot((piece.right - piece.left + 1) * m_x.pixelLength,
                                         (piece.bottom - piece.top + 1) * m_y.pixelLength);
        return length > m_rule.longestSpeck ? length : 0;
    }

    void AddFragment(const CFragment& fragment) {
        m_fragments.push_back(fragment);
        while ((fragment.row - m_fragments.front().row) * m_y.pixelLength > 2 * kNeighborhood)
            m_fragments.pop_front();
        double sum = 0;
        for (const CFragment& other : m_fragments)
            if (std::abs(other.column - fragment.column) * m_x.pixelLength <= kNeighborhood)
                sum += other.length;
        m_isFound |= sum >= kMostFragments;
    }

    const unsigned char m_color;
    const CStrokeRule m_rule;
    const CAxis m_x, m_y;
    const int m_stepX, m_stepY;        // to the furthest pixel that is a neighbour
    std::vector<CPiece> m_columns;     // the piece that was last seen in each, as it was then
    std::deque<CFragment> m_fragments; // what the pieces have grown by, in the rows that are still near
    bool m_isFound = false;
};

// Counts the white pixels of both images in a row of tiles, then in the next one.
class CChangedTones {
public:
    CChangedTones(const CAxis& x, const CAxis& y)
        : m_x(x), m_y(y), m_tileWidth(x.CountBoxesOfTile()), m_tileHeight(y.CountBoxesOfTile()),
          m_source(static_cast<std::size_t>(x.pixels)), m_scaled(static_cast<std::size_t>(x.boxes)) {
        for (CSquares& squares : m_squares) squares.resize(static_cast<std::size_t>(x.boxes / m_tileWidth));
    }

    void AddSourceRow(const CColors& row) { AddWhite(row, m_source); }
    // After the rows that it was made of.
    void AddScaledRow(const CColors& row, int index) {
        AddWhite(row, m_scaled);
        if ((index + 1) % m_tileHeight != 0) return;
        CompareTiles(m_y.GetStart(index + 1) - m_y.GetStart(index + 1 - m_tileHeight));
        std::ranges::fill(m_source, 0);
        std::ranges::fill(m_scaled, 0);
    }
    [[nodiscard]] bool IsFound() const { return m_isFound; }

private:
    using CCounts = std::vector<std::uint32_t>; // for each column
    // For each tile of a row, the side of the largest square of changed tiles whose lower right one it is:
    // positive when they got lighter, negative when darker.
    using CSquares = std::vector<int>;

    static void AddWhite(const CColors& row, CCounts& counts) {
        std::ranges::transform(counts, row, counts.begin(), [](std::uint32_t count, unsigned char color) {
            return count + color / kWhite;
        });
    }

    [[nodiscard]] static double GetTone(const CCounts& counts, int left, int right, int rows) {
        return std::accumulate(counts.begin() + left, counts.begin() + right, 0.0) / (right - left) / rows;
    }

    void CompareTiles(int sourceRows) {
        const auto above = m_squares;
        for (std::size_t tile = 0; tile < above[0].size(); ++tile) {
            const int left = static_cast<int>(tile) * m_tileWidth;
            const int right = left + m_tileWidth;
            const double before = GetTone(m_source, m_x.GetStart(left), m_x.GetStart(right), sourceRows);
            const double change = GetTone(m_scaled, left, right, m_tileHeight) - before;
            const int sign = change > 0 ? 1 : -1;
            const double dots = change > 0 ? 1 - before : before;
            for (std::size_t i = 0; i < above.size(); ++i) {
                const CToneLimit& limit = kToneLimits[i];
                CSquares& squares = m_squares[i];
                const int smallest = tile == 0 ? 0
                                               : std::min({sign * squares[tile - 1],
                                                           sign * above[i][tile - 1], sign * above[i][tile]});
                const bool isChanged = std::abs(change) >= std::max(limit.change, limit.partOfDots * dots);
                const int side = isChanged ? std::max(smallest, 0) + 1 : 0;
                squares[tile] = sign * side;
                m_isFound |= side >= limit.tiles;
            }
        }
    }

    const CAxis m_x, m_y;
    const int m_tileWidth, m_tileHeight; // in boxes
    CCounts m_source;
    CCounts m_scaled;
    std::array<CSquares, std::size(kToneLimits)> m_squares;
    bool m_isFound = false;
};

class CColorReader {
public:
    explicit CColorReader(const CBitonalRows& rows)
        : m_samples(*rows.samples), m_packed(rows.format.GetRowSize()),
          m_width(static_cast<std::size_t>(rows.format.width)) {}

    bool Read(CColors& row) {
        if (m_samples.ReadAll(m_packed.data(), m_packed.size()) != m_packed.size()) return false;
        row.resize(m_width);
        UnpackSamples(m_packed.data(), row.data(), m_width, 1, kWhite - kBlack);
        for (unsigned char& color : row) color += kBlack;
        return true;
    }

private:
    BSE::IByteStream& m_samples;
    std::vector<unsigned char> m_packed;
    const std::size_t m_width;
};

unsigned char FindRarerColor(const CBitonalRows& image) {
    CColorReader reader(image);
    std::int64_t white = 0;
    for (CColors row; reader.Read(row);) white += std::ranges::count(row, kWhite);
    return 2 * white < std::int64_t{image.format.width} * image.format.height ? kWhite : kBlack;
}

// Goes down both images. A pixel is lost when the scaled image doesn't have its colour within reach.
class CComparison {
public:
    CComparison(const CBitonalRows& source, const CBitonalRows& scaled, const CAxis& x, const CAxis& y,
                unsigned char ink, bool isDithered)
        : m_source(source), m_scaled(scaled), m_y(y), m_isDithered(isDithered),
          m_reachY(y.GetReach(isDithered)), m_reachX(static_cast<std::size_t>(x.GetReach(isDithered))),
          m_ink(ink, x, y, isDithered ? kDitheredInk : kInk),
          m_paper(ink == kBlack ? kWhite : kBlack, x, y, kPaper), m_tones(x, y) {
        for (int box = 0; box < x.boxes; ++box)
            m_boxes.resize(static_cast<std::size_t>(x.GetStart(box + 1)), static_cast<std::uint32_t>(box));
    }

    bool FindsNoLoss() {
        if (!ReadRowBelow()) return false;
        m_here = m_below; // the first and the last row are their own neighbours
        for (int box = 0; box < m_y.boxes; ++box) {
            std::swap(m_above, m_here);
            m_here = m_below;
            if (box + 1 < m_y.boxes && !ReadRowBelow()) return false;
            if (!CompareRows(m_y.GetStart(box), m_y.GetStart(box + 1))) return false;
            m_tones.AddScaledRow(m_here.colors, box);
            if (m_ink.IsFound() || m_paper.IsFound() || (m_tones.IsFound() && !m_isDithered)) return false;
        }
        return true;
    }

private:
    struct CScaledRow {
        CColors colors;
        CColors inReach; // of each column of the source
    };

    bool ReadRowBelow() {
        if (!m_scaled.Read(m_below.colors)) return false;
        const std::size_t width = m_boxes.size();
        m_row.assign(width + 2 * m_reachX, 0);
        unsigned char* const wide = m_row.data();
        std::ranges::transform(m_boxes, wide + m_reachX,
                               [colors = m_below.colors.data()](std::uint32_t box) { return colors[box]; });
        m_below.inReach.resize(width);
        unsigned char* const to = m_below.inReach.data();
        // No box is narrower than the reach, so none lies between these three.
        for (std::size_t x = 0, reach = m_reachX; x < width; ++x)
            to[x] = wide[x] | wide[x + reach] | wide[x + 2 * reach];
        return true;
    }

    // Those of the source that make up one row of boxes.
    bool CompareRows(int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            if (!m_source.Read(m_row)) return false;
            m_tones.AddSourceRow(m_row);
            const unsigned char lost = LeaveLost(m_row, y - top < m_reachY ? m_above : m_here,
                                                 bottom - y <= m_reachY ? m_below : m_here);
            for (CLostStrokes* strokes : {&m_ink, &m_paper})
                if ((lost & strokes->GetColor()) != 0) strokes->AddRow(m_row, y);
        }
        return true;
    }

    // Clears the other pixels, and tells which colours are left.
    unsigned char LeaveLost(CColors& row, const CScaledRow& upper, const CScaledRow& lower) const {
        const unsigned char* const first = upper.inReach.data();
        const unsigned char* const second = m_here.inReach.data();
        const unsigned char* const third = lower.inReach.data();
        unsigned char lost = 0;
        for (std::size_t x = 0; unsigned char& color : row) {
            color &= static_cast<unsigned char>(~(first[x] | second[x] | third[x]));
            lost |= color;
            ++x;
        }
        return lost;
    }

    CColorReader m_source, m_scaled;
    const CAxis m_y;
    const bool m_isDithered;
    const int m_reachY;
    const std::size_t m_reachX;
    CLostStrokes m_ink, m_paper;
    CChangedTones m_tones;
    std::vector<std::uint32_t> m_boxes; // of each column of the source
    CScaledRow m_above, m_here, m_below;
    CColors m_row;
};

} // namespace

bool KeepsStrokesAndTones(const CBitonalRows& source, const CBitonalRows& scaled, double resolutionX,
                          double resolutionY, TDitheringMode mode) {
    const bool isMeasurable = resolutionX > 0 && resolutionY > 0 && source.format.width <= kWidestImage;
    if (!isMeasurable || !scaled.samples->Rewind()) return false;
    const unsigned char ink = FindRarerColor(scaled);
    if (!source.samples->Rewind() || !scaled.samples->Rewind()) return false;
    const CAxis x{source.format.width, scaled.format.width, kInch / resolutionX};
    const CAxis y{source.format.height, scaled.format.height, kInch / resolutionY};
    return CComparison(source, scaled, x, y, ink, mode != TDitheringMode::None).FindsNoLoss();
}

} // namespace PDF
