#include "optimizer/optcontentcopier.h"

#include "base/errorcodes.h"
#include "optimizer/contentpass.h"

#include <algorithm>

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

// What remains of colour when black ink is turned into RGB, as many programs have done: nobody sees it.
constexpr double kMostTint = 4.5 / 255;

// Below palettes, profiles and the names of inks.
TColorSpaceFamily GetProcessFamily(const CColorSpace* space) {
    while (const CColorSpace* below =
               space->GetBaseColorSpace() ? space->GetBaseColorSpace() : space->GetAlternateColorSpace())
        space = below;
    return space->GetFamily();
}

// Of a colour that isn't mixed of inks yet. Gray is printed with black ink alone and looks the same in every
// reader. No colour for others.
CColorValue FindGray(const CPaint& paint) {
    if (GetProcessFamily(paint.space) == TColorSpaceFamily::DeviceCMYK) return {};
    const CColorValue rgb = paint.space->ConvertColor(paint.color, TPixelFormat::RGB);
    if (rgb.GetCount() != 3) return {};
    const auto& [lowest, highest] = std::ranges::minmax(rgb.GetComponents());
    return highest - lowest < kMostTint ? CColorValue{rgb[1]} : CColorValue();
}

} // namespace

COptContentCopier::COptContentCopier(CContentPass& pass, CUsedResources& resources,
                                     BSE::CByteStreamPtr content, const BSE::CRect& box)
    : CContentCopier(pass.GetInput(), std::move(content), box, 0, pass.GetOutput(), pass.GetObjectCopier()),
      m_pass(pass), m_resources(resources),
      m_conversion(pass.GetOptions().RewritesContent() ? pass.GetOptions().colorConversion : eConvNone) {}

void COptContentCopier::CloseAll() {
    for (std::size_t i = 0; i < CountOpenMarks(); ++i) GetGenerator().EndMarkedContent();
    for (std::size_t i = 0; i < CountOpenStates(); ++i) GetGenerator().RestoreGraphicsState();
}

// A space either converts all of its colours or none.
COptContentCopier::CDeviceColor COptContentCopier::Convert(const CPaint& paint) {
    const bool isClear = !paint.pattern && paint.space && paint.space->GetNComponents() > 0 &&
                         paint.color.GetCount() == paint.space->GetNComponents();
    if (m_conversion == eConvNone || !isClear) return {};
    CConversion conversion = GetConversion(m_conversion);
    CColorValue color = m_conversion == eConvCMYK ? FindGray(paint) : CColorValue();
    if (color.GetCount() > 0)
        conversion = GetConversion(eConvGray);
    else
        color = paint.space->ConvertColor(paint.color, conversion.format);
    if (color.GetCount() == 0) return {};
    if (paint.spaceName != conversion.space) m_isExact = false;
    return {conversion.space, color};
}

// A colour means nothing without its space: the one before it may have stayed in another.
bool COptContentCopier::WriteConverted(bool isStroke) {
    const auto [space, color] = Convert(isStroke ? GetState().stroke : GetState().fill);
    if (color.GetCount() == 0) return false;
    if (isStroke) {
        GetGenerator().SetStrokeColorSpace(space);
        GetGenerator().SetStrokeColor(color, {});
    } else {
        GetGenerator().SetFillColorSpace(space);
        GetGenerator().SetFillColor(color, {});
    }
    return true;
}

void COptContentCopier::SetStrokeColorSpace(std::string_view name) {
    if (!WriteConverted(true)) CContentCopier::SetStrokeColorSpace(name);
}

void COptContentCopier::SetFillColorSpace(std::string_view name) {
    if (!WriteConverted(false)) CContentCopier::SetFillColorSpace(name);
}

void COptContentCopier::SetStrokeColor(const CColorValue& color, std::string_view pattern) {
    if (WriteConverted(true)) return;
    const CPaint& paint = GetState().stroke;
    if (m_conversion != eConvNone && !paint.IsInherited())
        CContentCopier::SetStrokeColorSpace(paint.spaceName);
    CContentCopier::SetStrokeColor(color, pattern);
}

void COptContentCopier::SetFillColor(const CColorValue& color, std::string_view pattern) {
    if (WriteConverted(false)) return;
    const CPaint& paint = GetState().fill;
    if (m_conversion != eConvNone && !paint.IsInherited()) CContentCopier::SetFillColorSpace(paint.spaceName);
    CContentCopier::SetFillColor(color, pattern);
}

void COptContentCopier::WriteSource(bool isStroke) {
    const CPaint& paint = isStroke ? GetState().stroke : GetState().fill;
    if (Convert(paint).color.GetCount() == 0) return; // it is there already
    if (isStroke) {
        CContentCopier::SetStrokeColorSpace(paint.spaceName);
        CContentCopier::SetStrokeColor(paint.color, {});
    } else {
        CContentCopier::SetFillColorSpace(paint.spaceName);
        CContentCopier::SetFillColor(paint.color, {});
    }
}

void COptContentCopier::CopyResource(std::string_view category, std::string_view name) {
    m_resources.Use(category, name);
}

void COptContentCopier::DoForm(std::string_view name, const CObjectPtr& form) {
    const CContentRecord record = m_pass.GetRecord(form);
    if (!record.hasPainted && m_pass.GetOptions().RewritesContent()) {
        ReportName(PDF_E_EMPTYXOBJ, name);
        m_isExact = false;
        return;
    }
    m_resources.Use("XObject", name);
    WritePendingClip();
    if (m_conversion == eConvNone || !record.isColorHeir) return CContentCopier::DoXObject(name);
    GetGenerator().SaveGraphicsState();
    WriteSource(true);
    WriteSource(false);
    CContentCopier::DoXObject(name);
    GetGenerator().RestoreGraphicsState();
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
    if (result->background) DrawWithin(result->area, add(result->background));
    DrawWithin(result->area, name);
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
