// Writes a new document from an open one.
#pragma once

#include "pdf/core/traverser.h"
#include "pdf/document/document.h"

#include <map>
#include <optional>
#include <string>
#include <unordered_map>

namespace PDF {

// Only what the new document reaches is written, each object once and as soon as it is complete.
//
// Derived copiers change what is written: for every object in the visits of CObjectCopier (Dictionary, Array,
// Indirect, DictEntry), for whole parts in CopyInfo, CopyPage and CopyCatalog.
//
// All pages have their counterparts before the first one is copied, so references between pages never copy
// one out of turn. Whoever wants the copy of an object calls Copy.
class CDocumentCopier : public CObjectCopier {
public:
    // Somebody else opens and closes the input.
    CDocumentCopier(CDocument& input, CDocument& output) : m_input(input), m_output(output) {}
    CDocumentCopier(const CDocumentCopier&) = delete;
    CDocumentCopier& operator=(const CDocumentCopier&) = delete;

    // False when the document is not complete; nothing of use is in the stream then. The input stays open,
    // but see CDocument::Unload.
    bool SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection = {});

    // Applied by every save from now on.
    void SetInfoEntry(std::u16string_view key, std::u16string_view value);
    // In place of the input's.
    void SetVersion(const CVersion& version) { m_version = version; }
    // Rewrite the output for fast display over a network.
    void SetLinearize(bool linearize) { m_linearize = linearize; }

    [[nodiscard]] CDocument& GetInput() const { return m_input; }
    [[nodiscard]] CDocument& GetOutput() const { return m_output; }

    // The steps of SaveAs between Create and Close, for callers that build a document from several.
    bool BeginCopy();
    // Numbers beyond the end stand for the last page.
    bool CopyPages(int first, int last);
    bool EndCopy();

protected:
    CObjectPtr Array(const CObjectPtr& array) override;
    // What stands for a page that the document has lost: an object that is null.
    [[nodiscard]] CObjectPtr GetMissingPage();

    virtual bool CopyInfo();
    // Without the XMP.
    void CopyInfoDictionary();
    virtual bool CopyPage(int number);
    virtual bool CopyCatalog();

    // The step of CopyPage for the content and the resources that it uses.
    virtual void CopyPageContent(const CObjectPtr& source, const CObjectPtr& page);
    // The last step, for what the source page doesn't have.
    virtual void CompletePage(int /*number*/, const CObjectPtr& /*page*/) {}
    // One entry of the catalog, as CopyCatalog itself does it. Entries that the new document makes itself are
    // left out.
    virtual void CopyCatalogEntry(std::string_view key, const CObjectPtr& value);

private:
    void ReservePages(int first, int last);

    CDocument& m_input;
    CDocument& m_output;
    std::optional<CVersion> m_version;
    CObjectPtr m_missingPage;                                       // made when something leads there
    std::unordered_map<std::uint32_t, CObjectLock> m_reservedPages; // until their turn comes
    bool m_linearize = false;
    std::map<std::u16string, std::u16string> m_infoEntries;
};

} // namespace PDF
