/*
 * Draws the shapes at the ends of lines, all in multiples of the line width. A direction from the
 * end into the line orients arrows, butts and slashes, while squares, circles and diamonds stay
 * upright. Callers ask for the size to make room and whether the line must be shortened, and then
 * draw the ending at the point where the line stops. Names that are not known draw nothing.
 */
#include "pdf/annotations/lineending.h"

#include <array>
#include <cmath>
#include <numbers>

namespace PDF {
namespace {

using std::numbers::pi;

// From a point, at an angle to a line through it.
class CDirection {
public:
    // atan2 copes with vertical lines, and gives 0 when both points are the same.
    CDirection(CPoint from, CPoint to) : m_angle(std::atan2(to.y - from.y, to.x - from.x)) {}
    [[nodiscard]] CPoint Go(CPoint point, double distance, double angle = 0) const {
        return {point.x + std::cos(m_angle + angle) * distance,
                point.y + std::sin(m_angle + angle) * distance};
    }

private:
    double m_angle;
};

void DrawLine(CAPGenerator& content, CPoint from, CPoint to) {
    content.MoveTo(from.x, from.y);
    content.LineTo(to.x, to.y);
    content.Stroke();
}

} // namespace

// A reversed arrow reaches farthest: 1 width to its tip and 9 * cos 30°, about 7.8, to its
// corners. The rest of the 11 is for the stroke.
double GetLineEndingSize(std::string_view name, double lineWidth) {
    // Reversed arrows begin behind the end, and their corners are sharp.
    return name.empty() || name == "None" ? 0 : lineWidth * 11;
}

// Reversed arrows are not among these, since they begin outside the end.
bool CoversLineEnd(std::string_view name) {
    constexpr std::array<std::string_view, 5> kNames{"Square", "OpenArrow", "ClosedArrow", "Circle",
                                                     "Diamond"};
    return std::ranges::find(kNames, name) != kNames.end();
}

void DrawLineEnding(CAPGenerator& content, std::string_view name, CPoint end, CPoint from, double lineWidth) {
    const CDirection inwards(end, from);
    const double radius = lineWidth * 3;
    const double length = lineWidth * 9;

    const auto drawArrow = [&](double turn, bool isClosed) {
        // Arms 60° apart have a mitred corner that juts out by half the width / sin 30°, a whole
        // width. Moved inwards by as much, a forward arrow just touches the end.
        const CPoint tip = inwards.Go(end, lineWidth, turn);
        const CPoint left = inwards.Go(tip, length, turn + pi / 6);
        const CPoint right = inwards.Go(tip, length, turn - pi / 6);
        content.MoveTo(left.x, left.y);
        content.LineTo(tip.x, tip.y);
        content.LineTo(right.x, right.y);
        if (!isClosed) return content.Stroke();
        content.ClosePath();
        content.Paint();
    };

    if (name == "Square") {
        content.Rectangle(end.x - radius, end.y - radius, radius * 2, radius * 2);
        content.Paint();
    } else if (name == "Circle") {
        content.Circle(end.x, end.y, radius);
        content.ClosePath();
        content.Paint();
    } else if (name == "Diamond") {
        content.MoveTo(end.x, end.y - radius);
        content.LineTo(end.x + radius, end.y);
        content.LineTo(end.x, end.y + radius);
        content.LineTo(end.x - radius, end.y);
        content.ClosePath();
        content.Paint();
    } else if (name == "OpenArrow" || name == "ClosedArrow") {
        drawArrow(0, name == "ClosedArrow");
    } else if (name == "ROpenArrow" || name == "RClosedArrow") {
        // Half a turn makes the arms open away from the line.
        drawArrow(pi, name == "RClosedArrow");
    } else if (name == "Butt") {
        DrawLine(content, inwards.Go(end, radius, pi / 2), inwards.Go(end, radius, -pi / 2));
    } else if (name == "Slash") {
        // The negative distance goes the opposite way, so the stroke passes through the end and is
        // 18 widths long.
        DrawLine(content, inwards.Go(end, length, pi / 3), inwards.Go(end, -length, pi / 3));
    }
}

} // namespace PDF
