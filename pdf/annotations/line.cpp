/*
 * Draws a line between two points together with its leader lines, endings and caption. Two unit
 * vectors, along the line and aside from it, give nearly all positions by way of Add. The caption
 * is placed before the generator is made, because the bounding box has to include it. It is laid
 * out in the line's own coordinates, and one matrix serves both to find its area on the page and
 * to draw it. That matrix stays in force once set, so the caption comes last.
 */
#include "pdf/annotations/line.h"

#include "pdf/annotations/defaultappearance.h"
#include "pdf/annotations/fieldtext.h"
#include "pdf/annotations/lineending.h"
#include "pdf/annotations/shapebox.h"

#include <algorithm>
#include <cmath>

namespace PDF {
namespace {

// The direction has length 1, so the distance is in page units; a negative one goes backwards.
CPoint Add(CPoint point, CPoint direction, double distance) {
    return {point.x + direction.x * distance, point.y + direction.y * distance};
}

void DrawLine(CAPGenerator& content, CPoint from, CPoint to) {
    content.MoveTo(from.x, from.y);
    content.LineTo(to.x, to.y);
    content.Paint();
}

// Text that stands on a line, in coordinates where the line is the horizontal axis and its middle the origin.
// Nothing says how it looks; other readers have it so.
class CCaption {
public:
    static constexpr double kHeight = 12;

    CCaption(CDocument& document, const std::u16string& text)
        : m_look(document, Make<CStringObject>("/Helv 9 Tf 0 g")), m_text(CFieldText::CleanUp(text)) {
        // DrawLine would break the text at line feeds, but a caption has a single line. The font
        // is sought afterwards, for the text as it will be drawn.
        std::ranges::replace(m_text, u'\n', u' ');
        if (!m_text.empty()) m_font = m_look.FindFont(m_text);
    }

    // No text is fine and draws nothing; text without a font is a failure.
    [[nodiscard]] bool CanBeShown() const { return m_text.empty() || m_font; }
    [[nodiscard]] const CRect& GetBox() const { return m_box; }
    // The line is broken only where the box lies across it and within both ends. On a line of 100,
    // a box from -30 to 30 breaks it; moved by 25 it reaches 55, beyond the 50 of the half, and
    // the line is drawn whole.
    [[nodiscard]] bool Interrupts(double lineLength) const {
        return m_box.y1 < 0 && m_box.y2 > 0 && std::max(-m_box.x1, m_box.x2) < lineLength / 2;
    }
    void Place(CPoint offset, double bottom) {
        if (!m_font) return;
        // The added 1 leaves half a font size free on each side: a text 4 font sizes wide takes 45
        // at size 9.
        const double width = (CFieldText(*m_font, m_text).GetTextWidth() + 1) * m_look.GetFontSize();
        m_box = {offset.x - width / 2, offset.y + bottom, offset.x + width / 2, offset.y + bottom + kHeight};
    }
    void Draw(CAPGenerator& content, const CMatrix& onLine) const {
        if (!m_font) return;
        content.ConcatMatrix(onLine);
        content.SetFillColor(m_look.GetColor());
        CFieldText(*m_font, m_text).DrawLine(content, m_box, m_look.GetFontSize(), Quadding::Center);
    }

private:
    CDefaultAppearance m_look;
    std::u16string m_text;
    ITextFont* m_font = nullptr;
    CRect m_box;
};

} // namespace

bool CLineAnnotation::CreateAppearance() {
    const std::vector<CPoint> points = ReadPoints(GetObject()["L"]);
    if (points.size() < 2) return false;
    const double dx = points[1].x - points[0].x;
    const double dy = points[1].y - points[0].y;
    const double length = std::hypot(dx, dy);
    // Points that coincide have no direction; the horizontal one avoids a division by zero.
    const CPoint along = length > 0 ? CPoint{dx / length, dy / length} : CPoint{1, 0};

    // Leader lines begin off the points, lead to the line and go on behind it; to its right when their length
    // is negative.
    const double leader = GetObject()["LL"].GetReal();
    // The sign of the leader is used up here, and the distance below takes its absolute value. For
    // a line to the right, 10 leads up and -10 down.
    const CPoint aside = leader < 0 ? CPoint{along.y, -along.x} : CPoint{-along.y, along.x};
    const double offset = leader != 0 ? GetObject()["LLO"].GetReal() : 0;
    const double extension = leader != 0 ? GetObject()["LLE"].GetReal() : 0;
    // With a leader of 10, an offset of 2 and an extension of 3, the line lies 12 from its points
    // and the leader lines run from 2 to 15.
    const double distance = std::abs(leader) + offset;
    const CPoint start = Add(points[0], aside, distance);
    const CPoint end = Add(points[1], aside, distance);

    const CBorderStyle border = GetBorderStyle();
    CCaption caption(GetDocument(), HasCaption() ? GetContents().GetUnicode() : u"");
    if (!caption.CanBeShown()) return false;
    // Half the height below the axis centres the caption on the line.
    caption.Place(GetCaptionOffset(), IsCaptionAbove() ? border.width : -caption.kHeight / 2);
    // From where the line is the horizontal axis and its middle the origin.
    const CMatrix onLine(along.x, along.y, -along.y, along.x, (start.x + end.x) / 2, (start.y + end.y) / 2);
    CRect captionArea = caption.GetBox();
    captionArea.Transform(onLine);

    const auto [startEnding, endEnding] = GetLineEndings();
    // Room for the larger ending and the stroke: a width of 2 with an arrow gives 2 + 22 = 24.
    const double margin = std::max(border.width, 1.0) + std::max(GetLineEndingSize(startEnding, border.width),
                                                                 GetLineEndingSize(endEnding, border.width));
    const CPoint corners[] = {points[0],
                              points[1],
                              Add(start, aside, extension),
                              Add(end, aside, extension),
                              {captionArea.x1, captionArea.y1},
                              {captionArea.x2, captionArea.y2}};
    const CRect box = Grow(GetBoundingBox(corners), margin);
    CAPGenerator content(GetDocument(), box);
    content.SetStrokeColor(GetColor());
    content.SetBorder(border);
    if (leader != 0) {
        DrawLine(content, Add(points[0], aside, offset), Add(start, aside, extension));
        DrawLine(content, Add(points[1], aside, offset), Add(end, aside, extension));
    }
    // Both ends may be shortened by this, so a line of no more than two widths keeps its length;
    // otherwise its ends could meet or cross.
    const double width = length > border.width * 2 ? border.width : 0;
    const CPoint drawnStart = CoversLineEnd(startEnding) ? Add(start, along, width) : start;
    const CPoint drawnEnd = CoversLineEnd(endEnding) ? Add(end, along, -width) : end;
    if (const CRect& gap = caption.GetBox(); !IsCaptionAbove() && caption.Interrupts(length)) {
        // The gap counts from the middle. On a line of 100, a gap from -20 to 20 leaves the pieces
        // from 0 to 30 and from 70 to 100.
        DrawLine(content, drawnStart, Add(start, along, length / 2 + gap.x1));
        DrawLine(content, Add(start, along, length / 2 + gap.x2), drawnEnd);
    } else {
        DrawLine(content, drawnStart, drawnEnd);
    }
    // Set after the lines, as it is meant for the closed endings; the caption sets its own.
    content.SetFillColor(GetInteriorColor());
    DrawLineEnding(content, startEnding, drawnStart, end, border.width);
    DrawLineEnding(content, endEnding, drawnEnd, start, border.width);
    caption.Draw(content, onLine);
    return SetAppearanceStream(content.FinishForm(GetOpacity()), box);
}

} // namespace PDF
