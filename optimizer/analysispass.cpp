#include "optimizer/analysispass.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "optimizer/formfields.h"
#include "optimizer/pageannotations.h"
#include "pdf/annotations/widget.h"
#include "pdf/core/error.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <unordered_set>
#include <utility>
#include <vector>

namespace PDF {
namespace {

// Annotations that pages may list, each time that one does: some at least, and one for so many bytes of the
// document, which a real one takes many times. Thousands of pages may share a list of thousands.
constexpr std::uint64_t kLeastAnnotations = 1 << 18;
constexpr std::uint64_t kBytesPerAnnotation = 8;

// What it costs the document to open one of the streams that a page's content consists of.
constexpr std::uint64_t kPartCost = 1024;

// ISO 32000-1, 14.11.2: large pages are measured in larger units.
double GetUserUnit(const CPage& page) {
    const double unit = page.GetObject()["UserUnit"].GetReal(1);
    return unit > 0 ? unit : 1;
}

// All that an annotation may show. Many may share a long list: one that is among `doneLists` is left out.
std::vector<CObjectPtr> ListAppearances(const CObjectPtr& annotation, std::set<std::uint32_t>& doneLists) {
    const auto once = [&](const CObjectPtr& list) {
        return !list.IsIndirect() || doneLists.insert(list.GetObjNumber()).second ? list : CObjectPtr();
    };
    std::vector<CObjectPtr> forms;
    for (const auto& [kind, appearance] : Entries(once(annotation["AP"]))) {
        if (appearance.IsStream())
            forms.push_back(appearance);
        else
            for (const auto& [state, stream] : Entries(once(appearance))) forms.push_back(stream);
    }
    // Icons that viewers put into the appearances of buttons.
    for (const char* icon : {"I", "RI", "IX"}) forms.push_back(annotation["MK"][icon]);
    forms.push_back(annotation["RO"]); // takes the place of what will be redacted
    std::erase_if(forms, [](const CObjectPtr& form) { return !form.IsStream(); });
    return forms;
}

// Drawn by a page, an appearance has to say itself what its annotation said for it.
void MakeIndependent(const CObjectPtr& form, const CAnnotation& annotation) {
    const CRect area = annotation.GetRect();
    if (!form["Subtype"]) form.AddEntry("Subtype", Make<CNameObject>("Form"));
    if (!form["BBox"]) form.AddEntry("BBox", CRect(0, 0, area.x2 - area.x1, area.y2 - area.y1).ToObject());
    if (const CObjectPtr resources = annotation.GetDefaultResources(); resources && !form["Resources"])
        form.AddEntry("Resources", resources);
}

} // namespace

CAnalysisPurpose::CAnalysisPurpose(const COptions& options)
    : flattened(options.strip & (eStripForms | eStripLinks | eStripAnnots)),
      hasFlatSignatures(options.flattenSignatureFields),
      convertsColors(options.colorConversion != eConvNone) {
    using Scope = CRedundantObjectOptimizer::Scope;
    if (options.removeRedundantObjects)
        redundantObjects = Scope::AllResources;
    else if (options.mergeFontDictionaries)
        redundantObjects = Scope::Fonts;
}

CAnalysisPass::CAnalysisPass(CDocument& document, const CAnalysisPurpose& purpose,
                             CRedundantObjectOptimizer& redundantObjects, BSE::IErrorContext* errors)
    : m_document(document), m_purpose(purpose),
      m_errors(errors), m_content{document, redundantObjects, purpose.convertsColors},
      m_annotations(kLeastAnnotations + document.GetFile().GetLength() / kBytesPerAnnotation) {}

CAnalysis CAnalysisPass::Run() {
    for (int number = 1; number <= m_document.GetPageCount(); ++number) {
        CPage page(m_document.GetPageTree()->GetPage(number));
        m_content.AddPage(number, AnalyzePage(page, {.page = number}));
        AnalyzeAnnotations(page, number);
        m_content.AddPart(page.GetObject()["Thumb"]);
        page.Unload();
    }
    if (!m_document.FinishFonts()) throw std::bad_alloc(); // nothing else can go wrong there
    AnalyzeDrawnAppearances();
    AnalyzeTemplates();
    AnalyzeNamedAppearances();
    if ((m_purpose.flattened & eStripForms) == 0 || m_content.results.needsItsForm) KeepFormFonts();
    KeepForms(m_pageStreams);
    KeepBorrowedResources();
    KeepListedResources();
    for (auto& [number, image] : m_content.results.images)
        image.isDrawnByCopies |= m_content.parts.contains(number);
    FindImagesDrawnAnew();
    if (m_content.results.isIncomplete) KeepAll();
    return std::move(m_content.results);
}

// Those that were to be written anew are copied after all.
void CAnalysisPass::KeepForms(const std::set<std::uint32_t>& numbers) {
    for (const std::uint32_t number : numbers) {
        const auto form = m_content.results.forms.find(number);
        if (form == m_content.results.forms.end() || form->second.isCopied) continue;
        form->second.isCopied = true;
        m_content.copiedResources.Add(m_document.GetFile().GetInputObject(number)["Resources"]);
    }
}

// For a name that content lacks, many readers look in the resources of the content around it, out to the
// page. Where they find nothing either, the name is just a mistake and holds nothing back.
void CAnalysisPass::KeepBorrowedResources() {
    bool isAnyFound = false;
    for (const CObjectPtr& resources : m_content.lentResources.Get())
        isAnyFound |= KeepMissingNames(resources);
    // An appearance that pages share has been read only once.
    for (int number = 1; m_hasBorrowingAppearances && number <= m_document.GetPageCount(); ++number) {
        const CPage page(m_document.GetPageTree()->GetPage(number));
        if (page.GetObject()["Annots"] && KeepMissingNames(page.GetResources()))
            isAnyFound = m_content.results.pages[number].lendsResources = true;
    }
    if (isAnyFound) KeepForms(m_content.lackingForms);
    // It may draw with the resources of the form that has borrowed it, too.
    if (!m_hasBorrowedContent) return;
    for (const std::uint32_t number : m_content.lackingForms)
        m_content.unreadResources.Add(m_document.GetFile().GetInputObject(number)["Resources"]);
}

// Nobody has read what is done with them there, nor what those with content of their own borrow in turn.
bool CAnalysisPass::KeepMissingNames(const CObjectPtr& resources) {
    bool isFound = false;
    bool needsAll = m_content.missingNames.size() == CContentAnalysis::kMostMissingNames;
    for (const auto& [category, name] : m_content.missingNames) {
        if (needsAll) break;
        const CObjectPtr resource = resources[category][name];
        if (!resource) continue;
        isFound = true;
        needsAll = !m_content.KeepResource(category, resource);
    }
    if (needsAll) m_content.unreadResources.Add(resources);
    m_hasBorrowedContent |= needsAll;
    return isFound || needsAll;
}

// Resources lead from form to form without end, and in circles.
template <typename Visit>
void CAnalysisPass::VisitListed(const CResourcesList& from, const Visit& visit) {
    std::unordered_set<std::uint32_t> seen;
    const auto isNew = [&](const CObjectPtr& object) {
        return object.IsIndirect() ? seen.insert(object.GetObjNumber()).second : object.IsDictionary();
    };
    std::vector<CObjectPtr> pending = from.Get();
    while (!pending.empty()) {
        const CObjectPtr resources = std::move(pending.back());
        pending.pop_back();
        if (!isNew(resources)) continue;
        for (const auto& [category, entries] : Entries(resources)) {
            if (!isNew(entries)) continue;
            for (const auto& [name, resource] : Entries(entries)) {
                for (const CObjectPtr& listed : {resource, resource["SMask"]["G"]}) {
                    const CObjectPtr object = m_content.redundantObjects.GetRepresentative(listed);
                    if (!isNew(object)) continue;
                    visit(category, object);
                    pending.push_back(object["Resources"]);
                }
            }
        }
    }
}

void CAnalysisPass::KeepListedResources() {
    CAnalysis& results = m_content.results;
    const auto keepFont = [&](std::string_view category, const CObjectPtr& resource) {
        m_content.KeepFont(category == "Font" ? resource : resource["Font"][0]); // of a graphics state
    };
    // Content that wasn't read to its end may show whatever its resources lead to.
    VisitListed(m_content.unreadResources, [&](std::string_view category, const CObjectPtr& resource) {
        keepFont(category, resource);
        if (!resource.IsStream()) return;
        m_content.AddPart(resource);
        m_content.AddParts(resource);
        results.forms[resource.GetObjNumber()].Add({.isCopied = true, .hasPainted = true});
    });
    VisitListed(m_content.mistakenResources, keepFont);
    // Nobody would place the parts of an image, and what is borrowed, or lost by a mistake, may change the
    // look of all that the content draws, also through forms.
    VisitListed(m_content.copiedResources, [&](std::string_view, const CObjectPtr& resource) {
        const auto image = results.images.find(resource.GetObjNumber());
        if (image != results.images.end()) image->second.isUncut = true;
    });
}

// Only now is it known which forms that are.
void CAnalysisPass::FindImagesDrawnAnew() {
    CAnalysis& results = m_content.results;
    for (const auto& [form, image] : m_content.drawnImages)
        results.images[image].isDrawnAnew |= !results.forms[form].isCopied;
}

// Nothing of what has been found can be relied on.
void CAnalysisPass::KeepAll() {
    CAnalysis& results = m_content.results;
    for (const auto& font : m_document.GetFonts().GetFonts()) font->SetAllCodesUsed();
    for (auto& [number, image] : results.images) image.isDrawnByCopies = true;
    results.pages.clear();
    results.forms.clear();
    results.needsItsColors = true;
}

CFindings CAnalysisPass::AnalyzePage(const CPage& page, const CContentPlace& place) {
    const CObjectPtr contents = page.GetObject()["Contents"];
    if (!contents) return {};
    const auto addStream = [&](const CObjectPtr& stream) {
        const CObjectPtr representative = m_content.redundantObjects.GetRepresentative(stream);
        return m_pageStreams.insert(representative.GetObjNumber()).second || !stream.IsIndirect();
    };
    if (addStream(contents))
        for (const CObjectPtr& stream : Elements(contents)) addStream(stream);
    const auto parts = static_cast<std::uint64_t>(contents.IsArray() ? contents.GetSize() : 0);
    const bool canOpen = m_document.GetContentBudget().Take(parts * kPartCost);
    COptContentAnalyzer analyzer(m_content, canOpen ? page.GetContentStream() : BSE::CByteStreamPtr(),
                                 page.GetMediaBox(), place);
    CParserContext context(m_document, page.GetResources());
    context.state.ctm.Scale(GetUserUnit(page), GetUserUnit(page));
    analyzer.Parse(context);
    return analyzer.GetFindings();
}

// For a form that no content draws. The matrix leads from its space to that of the page.
void CAnalysisPass::AnalyzeForm(const CObjectPtr& form, const CObjectPtr& resources, const BSE::CRect& box,
                                const BSE::CTransformMatrix& matrix, CContentPlace place) {
    place.form = m_content.redundantObjects.GetRepresentative(form).GetObjNumber();
    COptContentAnalyzer analyzer(m_content, form.GetDecodedStream(), box, place);
    CParserContext context(m_document, resources);
    context.state.ctm = matrix;
    context.state.ctm.Concat(CMatrix(form["Matrix"]));
    analyzer.Parse(context);
    const CFindings& findings = analyzer.GetFindings();
    m_content.AddForm(form, {.place = place, .scale = context.state.ctm}, findings);
    m_hasBorrowingAppearances |= findings.lendsResources || findings.lacksResources;
}

bool CAnalysisPass::CanRead(const CObjectPtr& annotations) {
    if (m_annotations.Take(static_cast<std::uint64_t>(std::max(annotations.GetSize(), 0)))) return true;
    m_content.results.isIncomplete = m_content.results.hasUnreadAnnotations = true;
    return false;
}

void CAnalysisPass::AnalyzeAnnotations(const CPage& page, int number) {
    const CObjectPtr entries = page.GetObject()["Annots"];
    if (!CanRead(entries)) return;
    for (int i = 0; i < entries.GetSize(); ++i)
        if (const CAnnotationPtr annotation = CAnnotation::Create(m_document, page, entries[i]))
            AnalyzeAnnotation(*annotation, page, {number, i});
        else // readers draw one without a subtype all the same
            for (const CObjectPtr& form : ListAppearances(entries[i], m_unreadLists))
                m_content.unreadResources.Add(form["Resources"]);
}

void CAnalysisPass::AnalyzeAnnotation(CAnnotation& annotation, const CPage& page,
                                      const CAnnotationPlace& place) {
    const Fate fate = GetFate(annotation, m_purpose.flattened, m_purpose.hasFlatSignatures,
                              m_document.GetAcroForm() != nullptr);
    const bool isFlattened = fate == Fate::Flatten;
    if (isFlattened && CanFlatten(annotation, place.page))
        return AddDrawnAppearance(annotation, page, place.page);
    if (isFlattened || ((m_purpose.flattened & eStripAnnots) != 0 && HoldsFile(annotation)))
        m_content.results.liveAnnotations.insert(place);
    m_content.results.needsItsForm |= fate != Fate::Drop && NeedsForm(annotation);
    AnalyzeAppearances(annotation, {.page = place.page, .isCopied = true});
}

void CAnalysisPass::AnalyzeAppearances(const CAnnotation& annotation, CContentPlace place) {
    place.isVariableText =
        annotation.IsWidget() && static_cast<const CWidgetAnnotation&>(annotation).HasVariableText();
    // Many readers look there for the font of what users type, before they ask the form.
    if (place.isVariableText) KeepFonts(annotation.GetObject()["DR"]);
    m_content.AddPart(annotation.GetObject()["Movie"]["Poster"]);
    for (const CObjectPtr& form : ListAppearances(annotation.GetObject(), m_doneLists[place.isVariableText]))
        AnalyzeAppearance(annotation, form, place);
}

// Scripts make pages of these. Until then they belong to no page, and are copied as they are.
void CAnalysisPass::AnalyzeTemplates() {
    for (const CObjectPtr& object : CNameTree(m_document.GetCatalog()["Names"]["Templates"]).GetValues()) {
        const CPage page(object);
        AnalyzePage(page, {.isCopied = true});
        if (!CanRead(object["Annots"])) return;
        for (const CObjectPtr& entry : Elements(object["Annots"]))
            if (const CAnnotationPtr annotation = CAnnotation::Create(m_document, page, entry))
                AnalyzeAppearances(*annotation, {.isCopied = true});
    }
}

// Scripts give these to buttons.
void CAnalysisPass::AnalyzeNamedAppearances() {
    for (const CObjectPtr& form : CNameTree(m_document.GetCatalog()["Names"]["AP"]).GetValues())
        if (form.IsStream())
            AnalyzeForm(form, form["Resources"], CRect(form["BBox"]), {}, {.isCopied = true});
}

// A reader that stops at a mistake in the page would never come to what is drawn behind it. There, only what
// shows nothing can go.
bool CAnalysisPass::CanFlatten(CAnnotation& annotation, int page) {
    const CObjectPtr& object = annotation.GetObject();
    const std::pair<std::string_view, CObjectPtr> old[] = {{"AP", object["AP"]}, {"Rect", object["Rect"]}};
    if (!CompleteAppearance(annotation)) return false;
    if (!m_content.results.GetPage(page).isCopied || !ShowsSomething(annotation, page)) return true;
    for (const auto& [key, value] : old) value ? object.AddEntry(key, value) : object.DeleteEntry(key);
    return false;
}

bool CAnalysisPass::ShowsSomething(const CAnnotation& annotation, int page) {
    const CObjectPtr form = m_content.redundantObjects.GetRepresentative(annotation.GetAppearanceStream());
    if (!form.IsStream() || !annotation.GetAppearanceMatrix()) return false;
    AnalyzeAppearance(annotation, form, {.page = page, .isCopied = true});
    return m_content.results.GetForm(form).hasPainted;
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
    std::string_view kind = annotation.GetObject()["Subtype"].GetName();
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
    if (!isOutdated || annotation.IsPopup()) return true;
    if (canDraw && annotation.CreateAppearance()) {
        m_newAppearances.insert(annotation.GetAppearanceStream().GetObjNumber());
        return true;
    }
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
    // Many annotations share their appearances: ticks, icons, empty fields.
    if (!m_doneAppearances.insert({appearance.GetObjNumber(), place.isVariableText}).second) return;
    CObjectPtr resources = appearance["Resources"];
    if (!resources) resources = annotation.GetDefaultResources();
    if (place.isVariableText) KeepFonts(resources); // an empty field shows none of them yet
    const CObjectPtr box = appearance["BBox"];
    const auto analyze = [&](const CObjectPtr& with) {
        AnalyzeForm(appearance, with, box ? CRect(box) : annotation.GetRect(),
                    annotation.GetAppearanceMatrix().value_or(CMatrix()), place);
    };
    analyze(resources);
    if (resources != appearance["Resources"]) analyze({}); // not all readers ask the form
}

void CAnalysisPass::AddDrawnAppearance(const CAnnotation& annotation, const CPage& page, int number) {
    const CObjectPtr form = m_content.redundantObjects.GetRepresentative(annotation.GetAppearanceStream());
    const std::optional<CMatrix> place = annotation.GetAppearanceMatrix();
    if (!form.IsStream() || !place) return;
    const auto [known, isNew] = m_drawnAppearances.try_emplace(form.GetObjNumber());
    CDrawnAppearance& drawn = known->second;
    if (isNew) {
        MakeIndependent(form, annotation);
        drawn = {form, number};
    }
    const double unit = GetUserUnit(page);
    drawn.scaleX = std::max(drawn.scaleX, unit * std::hypot(place->a, place->b));
    drawn.scaleY = std::max(drawn.scaleY, unit * std::hypot(place->c, place->d));
}

void CAnalysisPass::AnalyzeDrawnAppearances() {
    const bool claimsPDFA = m_document.GetVersion().IsPDFA();
    for (const auto& [number, drawn] : m_drawnAppearances) {
        const CObjectPtr& form = drawn.form;
        if (claimsPDFA && m_newAppearances.contains(number))
            m_content.results.newDrawings.Add(m_document, form);
        AnalyzeForm(form, form["Resources"], CRect(form["BBox"]), {drawn.scaleX, 0, 0, drawn.scaleY, 0, 0},
                    {.page = drawn.page, .isCopied = HasCryptFilter(form)});
    }
}

// What users type into a field may need any glyph. A form that is nothing but signed will be gone, whatever
// the options say.
void CAnalysisPass::KeepFormFonts() {
    const CObjectPtr form = m_document.GetAcroForm();
    const bool hasOpenFields = form["XFA"] || form["Fields"].GetSize() == 0 ||
                               m_content.results.needsItsForm ||
                               !CFormFields(m_document, {}, m_content.results).kept.empty();
    if (hasOpenFields) KeepFonts(form["DR"]);
    if (HasDynamicForm(m_document)) m_content.mistakenResources.Add(form["DR"]); // its pages are unread
}

void CAnalysisPass::KeepFonts(const CObjectPtr& resources) {
    for (const auto& [name, dictionary] : Entries(resources["Font"]))
        if (CFont* font = m_content.FindFont(dictionary)) font->SetTypedIn();
}

} // namespace PDF
