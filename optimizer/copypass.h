// The pass that writes the new document.
#pragma once

#include "common/budget.h"
#include "optimizer/analysis.h"
#include "optimizer/contentpass.h"
#include "optimizer/imagepass.h"
#include "optimizer/options.h"
#include "optimizer/pageannotations.h"
#include "optimizer/redundantobjects.h"
#include "pdf/document/documentcopier.h"

#include <string_view>
#include <vector>

namespace PDF {

// Made for one save. Leaves out the parts that the options strip, entries in which other programs keep notes
// for themselves, and signatures; of redundant objects it writes one.
class CCopyPass final : public CDocumentCopier {
public:
    CCopyPass(CDocument& input, CDocument& output, const COptions& options, const CAnalysis& analysis,
              const CRedundantObjectOptimizer& redundantObjects)
        : CDocumentCopier(input, output), m_options(options), m_analysis(analysis),
          m_redundantObjects(redundantObjects), m_images(*this, input, output, options, analysis),
          m_content(input, output, *this, options, analysis, m_images, redundantObjects),
          m_plainData(kLeastPlainData + 4 * input.GetFile().GetLength()) {}

    // Before the save: claims that rest on embedded fonts are left out.
    void SetHasUnembeddedFonts(bool has) { m_hasUnembeddedFonts = has; }

    // After the save: the input was signed, which no copy is.
    [[nodiscard]] bool HasLostSignatures() const { return m_hasLostSignatures; }
    // Notes whose words no page shows.
    [[nodiscard]] int CountLostComments() const { return m_lostComments; }
    // Images stay as they were because it would have cost too much to read them.
    [[nodiscard]] bool HasCostlyImages() const { return m_images.IsIncomplete(); }

private:
    template <typename Copier>
    class CBranchCopier;

    CObjectPtr Traverse(const CObjectPtr& object) override;
    CObjectPtr Indirect(const CObjectPtr& object) override;
    CObjectPtr Array(const CObjectPtr& array) override;
    CObjectPtr Dictionary(const CObjectPtr& dictionary) override;
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override;
    void FinishStream(const CIndirectPtr& copy) override;
    bool CopyInfo() override;
    bool CopyPage(int number) override;
    void CopyPageContent(const CObjectPtr& source, const CObjectPtr& page) override;
    bool CopyCatalog() override;
    void CopyCatalogEntry(std::string_view key, const CObjectPtr& value) override;

    [[nodiscard]] bool IsStripped(std::uint32_t parts) const { return (m_options.strip & parts) != 0; }
    [[nodiscard]] bool BreaksPrintClaim() const;
    void DropAccessibilityClaims();
    [[nodiscard]] bool IsLeftOut(const CObjectPtr& dictionary, std::string_view key) const;
    [[nodiscard]] bool IsRemovedPage(const CObjectPtr& object) const;
    [[nodiscard]] bool IsGone(const CObjectPtr& object) const;
    void PreparePages();
    [[nodiscard]] CObjectPtr CopyAnnotations(const CObjectPtr& annotations);
    [[nodiscard]] CObjectPtr CopyPicture(const CObjectPtr& signature);
    [[nodiscard]] CObjectPtr CopyBeads(const CObjectPtr& beads);
    [[nodiscard]] CObjectPtr CopyForm(const CObjectPtr& form);
    [[nodiscard]] CObjectPtr CopyThreads(const CObjectPtr& threads);

    const COptions& m_options;
    const CAnalysis& m_analysis;
    const CRedundantObjectOptimizer& m_redundantObjects;
    CImagePass m_images;
    CContentPass m_content;
    // Bytes that may be compressed: streams can overlap in the file, and hold far more than they take there.
    static constexpr std::uint64_t kLeastPlainData = 1 << 24;
    common::Budget m_plainData;
    // Of the page that is being copied.
    int m_pageNumber = 0;
    CObjectPtr m_page;
    CPageAnnotations m_annotations;
    CObjectPtr m_gone; // null, as an object of the output: stands for annotations and fields that are gone
    std::vector<int> m_keptFields; // their places in the form's array
    bool m_hasLostSignatures = false;
    int m_lostComments = 0;
    bool m_hasUnembeddedFonts = false;
    // The document has chosen the keys of the dictionary being copied; of the next one that is met.
    bool m_hasChosenKeys = false;
    bool m_opensChosenKeys = false;
};

} // namespace PDF
