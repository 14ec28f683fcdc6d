#include "optimizer/pageannotations.h"

#include "pdf/annotations/widget.h"

namespace PDF {
namespace {

enum class Fate { Keep, Flatten, Drop };

Fate Decide(const CAnnotation& annotation, const COptions& options, bool hasForm) {
    const bool isStripped = (options.strip & GetStripType(annotation)) != 0;
    const bool isSigned = IsSigned(annotation);
    // Without a form a signature is only a picture, and stays one.
    if (IsSignatureField(annotation) && !options.flattenSignatureFields)
        return isStripped || (isSigned && hasForm) ? Fate::Drop : Fate::Keep;
    if (!isStripped && !isSigned) return Fate::Keep;
    return annotation.IsVisible() ? Fate::Flatten : Fate::Drop;
}

} // namespace

bool IsSignedField(const CObjectPtr& field) {
    return field["FT"].IsName("Sig") && field["V"].IsDictionary();
}

bool IsSignatureField(const CAnnotation& annotation) {
    return annotation.IsWidget() &&
           static_cast<const CWidgetAnnotation&>(annotation).GetFieldType() == FieldType::Signature;
}

bool IsSigned(const CAnnotation& annotation) {
    return IsSignatureField(annotation) &&
           static_cast<const CWidgetAnnotation&>(annotation).GetInheritableAttribute("V").IsDictionary();
}

bool HoldsFile(const CAnnotation& annotation) {
    return annotation.GetObject()["FS"]["EF"] != nullptr;
}

std::uint32_t GetStripType(const CAnnotation& annotation) {
    if (annotation.IsWidget()) return eStripForms;
    if (HoldsFile(annotation)) return 0;
    return annotation.IsLink() ? eStripLinks : eStripAnnots;
}

CPageAnnotations::CPageAnnotations(CDocument& document, int number, const COptions& options,
                                   const CAnalysis& analysis) {
    if (analysis.hasUnreadAnnotations) return;
    const CPage page = document.GetPage(number);
    const CObjectPtr entries = page.GetObject()["Annots"];
    const bool hasForm = document.GetAcroForm() != nullptr;
    for (int i = 0; i < entries.GetSize(); ++i) {
        const CObjectPtr entry = entries[i];
        if (!entry) continue;
        CAnnotationPtr annotation = CAnnotation::Create(document, page, entry);
        const bool isLive = !annotation || analysis.liveAnnotations.contains({number, i});
        const Fate fate = isLive ? Fate::Keep : Decide(*annotation, options, hasForm);
        const bool isSigned = annotation && IsSigned(*annotation);
        hasSignatures |= isSigned;
        if (fate == Fate::Keep) kept.push_back(i);
        if (fate != Fate::Keep || (isLive && isSigned)) gone.push_back(entry);
        if (fate == Fate::Flatten) flattened.push_back(std::move(annotation));
    }
}

} // namespace PDF
