#include "pdf/annotations/freetext.h"

#include "pdf/annotations/defaultappearance.h"
#include "pdf/annotations/fieldtext.h"
#include "pdf/annotations/shapebox.h"

namespace PDF {

bool CFreeTextAnnotation::CreateAppearance() {
    const std::u16string text = CFieldText::CleanUp(GetContents().GetUnicode());
    CDefaultAppearance look(GetDocument(), GetObject()["DA"].GetString().GetBytes());
    ITextFont* const font = look.FindFont(text);
    if (!font) return false;

    // Programs turn the text itself when they write on a turned page.
    const int rotation = NormalizeRotation(GetObject()["Rotate"].GetInteger());
    const CBorderStyle border = GetBorderStyle();
    const CRect box = GetUprightBox(GetRect(), rotation);
    const CRect frame = Grow(box, -border.width / 2);
    CAPGenerator content(GetDocument(), box, GetTurn(rotation));
    content.SetFillColor(GetColor());
    content.SetStrokeColor(look.GetColor());
    content.SetBorder(border);
    content.Rectangle(frame.x1, frame.y1, frame.x2 - frame.x1, frame.y2 - frame.y1);
    content.Paint();

    content.SetFillColor(look.GetColor());
    const auto quadding = static_cast<Quadding>(GetObject()["Q"].GetInteger());
    CFieldText(*font, text).DrawParagraphs(content, GetTextBox(box, border), look.GetFontSize(), quadding, 0);
    return SetAppearanceStream(content.FinishForm(GetOpacity()));
}

} // namespace PDF
