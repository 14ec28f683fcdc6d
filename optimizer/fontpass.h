// The pass that makes the fonts of the input smaller, before anything is copied.
#pragma once

#include "optimizer/fontprogrammerger.h"
#include "optimizer/options.h"
#include "optimizer/redundantobjects.h"
#include "pdf/document/document.h"

#include <map>
#include <string>

namespace PDF {

// What a host wants done with the font of a name.
struct CFontRequest {
    std::u16string newName; // empty to keep the old one
    bool unembed = false;
};
using CFontRequests = std::map<std::u16string, CFontRequest>;

// Made for one save. Changes the fonts of the document in memory; the optimizer reads the input anew before
// the next save. The analysis has marked the codes that the document shows.
//
// Fonts that can't be read, or that wouldn't get smaller, stay as they are.
class CFontPass {
public:
    CFontPass(CDocument& document, const COptions& options, const CFontRequests& requests,
              CRedundantObjectOptimizer& redundantObjects, BSE::IErrorContext* errors)
        : m_document(document), m_options(options), m_requests(requests),
          m_redundantObjects(redundantObjects), m_errors(errors) {}

    // Whether the options or requests ask for anything.
    [[nodiscard]] bool IsNeeded() const { return m_options.ChangesFonts() || !m_requests.empty(); }
    void Run();
    // After Run: a font that was embedded no longer is. No PDF/A file may be like that.
    [[nodiscard]] bool HasUnembeddedFonts() const { return false; }

private:
    void JoinFontFiles();
    void MarkUse();
    void SubsetPrograms();
    void WritePrograms();
    void FinishFonts();
    void DescribeProgram(CFont& font);
    void ListGlyphs(const CFont& font);
    void TraceChanges() const;

    CDocument& m_document;
    const COptions& m_options;
    const CFontRequests& m_requests;
    CRedundantObjectOptimizer& m_redundantObjects;
    [[maybe_unused]] BSE::IErrorContext* m_errors;
    std::vector<CMergedProgram> m_mergedPrograms;
};

} // namespace PDF
