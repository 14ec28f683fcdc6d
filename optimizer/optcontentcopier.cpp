#include "optimizer/optcontentcopier.h"

#include "base/errorcodes.h"
#include "optimizer/contentpass.h"

namespace PDF {
namespace {

struct CConversion {
    TPixelFormat format;
    std::string_view space;
};

CConversion GetConversion(std::int32_t option) {
    if (option == eConvRGB) return {TPixelFormat::RGB, "DeviceRGB"};
    if (option == eConvCMYK) return {TPixelFormat::CMYK, "DeviceCMYK"};
    return {TPixelFormat::Gray, "DeviceGray"};
}

} // namespace

COptContentCopier::COptContentCopier(CContentPass& pass, CUsedResources& resources,
                                     BSE::CByteStreamPtr content, const BSE::CRect& box)
    : CContentCopier(pass.GetInput(), std::move(content), box, 0, pass.GetOutput(), pass.GetObjectCopier()),
      m_pass(pass), m_resources(resources) {}

void COptContentCopier::CloseAll() {
    for (std::size_t i = 0; i < CountOpenMarks(); ++i) GetGenerator().EndMarkedContent();
    for (std::size_t i = 0; i < CountOpenStates(); ++i) GetGenerator().RestoreGraphicsState();
}

// A space either converts all of its colours or none.
CColorValue COptContentCopier::Convert(const CPaint& paint) {
    const std::int32_t option = m_pass.GetOptions().colorConversion;
    const bool isPattern =
        paint.pattern || !paint.space || paint.space->GetFamily() == TColorSpaceFamily::Pattern;
    if (option == eConvNone || isPattern) return {};
    const CColorValue color = paint.space->ConvertColor(paint.color, GetConversion(option).format);
    if (color.GetCount() > 0) m_isExact = false;
    return color;
}

void COptContentCopier::SetStrokeColorSpace(std::string_view name) {
    const CColorValue color = Convert(GetState().stroke);
    if (color.GetCount() == 0) return CContentCopier::SetStrokeColorSpace(name);
    GetGenerator().SetStrokeColorSpace(GetConversion(m_pass.GetOptions().colorConversion).space);
    GetGenerator().SetStrokeColor(color, {});
}

void COptContentCopier::SetFillColorSpace(std::string_view name) {
    const CColorValue color = Convert(GetState().fill);
    if (color.GetCount() == 0) return CContentCopier::SetFillColorSpace(name);
    GetGenerator().SetFillColorSpace(GetConversion(m_pass.GetOptions().colorConversion).space);
    GetGenerator().SetFillColor(color, {});
}

void COptContentCopier::SetStrokeColor(const CColorValue& color, std::string_view pattern) {
    const CColorValue converted = Convert(GetState().stroke);
    CContentCopier::SetStrokeColor(converted.GetCount() > 0 ? converted : color, pattern);
}

void COptContentCopier::SetFillColor(const CColorValue& color, std::string_view pattern) {
    const CColorValue converted = Convert(GetState().fill);
    CContentCopier::SetFillColor(converted.GetCount() > 0 ? converted : color, pattern);
}

void COptContentCopier::CopyResource(std::string_view category, std::string_view name) {
    m_usesResources = true;
    m_resources.Use(category, name);
}

void COptContentCopier::DoXObject(std::string_view name) {
    m_usesResources = true;
    CContentParser::DoXObject(name);
}

void COptContentCopier::DoForm(std::string_view name, const CObjectPtr& form) {
    const CContentPass::FormKind kind = m_pass.GetKind(GetObjectCopier().Copy(form));
    if (kind == CContentPass::FormKind::Empty) {
        ReportName(PDF_E_EMPTYXOBJ, name);
        m_isExact = false;
        return;
    }
    m_resources.Use("XObject", name);
    if (kind == CContentPass::FormKind::Dependent) m_resources.UseAll();
    CContentCopier::DoXObject(name);
}

void COptContentCopier::DoImage(std::string_view name, const CObjectPtr& image) {
    if (!m_pass.IsVisible(image)) {
        m_isExact = false;
        return;
    }
    m_resources.Use("XObject", name);
    const CImageResult* result = m_pass.FindResult(image);
    if (!result) return CContentCopier::DoXObject(name);

    m_isExact = false;
    const auto add = [&](const CObjectPtr& object) { return m_resources.Add("XObject", "X", object); };
    const BSE::CRect area = result->area.value_or(BSE::CRect{0, 0, 1, 1});
    if (result->background) DrawWithin(area, add(result->background));
    DrawWithin(area, name);
    for (const CImageResult::CPicture& picture : result->pictures)
        DrawWithin(picture.area, add(picture.image));
}

// Images fill the unit square.
void COptContentCopier::DrawWithin(const BSE::CRect& area, std::string_view name) {
    if (area == BSE::CRect{0, 0, 1, 1}) return CContentCopier::DoXObject(name);
    GetGenerator().SaveGraphicsState();
    GetGenerator().ConcatMatrix({area.x2 - area.x1, 0, 0, area.y2 - area.y1, area.x1, area.y1});
    CContentCopier::DoXObject(name);
    GetGenerator().RestoreGraphicsState();
}

} // namespace PDF
