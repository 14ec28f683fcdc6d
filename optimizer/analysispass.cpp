#include "optimizer/analysispass.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "optimizer/pageannotations.h"
#include "pdf/annotations/widget.h"
#include "pdf/core/error.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace PDF {
namespace {

// ISO 32000-1, 14.11.2: large pages are measured in larger units.
double GetUserUnit(const CPage& page) {
    const double unit = page.GetObject()["UserUnit"].GetReal(1);
    return unit > 0 ? unit : 1;
}

} // namespace

CAnalysisPurpose::CAnalysisPurpose(const COptions& options)
    : flattened(options.strip & (eStripForms | eStripLinks | eStripAnnots)),
      hasFlatSignatures(options.flattenSignatureFields) {
    using Scope = CRedundantObjectOptimizer::Scope;
    if (options.removeRedundantObjects)
        redundantObjects = Scope::AllResources;
    else if (options.mergeFontDictionaries)
        redundantObjects = Scope::Fonts;
}

CAnalysis CAnalysisPass::Run() {
    for (int number = 1; number <= m_document.GetPageCount(); ++number) {
        CPage page(m_document.GetPageTree()->GetPage(number));
        AnalyzePage(page, {.page = number});
        AnalyzeAnnotations(page, number);
        m_content.AddPart(page.GetObject()["Thumb"]);
        page.Unload();
    }
    AnalyzeDrawnAppearances();
    AnalyzeTemplates();
    AnalyzeNamedAppearances();
    const bool hasForm =
        (m_purpose.flattened & eStripForms) == 0 || !m_content.results.liveAnnotations.empty();
    if (hasForm || m_content.results.needsItsForm) KeepFormFonts();
    for (auto& [number, image] : m_content.results.images)
        image.isDrawnByCopies |= m_content.parts.contains(number);
    if (m_content.isIncomplete) KeepAll();
    return std::move(m_content.results);
}

// What couldn't be analysed may show any glyph, and any part of an image.
void CAnalysisPass::KeepAll() {
    for (const auto& font : m_document.GetFonts().GetFonts()) font->SetAllCodesUsed();
    for (auto& [number, image] : m_content.results.images) image.isDrawnByCopies = true;
    m_content.results.needsItsColors = true;
}

void CAnalysisPass::AnalyzePage(const CPage& page, const CContentPlace& place) {
    const BSE::CByteStreamPtr content = page.GetContentStream();
    if (!content) return;
    COptContentAnalyzer analyzer(m_content, content, page.GetMediaBox(), place);
    CParserContext context(m_document, page.GetResources());
    context.state.ctm.Scale(GetUserUnit(page), GetUserUnit(page));
    analyzer.Parse(context);
}

void CAnalysisPass::AnalyzeAnnotations(const CPage& page, int number) {
    const CObjectPtr entries = page.GetObject()["Annots"];
    for (int i = 0; i < entries.GetSize(); ++i)
        if (const CAnnotationPtr annotation = CAnnotation::Create(m_document, page, entries[i]))
            AnalyzeAnnotation(*annotation, page, {number, i});
}

void CAnalysisPass::AnalyzeAnnotation(CAnnotation& annotation, const CPage& page,
                                      const CAnnotationPlace& place) {
    if ((m_purpose.flattened & eStripAnnots) != 0 && HoldsFile(annotation))
        m_content.results.liveAnnotations.insert(place);
    bool isFlattened = IsFlattened(annotation);
    if (isFlattened && !CompleteAppearance(annotation)) {
        m_content.results.liveAnnotations.insert(place);
        isFlattened = false;
    }
    if (isFlattened) return AddDrawnAppearance(annotation, page, place.page);
    const bool isKept = (m_purpose.flattened & GetStripType(annotation)) == 0 ||
                        m_content.results.liveAnnotations.contains(place);
    m_content.results.needsItsForm |= isKept && NeedsForm(annotation);
    AnalyzeAppearances(annotation, {.page = place.page, .isCopied = true});
}

