/*
 * Puts together the appearance of text on the page from its default appearance, border, callout
 * and contents. The font is looked up first, so that a text without one ends the work before
 * anything is drawn. One generator then takes the callout, the framed box and the text in this
 * order, and later parts lie over earlier ones. The turn of the text goes into the generator's
 * matrix only after the frame is painted, so callout and frame stay unturned.
 */
#include "pdf/annotations/freetext.h"

#include "pdf/annotations/defaultappearance.h"
#include "pdf/annotations/fieldtext.h"
#include "pdf/annotations/lineending.h"
#include "pdf/annotations/shapebox.h"

#include <utility>

namespace PDF {
namespace {

// From the box to what the text speaks of, which is the first point.
void DrawCallout(CAPGenerator& content, const std::vector<CPoint>& points, std::string_view ending,
                 double lineWidth) {
    if (points.size() < 2 || lineWidth <= 0) return;
    content.MoveTo(points[0].x, points[0].y);
    for (std::size_t i = 1; i < points.size(); ++i) content.LineTo(points[i].x, points[i].y);
    content.Stroke();
    DrawLineEnding(content, ending, points[0], points[1], lineWidth);
}

// Turns what follows, and gives the box as it is then.
CRect Turn(CAPGenerator& content, const CRect& box, int rotation) {
    if (rotation == 0) return box;
    const CRect upright = GetUprightBox(box, rotation);
    CRect turned = upright;
    turned.Transform(GetTurn(rotation));
    CMatrix matrix = GetTurn(rotation);
    // Turning about the origin carries the upright box elsewhere; this shift brings its lower left
    // corner back to that of the box.
    matrix.e = box.x1 - turned.x1;
    matrix.f = box.y1 - turned.y1;
    content.ConcatMatrix(matrix);
    return upright;
}

} // namespace

bool CFreeTextAnnotation::CreateAppearance() {
    std::u16string text = CFieldText::CleanUp(GetContents().GetUnicode());
    CDefaultAppearance look(GetDocument(), GetObject()["DA"]);
    ITextFont* const font = look.FindFont(text);
    if (!font) return false;

    const CBorderStyle border = GetBorderStyle();
    const CRect box = GetInnerRect();
    // A stroke lies half on each side of its path, so a border of 2 is drawn 1 inside the box.
    const CRect frame = Grow(box, -border.width / 2);
    CAPGenerator content(GetDocument(), GetRect());
    content.SetStrokeColor(look.GetColor());
    content.SetBorder(border);
    DrawCallout(content, ReadPoints(GetObject()["CL"]), GetObject()["LE"].GetName(), border.width);
    content.SetFillColor(GetColor());
    content.Rectangle(frame.x1, frame.y1, frame.x2 - frame.x1, frame.y2 - frame.y1);
    content.Paint();

    // Programs turn the text itself when they write on a turned page.
    const CRect upright = Turn(content, box, NormalizeRotation(GetObject()["Rotate"].GetInteger()));
    // The box was filled with the annotation's colour, and text takes whatever fill colour is set.
    content.SetFillColor(look.GetColor());
    const auto quadding = static_cast<Quadding>(GetObject()["Q"].GetInteger());
    CFieldText(*font, std::move(text))
        .DrawParagraphs(content, GetTextBox(upright, border), look.GetFontSize(), quadding, 0);
    return SetAppearanceStream(content.FinishForm(GetOpacity()));
}

} // namespace PDF
