#include "pdf/annotations/line.h"

#include "pdf/annotations/lineending.h"
#include "pdf/annotations/shapebox.h"

#include <cmath>

namespace PDF {
namespace {

CPoint Add(CPoint point, CPoint direction, double distance) {
    return {point.x + direction.x * distance, point.y + direction.y * distance};
}

void DrawLine(CAPGenerator& content, CPoint from, CPoint to) {
    content.MoveTo(from.x, from.y);
    content.LineTo(to.x, to.y);
    content.Paint();
}

} // namespace

bool CLineAnnotation::CreateAppearance() {
    const std::vector<CPoint> points = ReadPoints(GetObject()["L"]);
    if (points.size() < 2) return false;
    const double dx = points[1].x - points[0].x;
    const double dy = points[1].y - points[0].y;
    const double length = std::hypot(dx, dy);
    const CPoint along = length > 0 ? CPoint{dx / length, dy / length} : CPoint{1, 0};

    // Leader lines begin off the points, lead to the line and go on behind it; to its right when their length
    // is negative.
    const double leader = GetObject()["LL"].GetReal();
    const CPoint aside = leader < 0 ? CPoint{along.y, -along.x} : CPoint{-along.y, along.x};
    const double offset = leader != 0 ? GetObject()["LLO"].GetReal() : 0;
    const double extension = leader != 0 ? GetObject()["LLE"].GetReal() : 0;
    const double distance = std::abs(leader) + offset;
    const CPoint start = Add(points[0], aside, distance);
    const CPoint end = Add(points[1], aside, distance);

    const CBorderStyle border = GetBorderStyle();
    const auto [startEnding, endEnding] = GetLineEndings();
    const double margin = std::max(border.width, 1.0) + std::max(GetLineEndingSize(startEnding, border.width),
                                                                 GetLineEndingSize(endEnding, border.width));
    const CPoint corners[] = {points[0], points[1], Add(start, aside, extension), Add(end, aside, extension)};
    const CRect box = Grow(GetBoundingBox(corners), margin);
    CAPGenerator content(GetDocument(), box);
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    if (leader != 0) {
        DrawLine(content, Add(points[0], aside, offset), Add(start, aside, extension));
        DrawLine(content, Add(points[1], aside, offset), Add(end, aside, extension));
    }
    const double width = length > border.width * 2 ? border.width : 0;
    const CPoint drawnStart = CoversLineEnd(startEnding) ? Add(start, along, width) : start;
    const CPoint drawnEnd = CoversLineEnd(endEnding) ? Add(end, along, -width) : end;
    DrawLine(content, drawnStart, drawnEnd);
    content.SetFillColor(GetInteriorColor());
    DrawLineEnding(content, startEnding, drawnStart, end, border.width);
    DrawLineEnding(content, endEnding, drawnEnd, start, border.width);
    return SetAppearanceStream(content.FinishForm(GetOpacity()), box);
}

} // namespace PDF
