// What the operations of a content parser do unless a derived class says otherwise.
#include "base/errorcodes.h"
#include "base/trace.h"
#include "pdf/content/contentparser.h"
#include "pdf/core/values.h"

namespace PDF {
namespace {

constexpr std::string_view kTag = "PDF Content Parser";
constexpr int kDeepestForm = 100;

} // namespace

void CContentParser::SaveGraphicsState() {
    if (m_savedStates.GetDepth() == CGraphicsStateStack::kUsualDepth) ReportOperator(PDF_E_GSSTACK);
    m_savedStates.Push(m_state);
}

void CContentParser::RestoreGraphicsState() {
    if (!m_savedStates.Pop(m_state)) ReportOperator(PDF_E_GSSTACK);
}

void CContentParser::ConcatMatrix(const BSE::CTransformMatrix& matrix) {
    m_state.ctm.Concat(matrix);
}

void CContentParser::SetLineWidth(double width) {
    m_state.lineWidth = width;
}
void CContentParser::SetLineCap(int cap) {
    m_state.lineCap = cap;
}
void CContentParser::SetLineJoin(int join) {
    m_state.lineJoin = join;
}
void CContentParser::SetMiterLimit(double limit) {
    m_state.miterLimit = limit;
}
void CContentParser::SetDash(std::span<const double> array, double phase) {
    m_state.EditRare().dash = {{array.begin(), array.end()}, phase};
}
void CContentParser::SetRenderingIntent(std::string_view name) {
    m_state.renderingIntent = FindRenderingIntent(name);
}
void CContentParser::SetFlatness(double flatness) {
    m_state.flatness = flatness;
}

// ISO 32000-1, table 58.
void CContentParser::SetExtGState(std::string_view name) {
    const CObjectPtr entries = m_context->resources.GetExtGState(name);
    if (!entries.IsDictionary()) {
        ReportName(PDF_E_UNKGS, name);
        return;
    }
    for (int p = entries->GetBegin(); p != entries->GetEnd(); p = entries->GetNext(p))
        ApplyExtGStateEntry(entries->GetKey(p), entries->GetValue(p));
}

void CContentParser::ApplyExtGStateEntry(std::string_view key, const CObjectPtr& value) {
    if (key == "LW") {
        SetLineWidth(value.GetReal());
    } else if (key == "LC") {
        SetLineCap(value.GetInteger());
    } else if (key == "LJ") {
        SetLineJoin(value.GetInteger());
    } else if (key == "ML") {
        SetMiterLimit(value.GetReal());
    } else if (key == "D") {
        if (!value[0].IsArray()) return;
        std::vector<double> array;
        for (int i = 0; i < value[0].GetSize(); ++i) array.push_back(value[0][i].GetReal());
        SetDash(array, value[1].GetReal());
    } else if (key == "RI") {
        SetRenderingIntent(value.GetName());
    } else if (key == "FL") {
        SetFlatness(value.GetReal());
    } else if (key == "Font") {
        if (const CFont* font = m_document.GetFonts().Get(value[0])) SelectFont(*font, value[1].GetReal());
    } else {
        m_state.EditRare().Apply(key, value);
    }
}

void CContentParser::SetStrokeColorSpace(std::string_view name) {
    SetPaintSpace(m_state.stroke, name);
}
void CContentParser::SetFillColorSpace(std::string_view name) {
    SetPaintSpace(m_state.fill, name);
}
void CContentParser::SetStrokeColor(const CColorValue& color, std::string_view pattern) {
    SetPaint(m_state.stroke, color, pattern);
}
void CContentParser::SetFillColor(const CColorValue& color, std::string_view pattern) {
    SetPaint(m_state.fill, color, pattern);
}

void CContentParser::SetPaintSpace(CPaint& paint, std::string_view name) {
    paint.space = m_context->resources.GetColorSpace(m_document, name);
    paint.color = paint.space ? paint.space->GetInitialColor() : CColorValue();
    paint.pattern.Reset();
    if (!paint.space) ReportName(PDF_E_UNKCOLORSPACE, name);
}

void CContentParser::SetPaint(CPaint& paint, const CColorValue& color, std::string_view pattern) {
    paint.color = color;
    paint.pattern.Reset();
    if (pattern.empty()) return;
    paint.pattern = m_context->resources.GetPattern(pattern);
    if (!paint.pattern) ReportName(PDF_E_UNKPAT, pattern);
}

void CContentParser::BeginText() {
    m_state.textMatrix.SetIdentity();
    m_state.textLineMatrix.SetIdentity();
}
void CContentParser::SetCharSpacing(double spacing) {
    m_state.charSpacing = spacing;
}
void CContentParser::SetWordSpacing(double spacing) {
    m_state.wordSpacing = spacing;
}
void CContentParser::SetHorizontalScaling(double fraction) {
    m_state.horizontalScaling = fraction;
}
void CContentParser::SetTextLeading(double leading) {
    m_state.leading = leading;
}
void CContentParser::SetTextRenderingMode(int mode) {
    m_state.textRenderingMode = mode;
}
void CContentParser::SetTextRise(double rise) {
    m_state.textRise = rise;
}
void CContentParser::MoveText(double x, double y) {
    m_state.MoveTextLine(x, y);
}
void CContentParser::MoveToNextLine() {
    MoveText(0, -m_state.leading);
}
void CContentParser::SetTextMatrix(const BSE::CTransformMatrix& matrix) {
    m_state.textMatrix = m_state.textLineMatrix = matrix;
}

void CContentParser::SetFont(std::string_view name, double size) {
    const CFont* font = m_context->resources.GetFont(m_document, name);
    SelectFont(font && font->HasEncoding() ? *font : *m_document.GetFonts().GetFallback(), size);
}
void CContentParser::SelectFont(const CFont& font, double size) {
    m_state.font = &font;
    m_state.fontSize = size;
}

void CContentParser::ShowText(std::string_view text) {
    ShowString(text);
}
void CContentParser::ShowTextArray(COperands elements) {
    for (const COperand& element : elements) {
        if (element.IsNumber())
            AdjustText(element.real);
        else if (element.type == TTokenType::String && !element.text.empty())
            ShowString(element.text);
    }
}
void CContentParser::ShowString(std::string_view text) {
    m_state.AdvanceText(text);
}
void CContentParser::AdjustText(double thousandths) {
    m_state.AdjustText(thousandths);
}

// ISO 32000-1, 8.11.3.2: only properties from the resources can name a layer.
void CContentParser::BeginMarkedContent(std::string_view tag, COperands properties) {
    bool isVisible = IsVisible();
    if (!m_ignoresOptionalContent && tag == "OC" && properties.size() == 1) {
        const CObjectPtr membership = m_context->resources.GetProperties(properties[0].text);
        isVisible = isVisible && (!membership || m_document.IsOCVisible(membership));
    }
    m_visibility.push_back(isVisible);
}

void CContentParser::EndMarkedContent() {
    if (m_visibility.size() > 1)
        m_visibility.pop_back();
    else
        BSE::Trace(BSE::TraceSeverity::Error, kTag, "Marked content stack underflow.");
}

void CContentParser::DoXObject(std::string_view name) {
    const CObjectPtr object = m_context->resources.GetXObject(name);
    if (!object.IsDictionary()) {
        ReportName(PDF_E_UNKXOBJ, name);
        return;
    }
    const CObjectPtr membership = object["OC"];
    if (!m_ignoresOptionalContent && membership && !m_document.IsOCVisible(membership)) return;
    const CObjectPtr subtype = object["Subtype"];
    const bool isKnown = subtype.IsName("Form") || subtype.IsName("Image");
    if (subtype.IsName("Form") || (!isKnown && object["BBox"]))
        DoForm(name, object);
    else if (subtype.IsName("Image") || (!isKnown && object["Width"]))
        DoImage(name, object);
}

// Whether a form draws itself, or forms nest as they never do in earnest.
bool CContentParser::IsDrawing(const CObjectPtr& form) const {
    if (m_forms && m_forms->depth >= kDeepestForm) return true;
    for (const CFormChain* chain = m_forms; chain; chain = chain->outer)
        if (chain->form == form.Get()) return true;
    return false;
}

void CContentParser::DoForm(std::string_view name, const CObjectPtr& form) {
    CGraphicsState state = m_state;
    state.ctm.Concat(CMatrix(form["Matrix"]));
    ParseNested(name, form, m_box, std::move(state));
}

void CContentParser::ParseNested(std::string_view name, const CObjectPtr& object,
                                 const BSE::CRect& defaultBox, CGraphicsState state) {
    const BSE::CByteStreamPtr content = IsDrawing(object) ? BSE::CByteStreamPtr() : object.GetDecodedStream();
    if (!content.IsValid()) {
        ReportName(PDF_E_EMPTYXOBJ, name);
        return;
    }
    const CObjectPtr own = object["Resources"];
    const CObjectPtr box = object["BBox"];
    const auto parser = CreateParser(content, box.GetSize() == 4 ? CRect(box) : defaultBox);
    const auto context = CreateParserContext(own ? own : m_context->resources.GetObject(), *m_context);
    context->state = std::move(state);

    const CFormChain chain{object.Get(), m_forms, m_forms ? m_forms->depth + 1 : 1};
    parser->m_forms = &chain;
    parser->m_ignoresOptionalContent = m_ignoresOptionalContent;
    parser->m_budget = m_budget;
    parser->Parse(*context);
    m_budget = parser->m_budget;
    if (parser->m_hasPainted)
        m_hasPainted = true;
    else if (parser->m_data->GetBuffer().empty())
        ReportName(PDF_E_EMPTYXOBJ, name);
}

void CContentParser::DoImage(std::string_view name, const CObjectPtr& image) {
    if (image.GetStreamObject())
        m_hasPainted = true;
    else
        ReportName(PDF_E_EMPTYXOBJ, name);
}

std::unique_ptr<CContentParser> CContentParser::CreateParser(BSE::CByteStreamPtr content,
                                                             const BSE::CRect& box) {
    return std::make_unique<CContentParser>(m_document, std::move(content), box, m_rotation);
}

std::unique_ptr<CParserContext> CContentParser::CreateParserContext(const CObjectPtr& resources,
                                                                    const CParserContext&) {
    return std::make_unique<CParserContext>(m_document, resources);
}

} // namespace PDF
