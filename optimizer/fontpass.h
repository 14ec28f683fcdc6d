// The pass that makes the fonts of the input smaller, before anything is copied.
#pragma once

#include "optimizer/fontprogrammerger.h"
#include "optimizer/fontreplacer.h"
#include "optimizer/options.h"
#include "optimizer/redundantobjects.h"
#include "pdf/document/document.h"

#include <vector>

namespace PDF {

// Made for one save, with the version that the copy claims. Changes the fonts of the document in memory; the
// optimizer reads the input anew before the next save. The analysis has marked the codes that the document
// shows.
//
// Fonts that can't be read, or that wouldn't get smaller, stay as they are. Whatever the options,
// an encoding that amounts to one with a name gets that name.
class CFontPass {
public:
    CFontPass(CDocument& document, const COptions& options, const CFontRequests& requests,
              CRedundantObjectOptimizer& redundantObjects, const CVersion& version)
        : m_document(document), m_options(options), m_requests(requests),
          m_redundantObjects(redundantObjects), m_version(version) {}

    void Run();
    // After Run: a font that was embedded no longer is. No PDF/A file may be like that.
    [[nodiscard]] bool HasUnembeddedFonts() const { return m_hasUnembedded; }

private:
    void ReplaceFonts();
    void ChangePrograms();
    void ApplyRequests(CFontReplacer& replacer, CFont& font, const std::u16string& name);
    void MarkUse();
    void SubsetPrograms();
    void MergePrograms();
    void WritePrograms();
    void WriteFile(CFontFile& file);
    void FinishFonts();
    void DescribeProgram(CFont& font);
    void ListDingbats(CFont& font);
    void ListGlyphs(const CFont& font);
    void TraceChanges() const;

    CDocument& m_document;
    const COptions& m_options;
    const CFontRequests& m_requests;
    CRedundantObjectOptimizer& m_redundantObjects;
    const CVersion m_version;
    std::vector<CFont*> m_fonts; // that are still the document's; composite ones speak for their CID fonts
    std::vector<CMergedProgram> m_mergedPrograms;
    bool m_hasUnembedded = false;
};

} // namespace PDF
