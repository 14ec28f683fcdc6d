#include "pdf/images/scalingloss.h"

#include "pdf/images/image.h"
#include "pdf/images/letters.h"
#include "pdf/images/resample.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numeric>
#include <optional>
#include <string_view>
#include <utility>

namespace PDF {
namespace {

// Lengths are in millimetres on the page.
constexpr double kInch = 25.4;

// Lost pixels that touch each other make a piece. Which pieces tell of a lost stroke:
struct CStrokeRule {
    double alone;     // one of this length,
    double inPairs;   // or two of this length within kPairDistance
    double widestGap; // pixels that are no further apart count as touching
};
// A stroke stays where it meets another one, and here and there where it slants: of a millimetre, half may be
// all that is lost, or two quarters. With shorter pieces dust would count, with longer ones a plus sign could
// become a minus.
constexpr CStrokeRule kInk = {0.48, 0.25, 0};
// With wider gaps or shorter pieces, grains of dust would join up to a dotted line.
constexpr CStrokeRule kDottedInk = {0.8, 0.8, 0.12};
// Narrow gaps between letters close on every scan, and mean nothing: only whole strokes count.
constexpr CStrokeRule kPaper = {1, 1, 0};

// From one letter to the next, for a line that strikes them out. Further, and unrelated hairs make a pair.
constexpr double kPairDistance = 2;

// Ink is the rarer colour of the image. The other one is ink too where it stands on a ground of that, as the
// white letters in a table's black head do. The ground is a square that reaches this far to each side: a
// smaller one would fit into a heavy headline, a larger one would miss the table's head.
constexpr double kGroundDistance = 2.5;
// The part of it that has to be ink. Lower, and bold text is a ground for the gaps between its letters;
// higher, and bold white letters leave too little of theirs.
constexpr double kLeastInkOfGround = 0.55;
// To each side. It bounds the time where a host asks for a very high resolution.
constexpr int kMostGroundBoxes = 32;

// Tones are compared in square tiles of this side: a smaller one wouldn't hold a few dots of a halftone,
// larger ones would miss small areas.
constexpr double kTileSide = 1;

// An area has changed its tone when all tiles of a square have, in the same direction. Text gets bolder or
// thinner by a tenth in single tiles, but not between its lines: the larger the square, the less it may
// change. With lower limits pages of text keep their resolution, with higher ones grays shift visibly.
struct CToneLimit {
    int tiles;         // on a side
    double change;     // black to white is 1
    double partOfDots; // and at least this part of the rarer colour has gone
};
constexpr CToneLimit kToneLimits[] = {
    {3, 0.15, 0},
    {4, 0.07, 0},
    {6, 0.04, 0},
    {3, 0.015, 0.5}, // a light shade that vanishes; a lighter one is dust
};

// Some dozens of bytes are held for each column, and a few bytes of a file can claim any width.
constexpr int kWidestImage = 1 << 17;

// A byte a pixel with one of these bits. Both are set where a byte tells the colours of several pixels.
using CColors = std::vector<unsigned char>;
constexpr unsigned char kBlack = 1;
constexpr unsigned char kWhite = 2;

// The next pixel of this colour, or the width of the row.
int FindColor(const CColors& row, int from, unsigned char color) {
    const std::string_view pixels(reinterpret_cast<const char*>(row.data()), row.size());
    return static_cast<int>(
        std::min(pixels.find(static_cast<char>(color), static_cast<std::size_t>(from)), pixels.size()));
}

// One direction of the two images.
struct CAxis {
    int pixels;
    int boxes;
    double pixelLength;

