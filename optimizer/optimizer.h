// Writes smaller copies of PDF documents.
#pragma once

#include "optimizer/analysispass.h"
#include "optimizer/fontpass.h"
#include "optimizer/options.h"
#include "optimizer/redundantobjects.h"
#include "pdf/document/document.h"

#include <map>
#include <string>
#include <string_view>

namespace PDF {

// Open, any number of SaveAs, Close. The options outlive the documents and count from the next save on.
//
// A save is a row of passes: the search for redundant objects, the analysis, the font pass, then the copy,
// which takes images through the image pass. Each is an object that is handed the documents, the options and
// those results of earlier passes that it needs. What a pass finds out about the input and a second save can
// use again is kept here until the input closes.
//
// The analysis and the font pass change the input in memory. A save that needs it otherwise reads it anew.
class COptimizer {
public:
    explicit COptimizer(BSE::IErrorContext* errors) : m_errors(errors), m_input(errors), m_output(errors) {}
    COptimizer(const COptimizer&) = delete;
    COptimizer& operator=(const COptimizer&) = delete;

    [[nodiscard]] COptions& GetOptions() { return m_options; }
    [[nodiscard]] CDocument& GetInput() { return m_input; }

    bool Open(BSE::CByteStreamPtr stream, const CTextString& password = {});
    bool Close();
    // False, and reported, when the open document can't be saved so. Asked before a target is emptied for it.
    bool CanProtect(const CProtection& protection);
    // Nothing is thrown: what went wrong is reported, and the stream holds nothing of use. The input stays
    // open.
    bool SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection = {});

    // Of what the open document shows, into a file or, without a path, to the standard output.
    bool ListFonts(std::u16string_view path);
    bool ListImages(std::u16string_view path);

    // For all saves from now on.
    void SetInfoEntry(std::u16string_view key, std::u16string_view value);
    // For the saves of this document. Up to 1.7: another label makes no PDF 2.0, which asks for more.
    void SetMinVersion(CVersion::Number version) {
        if (version.major == 1) m_leastVersion.SetMinVersion(version.major, version.minor);
    }
    // For the saves of this document, by the font's name without the tag of a subset; false when that can't
    // be one. Only fonts that aren't embedded, or no longer, get new names. "*" unembeds all.
    bool RenameFont(std::u16string_view name, std::u16string_view newName);
    bool UnembedFont(std::u16string_view name);

private:
    // Without what would destroy the open document.
    [[nodiscard]] COptions GetOptionsForInput();
    // Leaves the input as a save or a list needs it.
    bool Prepare();
    // The code of the worst that went wrong, or 0.
    [[nodiscard]] std::uint32_t ExtractFiles();
    template <typename Lister>
    bool WriteList(std::u16string_view path, Lister list);
    bool ReadAnew();
    [[nodiscard]] CVersion GetOutputVersion();
    [[nodiscard]] bool CanClaimPDFA(const CVersion& version, const COptions& options) const;

    BSE::IErrorContext* m_errors;
    COptions m_options;
    CDocument m_input;
    CDocument m_output;
    std::map<std::u16string, std::u16string> m_infoEntries;
    CFontRequests m_fontRequests;
    CVersion m_leastVersion;

    BSE::CByteStreamPtr m_stream; // with the password, to read the input anew
    CTextString m_password;
    bool m_wasEncrypted = false;   // the stream may not show it: that of an FDF file is a merged copy
    bool m_isInputChanged = false; // in ways that only the save in progress can use
    CRedundantObjectOptimizer m_redundantObjects;
    std::optional<CAnalysisPurpose> m_purpose; // of the analysis
    CAnalysis m_analysis;
};

} // namespace PDF
