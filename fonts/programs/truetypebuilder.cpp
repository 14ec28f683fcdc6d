/*
 * Turns the outlines of a font program into TrueType glyphs and the tables that describe them.
 * Each glyph is drawn into a sink of its own, which scales, rounds and collects the points, turns
 * cubic curves into quadratic ones and finally packs everything into the bytes of a "glyf" entry.
 * The builder then reads the box back from these bytes to gather bearings and extremes. The font
 * is changed only after the last glyph has succeeded, so a failure leaves it as it was.
 */
#include "fonts/programs/truetypebuilder.h"

#include "fonts/formats/glyf.h"
#include "fonts/formats/quadratic.h"

#include <algorithm>
#include <cmath>

namespace PDF {
namespace {

// The end of a contour is stored as a 16-bit point number, and the largest count of points has 16
// bits too.
constexpr std::size_t kMostPoints = 0xFFFF;

struct CPoint {
    std::int16_t x = 0;
    std::int16_t y = 0;
    bool isControl = false;

    bool operator==(const CPoint&) const = default;
};

// Collects the contours of one glyph.
class CContourSink final : public PS::CGlyphSink {
public:
    explicit CContourSink(const std::array<double, 6>& fontMatrix)
        : m_matrix{fontMatrix[0], fontMatrix[1], fontMatrix[2], fontMatrix[3], fontMatrix[4], fontMatrix[5]} {
    }

    // Has to come before the first line or curve, since Add appends to the last contour. The first
    // point of a contour is therefore always on the curve.
    void MoveTo(BSE::CPoint to) override {
        EndContour();
        m_pen = to;
        m_contours.push_back({Place(to)});
    }
    void LineTo(BSE::CPoint to) override {
        Add(Place(to));
        m_pen = to;
    }
    void CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) override {
        // The pen is kept in the program's own units, so curves are split before anything is
        // rounded and errors don't add up from piece to piece.
        for (const TTF::CQuadratic& piece : TTF::MakeQuadratic(m_pen, control1, control2, to)) {
            if (!piece.isLine) {
                CPoint control = Place(piece.control);
                control.isControl = true;
                Add(control);
            }
            Add(Place(piece.end));
        }
        m_pen = to;
    }

    // Empty for a glyph that draws nothing; no value for one that the format can't hold.
    std::optional<TTF::TTable> Finish() {
        // Closes the last contour, which no MoveTo follows. Call Finish only once: a second call
        // would reverse a contour again.
        EndContour();
        std::size_t points = 0;
        for (const auto& contour : m_contours) points += contour.size();
        // A negative number of contours marks a composed glyph, so the count must stay within the
        // positive half of 16 bits.
        if (!m_fits || points > kMostPoints || m_contours.size() > 0x7FFF) return std::nullopt;
        if (points == 0) return TTF::TTable();

        TTF::TTable glyph;
        Put(glyph, m_contours.size());
        CPoint low{0x7FFF, 0x7FFF};
        CPoint high{-0x8000, -0x8000};
        for (const auto& contour : m_contours) {
            for (const CPoint point : contour) {
                low = {std::min(low.x, point.x), std::min(low.y, point.y)};
                high = {std::max(high.x, point.x), std::max(high.y, point.y)};
            }
        }
        // The box takes bytes 2 to 9, after the number of contours; BuildTrueTypeOutlines reads it
        // from there. Control points count too, so it may be larger than the curve.
        for (const std::int16_t value : {low.x, low.y, high.x, high.y})
            Put(glyph, static_cast<std::uint16_t>(value));
        std::size_t end = 0;
        // Stores the number of each contour's last point: contours of 4 and 3 points give 3 and 6.
        for (const auto& contour : m_contours) Put(glyph, (end += contour.size()) - 1);
        Put(glyph, 0); // instructions
        PutPoints(glyph);
        return glyph;
    }

private:
    // High byte first, as in all TrueType tables. Only the low 16 bits are kept, so negative
    // values come as their two's complement.
    static void Put(TTF::TTable& to, std::size_t value) {
        to.push_back(static_cast<std::uint8_t>(value >> 8));
        to.push_back(static_cast<std::uint8_t>(value));
    }

