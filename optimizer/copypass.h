// The pass that writes the new document.
#pragma once

#include "optimizer/analysis.h"
#include "optimizer/imagepass.h"
#include "optimizer/options.h"
#include "optimizer/redundantobjects.h"
#include "pdf/document/documentcopier.h"

#include <string_view>

namespace PDF {

// Made for one save. Leaves out the parts that the options strip, entries in which other programs keep notes
// for themselves, and signatures; of redundant objects it writes one.
class CCopyPass final : public CDocumentCopier {
public:
    CCopyPass(CDocument& input, CDocument& output, const COptions& options, const CAnalysis& analysis,
              const CRedundantObjectOptimizer& redundantObjects, BSE::IErrorContext* errors)
        : CDocumentCopier(input, output), m_options(options), m_redundantObjects(redundantObjects),
          m_errors(errors), m_images(*this, output, options, analysis) {}

private:
    CObjectPtr Indirect(const CObjectPtr& object) override;
    CObjectPtr Dictionary(const CObjectPtr& dictionary) override;
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override;
    bool CopyInfo() override;
    bool CopyPage(int number) override;
    void CopyCatalogEntry(std::string_view key, const CObjectPtr& value) override;

    [[nodiscard]] bool IsStripped(std::uint32_t parts) const { return (m_options.strip & parts) != 0; }
    [[nodiscard]] bool IsLeftOut(const CObjectPtr& dictionary, std::string_view key) const;
    [[nodiscard]] CObjectPtr CopyForm(const CObjectPtr& form);
    [[nodiscard]] CObjectPtr CopyThreads(const CObjectPtr& threads);

    const COptions& m_options;
    const CRedundantObjectOptimizer& m_redundantObjects;
    BSE::IErrorContext* m_errors;
    CImagePass m_images;
    CObjectPtr m_page; // the one being copied
    // The document has chosen the keys of the dictionary being copied; of the next one that is met.
    bool m_hasChosenKeys = false;
    bool m_opensChosenKeys = false;
};

} // namespace PDF
