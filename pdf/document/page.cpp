#include "pdf/document/page.h"

#include "base/streams/window.h"
#include "common/depthguard.h"
#include "pdf/document/document.h"

#include <algorithm>

namespace PDF {
namespace {

// Damaged files have pages that are their own ancestors.
constexpr int kDeepestTree = 100;

BSE::CByteStreamPtr OpenContents(const CObjectPtr& contents, int& depth) {
    const common::DepthGuard level(depth, 10);
    if (!level.Ok()) return nullptr;
    if (contents.IsDictionary()) return contents.GetDecodedStream();
    if (!contents.IsArray()) return nullptr;
    // A token never reaches from one stream into the next.
    const auto all = BSE::MakeObject<BSE::CCompoundStream>(" ");
    for (int i = 0; i < contents.GetSize(); ++i) all->Add(OpenContents(contents[i], depth));
    return all;
}

} // namespace

CObjectPtr CPage::GetInheritedAttribute(const CObjectPtr& page, std::string_view key) {
    CObjectPtr node = page;
    for (int depth = 0; node && depth < kDeepestTree; ++depth) {
        if (const CObjectPtr value = node[key]) return value;
        node = node["Parent"];
    }
    return {};
}

CRect CPage::GetMediaBox() const {
    const CObjectPtr box = GetAttribute("MediaBox");
    return box.IsArray() && box.GetSize() == 4 ? CRect(box) : kDefaultPageBox;
}

CRect CPage::GetCropBox() const {
    const CRect media = GetMediaBox();
    const CObjectPtr box = GetAttribute("CropBox");
    if (!box.IsArray() || box.GetSize() != 4) return media;
    const CRect crop(box);
    return {std::max(crop.x1, media.x1), std::max(crop.y1, media.y1), std::min(crop.x2, media.x2),
            std::min(crop.y2, media.y2)};
}

bool CPage::SetResources(const CObjectPtr& resources) {
    if (!GetObject()) return false;
    GetObject().AddEntry("Resources", resources);
    return true;
}

CObjectPtr CPage::GetOrCreateResources() {
    CObjectPtr resources = GetResources();
    if (!resources) {
        resources = Make<CDictionaryObject>();
        SetResources(resources);
    }
    return resources;
}

BSE::CByteStreamPtr CPage::GetContentStream(const CObjectPtr& contents) {
    int depth = 0;
    return OpenContents(contents, depth);
}

CSemanticObject* CPage::GetAnnotation(int index) const {
    if (!m_document) return nullptr;
    auto* page = dynamic_cast<CPage_new*>(m_document->FindSemanticObject(GetObject().GetObjNumber()));
    return page ? page->GetAnnotation(index) : nullptr;
}

void CPage::Unload() {
    const CIndirectPtr page = GetObject().GetIndirect();
    if (!page || page->IsLocked() || page->IsDirty()) return;
    if (m_document) m_document->ReleasePage(page.GetObjNumber());
    page->Unload();
}

CPage_new::~CPage_new() {
    m_document.UnregisterSemanticObject(GetObject().GetObjNumber());
}

bool CPage_new::Load(const CObjectPtr& page) {
    CSemanticObject::Load(page);
    m_document.RegisterSemanticObject(page.GetObjNumber(), this);
    m_wrappers.clear();
    return true;
}

CObjectPtr CPage_new::Store() {
    const CObjectPtr& page = GetObject();
    if (!page) return page;
    if (GetAnnotations().GetSize() == 0) page.DeleteEntry("Annots");
    return page;
}

CSemanticObject* CPage_new::GetAnnotation(int index) {
    const CObjectPtr annotation = GetAnnotations()[index];
    if (!annotation) return nullptr;
    m_wrappers.resize(std::max<std::size_t>(m_wrappers.size(), GetAnnotations().GetSize()));
    CSemanticObjectPtr& wrapper = m_wrappers[index];
    if (const auto factory = m_document.GetAnnotationFactory(); factory && !wrapper)
        wrapper = factory(annotation, *this);
    return wrapper.Get();
}

} // namespace PDF