    [[nodiscard]] int GetStart(int box) const { return ComputeBoxStart(pixels, boxes, box); }
    [[nodiscard]] int FindBox(int pixel) const {
        return static_cast<int>(std::int64_t{pixel} * boxes / pixels);
    }
    [[nodiscard]] int CountPixels(double length) const {
        return static_cast<int>(std::min<double>(length / pixelLength + 0.5, pixels));
    }
    [[nodiscard]] int CountBoxes(double length) const {
        return std::max(static_cast<int>(std::int64_t{CountPixels(length)} * boxes / pixels), 1);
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
          m_stepY(y.CountPixels(rule.widestGap) + 1), m_columns(static_cast<std::size_t>(x.pixels)),
          m_waiting(m_columns.size()) {}

    void AddRow(const CColors& lost, int row) {
        for (int left = FindColor(lost, 0, m_color); left < m_x.pixels;) {
            int right = left;
            int next = 0;
            while ((next = FindColor(lost, right + 1, m_color)) < m_x.pixels && next - right <= m_stepX)
                right = next;
            AddRun(left, right, row);
            left = next;
        }
    }
    [[nodiscard]] bool IsFound() const { return m_isFound; }

private:
    // The pixels at its bounds belong to it.
    struct CPiece {
        int left = 0;
        int right = 0;
        int top = 0;
        int bottom = -1; // no piece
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
        m_isFound |= length >= m_rule.alone;
        if (length >= m_rule.inPairs && known < m_rule.inPairs && !m_isFound) FindPartner(left, row);
    }

    [[nodiscard]] double GetLength(const CPiece& piece) const {
        return std::hypot((piece.right - piece.left + 1) * m_x.pixelLength,
                          (piece.bottom - piece.top + 1) * m_y.pixelLength);
    }

    // For a piece that has just become long enough here. It waits for a later one, too.
    void FindPartner(int column, int row) {
        const int distance = m_x.CountPixels(kPairDistance);
        for (int x = std::max(column - distance, 0); x <= std::min(column + distance, m_x.pixels - 1); ++x)
            m_isFound |= row < m_waiting[static_cast<std::size_t>(x)];
        m_waiting[static_cast<std::size_t>(column)] = std::int64_t{row} + m_y.CountPixels(kPairDistance) + 1;
    }

    const unsigned char m_color;
    const CStrokeRule m_rule;
    const CAxis m_x, m_y;
    const int m_stepX, m_stepY;          // to the furthest pixel that is a neighbour
    std::vector<CPiece> m_columns;       // the piece that was last seen in each, as it was then
    std::vector<std::int64_t> m_waiting; // for each, the row before which a piece there finds a partner
    bool m_isFound = false;
};

// Counts the white pixels of both images in a row of tiles, then in the next one.
class CChangedTones {
public:
    CChangedTones(const CAxis& x, const CAxis& y)
        : m_x(x), m_y(y), m_tileWidth(x.CountBoxes(kTileSide)), m_tileHeight(y.CountBoxes(kTileSide)),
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

void UnpackColors(const unsigned char* packed, int width, CColors& row) {
    row.resize(static_cast<std::size_t>(width));
    UnpackSamples(packed, row.data(), row.size(), 1, kWhite - kBlack);
    for (unsigned char& color : row) color += kBlack;
}

// Tells the colours of the scaled rows, which belong to the caller, and where these are ink.
class CScaledImage {
public:
    CScaledImage(std::span<const unsigned char> bits, const CAxis& x, const CAxis& y)
        : m_bits(bits), m_width(x.boxes), m_height(y.boxes),
          m_groundX(std::min(x.CountBoxes(kGroundDistance), kMostGroundBoxes)),
          m_groundY(std::min(y.CountBoxes(kGroundDistance), kMostGroundBoxes)),
          m_ink(GetWhitePart(0, 0, m_width, m_height) < 0.5 ? kWhite : kBlack) {}

    void GetRow(int y, CColors& row) const { UnpackColors(FindRow(y), m_width, row); }
    [[nodiscard]] unsigned char GetInk() const { return m_ink; }
    [[nodiscard]] bool HasGroundOfInk() const {
        for (int y = 0; y < m_height; y += m_groundY)
            for (int x = 0; x < m_width; x += m_groundX)
                if (HasGroundOfInk(x, y)) return true;
        return false;
    }
    [[nodiscard]] bool HasGroundOfInk(int x, int y) const {
        const double white =
            GetWhitePart(std::max(x - m_groundX, 0), std::max(y - m_groundY, 0),
                         std::min(x + m_groundX + 1, m_width), std::min(y + m_groundY + 1, m_height));
        return (m_ink == kWhite ? white : 1 - white) >= kLeastInkOfGround;
    }

private:
    [[nodiscard]] const unsigned char* FindRow(int y) const {
        return &m_bits[static_cast<std::size_t>(std::int64_t{y} * ((m_width + 7) / 8))];
    }