void CAnalysisPass::AnalyzeAppearances(const CAnnotation& annotation, CContentPlace place) {
    place.isVariableText =
        annotation.IsWidget() && static_cast<const CWidgetAnnotation&>(annotation).HasVariableText();
    // Many readers look there for the font of what users type, before they ask the form.
    if (place.isVariableText) KeepFonts(annotation.GetObject()["DR"]);
    for (const auto& [kind, appearance] : Entries(annotation.GetObject()["AP"])) {
        if (appearance.IsStream())
            AnalyzeAppearance(annotation, appearance, place);
        else
            for (const auto& [state, stream] : Entries(appearance))
                AnalyzeAppearance(annotation, stream, place);
    }
    // Icons that viewers put into the appearances of buttons.
    for (const char* icon : {"I", "RI", "IX"})
        AnalyzeAppearance(annotation, annotation.GetObject()["MK"][icon], place);
    // Takes the place of what will be redacted.
    AnalyzeAppearance(annotation, annotation.GetObject()["RO"], place);
}

// Scripts make pages of these. Until then they belong to no page, and are copied as they are.
void CAnalysisPass::AnalyzeTemplates() {
    for (const CObjectPtr& object : CNameTree(m_document.GetCatalog()["Names"]["Templates"]).GetValues()) {
        const CPage page(object);
        AnalyzePage(page, {.isCopied = true});
        for (const CObjectPtr& entry : Elements(object["Annots"]))
            if (const CAnnotationPtr annotation = CAnnotation::Create(m_document, page, entry))
                AnalyzeAppearances(*annotation, {.isCopied = true});
    }
}

// Scripts give these to buttons.
void CAnalysisPass::AnalyzeNamedAppearances() {
    for (const CObjectPtr& form : CNameTree(m_document.GetCatalog()["Names"]["AP"]).GetValues()) {
        if (!form.IsStream()) continue;
        COptContentAnalyzer analyzer(m_content, form.GetDecodedStream(), CRect(form["BBox"]),
                                     {.isCopied = true});
        CParserContext context(m_document, form["Resources"]);
        analyzer.Parse(context);
    }
}

bool CAnalysisPass::IsFlattened(const CAnnotation& annotation) const {
    const bool isFlatSignature = m_purpose.hasFlatSignatures && IsSigned(annotation);
    return (isFlatSignature || (m_purpose.flattened & GetStripType(annotation)) != 0) &&
           annotation.IsVisible();
}

// Readers take fonts and defaults from the form when they draw the text of a field or a note anew. Where the
// form is to go, only a note that has no appearance holds it back.
bool CAnalysisPass::NeedsForm(const CAnnotation& annotation) const {
    if (annotation.IsWidget()) return !IsSignatureField(annotation);
    return annotation.GetObject()["Subtype"].IsName("FreeText") &&
           ((m_purpose.flattened & eStripForms) == 0 || !annotation.GetAppearanceStream());
}

// Popups show on demand, and signatures are never drawn again.
bool CAnalysisPass::CompleteAppearance(CAnnotation& annotation) {
    std::string_view message = "Unable to create appearance stream for %s annotation, obj %d.";
    std::string kind(annotation.GetObject()["Subtype"].GetName());
    bool isOutdated = !annotation.GetAppearanceStream();
    if (annotation.IsWidget()) {
        const auto& widget = static_cast<const CWidgetAnnotation&>(annotation);
        message = "Unable to create appearance stream for Widget annotation of type %s, obj Nr %d.";
        kind = widget.GetInheritableAttribute("FT").GetName();
        if (widget.GetFieldType() == FieldType::Signature) return true;
        isOutdated |= widget.HasVariableText() && m_document.GetAcroForm()["NeedAppearances"].GetBoolean() &&
                      !IsCurrent(widget);
    }
    const bool canDraw =
        !m_document.GetDrawingBudget().IsOverdrawn() && !m_document.GetContentBudget().IsOverdrawn();
    if (!isOutdated || annotation.IsPopup() || (canDraw && annotation.CreateAppearance())) return true;
    BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", message, kind, annotation.GetObject().GetObjNumber());
    BSE::ReportError(m_errors, PDF_OPT_E_ANNOTAPPEAR);
    return false;
}

