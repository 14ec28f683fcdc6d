#include "pdf/annotations/link.h"

#include "pdf/annotations/apgenerator.h"
#include "pdf/annotations/shapebox.h"

namespace PDF {
namespace {

// The edge that is the lower one on a page turned clockwise.
void DrawLowerEdge(CAPGenerator& content, const CRect& area, int rotation) {
    const CPoint corners[] = {{area.x1, area.y1}, {area.x2, area.y1}, {area.x2, area.y2}, {area.x1, area.y2}};
    const int first = NormalizeRotation(rotation) / 90;
    const CPoint& from = corners[first];
    const CPoint& to = corners[(first + 1) % 4];
    content.MoveTo(from.x, from.y);
    content.LineTo(to.x, to.y);
    content.Paint();
}

} // namespace

bool CLinkAnnotation::CreateAppearance() {
    const CBorderStyle border = GetBorderStyle();
    if (!(border.width > 0)) return true;

    // One for each line of text. Programs disagree on the order of the corners.
    std::vector<CRect> areas;
    for (const CQuadrilateral& area : GetQuadPoints()) areas.push_back(GetBoundingBox(area));
    if (areas.empty()) areas.push_back(GetRect());

    CAPGenerator content(GetDocument(), GetRect());
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    for (const CRect& area : areas) {
        const CRect lines = Grow(area, -border.width / 2);
        if (border.style == CBorderStyle::Style::Underline) {
            DrawLowerEdge(content, lines, GetFlags() & eNoRotate ? 0 : GetPage().GetRotate());
        } else {
            content.Rectangle(lines.x1, lines.y1, lines.x2 - lines.x1, lines.y2 - lines.y1);
            content.Paint();
        }
    }
    return SetAppearanceStream(content.FinishForm());
}

} // namespace PDF