    // Of the whole bytes that hold these columns. The bits behind a row's end are 0.
    [[nodiscard]] double GetWhitePart(int left, int top, int right, int bottom) const {
        const int first = left / 8;
        const int end = (right + 7) / 8;
        std::int64_t white = 0;
        for (int y = top; y < bottom; ++y)
            for (const unsigned char byte : std::span(FindRow(y) + first, FindRow(y) + end))
                white += std::popcount(byte);
        return static_cast<double>(white) / (std::min(8 * end, m_width) - 8 * first) / (bottom - top);
    }

    const std::span<const unsigned char> m_bits;
    const int m_width, m_height;
    const int m_groundX, m_groundY; // boxes to each side
    const unsigned char m_ink;
};

// Goes down both images. A pixel is lost when the scaled image doesn't have its colour within reach.
class CComparison {
public:
    CComparison(BSE::IByteStream& source, std::span<const unsigned char> scaled, const CAxis& x,
                const CAxis& y, bool isDithered)
        : m_source(source), m_scaled(scaled, x, y), m_x(x), m_y(y), m_isDithered(isDithered),
          m_reachY(y.GetReach(isDithered)), m_reachX(static_cast<std::size_t>(x.GetReach(isDithered))),
          m_paperColor(m_scaled.GetInk() == kBlack ? kWhite : kBlack), m_ink(m_scaled.GetInk(), x, y, kInk),
          m_dottedInk(m_scaled.GetInk(), x, y, kDottedInk), m_paper(m_paperColor, x, y, kPaper),
          m_tones(x, y), m_letters(x.pixels, x.pixelLength, y.pixelLength, m_scaled.GetInk()),
          m_packed(BSE::ComputeRowSize(x.pixels, 1, 1)) {
        if (!isDithered && m_scaled.HasGroundOfInk())
            m_lettersOnInk.emplace(x.pixels, x.pixelLength, y.pixelLength, m_paperColor);
        for (int box = 0; box < x.boxes; ++box)
            m_boxes.resize(static_cast<std::size_t>(x.GetStart(box + 1)), static_cast<std::uint32_t>(box));
    }

    bool FindsNoLoss() {
        LoadRowBelow(0);
        m_here = m_below; // the first and the last row are their own neighbours
        for (int box = 0; box < m_y.boxes; ++box) {
            std::swap(m_above, m_here);
            m_here = m_below;
            if (box + 1 < m_y.boxes) LoadRowBelow(box + 1);
            if (!CompareRows(box)) return false;
            m_tones.AddScaledRow(m_here.colors, box);
            if (m_ink.IsFound() || m_paper.IsFound()) return false;
            // Dithering moves the dots of a gray, which join like parts of letters, and keeps its tone.
            if (!m_isDithered && (m_dottedInk.IsFound() || m_tones.IsFound() || HasOtherLetters()))
                return false;
        }
        m_letters.Finish();
        if (m_lettersOnInk) m_lettersOnInk->Finish();
        return !HasOtherLetters();
    }

private:
    // One figure that became another is too many, and so is one lost minus sign.
    [[nodiscard]] bool HasOtherLetters() {
        return !m_letters.GetChanges().empty() || !m_letters.GetLostMarks().empty() ||
               (m_lettersOnInk && (HasNewOneOnInk(m_lettersOnInk->GetChanges(), m_judgedChanges) ||
                                   HasNewOneOnInk(m_lettersOnInk->GetLostMarks(), m_judgedMarks)));
    }

    [[nodiscard]] bool HasNewOneOnInk(const std::vector<CLetterComparison::CPlace>& places,
                                      std::size_t& judged) const {
        while (judged < places.size()) {
            const auto& [left, top, right, bottom] = places[judged++];
            if (m_scaled.HasGroundOfInk(m_x.FindBox((left + right) / 2), m_y.FindBox((top + bottom) / 2)))
                return true;
        }
        return false;
    }

    struct CScaledRow {
        CColors colors;
        CColors atSource, inReach; // at and around each column of the source
    };

