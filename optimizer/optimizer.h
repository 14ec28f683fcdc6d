// Writes smaller copies of PDF documents.
#pragma once

#include "optimizer/options.h"
#include "pdf/document/documentcopier.h"

namespace PDF {

class COptimizer : public CDocumentCopier {
public:
    using CDocumentCopier::CDocumentCopier;

    [[nodiscard]] COptions& GetOptions() { return m_options; }

    bool Open(BSE::CByteStreamPtr stream, const CTextString& password = {}) {
        Close();
        return CDocumentCopier::Open(std::move(stream), password);
    }
    // A version that was asked for belongs to the open document.
    bool Close() {
        if (GetInput().IsOpen()) GetOutput().SetVersionCode(0);
        return CDocumentCopier::Close();
    }
    bool SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection = {}) {
        SetLinearize(m_options.linearize);
        return CDocumentCopier::SaveAs(std::move(stream), protection);
    }

    // For the next save. Nothing changes fonts yet.
    bool RenameFont(std::u16string_view, std::u16string_view) { return false; }
    bool UnembedFont(std::u16string_view) { return false; }

private:
    COptions m_options;
};

} // namespace PDF
