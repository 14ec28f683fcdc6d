/*
 * Writes drawing operators into the compressed stream of a new form XObject and hands the form out
 * when it is complete. The setters for colours and border also note whether there is anything to
 * paint with, and Paint and Stroke choose their operator by these notes, so the setters have to
 * come first. FinishForm comes last: it charges the size to the document's drawing budget, ends
 * the stream and, for an opacity other than 1, puts the form inside a second one.
 */
#include "pdf/annotations/apgenerator.h"

namespace PDF {
namespace {

CObjectPtr MakeForm(CDocument& document, const CRect& box, const CMatrix& matrix) {
    const CObjectPtr form = document.GetFile().NewObject();
    form.AddEntry("Type", Make<CNameObject>("XObject"));
    form.AddEntry("Subtype", Make<CNameObject>("Form"));
    form.AddEntry("BBox", box.ToObject());
    if (!matrix.IsIdentity()) form.AddEntry("Matrix", matrix.ToObject());
    return form;
}

std::string_view GetDeviceSpace(const CColorValue& color) {
    switch (color.GetCount()) {
    case 1:
        return GetName(TColorSpaceFamily::DeviceGray);
    case 3:
        return GetName(TColorSpaceFamily::DeviceRGB);
    case 4:
        return GetName(TColorSpaceFamily::DeviceCMYK);
    default:
        return {};
    }
}

} // namespace

CAPGenerator::CAPGenerator(CDocument& document, const CRect& box, const CMatrix& matrix)
    : CAPGenerator(document, MakeForm(document, box, matrix), Make<CDictionaryObject>()) {}

// The base class needs the form's encode filter when it is constructed, before m_form exists. That
// is why the public constructor makes the form and the resources as arguments for this one.
CAPGenerator::CAPGenerator(CDocument& document, const CObjectPtr& form, const CObjectPtr& resources)
    : CContentGeneratorEx(document, resources, form.GetEncodeFilter("FlateDecode")), m_document(document),
      m_form(form) {
    form.AddEntry("Resources", resources);
}

// A colour of no device space also cancels an earlier one. The space is set before the colour,
// because choosing a space resets the colour to its initial value.
void CAPGenerator::SetFillColor(const CColorValue& color) {
    const std::string_view space = GetDeviceSpace(color);
    m_hasFillColor = !space.empty();
    if (!m_hasFillColor) return;
    SetFillColorSpace(space);
    CContentGeneratorEx::SetFillColor(color, {});
}

void CAPGenerator::SetStrokeColor(const CColorValue& color) {
    const std::string_view space = GetDeviceSpace(color);
    m_hasStrokeColor = !space.empty();
    if (!m_hasStrokeColor) return;
    SetStrokeColorSpace(space);
    CContentGeneratorEx::SetStrokeColor(color, {});
}

void CAPGenerator::SetBorder(const CBorderStyle& border) {
    // In PDF a width of 0 means the thinnest line a device can draw, not none, so it is noted here
    // instead of being written.
    m_hasBorder = border.width > 0;
    if (!m_hasBorder) return;
    SetLineWidth(border.width);
    SetDash(border.dash, 0);
}

// Needs at least one point.
void CAPGenerator::Polyline(std::span<const CPoint> points) {
    MoveTo(points[0].x, points[0].y);
    for (const CPoint& point : points.subspan(1)) LineTo(point.x, point.y);
}

void CAPGenerator::Paint() {
    if (!m_hasFillColor)
        Stroke();
    else if (m_hasStrokeColor && m_hasBorder)
        FillAndStroke();
    else
        Fill();
}

void CAPGenerator::Stroke() {
    if (m_hasStrokeColor && m_hasBorder)
        CContentGeneratorEx::Stroke();
    else
        EndPath();
}

std::uint64_t CAPGenerator::GetWrittenSize() {
    return static_cast<std::uint64_t>(GetOutput().GetPos());
}

void CAPGenerator::Draw(std::string_view operators) {
    SaveGraphicsState();
    GetOutput().WriteString(operators);
    GetOutput().WriteByte('\n');
    RestoreGraphicsState();
}

bool CAPGenerator::IsWithinBudget() {
    return GetWrittenSize() <= m_document.GetDrawingBudget().GetRest();
}

CObjectPtr CAPGenerator::FinishForm(double opacity) {
    constexpr std::uint64_t kDictionarySize = 100; // which an empty form has as well
    // Counts towards the budget even if Finish fails afterwards. 900 bytes of content take 1000.
    if (!m_document.GetDrawingBudget().Take(GetWrittenSize() + kDictionarySize)) return {};
    return Finish() ? WrapAppearanceForm(m_document, m_form, opacity) : CObjectPtr();
}

CObjectPtr WrapAppearanceForm(CDocument& document, const CObjectPtr& form, double opacity) {
    if (!form || opacity == 1) return form;
    // As a group: lines must not show through the fill that they overlap.
    const CObjectPtr group = Make<CDictionaryObject>();
    group.AddEntry("S", Make<CNameObject>("Transparency"));
    form.AddEntry("Group", group);

    // The outer form draws in the coordinates that the inner one has after its Matrix, so its box
    // is the transformed one. It is finished with an opacity of 1, which ends the wrapping there.
    CRect box(form["BBox"]);
    box.Transform(CMatrix(form["Matrix"]));
    CAPGenerator content(document, box);
    content.SetGraphicsStateParameter("CA", Make<CRealObject>(opacity));
    content.SetGraphicsStateParameter("ca", Make<CRealObject>(opacity));
    content.DrawXObject(form);
    return content.FinishForm();
}

} // namespace PDF
