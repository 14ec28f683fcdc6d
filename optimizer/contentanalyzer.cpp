#include "optimizer/contentanalyzer.h"

#include "base/trace.h"
#include "pdf/core/values.h"
#include "pdf/fonts/fontcache.h"
#include "pdf/images/image.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace PDF {
namespace {

constexpr double kEverywhere = 1e9;

// The first and the last bound of samples within a part of the unit square; whole for a place that no number
// describes.
std::int32_t GetFirstSample(double place, std::int32_t count) {
    return place > 0 ? static_cast<std::int32_t>(std::floor(std::min(place, 1.0) * count)) : 0;
}
std::int32_t GetLastSample(double place, std::int32_t count) {
    return place < 1 ? static_cast<std::int32_t>(std::ceil(std::max(place, 0.0) * count)) : count;
}

// The colours that were set for the content around a form count within it as well, and so do their spaces.
void InheritColors(CGraphicsState& state) {
    state.stroke = state.fill = {};
}

// By a grid of colours, as a screen shows them. What remains between two descriptions of sRGB isn't seen.
bool ShowsSameColors(const CColorSpace& space, const CColorSpace& device) {
    constexpr int levels = 5;
    constexpr double tolerance = .02;
    const int components = device.GetNComponents();
    if (space.GetNComponents() != components) return false;
    const int count = static_cast<int>(std::pow(levels, components));
    for (int place = 0; place < count; ++place) {
        CColorValue color;
        for (int i = 0, rest = place; i < components; ++i, rest /= levels)
            color.Add(static_cast<double>(rest % levels) / (levels - 1));
        const CColorValue shown = space.ConvertColor(color, TPixelFormat::RGB);
        const CColorValue wanted = device.ConvertColor(color, TPixelFormat::RGB);
        if (shown.GetCount() != wanted.GetCount()) return false;
        for (int i = 0; i < wanted.GetCount(); ++i)
            if (std::abs(shown[i] - wanted[i]) > tolerance) return false;
    }
    return true;
}

bool IsBlended(const CRareState& state) {
    return state.fillAlpha < 1 || state.softMask || state.blendMode != TBlendMode::Normal;
}

} // namespace

CFont* CContentAnalysis::FindFont(const CObjectPtr& dictionary) {
    CFontCache& fonts = document.GetFonts();
    if (CFont* known = fonts.Find(redundantObjects.GetRepresentative(dictionary))) return known;
    return fonts.Get(redundantObjects.UnifyFont(dictionary));
}

void CContentAnalysis::AddPart(const CObjectPtr& image) {
    if (image.IsStream()) parts.insert(redundantObjects.GetRepresentative(image).GetObjNumber());
}

void CContentAnalysis::AddParts(const CObjectPtr& image) {
    AddPart(image["SMask"]);
    AddPart(image["Mask"]);
    for (const CObjectPtr& alternate : Elements(image["Alternates"])) AddPart(alternate["Image"]);
}

COptContentAnalyzer::COptContentAnalyzer(CContentAnalysis& analysis, BSE::CByteStreamPtr content,
                                         const BSE::CRect& box, const CContentPlace& place)
    : CContentParser(analysis.document, std::move(content), box, 0), m_analysis(analysis), m_place(place) {
    SetIgnoreOptionalContent(true);
}

bool COptContentAnalyzer::Parse(CParserContext& context) {
    m_clip = GetBox();
    m_clip.Transform(context.state.ctm);
    if (!m_place.isCopied) FindDefaultSpaces(context.resources);
    const bool isRead = CContentParser::Parse(context);
    m_analysis.isIncomplete |= IsIncomplete();
    return isRead;
}

std::unique_ptr<CContentParser> COptContentAnalyzer::CreateParser(BSE::CByteStreamPtr content,
                                                                  const BSE::CRect& box) {
    CContentPlace place = m_place;
    place.isCopied |= m_isNextCopied;
    auto analyzer = std::make_unique<COptContentAnalyzer>(m_analysis, std::move(content), box, place);
    analyzer->m_outer = this;
    analyzer->m_form = m_nextForm;
    return analyzer;
}

std::unique_ptr<CParserContext> COptContentAnalyzer::CreateParserContext(const CObjectPtr& resources,
                                                                         const CParserContext& parent) {
    return CContentParser::CreateParserContext(m_nextResources ? m_nextResources : resources, parent);
}

CFont* COptContentAnalyzer::FindFont(const CObjectPtr& dictionary) {
    return m_analysis.FindFont(dictionary);
}

const CColorSpace* COptContentAnalyzer::FindColorSpace(const CObjectPtr& object) {
    return CContentParser::FindColorSpace(m_analysis.redundantObjects.GetRepresentative(object));
}

