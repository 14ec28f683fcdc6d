// Draws the appearances of annotations.
#pragma once

#include "pdf/annotations/annotation.h"
#include "pdf/content/contentgeneratorex.h"

#include <span>

namespace PDF {

// Writes a new form XObject of a document. Its resources are those that the content uses.
//
//     CAPGenerator content(GetDocument(), GetRect());
//     content.SetFillColor(GetInteriorColor());
//     content.SetStrokeColor(GetColor());
//     content.SetBorder(GetBorderStyle());
//     content.Rectangle(...);
//     content.Paint();
//     return SetAppearanceStream(content.FinishForm(GetOpacity()));
//
// With the annotation's rectangle as its box a form is drawn in the coordinates of the page; what is turned,
// or shown in several places, has a box that begins at the origin.
class CAPGenerator : public CContentGeneratorEx {
public:
    explicit CAPGenerator(CDocument& document, const CRect& box, const CMatrix& matrix = {});

    // In the device space for 1, 3 or 4 components. Other colours are none, as the fill colour is at first:
    // Paint then leaves out what would have them.
    void SetFillColor(const CColorValue& color);
    void SetStrokeColor(const CColorValue& color);
    void SetBorder(const CBorderStyle& border);
    // A path of its own from the first point to the last.
    void Polyline(std::span<const CPoint> points);
    // Fills and strokes the path, as far as there are colours and the lines have a width.
    void Paint();
    void Stroke(); // in the same way
    // Operators written out. What they set holds for them alone.
    void Draw(std::string_view operators);

    // False once there is more than the document's budget for drawing allows. For drawings that are out of
    // proportion to what they are made from.
    [[nodiscard]] bool IsWithinBudget();
    // Completes the form, and the generator with it. Empty when it couldn't be written, or is too long.
    [[nodiscard]] CObjectPtr FinishForm(double opacity = 1);

private:
    CAPGenerator(CDocument& document, const CObjectPtr& form, const CObjectPtr& resources);
    [[nodiscard]] std::uint64_t GetWrittenSize();

    CDocument& m_document;
    const CObjectPtr m_form;
    bool m_hasFillColor = false;
    bool m_hasStrokeColor = true;
    bool m_hasBorder = true;
};

// A form that draws this one as a whole with the opacity, or the form itself when that is 1. Several may
// share one.
[[nodiscard]] CObjectPtr WrapAppearanceForm(CDocument& document, const CObjectPtr& form, double opacity);

} // namespace PDF
