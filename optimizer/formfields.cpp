#include "optimizer/formfields.h"

#include "common/depthguard.h"

namespace PDF {

bool HasDynamicForm(CDocument& document) {
    return document.GetCatalog()["NeedsRendering"].GetBoolean() && document.GetAcroForm()["XFA"];
}

CFormFields::CFormFields(CDocument& document, const COptions& options, const CAnalysis& analysis)
    : m_isStripped((options.strip & eStripForms) != 0) {
    for (int number = 1; number <= document.GetPageCount(); ++number) {
        const CPageAnnotations annotations(document, number, options, analysis);
        const CObjectPtr entries = document.GetPage(number).GetObject()["Annots"];
        for (const CObjectPtr& annotation : annotations.gone) gone.insert(annotation.GetObjNumber());
        for (const auto& [i, isPicture] : annotations.kept)
            if (!isPicture) AddLive(entries[i]);
        hasSignatures |= annotations.hasSignatures;
    }
    // One may stay on another page, or be the field of widgets that stay.
    for (const std::uint32_t number : m_live) gone.erase(number);
    const CObjectPtr fields = document.GetAcroForm()["Fields"];
    for (int i = 0; i < fields.GetSize(); ++i)
        if (Sort(fields[i], {}, {})) kept.push_back(i);
}

// Widgets inherit from the fields above them, whether or not the form lists these. In damaged forms that may
// lead round in a ring.
void CFormFields::AddLive(CObjectPtr annotation) {
    while (annotation && (m_live.insert(annotation.GetObjNumber()).second || !annotation.IsIndirect()))
        annotation = annotation["Parent"];
}

// False when the field goes.
bool CFormFields::Sort(const CObjectPtr& field, CObjectPtr type, CObjectPtr value) {
    constexpr int kDeepest = 100;
    const common::DepthGuard level(m_depth, kDeepest);
    const std::uint32_t number = field.GetObjNumber();
    const bool isGone = number != 0 && gone.contains(number);
    if (number != 0 && !m_seen.insert(number).second) return !isGone;
    if (const CObjectPtr own = field["FT"]) type = own;
    if (const CObjectPtr own = field["V"]) value = own;
    const bool isSigned = type.IsName("Sig") && value.IsDictionary();
    hasSignatures |= isSigned;
    const CObjectPtr kids = field["Kids"];
    const bool hasKids = kids.GetSize() > 0;
    if (hasKids && !level.Ok()) return true; // something below may need it
    bool isKept = number != 0 && m_live.contains(number);
    if (!hasKids) isKept = !isSigned && !isGone && (!m_isStripped || m_live.contains(number));
    if (isSigned) gone.insert(number); // it may be its own kid
    for (int i = 0; i < kids.GetSize(); ++i) isKept |= Sort(kids[i], type, value);
    if (isKept)
        gone.erase(number);
    else
        gone.insert(number);
    return isKept;
}

} // namespace PDF