void COptContentAnalyzer::RestoreGraphicsState() {
    m_clip = m_savedClips.back();
    m_savedClips.pop_back();
}

void COptContentAnalyzer::AddPoint(double x, double y) {
    GetState().ctm.TransformPoint(x, y);
    if (!m_path) m_path = BSE::CRect{x, y, x, y};
    m_path->x1 = std::min(m_path->x1, x);
    m_path->y1 = std::min(m_path->y1, y);
    m_path->x2 = std::max(m_path->x2, x);
    m_path->y2 = std::max(m_path->y2, y);
}

void COptContentAnalyzer::CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) {
    AddPoint(x1, y1);
    AddPoint(x2, y2);
    AddPoint(x3, y3);
}

void COptContentAnalyzer::Rectangle(double x, double y, double width, double height) {
    AddPoint(x, y);
    AddPoint(x + width, y);
    AddPoint(x + width, y + height);
    AddPoint(x, y + height);
}

void COptContentAnalyzer::EndPath() {
    if (m_isClipPending && m_path) {
        m_clip.x1 = std::max(m_clip.x1, m_path->x1);
        m_clip.y1 = std::max(m_clip.y1, m_path->y1);
        m_clip.x2 = std::min(m_clip.x2, m_path->x2);
        m_clip.y2 = std::min(m_clip.y2, m_path->y2);
    }
    m_isClipPending = false;
    m_path.reset();
}

// What can be seen, in another space; everything when that has no area.
BSE::CRect COptContentAnalyzer::GetVisibleBox(const BSE::CTransformMatrix& space) const {
    BSE::CTransformMatrix inverse = space;
    BSE::CRect box = m_clip;
    if (!inverse.Invert()) return {-kEverywhere, -kEverywhere, kEverywhere, kEverywhere};
    box.Transform(inverse);
    return box;
}

void COptContentAnalyzer::SetExtGState(std::string_view name) {
    const CObjectPtr entries = GetContext().resources.GetExtGState(name);
    FindTransferFunctions(entries);
    const CObjectPtr group = entries["SMask"]["G"];
    if (!group.IsStream()) return;
    CGraphicsState state = GetState();
    InheritColors(state);
    AnalyzeCopied(name, group, group["Resources"], std::move(state));
}

// They change the components of a colour in the space of the device, each by itself.
void COptContentAnalyzer::FindTransferFunctions(const CObjectPtr& extGState) {
    for (const std::string_view key : {"TR", "TR2"}) {
        const CObjectPtr transfer = extGState[key];
        if (transfer && !transfer.IsName("Identity") && !transfer.IsName("Default"))
            m_analysis.results.needsItsColors = true;
    }
}

// They stand in for the device spaces (ISO 32000-1, 8.6.5.6), and so would change converted colours as well.
// Some readers pass them on to the forms that content draws, others don't.
void COptContentAnalyzer::FindDefaultSpaces(const CResources& resources) {
    constexpr std::pair<std::string_view, TColorSpaceFamily> defaults[] = {
        {"DefaultGray", TColorSpaceFamily::DeviceGray},
        {"DefaultRGB", TColorSpaceFamily::DeviceRGB},
        {"DefaultCMYK", TColorSpaceFamily::DeviceCMYK},
    };
    for (const auto& [name, family] : defaults) {
        const CObjectPtr object = resources.GetColorSpace(name);
        if (!object || m_analysis.results.needsItsColors) continue;
        const CColorSpace* space = FindColorSpace(object);
        const CColorSpace* device = GetDocument().GetColorSpaces().GetDevice(family);
        if (space == device || m_analysis.plainDefaults.contains(space)) continue;
        if (space && ShowsSameColors(*space, *device))
            m_analysis.plainDefaults.insert(space);
        else
            m_analysis.results.needsItsColors = true;
    }
}

void COptContentAnalyzer::CheckColorSpace(std::string_view name, const CPaint& paint) {
    if (!paint.space)
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Analyzer", "Color space resource not found %s", name);
}

void COptContentAnalyzer::UseInheritedSpace() {
    if (std::exchange(m_isColorHeir, true)) return;
    // Readers disagree about the colours that masks and glyphs begin with.
    if (m_form == 0) m_analysis.results.needsItsColors = true;
    m_analysis.results.colorHeirs.insert(m_form);
    if (m_outer && m_outer->HasInheritedColors()) m_outer->UseInheritedSpace();
}

void COptContentAnalyzer::SetStrokeColor(const CColorValue&, std::string_view pattern) {
    if (GetState().stroke.IsInherited()) UseInheritedSpace();
    if (!pattern.empty()) AnalyzePattern(pattern, GetState().stroke.pattern);
}