    CPoint Place(BSE::CPoint point) {
        point.Transform(m_matrix);
        const auto round = [this](double value) {
            // The matrix leads to a unit em, which is 1000 units here: with a scale of 0.001,
            // 250.4 becomes 250.
            value = std::floor(value * 1000 + 0.5);
            // The widest step is 0x3FFF + 0x4000 = 0x7FFF, just within 16 signed bits. Once one
            // coordinate fails, the whole glyph is refused.
            m_fits = m_fits && value >= -0x4000 && value <= 0x3FFF; // so that every step fits too
            return m_fits ? static_cast<std::int16_t>(value) : std::int16_t{0};
        };
        return {round(point.x), round(point.y)};
    }

    void Add(CPoint point) {
        auto& contour = m_contours.back();
        // Drops points that rounding has put on the one before. A control point differs from a
        // point on the curve even at the same place, and stays.
        if (contour.back() != point) contour.push_back(point);
    }

    // The way back to the start is implied. PostScript outlines run the other way round.
    void EndContour() {
        if (m_contours.empty()) return;
        auto& contour = m_contours.back();
        while (contour.size() > 1 && contour.back() == contour.front()) contour.pop_back();
        // Fewer than three points enclose no area.
        if (contour.size() < 3) {
            m_contours.pop_back();
        } else {
            // The start keeps its place: A B C D becomes A D C B. Control points stay between the
            // same neighbours.
            std::reverse(contour.begin() + 1, contour.end());
        }
    }

    void PutPoints(TTF::TTable& glyph) const {
        enum : std::uint8_t {
            kOnCurve = 1,
            kShortX = 2,
            kShortY = 4,
            kRepeat = 8,
            kPositiveX = 16,
            kPositiveY = 32
        };
        TTF::TTable flags;
        TTF::TTable xs;
        TTF::TTable ys;
        // Steps are relative to the point before, also across contours; the first one counts from
        // 0, 0.
        CPoint last;
        bool isRepeated = false;
        // Appends the bytes of one step and returns its flag bits. For x, 20 gives the byte 20
        // with short and positive, -20 the same byte with short alone, and -300 the two bytes FE
        // D4 with no bits.
        const auto putStep = [](TTF::TTable& to, int step, std::uint8_t isShort, std::uint8_t isPositive) {
            if (step == 0) return isPositive; // with the long form: the same as before
            if (step < -255 || step > 255) {
                Put(to, static_cast<std::uint16_t>(step));
                return std::uint8_t{0};
            }
            to.push_back(static_cast<std::uint8_t>(std::abs(step)));
            return static_cast<std::uint8_t>(step > 0 ? isShort | isPositive : isShort);
        };
        for (const auto& contour : m_contours) {
            for (const CPoint point : contour) {
                const auto flag = static_cast<std::uint8_t>(
                    (point.isControl ? 0 : kOnCurve) | putStep(xs, point.x - last.x, kShortX, kPositiveX) |
                    putStep(ys, point.y - last.y, kShortY, kPositiveY));
                last = point;
                // A run is the flag with the repeat bit, then the number of further points: four
                // equal flags 1 become 9, 3. At 255 a new run starts. isRepeated tells whether the
                // last byte is such a count, which could otherwise be taken for a flag.
                if (isRepeated && flags[flags.size() - 2] == (flag | kRepeat) && flags.back() < 255) {
                    ++flags.back();
                } else if (!isRepeated && !flags.empty() && flags.back() == flag) {
                    flags.back() |= kRepeat;
                    flags.push_back(1);
                    isRepeated = true;
                } else {
                    flags.push_back(flag);
                    isRepeated = false;
                }
            }
        }
        // Readers find the coordinates only by going through the flags, so the order is fixed:
        // flags, all x, all y.
        for (const TTF::TTable* part : {&flags, &xs, &ys})
            glyph.insert(glyph.end(), part->begin(), part->end());
    }