    void LoadRowBelow(int box) {
        m_scaled.GetRow(box, m_below.colors);
        const std::size_t width = m_boxes.size();
        m_row.assign(width + 2 * m_reachX, 0);
        unsigned char* const wide = m_row.data();
        std::ranges::transform(m_boxes, wide + m_reachX,
                               [colors = m_below.colors.data()](std::uint32_t box) { return colors[box]; });
        m_below.atSource.assign(wide + m_reachX, wide + m_reachX + width);
        m_below.inReach.resize(width);
        unsigned char* const to = m_below.inReach.data();
        // No box is narrower than the reach, so none lies between these three.
        for (std::size_t x = 0, reach = m_reachX; x < width; ++x)
            to[x] = wide[x] | wide[x + reach] | wide[x + 2 * reach];
    }

    // Those of the source that make up one row of boxes.
    bool CompareRows(int box) {
        const int top = m_y.GetStart(box);
        const int bottom = m_y.GetStart(box + 1);
        for (int y = top; y < bottom; ++y) {
            if (m_source.ReadAll(m_packed.data(), m_packed.size()) != m_packed.size()) return false;
            UnpackColors(m_packed.data(), m_x.pixels, m_row);
            if (!m_isDithered) m_letters.AddRow(m_row.data(), m_here.atSource.data());
            if (m_lettersOnInk) m_lettersOnInk->AddRow(m_row.data(), m_here.atSource.data());
            m_tones.AddSourceRow(m_row);
            LeaveLost(m_row, y - top < m_reachY ? m_above : m_here,
                      bottom - y <= m_reachY ? m_below : m_here);
            m_paper.AddRow(m_row, y);
            m_dottedInk.AddRow(m_row, y); // not yet the pinholes in black areas, which lie as close as dots
            MarkWritingOnInk(box);
            m_ink.AddRow(m_row, y);
        }
        return true;
    }

    // Lost paper counts as ink where it is white writing on black, or the other way round.
    void MarkWritingOnInk(int box) {
        int asked = -1; // eight boxes in a row have one ground, to save time
        bool isWriting = false;
        for (int x = -1; (x = FindColor(m_row, x + 1, m_paperColor)) < m_x.pixels;) {
            const auto middle = static_cast<int>(m_boxes[static_cast<std::size_t>(x)] / 8 * 8 + 4);
            if (std::exchange(asked, middle) != middle) isWriting = m_scaled.HasGroundOfInk(middle, box);
            if (isWriting) m_row[static_cast<std::size_t>(x)] = m_scaled.GetInk();
        }
    }

    // Clears the other pixels.
    void LeaveLost(CColors& row, const CScaledRow& upper, const CScaledRow& lower) const {
        const unsigned char* const first = upper.inReach.data();
        const unsigned char* const second = m_here.inReach.data();
        const unsigned char* const third = lower.inReach.data();
        for (std::size_t x = 0; unsigned char& color : row) {
            color &= static_cast<unsigned char>(~(first[x] | second[x] | third[x]));
            ++x;
        }
    }

    BSE::IByteStream& m_source;
    const CScaledImage m_scaled;
    const CAxis m_x, m_y;
    const bool m_isDithered;
    const int m_reachY;
    const std::size_t m_reachX;
    const unsigned char m_paperColor;
    CLostStrokes m_ink, m_dottedInk, m_paper;
    CChangedTones m_tones;
    CLetterComparison m_letters;
    std::optional<CLetterComparison> m_lettersOnInk;    // in the colour of paper, where there are any
    std::size_t m_judgedChanges = 0, m_judgedMarks = 0; // of these
    std::vector<unsigned char> m_packed;                // a row of the source
    std::vector<std::uint32_t> m_boxes;                 // of each column of the source
    CScaledRow m_above, m_here, m_below;
    CColors m_row;
};

} // namespace

bool KeepsContent(CImage& source, std::span<const unsigned char> scaled, int width, int height,
                  TDitheringMode mode) {
    const CAxis x{source.GetWidth(), width, kInch / source.GetResolutionX()};
    const CAxis y{source.GetHeight(), height, kInch / source.GetResolutionY()};
    const bool isMeasurable =
        source.GetResolutionX() > 0 && source.GetResolutionY() > 0 && x.pixels <= kWidestImage;
    const BSE::CByteStreamPtr samples = source.GetSampleStream();
    return isMeasurable && samples->Rewind() &&
           CComparison(*samples, scaled, x, y, mode != TDitheringMode::None).FindsNoLoss();
}

} // namespace PDF
