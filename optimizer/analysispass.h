// The pass that finds out which images and glyphs a document shows.
#pragma once

#include "optimizer/analysis.h"
#include "optimizer/options.h"
#include "optimizer/redundantobjects.h"
#include "pdf/document/document.h"

#include <optional>

namespace PDF {

// What an analysis is made for.
struct CAnalysisPurpose {
    explicit CAnalysisPurpose(const COptions& options);

    bool needsFonts;
    bool needsImages;
    std::uint32_t flattened; // StripType of annotations that become part of their page
    std::optional<CRedundantObjectOptimizer::Scope> redundantObjects;

    [[nodiscard]] bool IsEmpty() const { return !needsFonts && !needsImages && flattened == 0; }
    // Whether an analysis for this purpose does for the other one as well.
    [[nodiscard]] bool Covers(const CAnalysisPurpose& other) const;
};

// Reads the content of all pages and annotations, layers that are switched off included. Annotations that
// will become part of their page get their appearances here if they have none.
class CAnalysisPass {
public:
    CAnalysisPass(CDocument& document, const CAnalysisPurpose& purpose,
                  const CRedundantObjectOptimizer& redundantObjects, BSE::IErrorContext* errors)
        : m_document(document), m_purpose(purpose), m_redundantObjects(redundantObjects), m_errors(errors) {}

    [[nodiscard]] CAnalysis Run();

private:
    CDocument& m_document;
    const CAnalysisPurpose& m_purpose;
    const CRedundantObjectOptimizer& m_redundantObjects;
    BSE::IErrorContext* m_errors;
    CAnalysis m_analysis;
};

} // namespace PDF
