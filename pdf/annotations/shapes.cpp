/*
 * Builds the appearance streams of squares, circles, polygons, open lines and ink. The coordinates
 * come from the annotation's dictionary or rectangle and go as a path to a generator, which needs
 * the colors and the border before the path is painted. Squares and circles stay within the
 * annotation's rectangle, while the other shapes work out a box from their points and hand it over
 * together with the finished form. Shapes with too few points give up before a generator is made.
 * Ink strokes are first thinned out and then turned into Bézier curves.
 */
#include "pdf/annotations/shapes.h"

#include "pdf/annotations/apgenerator.h"
#include "pdf/annotations/lineending.h"
#include "pdf/annotations/shapebox.h"

#include <cmath>
#include <numbers>

namespace PDF {
namespace {

// How far the corner of two lines may stand out, in line widths, until it is cut off.
constexpr double kLongestMiter = 5;

// Adds the path alone, as four curves from the leftmost point round and back to it; the caller
// paints it.
void DrawEllipse(CAPGenerator& content, const CRect& box) {
    // How far the control points of a quarter of a circle lie from its ends.
    constexpr double kControl = (std::numbers::sqrt2 - 1) / 3 * 4;
    const double x = (box.x1 + box.x2) / 2;
    const double y = (box.y1 + box.y2) / 2;
    // The factor is about 0.5523, so for a radius of 100 the control points lie 55.2 from the ends
    // of the quarter.
    const double dx = (box.x2 - x) * kControl;
    const double dy = (box.y2 - y) * kControl;
    content.MoveTo(box.x1, y);
    content.CurveTo(box.x1, y - dy, x - dx, box.y1, x, box.y1);
    content.CurveTo(x + dx, box.y1, box.x2, y - dy, box.x2, y);
    content.CurveTo(box.x2, y + dy, x + dx, box.y2, x, box.y2);
    content.CurveTo(x - dx, box.y2, box.x1, y + dy, box.x1, y);
    content.ClosePath();
}

// Pens report more points than their line needs.
std::vector<CPoint> ThinOut(const std::vector<CPoint>& stroke) {
    // Needs at least one point. The first and the last one are kept in any case, so a stroke of
    // two points or more never shrinks to one.
    constexpr double kLeastDistance = 3;
    std::vector<CPoint> kept{stroke.front()};
    double distance = 0;
    for (std::size_t i = 1; i < stroke.size(); ++i) {
        distance += GetDistance(stroke[i - 1], stroke[i]);
        if (distance < kLeastDistance && i + 1 < stroke.size()) {
            // Replaces the way along the dropped points by the straight distance from the last
            // kept one, so that a pen trembling on the spot doesn't add up its way.
            distance = GetDistance(kept.back(), stroke[i]);
            continue;
        }
        kept.push_back(stroke[i]);
        distance = 0;
    }
    return kept;
}

// Smooth curves through all points: at each they run as its two neighbours lie. Behind the first point stand
// the two control points and the end of each curve.
std::vector<CPoint> MakeCurves(const std::vector<CPoint>& stroke) {
    const std::vector<CPoint> points = ThinOut(stroke);
    // The first point has no neighbour before it, so its control point coincides with it; the last
    // one is treated likewise. From n kept points come 3n - 2 entries.
    std::vector<CPoint> curves{points[0], points[0]};
    for (std::size_t i = 1; i + 1 < points.size(); ++i) {
        const CPoint& point = points[i];
        const double before = GetDistance(points[i - 1], point);
        const double after = GetDistance(point, points[i + 1]);
        // Divides half the vector between the neighbours by the lengths of the two sides: 10
        // before and 30 after give 0.125 and 0.375, so a short side gets a short control arm. The
        // test avoids 0 / 0 when all three points coincide.
        const double share = before + after > 0 ? before / (before + after) / 2 : 0;
        const double dx = points[i - 1].x - points[i + 1].x;
        const double dy = points[i - 1].y - points[i + 1].y;
        curves.push_back({point.x + dx * share, point.y + dy * share});
        curves.push_back(point);
        curves.push_back({point.x - dx * (0.5 - share), point.y - dy * (0.5 - share)});
    }
    curves.insert(curves.end(), 2, points.back());
    return curves;
}

void DrawCurves(CAPGenerator& content, const std::vector<CPoint>& curves) {
    content.MoveTo(curves[0].x, curves[0].y);
    const bool isLine = curves.size() == 4; // between two points
    if (isLine) content.LineTo(curves[3].x, curves[3].y);
    // Takes two control points and an end at a time. This never runs past the end, as MakeCurves
    // leaves a multiple of three behind the first point.
    for (std::size_t i = 1; !isLine && i < curves.size(); i += 3) {
        const CPoint& end = curves[i + 2];
        content.CurveTo(curves[i].x, curves[i].y, curves[i + 1].x, curves[i + 1].y, end.x, end.y);
    }
    content.Paint();
}

} // namespace

bool CSquareAnnotation::CreateAppearance() {
    const CBorderStyle border = GetBorderStyle();
    // A stroke lies half on either side of its path. With a width of 4 the path runs 2 inside, and
    // the outer edge of the border meets the inner rectangle.
    const CRect box = Grow(GetInnerRect(), -border.width / 2);
    CAPGenerator content(GetDocument(), GetRect());
    content.SetFillColor(GetInteriorColor());
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    content.Rectangle(box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1);
    content.Paint();
    return SetAppearanceStream(content.FinishForm(GetOpacity()));
}

bool CCircleAnnotation::CreateAppearance() {
    const CBorderStyle border = GetBorderStyle();
    CAPGenerator content(GetDocument(), GetRect());
    content.SetFillColor(GetInteriorColor());
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    DrawEllipse(content, Grow(GetInnerRect(), -border.width / 2));
    content.Paint();
    return SetAppearanceStream(content.FinishForm(GetOpacity()));
}

bool CPolygonAnnotation::CreateAppearance() {
    const std::vector<CPoint> vertices = ReadPoints(GetObject()["Vertices"]);
    if (vertices.size() < 2) return false;
    const CBorderStyle border = GetBorderStyle();
    // Leaves room for pointed corners: a border of 2 gets 10 on every side, and one thinner than 1
    // still gets 5.
    const CRect box = Grow(GetBoundingBox(vertices), std::max(border.width, 1.0) * kLongestMiter);
    CAPGenerator content(GetDocument(), box);
    content.SetFillColor(GetInteriorColor());
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    content.Polyline(vertices);
    content.ClosePath();
    content.Paint();
    return SetAppearanceStream(content.FinishForm(GetOpacity()), box);
}

bool CPolyLineAnnotation::CreateAppearance() {
    const std::vector<CPoint> vertices = ReadPoints(GetObject()["Vertices"]);
    // The line endings below need a second vertex to take their direction from.
    if (vertices.size() < 2) return false;
    const CBorderStyle border = GetBorderStyle();
    const auto [start, end] = GetLineEndings();
    const double endings =
        std::max(GetLineEndingSize(start, border.width), GetLineEndingSize(end, border.width));
    // The larger ending is added on all sides, since the line may leave its box in any direction.
    const CRect box = Grow(GetBoundingBox(vertices), std::max(border.width, 1.0) * kLongestMiter + endings);
    CAPGenerator content(GetDocument(), box);
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    content.Polyline(vertices);
    content.Paint();
    // Set after the line has been painted, so that the interior color goes to the endings and not
    // into the open line.
    content.SetFillColor(GetInteriorColor());
    DrawLineEnding(content, start, vertices[0], vertices[1], border.width);
    DrawLineEnding(content, end, vertices.back(), vertices[vertices.size() - 2], border.width);
    return SetAppearanceStream(content.FinishForm(GetOpacity()), box);
}

bool CInkAnnotation::CreateAppearance() {
    std::vector<CPoint> points; // control points, too: no curve leaves the box around them
    std::vector<std::vector<CPoint>> strokes;
    for (const CObjectPtr& entry : Elements(GetObject()["InkList"])) {
        const std::vector<CPoint> stroke = ReadPoints(entry);
        if (stroke.size() < 2) continue;
        strokes.push_back(MakeCurves(stroke));
        points.insert(points.end(), strokes.back().begin(), strokes.back().end());
    }
    // GetBoundingBox needs at least one point.
    if (strokes.empty()) return false;
    const CBorderStyle border = GetBorderStyle();
    // One line width is enough here, without the allowance for miters: round caps and joins reach
    // just half a width beyond the path.
    const CRect box = Grow(GetBoundingBox(points), std::max(border.width, 1.0));
    CAPGenerator content(GetDocument(), box);
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    content.SetLineCap(1);
    content.SetLineJoin(1);
    for (const std::vector<CPoint>& curves : strokes) DrawCurves(content, curves);
    return SetAppearanceStream(content.FinishForm(GetOpacity()), box);
}

} // namespace PDF
