/*
 * Draws highlights, underlines, strikeouts and zigzags over lines of text given as quadrilaterals.
 * CreateAppearance collects the corners into a box, sets opacity and colors for the whole form,
 * and then has Draw add one line of text after another. All measures come from the height of the
 * text and all positions from its corners, so tilted text needs no special case except for the
 * zigzag, which is drawn in a coordinate system of its own.
 */
#include "pdf/annotations/textmarkup.h"

#include "pdf/annotations/apgenerator.h"
#include "pdf/annotations/shapebox.h"

#include <cmath>

namespace PDF {
namespace {

// The corners of a line of text, in the order that all programs use whatever the standard says.
enum Corner { eUpperLeft, eUpperRight, eLowerLeft, eLowerRight };

// Shares outside 0 to 1 lead beyond the points: -0.25 between 0 and 100 gives -25.
CPoint GetPointBetween(CPoint from, CPoint to, double share) {
    return {from.x + (to.x - from.x) * share, from.y + (to.y - from.y) * share};
}

double GetTextHeight(const CQuadrilateral& text) {
    return GetDistance(text[eUpperLeft], text[eLowerLeft]);
}

// As with a felt pen: the ends bulge.
void DrawHighlight(CAPGenerator& content, const CQuadrilateral& text) {
    const double length = GetDistance(text[eLowerLeft], text[eLowerRight]);
    // A quarter of the height as a share of the length: 12 high and 120 long gives 3 / 120 =
    // 0.025. The control points then lie 3 units beyond the ends, and the curve itself reaches
    // 2.25.
    const double bulge = length > 0 ? GetTextHeight(text) / 4 / length : 0;
    // Each control point is pushed out from its corner, away from the corner opposite on the same
    // edge.
    const auto curve = [&](Corner from, Corner to, Corner fromOpposite, Corner toOpposite) {
        const CPoint a = GetPointBetween(text[from], text[fromOpposite], -bulge);
        const CPoint b = GetPointBetween(text[to], text[toOpposite], -bulge);
        content.CurveTo(a.x, a.y, b.x, b.y, text[to].x, text[to].y);
    };
    content.MoveTo(text[eLowerLeft].x, text[eLowerLeft].y);
    content.LineTo(text[eLowerRight].x, text[eLowerRight].y);
    curve(eLowerRight, eUpperRight, eLowerLeft, eUpperLeft);
    content.LineTo(text[eUpperLeft].x, text[eUpperLeft].y);
    curve(eUpperLeft, eLowerLeft, eUpperRight, eLowerRight);
    content.ClosePath();
    content.Paint();
}

// At a share of the text's height above its lower edge.
void DrawLine(CAPGenerator& content, const CQuadrilateral& text, double height) {
    const CPoint from = GetPointBetween(text[eLowerLeft], text[eUpperLeft], height);
    const CPoint to = GetPointBetween(text[eLowerRight], text[eUpperRight], height);
    content.MoveTo(from.x, from.y);
    content.LineTo(to.x, to.y);
    content.Paint();
}

// Three lines high and stretched sideways, along the lower edge.
void DrawZigzag(CAPGenerator& content, const CQuadrilateral& text, double lineWidth) {
    constexpr double kStretch = 1.75;
    constexpr double kStep = 5;
    constexpr double kMostSteps = 10000; // of lines whose height and length don't go together
    // Makes 13 units of the pattern as high as three lines. Text 52 high has a line width of 4.33
    // and a scale of 1, so a step is 8.75 long.
    const double scale = lineWidth * 3 / 13;
    const CPoint start = text[eLowerLeft];
    const CPoint end = text[eLowerRight];
    const double angle = std::atan2(end.y - start.y, end.x - start.x);
    // Rounded to whole steps, so the zigzag may end a little before or behind the corner. The
    // division relies on Draw refusing a line width of 0.
    const double steps =
        std::min(std::round(GetDistance(start, end) / (scale * kStretch * kStep)), kMostSteps);

    BSE::CTransformMatrix matrix;
    // Points of the pattern are scaled first, then turned, then moved to the lower left corner.
    matrix.Translate(start.x, start.y);
    matrix.Rotate(angle);
    matrix.Scale(scale * kStretch, scale);
    // Without this the matrix would also apply to the next line of text.
    content.SaveGraphicsState();
    content.ConcatMatrix(matrix);
    content.SetLineWidth(1);
    content.SetLineCap(1);
    content.SetLineJoin(1);
    content.MoveTo(0, 1);
    // Odd steps go up to 11, even ones back to 1.
    for (int i = 1; i <= steps; ++i) content.LineTo(i * kStep, i % 2 ? 11 : 1);
    content.Paint();
    content.RestoreGraphicsState();
}

} // namespace

bool CTextMarkupAnnotation::CreateAppearance() {
    const std::vector<CQuadrilateral> lines = GetQuadPoints();
    std::vector<CPoint> corners;
    double height = 0;
    for (const CQuadrilateral& line : lines) {
        corners.insert(corners.end(), line.begin(), line.end());
        height = std::max(height, GetTextHeight(line));
    }
    // A quarter of the greatest height leaves room for the bulging ends of highlights. Without
    // quadrilaterals there are no points to measure, and the annotation's rectangle serves
    // instead.
    const CRect box = lines.empty() ? GetRect() : Grow(GetBoundingBox(corners), height / 4);

    CAPGenerator content(GetDocument(), box);
    // The opacity is set within the content, for strokes and for fills, so FinishForm gets none
    // below.
    content.SetGraphicsStateParameter("CA", Make<CRealObject>(GetOpacity()));
    content.SetGraphicsStateParameter("ca", Make<CRealObject>(GetOpacity()));
    if (GetType() == AnnotationType::Highlight) {
        // Lets dark text show through the color that is painted over it.
        content.SetGraphicsStateParameter("BM", Make<CNameObject>("Multiply"));
        content.SetFillColor(GetColor());
        content.SetStrokeColor({});
        if (lines.empty()) {
            content.Rectangle(box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1);
            content.Paint();
        }
    } else {
        content.SetStrokeColor(GetColor());
    }
    for (const CQuadrilateral& line : lines) {
        // Lines drawn until then are kept, and the form is still finished.
        if (!content.IsWithinBudget()) break;
        Draw(content, line);
    }
    return SetAppearanceStream(content.FinishForm(), box);
}

void CTextMarkupAnnotation::Draw(CAPGenerator& content, const CQuadrilateral& text) const {
    const double lineWidth = GetTextHeight(text) / 12;
    // Skips flat quadrilaterals, and heights that are NaN as well.
    if (!(lineWidth > 0)) return;
    content.SetLineWidth(lineWidth);
    switch (GetType()) {
    case AnnotationType::Highlight:
        return DrawHighlight(content, text);
    case AnnotationType::Underline:
        // For text 12 high, this is 1.75 above the lower edge; the strikeout lies at 5.33.
        return DrawLine(content, text, 1.75 / 12);
    case AnnotationType::StrikeOut:
        return DrawLine(content, text, 4.0 / 9);
    default:
        return DrawZigzag(content, text, lineWidth);
    }
}

} // namespace PDF