    BSE::CTransformMatrix m_matrix;
    BSE::CPoint m_pen;
    std::vector<std::vector<CPoint>> m_contours;
    bool m_fits = true;
};

} // namespace

bool BuildTrueTypeOutlines(const CFontProgram& program, TTF::CTTF& font) {
    std::vector<TTF::TTable> glyphs;
    std::vector<TTF::CGlyphMetrics> metrics;
    const std::vector<double> widths = program.GetWidths();
    TTF::CMaxp maxp;
    TTF::CHead head;
    head.unitsPerEm = 1000;
    head.flags = 3; // baseline at 0, side bearings as they are
    head.lowestRecPPEM = 9;
    head.fontDirectionHint = 2;
    TTF::CHhea hhea;
    hhea.minLeftSideBearing = hhea.minRightSideBearing = 1000;
    hhea.caretSlopeRise = 1;
    for (std::uint16_t number = 0; number < program.GetGlyphCount(); ++number) {
        CContourSink sink(program.GetFontMatrix());
        // One glyph that can't be drawn or held fails the whole font, whereas a blank one is fine.
        if (!program.DrawGlyph(number, sink)) return false;
        std::optional<TTF::TTable> glyph = sink.Finish();
        if (!glyph) return false;
        const double width = number < widths.size() ? widths[number] : 0;
        // Rounds to the nearest unit: 499.6 becomes 500. Negative widths end at 0.
        TTF::CGlyphMetrics entry{static_cast<std::uint16_t>(std::clamp(width + 0.5, 0.0, 65535.0)), 0};
        // Blank glyphs have no box to read; they keep their advance and leave the extremes alone.
        if (!glyph->empty()) {
            const auto get = [&glyph](std::size_t at) {
                return static_cast<std::int16_t>((*glyph)[at] << 8 | (*glyph)[at + 1]);
            };
            entry.bearing = get(2);
            const std::int16_t xMax = get(6);
            // Kept as int, because an advance of up to 65535 may exceed 16 signed bits.
            const int rest = entry.advance - xMax;
            hhea.minLeftSideBearing = std::min(hhea.minLeftSideBearing, entry.bearing);
            hhea.minRightSideBearing =
                static_cast<std::int16_t>(std::clamp(rest, -0x8000, int{hhea.minRightSideBearing}));
            hhea.xMaxExtent = std::max(hhea.xMaxExtent, xMax);
            head.xMin = std::min(head.xMin, entry.bearing);
            head.yMin = std::min(head.yMin, get(4));
            head.xMax = std::max(head.xMax, xMax);
            head.yMax = std::max(head.yMax, get(8));
            const TTF::CGlyphSize size = TTF::GetGlyphSize(*glyph);
            maxp.maxPoints = std::max(maxp.maxPoints, static_cast<std::uint16_t>(size.points));
            maxp.maxContours = std::max(maxp.maxContours, static_cast<std::uint16_t>(size.contours));
        }
        hhea.advanceWidthMax = std::max(hhea.advanceWidthMax, entry.advance);
        metrics.push_back(entry);
        glyphs.push_back(std::move(*glyph));
    }
    maxp.numGlyphs = program.GetGlyphCount();
    maxp.maxZones = 2;
    font.SetTable("head", head.Write());
    font.SetTable("maxp", maxp.Write());
    font.SetTable("hhea", hhea.Write());
    font.SetHorizontalMetrics(metrics);
    font.SetGlyphs(std::vector<TTF::TBytes>(glyphs.begin(), glyphs.end()));
    return true;
}

} // namespace PDF
