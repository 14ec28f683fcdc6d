// Writes smaller copies of PDF documents.
#pragma once

#include "optimizer/options.h"
#include "pdf/document/documentcopier.h"

namespace PDF {

class COptimizer : public CDocumentCopier {
public:
    using CDocumentCopier::CDocumentCopier;

    [[nodiscard]] COptions& GetOptions() { return m_options; }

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
