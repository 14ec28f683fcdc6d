#include "pdf/document/documentcopier.h"

#include "pdf/core/filetarget.h"
#include "pdf/document/treecopiers.h"

#include <algorithm>

namespace PDF {
namespace {

// Explicit destinations name a page and how to show it (ISO 32000-1, table 151).
bool IsDestinationWithoutPage(const CObjectPtr& array) {
    return array.GetSize() > 1 && !array[0] &&
           (array[1].IsName("XYZ") || array[1].GetName().starts_with("Fit"));
}

// As it stands there: some readers pass over 90.0, and the page mustn't turn in them.
CObjectPtr CopyRotation(const CObjectPtr& page) {
    const CObjectPtr rotation = CPage::GetInheritedAttribute(page, "Rotate").GetDirect();
    const double angle = rotation.GetReal();
    if (angle == 0) return {};
    return rotation.IsReal() ? Make<CRealObject>(angle, CRealObject::Origin::ReadWithPoint) : rotation;
}

} // namespace

bool CDocumentCopier::SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection) {
    if (!m_input.IsOpen()) return false;
    m_output.SetVersion(m_version.value_or(m_input.GetVersion()));
    // Named crypt filters came with PDF 1.6.
    if (!protection.stringFilter.empty() || !protection.streamFilter.empty()) m_output.MergeVersion(0x1600);
    const bool isWrittenDirectly = !m_linearize && stream && stream->IsSeekable();
    if (!m_output.Create(std::move(stream), protection, isWrittenDirectly)) return false;

    // Whatever ends the copy early, exceptions included, must not leave something that looks finished.
    struct CGuard {
        CDocument* output;
        ~CGuard() {
            if (output) output->Abandon();
        }
    } guard{&m_output};
    m_output.GetFile().SetLinearize(m_linearize);
    const bool hasPages = m_input.GetPageCount() > 0;
    if (!BeginCopy() || (hasPages && !CopyPages(1, 0)) || !EndCopy()) {
        // What could be read couldn't be written.
        if (m_input.GetFile().CheckInput())
            CFileTarget::ReportWriteError(m_output.GetFile().GetStream(), m_output.GetFile());
        return false;
    }
    if (m_linearize) m_output.GetMetadata().AddHistoryEvent("linearized");
    guard.output = nullptr;
    m_input.Unload(); // finishing the output takes memory of its own
    return m_output.Close();
}

void CDocumentCopier::SetInfoEntry(std::u16string_view key, std::u16string_view value) {
    m_infoEntries.insert_or_assign(std::u16string(key), std::u16string(value));
}

// The catalogs stand for each other from the start: what refers to the old one must not bring it along.
bool CDocumentCopier::BeginCopy() {
    SetFiles(m_input.GetFile(), m_output.GetFile());
    m_missingPage.Reset();
    m_reservedPages.clear();
    GetTarget().GetCopyMap().SetMappedNumber(&GetSource(), m_input.GetCatalog().GetObjNumber(),
                                             m_output.GetCatalog().GetObjNumber());
    if (!CopyInfo()) return false;
    for (const auto& [key, value] : m_infoEntries) m_output.GetMetadata().SetInfoEntry(key, value);
    return true;
}

// Links may lead to pages that the document has lost. Readers ignore a reference to nothing, but some stop at
// a plain null in its place.
CObjectPtr CDocumentCopier::Array(const CObjectPtr& array) {
    const CObjectPtr copy = CObjectCopier::Array(array);
    if (IsDestinationWithoutPage(copy)) copy.SetAt(0, GetMissingPage());
    return copy;
}

CObjectPtr CDocumentCopier::GetMissingPage() {
    if (!m_missingPage) m_missingPage = GetTarget().NewObject();
    return m_missingPage;
}

bool CDocumentCopier::EndCopy() {
    return CopyCatalog();
}

bool CDocumentCopier::CopyPages(int first, int last) {
    const int count = m_input.GetPageCount();
    if (last < 1 || last > count) last = count;
    if (first < 1 || first > last) return false;
    ReservePages(first, last);
    for (int number = first; number <= last; ++number)
        if (!CopyPage(number)) return false;
    return true;
}

