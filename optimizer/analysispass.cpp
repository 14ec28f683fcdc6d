#include "optimizer/analysispass.h"

namespace PDF {

CAnalysisPurpose::CAnalysisPurpose(const COptions& options)
    : needsFonts(options.ChangesFonts()), needsImages(options.ChangesImages()),
      flattened(options.strip & (eStripForms | eStripLinks | eStripAnnots)) {
    using Scope = CRedundantObjectOptimizer::Scope;
    if (options.removeRedundantObjects)
        redundantObjects = Scope::AllResources;
    else if (options.mergeFontDictionaries)
        redundantObjects = Scope::Fonts;
}

bool CAnalysisPurpose::Covers(const CAnalysisPurpose& other) const {
    return needsFonts >= other.needsFonts && needsImages >= other.needsImages &&
           flattened == other.flattened && redundantObjects == other.redundantObjects;
}

CAnalysis CAnalysisPass::Run() {
    return std::move(m_analysis);
}

} // namespace PDF
