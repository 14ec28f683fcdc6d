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

void DrawEllipse(CAPGenerator& content, const CRect& box) {
    // How far the control points of a quarter of a circle lie from its ends.
    constexpr double kControl = (std::numbers::sqrt2 - 1) / 3 * 4;
    const double x = (box.x1 + box.x2) / 2;
    const double y = (box.y1 + box.y2) / 2;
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
    constexpr double kLeastDistance = 3;
    std::vector<CPoint> kept{stroke.front()};
    double distance = 0;
    for (std::size_t i = 1; i < stroke.size(); ++i) {
        distance += GetDistance(stroke[i - 1], stroke[i]);
        if (distance < kLeastDistance && i + 1 < stroke.size()) {
            distance = GetDistance(kept.back(), stroke[i]);
            continue;
        }
        kept.push_back(stroke[i]);
        distance = 0;
    }
    return kept;
}

// A smooth curve through all points: at each it runs as its two neighbours lie.
void DrawStroke(CAPGenerator& content, const std::vector<CPoint>& stroke) {
    const std::vector<CPoint> points = ThinOut(stroke);
    content.MoveTo(points[0].x, points[0].y);
    CPoint control = points[0];
    for (std::size_t i = 1; i + 1 < points.size(); ++i) {
        const CPoint& point = points[i];
        const double before = GetDistance(points[i - 1], point);
        const double after = GetDistance(point, points[i + 1]);
        const double share = before + after > 0 ? before / (before + after) / 2 : 0;
        const double dx = points[i - 1].x - points[i + 1].x;
        const double dy = points[i - 1].y - points[i + 1].y;
        content.CurveTo(control.x, control.y, point.x + dx * share, point.y + dy * share, point.x, point.y);
        control = {point.x - dx * (0.5 - share), point.y - dy * (0.5 - share)};
    }
    const CPoint& last = points.back();
    if (points.size() > 2)
        content.CurveTo(control.x, control.y, last.x, last.y, last.x, last.y);
    else
        content.LineTo(last.x, last.y);
    content.Paint();
}

} // namespace

bool CSquareAnnotation::CreateAppearance() {
    const CBorderStyle border = GetBorderStyle();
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
    if (vertices.size() < 2) return false;
    const CBorderStyle border = GetBorderStyle();
    const auto [start, end] = GetLineEndings();
    const double endings =
        std::max(GetLineEndingSize(start, border.width), GetLineEndingSize(end, border.width));
    const CRect box = Grow(GetBoundingBox(vertices), std::max(border.width, 1.0) * kLongestMiter + endings);
    CAPGenerator content(GetDocument(), box);
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    content.Polyline(vertices);
    content.Paint();
    content.SetFillColor(GetInteriorColor());
    DrawLineEnding(content, start, vertices[0], vertices[1], border.width);
    DrawLineEnding(content, end, vertices.back(), vertices[vertices.size() - 2], border.width);
    return SetAppearanceStream(content.FinishForm(GetOpacity()), box);
}

bool CInkAnnotation::CreateAppearance() {
    std::vector<CPoint> points;
    std::vector<std::vector<CPoint>> strokes;
    for (const CObjectPtr& stroke : Elements(GetObject()["InkList"])) {
        strokes.push_back(ReadPoints(stroke));
        points.insert(points.end(), strokes.back().begin(), strokes.back().end());
    }
    std::erase_if(strokes, [](const std::vector<CPoint>& stroke) { return stroke.size() < 2; });
    if (strokes.empty()) return false;
    const CBorderStyle border = GetBorderStyle();
    const CRect box = Grow(GetBoundingBox(points), std::max(border.width, 1.0));
    CAPGenerator content(GetDocument(), box);
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    content.SetLineCap(1);
    content.SetLineJoin(1);
    for (const std::vector<CPoint>& stroke : strokes) DrawStroke(content, stroke);
    return SetAppearanceStream(content.FinishForm(GetOpacity()), box);
}

} // namespace PDF