// The new pages are locked until their turn comes. Nodes of the old tree, which pages that nobody copies may
// still name as their parent, become the new root.
void CDocumentCopier::ReservePages(int first, int last) {
    CFile& source = m_input.GetFile();
    CFile& target = m_output.GetFile();
    const std::uint32_t root = m_output.GetCatalog()["Pages"].GetObjNumber();
    for (const std::uint32_t node : m_input.GetPageTree()->GetNodes())
        target.GetCopyMap().SetMappedNumber(&source, node, root);
    for (int number = first; number <= last; ++number)
        target.GetCopyMap().UnmapObject(&source, m_input.GetPageTree()->GetPage(number));
    for (int number = first; number <= last; ++number) {
        const std::uint32_t page = m_input.GetPageTree()->GetPage(number).GetObjNumber();
        if (const auto [object, isNew] = target.GetCopyMap().MapObject(&source, page); isNew)
            m_reservedPages[object.GetObjNumber()] = CObjectLock(object);
    }
}

bool CDocumentCopier::CopyPage(int number) {
    CBTree& pages = *m_output.GetPageTree();
    const CObjectPtr source = m_input.GetPageTree()->GetPage(number);
    const CIndirectPtr page = source ? pages.CreatePage(source) : CIndirectPtr();
    if (!page) return false;
    for (const std::string_view key : {"CropBox", "MediaBox"})
        if (const CObjectPtr value = CPage::GetInheritedAttribute(source, key))
            page.AddEntry(key, DictEntry(source, key, value));
    if (const CObjectPtr rotation = CopyRotation(source)) page.AddEntry("Rotate", rotation);
    CopyPageContent(source, page);

    constexpr std::string_view done[] = {"Contents",  "CropBox", "MediaBox", "Parent",
                                         "Resources", "Rotate",  "Type"};
    for (const auto& [key, value] : Entries(source))
        if (std::ranges::find(done, key) == std::end(done)) page.AddEntry(key, DictEntry(source, key, value));
    CompletePage(number, page);
    m_reservedPages.erase(page.GetObjNumber());
    return pages.AddPage(page);
}

void CDocumentCopier::CopyPageContent(const CObjectPtr& source, const CObjectPtr& page) {
    if (const CObjectPtr resources = CPage::GetInheritedAttribute(source, "Resources"))
        page.AddEntry("Resources", DictEntry(source, "Resources", resources));
    if (const CObjectPtr contents = source["Contents"])
        page.AddEntry("Contents", DictEntry(source, "Contents", contents));
}

// Outlines come last: much of what they lead to has been copied by then.
bool CDocumentCopier::CopyCatalog() {
    const CObjectPtr source = m_input.GetCatalog();
    for (const auto& [key, value] : Entries(source))
        if (key != "Outlines") CopyCatalogEntry(key, value);
    if (const CObjectPtr outlines = source["Outlines"]) CopyCatalogEntry("Outlines", outlines);
    return true;
}

void CDocumentCopier::CopyCatalogEntry(std::string_view key, const CObjectPtr& value) {
    constexpr std::string_view own[] = {"Metadata", "Pages", "Type", "Version"};
    if (std::ranges::find(own, key) != std::end(own)) return;
    CObjectPtr copy;
    if (key == "Outlines")
        copy = CTreeCopier(GetSource(), GetTarget()).CopyTree(value);
    else if (key == "StructTreeRoot")
        copy = CStructTreeCopier(GetSource(), GetTarget()).Copy(value);
    else
        copy = DictEntry(m_input.GetCatalog(), key, value);
    m_output.GetCatalog().AddEntry(key, copy);
}

bool CDocumentCopier::CopyInfo() {
    CopyInfoDictionary();
    m_output.GetMetadata().CopyXMP(m_input.GetMetadata());
    return true;
}

// The date and the producer are those of the new document. Some files have the dictionary in the trailer
// itself.
void CDocumentCopier::CopyInfoDictionary() {
    const CIndirectPtr info = m_output.GetFile().NewObject();
    CObjectPtr entries = Copy(m_input.GetFile().GetInfo().GetDirect());
    if (!entries.IsDictionary()) entries = Make<CDictionaryObject>();
    entries.DeleteEntry("ModDate");
    entries.DeleteEntry("Producer");
    info->SetValueObject(entries);
    m_output.GetMetadata().SetInfoDictionary(info);
}

} // namespace PDF
