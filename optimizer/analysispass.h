// The pass that finds out which images and glyphs a document shows.
#pragma once

#include "common/budget.h"
#include "optimizer/contentanalyzer.h"
#include "optimizer/options.h"

#include <map>
#include <optional>
#include <set>
#include <string>

namespace PDF {

class CAnnotation;
class CWidgetAnnotation;

// What an analysis is made for.
struct CAnalysisPurpose {
    explicit CAnalysisPurpose(const COptions& options);
    friend bool operator==(const CAnalysisPurpose&, const CAnalysisPurpose&) = default;

    std::uint32_t flattened; // StripType of annotations that become part of their page
    bool hasFlatSignatures;  // these do as well
    bool convertsColors;
    std::optional<CRedundantObjectOptimizer::Scope> redundantObjects;
};

// Reads the content of all pages and annotations, layers that are switched off included. Annotations that
// will become part of their page get their appearances here if they have none, and these all that a form
// needs.
class CAnalysisPass {
public:
    CAnalysisPass(CDocument& document, const CAnalysisPurpose& purpose,
                  CRedundantObjectOptimizer& redundantObjects, BSE::IErrorContext* errors);

    [[nodiscard]] CAnalysis Run();

private:
    CFindings AnalyzePage(const CPage& page, const CContentPlace& place);
    void AnalyzeForm(const CObjectPtr& form, const CObjectPtr& resources, const BSE::CRect& box,
                     const BSE::CTransformMatrix& matrix, CContentPlace place);
    [[nodiscard]] bool CanRead(const CObjectPtr& annotations); // of a page
    void AnalyzeAnnotations(const CPage& page, int number);
    void AnalyzeAnnotation(CAnnotation& annotation, const CPage& page, const CAnnotationPlace& place);
    void AnalyzeAppearances(const CAnnotation& annotation, CContentPlace place);
    void AnalyzeTemplates();
    void AnalyzeNamedAppearances();
    [[nodiscard]] bool NeedsForm(const CAnnotation& annotation) const;
    // Whether it can become part of its page. If not, it stays as it came.
    [[nodiscard]] bool CanFlatten(CAnnotation& annotation, int page);
    [[nodiscard]] bool CompleteAppearance(CAnnotation& annotation); // reports when that can't be done
    [[nodiscard]] bool ShowsSomething(const CAnnotation& annotation, int page);
    [[nodiscard]] bool IsCurrent(const CWidgetAnnotation& widget);
    void AnalyzeAppearance(const CAnnotation& annotation, const CObjectPtr& appearance,
                           const CContentPlace& place);
    void AddDrawnAppearance(const CAnnotation& annotation, const CPage& page, int number);
    void AnalyzeDrawnAppearances();
    void KeepFormFonts();
    void KeepFonts(const CObjectPtr& resources);
    void KeepForms(const std::set<std::uint32_t>& numbers);
    void KeepBorrowedResources();
    bool KeepMissingNames(const CObjectPtr& resources); // false when they list none of them
    void KeepListedResources();
    template <typename Visit>
    void VisitListed(const CResourcesList& from, const Visit& visit);
    void FindImagesDrawnAnew();
    void KeepAll();

    // That becomes part of pages. Annotations share them in all sizes; the largest counts for the images.
    struct CDrawnAppearance {
        CObjectPtr form;
        int page = 0; // the first one
        double scaleX = 0;
        double scaleY = 0;
    };

    CDocument& m_document;
    const CAnalysisPurpose& m_purpose;
    BSE::IErrorContext* m_errors;
    CContentAnalysis m_content;
    common::Budget m_annotations;          // that may be read of all pages together
    std::set<std::uint32_t> m_pageStreams; // of redundant ones the representative
    // By number, and whether their text may change.
    std::set<std::pair<std::uint32_t, bool>> m_doneAppearances;
    // Dictionaries of appearances: by whether their text may change, and those of annotations without a
    // subtype.
    std::map<bool, std::set<std::uint32_t>> m_doneLists;
    std::set<std::uint32_t> m_unreadLists;
    std::map<std::uint32_t, std::u16string> m_shownTexts; // of fields' appearances, by object number
    std::map<std::uint32_t, CDrawnAppearance> m_drawnAppearances;
    std::set<std::uint32_t> m_newAppearances; // that their annotations came without
    bool m_hasBorrowedContent = false;
    bool m_hasBorrowingAppearances = false; // readers look for what they name in the resources of the page
};

} // namespace PDF
