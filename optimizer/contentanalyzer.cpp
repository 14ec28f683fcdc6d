#include "optimizer/contentanalyzer.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "pdf/content/inlineimage.h"
#include "pdf/core/values.h"
#include "pdf/fonts/fontcache.h"
#include "pdf/images/image.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace PDF {
namespace {

constexpr double kEverywhere = 1e9;
// What a glyph costs the document even when it has been read: thousands of fonts may share a list of
// thousands.
constexpr std::uint64_t kGlyphCost = 16;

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

std::array<bool, 3> GetBlending(const CRareState& state) {
    return {state.fillAlpha < 1, state.softMask != nullptr, state.blendMode != TBlendMode::Normal};
}

std::array<bool, 2> GetOverprint(const CRareState& state) {
    return {state.strokeOverprint || state.fillOverprint, state.overprintMode == 1};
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

// They change the components of a colour in the space of the device, each by itself.
void CContentAnalysis::FindTransferFunctions(const CObjectPtr& extGState) {
    for (const std::string_view key : {"TR", "TR2"}) {
        const CObjectPtr transfer = extGState[key];
        if (transfer && !transfer.IsName("Identity") && !transfer.IsName("Default"))
            results.needsItsColors = true;
    }
}

void CContentAnalysis::KeepFont(const CObjectPtr& dictionary) {
    if (CFont* font = FindFont(dictionary)) font->SetAllCodesUsed();
}

bool CContentAnalysis::KeepResource(std::string_view category, const CObjectPtr& resource) {
    const CObjectPtr font = category == "Font" ? resource : resource["Font"][0]; // of a graphics state
    if (font) KeepFont(font);
    FindTransferFunctions(category == "Pattern" ? resource["ExtGState"] : resource);
    AddPart(resource);
    AddParts(resource);
    return !resource["BBox"] && !font["CharProcs"] && !resource["SMask"]["G"];
}

void CContentAnalysis::AddPage(int number, const CFindings& findings) {
    const bool isCopied = findings.isUnread || findings.hasMistake;
    results.pages[number] = {.isCopied = isCopied, .lendsResources = findings.lendsResources};
    for (auto drawn = drawnImages.begin(); drawn != drawnImages.end() && drawn->first == 0;
         drawn = drawnImages.erase(drawn))
        results.images[drawn->second].isDrawnAnew |= !isCopied;
}

// New content has no place for the resources of others: they may differ wherever it is drawn.
void CContentAnalysis::AddForm(const CObjectPtr& form, const CCircumstances& circumstances,
                               const CFindings& findings) {
    const bool isDependent = findings.namesResources && !form["Resources"];
    const std::uint32_t number = redundantObjects.GetRepresentative(form).GetObjNumber();
    if (findings.lacksResources) lackingForms.insert(number);
    results.forms[number].Add({
        .isCopied = circumstances.place.isCopied || isDependent || findings.isUnread || findings.hasMistake,
        .lendsResources = findings.lendsResources,
        .hasPainted = findings.hasPainted || isDependent,
        .isColorHeir = findings.isColorHeir,
        .overprint = circumstances.place.overprint,
        .enlargement = circumstances.GetEnlargement(),
    });
}

COptContentAnalyzer::COptContentAnalyzer(CContentAnalysis& analysis, BSE::CByteStreamPtr content,
                                         const BSE::CRect& box, const CContentPlace& place)
    : CContentParser(analysis.document, content, box, 0), m_analysis(analysis), m_content(std::move(content)),
      m_place(place) {
    SetIgnoreOptionalContent(true);
}

bool COptContentAnalyzer::Parse(CParserContext& context) {
    m_clip = GetBox();
    m_clip.Transform(context.state.ctm);
    if (!m_place.isCopied) FindDefaultSpaces(context.resources);
    const bool isRead = CContentParser::Parse(context);
    m_analysis.results.isIncomplete |= IsIncomplete();
    // The last W of a form clips by the path that is painted next.
    m_findings.hasPainted = HasPainted() || m_isClipPending;
    if (!isRead || m_content->HasFailed()) {
        m_findings.SetUnread();
        m_analysis.unreadResources.Add(context.resources.GetObject());
    } else if (HasMistake() || m_findings.hasMistake) {
        m_findings.SetMistaken();
        m_analysis.mistakenResources.Add(context.resources.GetObject());
        m_analysis.copiedResources.Add(context.resources.GetObject());
    }
    if (m_findings.lendsResources) m_analysis.lentResources.Add(context.resources.GetObject());
    if (m_outer) m_outer->m_nested.findings = m_findings;
    return isRead;
}

std::unique_ptr<CContentParser> COptContentAnalyzer::CreateParser(BSE::CByteStreamPtr content,
                                                                  const BSE::CRect& box) {
    auto analyzer =
        std::make_unique<COptContentAnalyzer>(m_analysis, std::move(content), box, m_nested.place);
    analyzer->m_outer = this;
    return analyzer;
}

std::unique_ptr<CParserContext> COptContentAnalyzer::CreateParserContext(const CObjectPtr&,
                                                                         const CParserContext& parent) {
    return CContentParser::CreateParserContext(m_nested.resources, parent);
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

CObjectPtr COptContentAnalyzer::UseResource(std::string_view category, std::string_view name) {
    m_findings.namesResources = true;
    if (CObjectPtr resource = GetContext().resources.GetResource(category, name)) return resource;
    m_findings.lacksResources = true;
    // To some readers "/A#x-" and "/A#23x-" are the same.
    m_findings.hasMistake |= KeepsSpelling(name) || name.find('#') != name.npos;
    if (m_analysis.missingNames.size() < CContentAnalysis::kMostMissingNames)
        m_analysis.missingNames.emplace(category, name);
    return {};
}

void COptContentAnalyzer::SetExtGState(std::string_view name) {
    const CObjectPtr entries = UseResource("ExtGState", name);
    m_analysis.FindTransferFunctions(entries);
    const CObjectPtr group = entries["SMask"]["G"];
    if (!group.IsStream()) return;
    CGraphicsState state = GetState();
    InheritColors(state);
    AnalyzeCopied(name, group, group["Resources"], std::move(state));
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
    m_analysis.results.lacksDefaultGray |=
        resources.GetColorSpace("DefaultRGB") && !resources.GetColorSpace("DefaultGray");
}

// Only the full names of the device's spaces can't be those of resources.
void COptContentAnalyzer::UseColorSpace(std::string_view name) {
    const bool isPredefined = GetDocument().GetColorSpaces().GetDevice(name) &&
                              (name.starts_with("Device") || !GetContext().resources.GetColorSpace(name));
    if (!isPredefined) UseResource("ColorSpace", name);
}

void COptContentAnalyzer::UseColorSpace(std::string_view name, const CPaint& paint) {
    UseColorSpace(name);
    if (!paint.space)
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Analyzer", "Color space resource not found %s", name);
}

void COptContentAnalyzer::UseColor(std::string_view pattern, const CPaint& paint) {
    m_findings.isColorHeir |= paint.IsInherited();
    if (!pattern.empty()) AnalyzePattern(pattern, UseResource("Pattern", pattern));
}

void COptContentAnalyzer::DrawInlineImage(const CObjectPtr& image) {
    if (const std::string_view name = GetColorSpaceName(image); !name.empty()) UseColorSpace(name);
}

// Properties that are missing change nothing that shows, unless they are a layer.
void COptContentAnalyzer::MarkPoint(std::string_view tag, COperands properties) {
    if (properties.size() != 1) return; // no name
    m_findings.namesResources = true;
    if (tag == "OC") UseResource("Properties", properties[0].text);
}

// Patterns keep their place when the content that uses them moves, and start with colours of their own.
// Shadings have no content.
void COptContentAnalyzer::AnalyzePattern(std::string_view name, const CObjectPtr& pattern) {
    if (!pattern.IsStream()) return m_analysis.FindTransferFunctions(pattern["ExtGState"]);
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
    const CObjectPtr resources = font["Resources"];
    const CCircumstances circumstances = GetCircumstances(resources, nullptr);
    CReadings& readings = m_analysis.glyphReadings[&shown];
    if (const auto known = readings.Find(circumstances)) return AddFindings(*known, resources);
    CFindings all;
    readings.Add(circumstances, all); // glyphs may show their own font
    const auto add = [&](const CFindings& glyph) {
        all.namesResources |= glyph.namesResources;
        all.lacksResources |= glyph.lacksResources;
        all.lendsResources |= glyph.lendsResources;
    };
    CGraphicsState state = GetState();
    state.ctm.Concat(state.textMatrix);
    state.ctm.Scale(state.fontSize * state.horizontalScaling, state.fontSize);
    state.ctm.Concat(CMatrix(font["FontMatrix"]));
    InheritColors(state);
    for (const auto& [name, glyph] : Entries(font["CharProcs"])) {
        if (!GetDocument().GetContentBudget().Take(kGlyphCost)) {
            m_analysis.results.isIncomplete = true;
            break;
        }
        if (glyph["Length"].GetInteger() <= 0) continue;
        add(AnalyzeCopied(name, glyph, resources, state));
        // Some readers prefer the glyph's own resources (ISO 32000-2, 9.6.4), others pass over them.
        if (const CObjectPtr own = glyph["Resources"]) add(AnalyzeCopied(name, glyph, own, state));
    }
    readings.Add(circumstances, all);
}

// Where it is drawn makes no difference, as its images stay whole.
CFindings COptContentAnalyzer::AnalyzeCopied(std::string_view name, const CObjectPtr& object,
                                             const CObjectPtr& resources, CGraphicsState state) {
    const CObjectPtr stream = m_analysis.redundantObjects.GetRepresentative(object);
    CCircumstances circumstances = GetCircumstances(resources, state.font);
    // Equal glyphs of two fonts mean different things by the same names.
    if (resources && resources != object["Resources"]) circumstances.borrowedResources = resources;
    if (IsWithin(stream, circumstances)) return {};
    circumstances.place.isCopied = true;
    const CFindings findings = AnalyzeNested(name, stream, resources, circumstances, std::move(state));
    // Readers disagree about the colours that masks and glyphs begin with.
    m_analysis.results.needsItsColors |= findings.isColorHeir;
    return findings;
}

void COptContentAnalyzer::DoXObject(std::string_view name) {
    if (!UseResource("XObject", name)) SetPainted(); // if content around it has one of that name
    CContentParser::DoXObject(name);
}

void COptContentAnalyzer::DoForm(std::string_view name, const CObjectPtr& object) {
    const CObjectPtr form = m_analysis.redundantObjects.GetRepresentative(object);
    const CObjectPtr resources = form["Resources"];
    CCircumstances circumstances = GetCircumstances(resources, GetState().font);
    if (IsWithin(form, circumstances)) {
        m_findings.isCutShort = true;
        return ReportName(PDF_E_EMPTYXOBJ, name);
    }
    CGraphicsState state = GetState();
    state.ctm.Concat(CMatrix(form["Matrix"]));
    InheritColors(state);
    circumstances.place.isCopied |= HasCryptFilter(form);
    circumstances.scale = state.ctm;
    if (form["BBox"].GetSize() != 4) circumstances.box = GetVisibleBox(state.ctm);
    circumstances.blending = GetBlending(state.GetRare());
    if (m_analysis.convertsColors) circumstances.place.overprint = GetOverprint(state.GetRare());

    const CFindings findings = AnalyzeNested(name, form, resources, circumstances, std::move(state));
    if (findings.hasPainted) SetPainted();
    m_findings.drawsImages |= findings.drawsImages;
    m_findings.isCutShort |= findings.isCutShort;
    m_findings.isColorHeir |=
        findings.isColorHeir && (GetState().stroke.IsInherited() || GetState().fill.IsInherited());
    m_isClipPending = false; // the form may have used it up
}

// Reads the stream unless that can tell nothing new. What it draws with borrowed resources is copied like
// itself.
CFindings COptContentAnalyzer::AnalyzeNested(std::string_view name, const CObjectPtr& stream,
                                             const CObjectPtr& resources, const CCircumstances& circumstances,
                                             CGraphicsState state) {
    CReadings& readings = m_analysis.streamReadings[stream.GetObjNumber()];
    std::optional<CFindings> findings = readings.Find(circumstances);
    if (!findings) {
        m_nested = {circumstances.place, resources ? resources : circumstances.borrowedResources,
                    circumstances.borrowedResources};
        m_nested.place.form = stream.GetObjNumber();
        m_nested.place.isCopied |= !resources;
        m_nested.place.reserve = std::min(m_place.reserve * CReadings::kReserve, CReadings::kMostReserve);
        const BSE::CRect box = GetVisibleBox(state.ctm);
        // Far from the origin, numbers are too coarse to stand for other places.
        state.ctm.e = state.ctm.f = 0;
        ParseNested(name, stream, box, std::move(state));
        findings = m_nested.findings;
        if (!findings) {
            findings.emplace().SetUnread();
            m_analysis.unreadResources.Add(m_nested.resources);
        }
        m_analysis.AddForm(stream, circumstances, *findings);
        if (!findings->isCutShort) readings.Add(circumstances, *findings);
    }
    AddFindings(*findings, resources);
    return *findings;
}

CCircumstances COptContentAnalyzer::GetCircumstances(const CObjectPtr& resources, const CFont* font) const {
    return {m_place, resources ? CObjectPtr() : GetContext().resources.GetObject(), font};
}

// Some readers lend the resources of the page, others those of the content right around: all of them stay.
void COptContentAnalyzer::AddFindings(const CFindings& nested, const CObjectPtr& resources) {
    const bool isBorrowing = nested.namesResources && !resources;
    if (isBorrowing) SetPainted(); // with what the page lends, if not with what is found here
    m_findings.namesResources |= isBorrowing;
    m_findings.lendsResources |= isBorrowing || nested.lacksResources || nested.lendsResources;
    m_findings.usesFont |= nested.usesFont && HasInheritedFont();
}

bool COptContentAnalyzer::IsWithin(const CObjectPtr& stream, const CCircumstances& circumstances) const {
    for (const COptContentAnalyzer* outer = m_outer; outer; outer = outer->m_outer)
        if (outer->m_nested.place.form == stream.GetObjNumber() &&
            outer->m_nested.borrowedResources == circumstances.borrowedResources)
            return true;
    return false;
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
        .isBlended = GetBlending(GetState().GetRare()) != std::array<bool, 3>{},
    };
    m_findings.drawsImages = true;
    const std::uint32_t number = representative.GetObjNumber();
    const auto [record, isNew] = m_analysis.results.images.try_emplace(number, use);
    if (isNew)
        m_analysis.AddParts(representative);
    else
        record->second.Add(use);
    if (m_analysis.convertsColors && !m_place.isCopied) {
        // Beyond that, an image changes its colours as nearly all content does.
        if (m_analysis.drawnImages.size() < CContentAnalysis::kMostDrawnImages)
            m_analysis.drawnImages.emplace(m_place.form, number);
        else
            record->second.isDrawnAnew = true;
    }
    m_earlierSaves.Add(image, place, record->second);
}

void COptContentAnalyzer::ShowString(std::string_view text) {
    m_findings.usesFont |= HasInheritedFont();
    CFont* const font = GetState().font;
    if (!font) return;
    if (font->GetType() == FontType::Type3) AnalyzeGlyphs(*font);
    font->MarkUsedText(text);
    if (m_place.isVariableText) font->SetTypedIn();
}

} // namespace PDF
