/*
 * Decides for one page which annotations stay, which are drawn into it and which go. The
 * CPageAnnotations constructor walks the page's array and asks GetFate about each entry, unless
 * the analysis lists it as live. GetFate weighs the strip type against whether the annotation is
 * signed and visible. HoldsFile takes annotations with embedded media out of the stripped kinds.
 */
#include "optimizer/pageannotations.h"

#include "common/budget.h"
#include "pdf/annotations/markup.h"
#include "pdf/annotations/widget.h"

namespace PDF {
namespace {

// What an action plays may be one of several clips, cut out of another clip, or left to a later action (ISO
// 32000-1, 12.6.2 and 13.2). True when there is too much to look at.
bool PlaysFile(const CObjectPtr& object, common::Budget& parts) {
    // An exhausted budget counts as a file found, so a doubtful screen is kept. It also ends
    // chains whose Next leads back to an earlier action.
    if (!parts.Take(1) || object["EF"] || object["Sound"].IsStream()) return true;
    for (const CObjectPtr& element : Elements(object))
        if (PlaysFile(element, parts)) return true;
    for (const std::string_view key : {"Next", "R", "C", "D"}) // of the action, the rendition and the clip
        if (const CObjectPtr part = object[key]; part && PlaysFile(part, parts)) return true;
    return false;
}

bool PlaysFile(const CObjectPtr& screen) {
    // Shared by A and all of AA, so many small events can use it up as well as one long chain.
    common::Budget parts(50);
    if (PlaysFile(screen["A"], parts)) return true;
    for (const auto& [event, action] : Entries(screen["AA"]))
        if (PlaysFile(action, parts)) return true;
    return false;
}

// Hidden replies are shown together with what they answer.
bool HasReadableComment(const CAnnotation& annotation) {
    const auto* const markup = dynamic_cast<const CMarkupAnnotation*>(&annotation);
    return markup &&
           (annotation.IsVisible() || markup->GetReplyType() != CMarkupAnnotation::ReplyType::None) &&
           markup->HasComment();
}

} // namespace

bool IsSignatureField(const CAnnotation& annotation) {
    // The cast relies on IsWidget having been asked first.
    return annotation.IsWidget() &&
           static_cast<const CWidgetAnnotation&>(annotation).GetFieldType() == FieldType::Signature;
}

bool IsSigned(const CAnnotation& annotation) {
    return IsSignatureField(annotation) &&
           static_cast<const CWidgetAnnotation&>(annotation).GetInheritableAttribute("V").IsDictionary();
}

bool HoldsFile(const CAnnotation& annotation) {
    const CObjectPtr& object = annotation.GetObject();
    return object["FS"]["EF"] || object["Movie"]["F"]["EF"] || object["Sound"].IsStream() || object["3DD"] ||
           object["RichMediaContent"]["Assets"] || (object["Subtype"].IsName("Screen") && PlaysFile(object));
}

std::uint32_t GetStripType(const CAnnotation& annotation) {
    // Settled before HoldsFile is asked: a widget goes with the forms even if it refers to a file.
    if (annotation.IsWidget()) return eStripForms;
    if (HoldsFile(annotation)) return 0;
    return annotation.IsLink() ? eStripLinks : eStripAnnots;
}

Fate GetFate(const CAnnotation& annotation, std::uint32_t strip, bool drawsSignatures, bool hasForm) {
    const bool isStripped = (strip & GetStripType(annotation)) != 0;
    const bool isSigned = IsSigned(annotation);
    // Without a form a signature is only a picture, and stays one.
    if (IsSignatureField(annotation) && !drawsSignatures)
        return isStripped || (isSigned && hasForm) ? Fate::Drop : Fate::Keep;
    // Signature fields get here only with drawsSignatures. A signed one is then flattened or
    // dropped even when strip is 0.
    if (!isStripped && !isSigned) return Fate::Keep;
    return annotation.IsVisible() ? Fate::Flatten : Fate::Drop;
}

CPageAnnotations::CPageAnnotations(CDocument& document, int number, const COptions& options,
                                   const CAnalysis& analysis) {
    // All lists stay empty then, which doesn't mean that the page has no annotations.
    if (analysis.hasUnreadAnnotations) return;
    const CPage page = document.GetPage(number);
    const CObjectPtr entries = page.GetObject()["Annots"];
    const bool hasForm = document.GetAcroForm() != nullptr;
    for (int i = 0; i < entries.GetSize(); ++i) {
        const CObjectPtr entry = entries[i];
        // Null entries land in no list but still count in i, so the indices in kept match the
        // array.
        if (!entry) continue;
        CAnnotationPtr annotation = CAnnotation::Create(document, page, entry);
        // An entry that gives no annotation is kept as it is, so the calls below that dereference
        // the pointer never meet null.
        const bool isLive = !annotation || analysis.liveAnnotations.contains({number, i});
        const Fate fate = isLive
                              ? Fate::Keep
                              : GetFate(*annotation, options.strip, options.flattenSignatureFields, hasForm);
        const bool isSigned = annotation && IsSigned(*annotation);
        // Such an entry lands in both lists: a live signature at index 3 gives {3, true} in kept
        // and its object in gone.
        const bool isPicture = isLive && isSigned;
        hasSignatures |= isSigned;
        if (fate == Fate::Keep) kept.push_back({i, isPicture});
        if (fate != Fate::Keep || isPicture) gone.push_back(entry);
        if (fate != Fate::Keep && HasReadableComment(*annotation)) ++lostComments;
        if (fate == Fate::Flatten) flattened.push_back(std::move(annotation));
    }
}

} // namespace PDF