// The form says that appearances may be older than the values. Many widgets may share one.
bool CAnalysisPass::IsCurrent(const CWidgetAnnotation& widget) {
    const common::Budget& budget = m_document.GetDrawingBudget();
    const CObjectPtr appearance = widget.GetAppearanceStream();
    if (!appearance || budget.IsOverdrawn()) return false;
    const auto [text, isNew] = m_shownTexts.try_emplace(appearance.GetObjNumber());
    if (isNew) text->second = widget.ReadAppearance();
    return widget.IsValueShownBy(text->second) && !budget.IsOverdrawn();
}

void CAnalysisPass::AnalyzeAppearance(const CAnnotation& annotation, const CObjectPtr& appearance,
                                      const CContentPlace& place) {
    if (!appearance.IsStream()) return;
    // Many annotations share their appearances: ticks, icons, empty fields.
    if (!m_doneAppearances.insert({appearance.GetObjNumber(), place.isVariableText}).second) return;
    CObjectPtr resources = appearance["Resources"];
    if (!resources) resources = annotation.GetDefaultResources();
    if (place.isVariableText) KeepFonts(resources); // an empty field shows none of them yet
    const CObjectPtr box = appearance["BBox"];
    COptContentAnalyzer analyzer(m_content, appearance.GetDecodedStream(),
                                 box ? CRect(box) : annotation.GetRect(), place);
    CParserContext context(m_document, resources);
    if (const auto matrix = annotation.GetAppearanceMatrix()) context.state.ctm = *matrix;
    context.state.ctm.Concat(CMatrix(appearance["Matrix"]));
    analyzer.Parse(context);
}

void CAnalysisPass::AddDrawnAppearance(const CAnnotation& annotation, const CPage& page, int number) {
    const CObjectPtr form = annotation.GetAppearanceStream();
    const std::optional<CMatrix> place = annotation.GetAppearanceMatrix();
    if (!form.IsStream() || !place) return;
    const auto [known, isNew] = m_drawnAppearances.try_emplace(form.GetObjNumber());
    CDrawnAppearance& drawn = known->second;
    if (isNew) {
        const CObjectPtr resources = form["Resources"];
        const CObjectPtr box = form["BBox"];
        const CRect area = annotation.GetRect();
        drawn = {form, resources ? resources : annotation.GetDefaultResources(),
                 box ? CRect(box) : CRect(0, 0, area.x2 - area.x1, area.y2 - area.y1), number};
    }
    const double unit = GetUserUnit(page);
    drawn.scaleX = std::max(drawn.scaleX, unit * std::hypot(place->a, place->b));
    drawn.scaleY = std::max(drawn.scaleY, unit * std::hypot(place->c, place->d));
}

void CAnalysisPass::AnalyzeDrawnAppearances() {
    for (const auto& [number, drawn] : m_drawnAppearances) {
        COptContentAnalyzer analyzer(m_content, drawn.form.GetDecodedStream(), drawn.box,
                                     {.page = drawn.page, .isCopied = HasCryptFilter(drawn.form)});
        CParserContext context(m_document, drawn.resources);
        context.state.ctm.Scale(drawn.scaleX, drawn.scaleY);
        context.state.ctm.Concat(CMatrix(drawn.form["Matrix"]));
        analyzer.Parse(context);
    }
}

// What users type into a field may need any glyph. A form that is nothing but signed will be gone.
void CAnalysisPass::KeepFormFonts() {
    const CObjectPtr form = m_document.GetAcroForm();
    bool hasOpenFields = form["XFA"] || form["Fields"].GetSize() == 0 || m_content.results.needsItsForm;
    for (const CObjectPtr& field : Elements(form["Fields"])) hasOpenFields |= !IsSignedField(field);
    if (!hasOpenFields) return;
    KeepFonts(form["DR"]);
}

void CAnalysisPass::KeepFonts(const CObjectPtr& resources) {
    for (const auto& [name, dictionary] : Entries(resources["Font"]))
        if (CFont* font = m_content.FindFont(dictionary)) font->SetAllCodesUsed();
}

} // namespace PDF
