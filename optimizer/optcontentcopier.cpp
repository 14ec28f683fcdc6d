#include "optimizer/optcontentcopier.h"

#include "base/errorcodes.h"
#include "optimizer/contentpass.h"
#include "pdf/color/specialspaces.h"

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
    if (GetProcessFamily(paint.space) == TColorSpaceFamily::DeviceCMYK || IsPaleBlackInk(*paint.space))
        return {};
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

void COptContentCopier::SaveGraphicsState() {
    m_savedModes.push_back(m_isOverprintModeOff);
    CContentCopier::SaveGraphicsState();
}

void COptContentCopier::RestoreGraphicsState() {
    m_isOverprintModeOff = m_savedModes.back();
    m_savedModes.pop_back();
    CContentCopier::RestoreGraphicsState();
}

void COptContentCopier::SetExtGState(std::string_view name) {
    if (GetContext().resources.GetExtGState(name)["OPM"]) m_isOverprintModeOff = false;
    CContentCopier::SetExtGState(name);
}

void COptContentCopier::Stroke() {
    ChooseOverprintMode({&GetState().stroke});
    CContentCopier::Stroke();
}

void COptContentCopier::Fill() {
    ChooseOverprintMode({&GetState().fill});
    CContentCopier::Fill();
}

void COptContentCopier::FillStroke() {
    ChooseOverprintMode({&GetState().stroke, &GetState().fill});
    CContentCopier::FillStroke();
}

void COptContentCopier::ShowText(std::string_view text) {
    ChooseOverprintModeForText();
    CContentCopier::ShowText(text);
}

void COptContentCopier::ShowTextArray(COperands elements) {
    ChooseOverprintModeForText();
    CContentCopier::ShowTextArray(elements);
}

// Stencils are painted with the colour for areas; for other images the mode makes no difference.
void COptContentCopier::DrawInlineImage(const CObjectPtr& image) {
    ChooseOverprintMode({&GetState().fill});
    CContentCopier::DrawInlineImage(image);
}

// ISO 32000-1, table 106; from 4 on the text clips as well.
void COptContentCopier::ChooseOverprintModeForText() {
    const CPaint &stroke = GetState().stroke, &fill = GetState().fill;
    const int mode = GetState().textRenderingMode % 4;
    if (mode == 0) ChooseOverprintMode({&fill});
    if (mode == 1) ChooseOverprintMode({&stroke});
    if (mode == 2) ChooseOverprintMode({&stroke, &fill});
}

// The mode counts for DeviceCMYK alone. A colour that has come there from another space still has to cover
// what it covered before; one that was made of inks lets the same ones through.
void COptContentCopier::ChooseOverprintMode(std::initializer_list<const CPaint*> paints) {
    using enum TColorSpaceFamily;
    if (m_conversion != eConvCMYK || !GetState().GetRare().LetsInksThrough()) return;
    bool hasInks = false;
    bool hasNewInks = false;
    for (const CPaint* paint : paints) {
        if (Convert(*paint).space != GetName(DeviceCMYK)) continue;
        const TColorSpaceFamily family = paint->space->GetFamily();
        hasInks = true;
        hasNewInks |= family != DeviceCMYK && family != Separation && family != DeviceN;
    }
    if (hasInks) SwitchOverprintMode(hasNewInks);
}

void COptContentCopier::SwitchOverprintMode(bool isOff) {
    if (isOff == m_isOverprintModeOff) return;
    m_isOverprintModeOff = isOff;
    const int mode = isOff ? 0 : 1;
    std::string& name = m_modeNames[static_cast<std::size_t>(mode)];
    if (name.empty()) name = FindOverprintMode(mode);
    GetGenerator().SetExtGState(name, {});
}

// Thousands of pages may share the resources.
std::string COptContentCopier::FindOverprintMode(int mode) {
    for (const auto& [name, state] : Entries(m_resources.GetTarget()["ExtGState"]))
        if (!state.IsIndirect() && state.GetSize() == 1 && state["OPM"].GetInteger(-1) == mode) return name;
    const CObjectPtr state = Make<CDictionaryObject>();
    state.AddEntry("OPM", Make<CIntegerObject>(mode));
    return m_resources.Add("ExtGState", "GS", state);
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
    SwitchOverprintMode(false); // which it inherits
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
    ChooseOverprintMode({&GetState().fill});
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
