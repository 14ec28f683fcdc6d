#include "optimizer/pageannotations.h"

#include "pdf/annotations/widget.h"

namespace PDF {
namespace {

enum class Fate { Keep, Flatten, Drop, DropSignature };

Fate Decide(const CAnnotation& annotation, const COptions& options) {
    bool isStripped = (options.strip & GetStripType(annotation)) != 0;
    if (annotation.IsWidget()) {
        const auto& widget = static_cast<const CWidgetAnnotation&>(annotation);
        if (widget.GetFieldType() == FieldType::Signature) {
            if (!options.flattenSignatureFields && isStripped) return Fate::Drop;
            if (!options.flattenSignatureFields)
                return widget.GetInheritableAttribute("V").IsDictionary() ? Fate::DropSignature : Fate::Keep;
            isStripped = true;
        }
    }
    if (!isStripped) return Fate::Keep;
    return annotation.IsVisible() ? Fate::Flatten : Fate::Drop;
}

} // namespace

bool IsSignedField(const CObjectPtr& field) {
    return field["FT"].IsName("Sig") && field["V"].IsDictionary();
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
    const CPage page = document.GetPage(number);
    const CObjectPtr entries = page.GetObject()["Annots"];
    for (int i = 0; i < entries.GetSize(); ++i) {
        const CObjectPtr entry = entries[i];
        if (!entry) continue;
        CAnnotationPtr annotation = CAnnotation::Create(document, page, entry);
        const bool isLive = !annotation || analysis.liveAnnotations.contains({number, i});
        const Fate fate = isLive ? Fate::Keep : Decide(*annotation, options);
        if (fate == Fate::Keep) {
            kept.push_back(i);
            continue;
        }
        gone.push_back(entry);
        if (fate == Fate::DropSignature) ++signatures;
        if (fate == Fate::Flatten) flattened.push_back(std::move(annotation));
    }
}

} // namespace PDF
