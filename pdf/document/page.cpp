/*
 * Answers questions about one page from its dictionary, climbing the Parent links for what the
 * page itself lacks. The boxes are checked after that lookup, so callers get a usable media box
 * even from a damaged entry. Content streams are joined into one, and new resources are written to
 * the page itself, never to an ancestor.
 */
#include "pdf/document/page.h"

#include "base/streams/window.h"
#include "common/depthguard.h"
#include "pdf/core/indirect.h"

#include <algorithm>

namespace PDF {
namespace {

// Damaged files have pages that are their own ancestors. Those of the page tree find all in their parent.
constexpr int kDeepestTree = 100;

// The depth is shared by the whole recursion, since an array of contents may hold further arrays,
// or itself.
BSE::CByteStreamPtr OpenContents(const CObjectPtr& contents, int& depth) {
    const common::DepthGuard level(depth, 10);
    if (!level.Ok()) return nullptr;
    if (contents.IsDictionary()) return contents.GetDecodedStream();
    if (!contents.IsArray()) return nullptr;
    // A token never reaches from one stream into the next.
    const auto all = BSE::MakeObject<BSE::CCompoundStream>(" ");
    // A part that can't be added marks the whole as failed only if it is a stream; others are
    // skipped.
    for (const CObjectPtr& part : Elements(contents))
        if (!all->Add(OpenContents(part, depth)) && part.IsStream()) all->SetFailed();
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
    const CObjectPtr array = GetAttribute("MediaBox");
    if (!array.IsArray() || array.GetSize() != 4) return kDefaultPageBox;
    const CRect box(array);
    const bool hasArea = box.x1 < box.x2 && box.y1 < box.y2;
    return hasArea ? box : kDefaultPageBox;
}

// A media box of 0 0 612 792 and a crop box of -10 20 700 500 give 0 20 612 500.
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

// Inherited resources are returned as they are, so changing them may affect other pages too.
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

// Changes not yet stored exist only in memory and would be lost.
void CPage::Unload() {
    const CIndirectPtr page = GetObject().GetIndirect();
    if (page && !page->IsLocked() && !page->IsDirty()) page->Unload();
}

} // namespace PDF
