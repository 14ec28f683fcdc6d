// Writes smaller copies of PDF documents.
#pragma once

#include "optimizer/options.h"
#include "optimizer/redundantobjects.h"
#include "pdf/document/documentcopier.h"

#include <string_view>

namespace PDF {

// Open, any number of SaveAs, Close. The options outlive the documents and count from the next save on.
//
// Images, fonts and the content of pages are copied as they are; each save tells the trace which of its
// options that leaves without effect.
class COptimizer final : public CDocumentCopier {
public:
    explicit COptimizer(BSE::IErrorContext* errors) : CDocumentCopier(errors), m_errors(errors) {}

    [[nodiscard]] COptions& GetOptions() { return m_options; }

    bool Open(BSE::CByteStreamPtr stream, const CTextString& password = {});
    bool Close();
    // False, and reported, when the open document can't be saved so. Asked before a target is emptied for it.
    bool CanProtect(const CProtection& protection) const;
    // Nothing is thrown: what went wrong is reported, and the stream holds nothing of use. The input stays
    // open.
    bool SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection = {});

    // For the next save. Nothing changes fonts yet.
    bool RenameFont(std::u16string_view, std::u16string_view) { return false; }
    bool UnembedFont(std::u16string_view) { return false; }

private:
    CObjectPtr Indirect(const CObjectPtr& object) override;
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override;
    void CopyCatalogEntry(std::string_view key, const CObjectPtr& value) override;

    void Analyze();
    [[nodiscard]] CVersion GetOutputVersion() const;
    [[nodiscard]] bool IsStripped(std::uint32_t parts) const { return (m_options.strip & parts) != 0; }
    [[nodiscard]] bool IsLeftOut(const CObjectPtr& dictionary, std::string_view key) const;
    [[nodiscard]] CObjectPtr CopyForm(const CObjectPtr& form);
    [[nodiscard]] CObjectPtr CopyThreads(const CObjectPtr& threads);
    [[nodiscard]] CObjectPtr CopyMetadata(const CObjectPtr& metadata);

    BSE::IErrorContext* m_errors;
    COptions m_options;
    CRedundantObjectOptimizer m_redundantObjects;
    bool m_isSearched = false; // for redundant objects of m_searchedScope
    CRedundantObjectOptimizer::Scope m_searchedScope{};
};

} // namespace PDF