void COptContentAnalyzer::SetFillColor(const CColorValue&, std::string_view pattern) {
    if (GetState().fill.IsInherited()) UseInheritedSpace();
    if (!pattern.empty()) AnalyzePattern(pattern, GetState().fill.pattern);
}

// Patterns keep their place when the content that uses them moves, and start with colours of their own.
// Shadings have no content.
void COptContentAnalyzer::AnalyzePattern(std::string_view name, const CObjectPtr& pattern) {
    if (!pattern.IsStream()) return FindTransferFunctions(pattern["ExtGState"]);
    CGraphicsState state = GetState();
    state.ctm = GetContext().state.ctm;
    state.ctm.Concat(CMatrix(pattern["Matrix"]));
    const CParserContext initial(GetDocument(), {});
    state.stroke = state.fill = initial.state.fill;
    AnalyzeCopied(name, pattern, pattern["Resources"], std::move(state));
}

// Of a Type 3 font: all glyphs, shown or not. There are few, and they rarely use anything.
void COptContentAnalyzer::AnalyzeGlyphs(const CFont& shown) {
    const CObjectPtr& font = shown.GetObject();
    if (!m_analysis.doneFonts.insert({&shown, font["Resources"] ? 0 : m_place.page}).second) return;
    CGraphicsState state = GetState();
    state.ctm.Concat(state.textMatrix);
    state.ctm.Scale(state.fontSize * state.horizontalScaling, state.fontSize);
    state.ctm.Concat(CMatrix(font["FontMatrix"]));
    InheritColors(state);
    for (const auto& [name, glyph] : Entries(font["CharProcs"]))
        if (glyph["Length"].GetInteger() > 0) AnalyzeCopied(name, glyph, font["Resources"], state);
}

void COptContentAnalyzer::AnalyzeCopied(std::string_view name, const CObjectPtr& object,
                                        const CObjectPtr& resources, CGraphicsState state) {
    const int page = resources ? 0 : m_place.page;
    if (!m_analysis.doneStreams.insert({object.GetObjNumber(), page}).second) return;
    m_isNextCopied = true;
    m_nextResources = resources;
    m_nextForm = 0;
    const BSE::CRect box = GetVisibleBox(state.ctm);
    ParseNested(name, object, box, std::move(state));
    m_isNextCopied = false;
    m_nextResources.Reset();
}

// A form without resources takes the page's, and only works together with the old ones.
void COptContentAnalyzer::DoForm(std::string_view name, const CObjectPtr& form) {
    CGraphicsState state = GetState();
    state.ctm.Concat(CMatrix(form["Matrix"]));
    InheritColors(state);
    m_nextForm = m_analysis.redundantObjects.GetRepresentative(form).GetObjNumber();
    m_isNextCopied = !form["Resources"] || HasCryptFilter(form);
    const BSE::CRect box = GetVisibleBox(state.ctm);
    ParseNested(name, form, box, std::move(state));
    m_isNextCopied = false;
    m_isClipPending = false; // the form may have used it up
}

void COptContentAnalyzer::DoImage(std::string_view, const CObjectPtr& object) {
    const CObjectPtr representative = m_analysis.redundantObjects.GetRepresentative(object);
    const CImage image(representative, m_analysis.document.GetColorSpaces());
    const std::int32_t width = image.GetWidth();
    const std::int32_t height = image.GetHeight();
    const BSE::CTransformMatrix& place = GetState().ctm;
    const BSE::CRect box = GetVisibleBox(place);
    const CImageRecord use{
        .page = m_place.page,
        .width = width,
        .height = height,
        .x0 = GetFirstSample(box.x1, width),
        .x1 = GetLastSample(box.x2, width),
        .y0 = GetFirstSample(box.y1, height),
        .y1 = GetLastSample(box.y2, height),
        // Of the image alone: by that of a finer mask, it would be scaled down too far.
        .resolutionX = width * 72.0 / std::hypot(place.a, place.b),
        .resolutionY = height * 72.0 / std::hypot(place.c, place.d),
        .isDrawnByCopies = m_place.isCopied,
        .isBlended = IsBlended(GetState().GetRare()),
    };
    m_analysis.AddParts(representative);
    const auto [record, isNew] = m_analysis.results.images.try_emplace(representative.GetObjNumber(), use);
    if (!isNew) record->second.Add(use);
}

void COptContentAnalyzer::ShowString(std::string_view text) {
    CFont* const font = GetState().font;
    if (!font) return;
    if (font->GetType() == FontType::Type3) AnalyzeGlyphs(*font);
    font->MarkUsedText(text);
    if (m_place.isVariableText) font->SetAllCodesUsed();
}

} // namespace PDF
