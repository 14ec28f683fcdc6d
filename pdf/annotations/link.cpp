/*
 * Draws the border of a link, around each of its areas or only along their lower edges. The areas
 * are the quad points or, without any, the rectangle. Each is put in order, then shrunk, then
 * drawn into the one content that all areas share. The order comes first because the later steps
 * take neighbours in the array to be joined by a side.
 */
#include "pdf/annotations/link.h"

#include "pdf/annotations/apgenerator.h"
#include "pdf/annotations/shapebox.h"

#include <algorithm>
#include <cmath>

namespace PDF {
namespace {

// Counter-clockwise, whatever order the program chose that wrote them.
CQuadrilateral Arrange(CQuadrilateral corners) {
    CPoint middle;
    for (const CPoint& corner : corners) {
        middle.x += corner.x / 4;
        middle.y += corner.y / 4;
    }
    // By the angle around the middle, from -180° to 180°. An upright rectangle thus begins at its
    // lower left corner, followed by lower right, upper right and upper left.
    std::ranges::sort(corners, {}, [&](const CPoint& corner) {
        return std::atan2(corner.y - middle.y, corner.x - middle.x);
    });
    return corners;
}

CPoint GetNext(const CQuadrilateral& corners, std::size_t i) {
    return corners[(i + 1) % 4];
}

// With its sides moved inwards by the margin.
CQuadrilateral Shrink(const CQuadrilateral& corners, double margin) {
    // Each side pulls both its ends towards each other, so a corner is moved by two sides. With a
    // margin of 1, the corner (0, 0) of a rectangle becomes (1, 1). Lengths are taken from the
    // unchanged corners.
    CQuadrilateral inner = corners;
    for (std::size_t i = 0; i < 4; ++i) {
        const CPoint from = corners[i];
        const CPoint to = GetNext(corners, i);
        const double length = std::hypot(to.x - from.x, to.y - from.y);
        // A side without length has no direction and would divide by zero.
        if (!(length > 0)) continue;
        const double x = (to.x - from.x) / length * margin;
        const double y = (to.y - from.y) / length * margin;
        inner[i].x += x;
        inner[i].y += y;
        inner[(i + 1) % 4].x -= x;
        inner[(i + 1) % 4].y -= y;
    }
    return inner;
}

// On a page turned clockwise: the side that leads farthest to the right there.
void DrawLowerEdge(CAPGenerator& content, const CQuadrilateral& corners, int rotation) {
    const CMatrix turn = GetTurn(NormalizeRotation(rotation));
    const auto getReach = [&](std::size_t i) {
        const CPoint to = GetNext(corners, i);
        // How far the side runs to the right once turned. Counter-clockwise, the lower side does
        // so most: an upright area of 100 by 20 gives 100, 0, -100 and 0.
        return (to.x - corners[i].x) * turn.a + (to.y - corners[i].y) * turn.b;
    };
    const std::size_t lower = std::max(
        {0UL, 1UL, 2UL, 3UL}, [&](std::size_t i, std::size_t j) { return getReach(i) < getReach(j); });
    const CPoint to = GetNext(corners, lower);
    content.MoveTo(corners[lower].x, corners[lower].y);
    content.LineTo(to.x, to.y);
    content.Paint();
}

} // namespace

bool CLinkAnnotation::CreateAppearance() {
    const CBorderStyle border = GetBorderStyle();
    // An invisible border needs no appearance, which counts as success.
    if (!(border.width > 0)) return true;

    std::vector<CQuadrilateral> areas = GetQuadPoints(); // one for each line of text
    if (areas.empty()) {
        const CRect rect = GetRect();
        areas.push_back(
            {CPoint{rect.x1, rect.y1}, {rect.x2, rect.y1}, {rect.x2, rect.y2}, {rect.x1, rect.y2}});
    }

    CAPGenerator content(GetDocument(), GetRect());
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    for (const CQuadrilateral& area : areas) {
        // Half the width keeps the whole stroke within the area.
        const CQuadrilateral lines = Shrink(Arrange(area), border.width / 2);
        if (border.style == CBorderStyle::Style::Underline) {
            // With this flag the annotation does not turn with the page, so its own lower edge is
            // the right one.
            DrawLowerEdge(content, lines, GetFlags() & eNoRotate ? 0 : GetPage().GetRotate());
        } else {
            content.Polyline(lines);
            content.ClosePath();
            content.Paint();
        }
    }
    return SetAppearanceStream(content.FinishForm());
}

} // namespace PDF
