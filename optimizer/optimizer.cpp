/*
 * Takes one document at a time from its stream to smaller copies and lists. Saves and lists both
 * begin with Prepare, which leaves an unchanged input and an analysis that fits the options, and
 * both then extract files. A save goes on to settle the PDF version, runs the font pass over the
 * input and leaves the writing to the copy pass. m_purpose records what the analysis was made for,
 * and m_isInputChanged makes the next Prepare read the input from the kept stream again.
 */
#include "optimizer/optimizer.h"

#include "base/errorcodes.h"
#include "base/passwordprotection.h"
#include "base/streams/outputfile.h"
#include "base/unicode.h"
#include "optimizer/copypass.h"
#include "optimizer/formfields.h"
#include "optimizer/lists.h"
#include "pdf/core/error.h"
#include "pdf/core/streamobject.h"

#include <algorithm>

namespace PDF {
namespace {

void DropPDFA(CVersion& version) {
    const CVersion::Number number = version.GetVersion();
    version.SetVersion(number.major, number.minor);
}

// Names in PDF files have 127 bytes at most (ISO 32000-1, Annex C).
bool IsFontName(std::u16string_view name) {
    // The limit counts UTF-8 bytes, not letters: 64 letters of two bytes each make 128 and are
    // refused, as is text that can't be converted.
    const auto bytes = BSE::Utf16ToUtf8(name);
    return bytes && !bytes->empty() && bytes->size() <= 127;
}

// Something is asked for that can't be done without knowing all that the document shows.
bool NeedsAnalysis(const COptions& options) {
    // Any bit counts, even kKeepCompression alone. The default profile sets none of what is tested
    // here.
    const std::uint32_t compressions =
        options.bitonalCompressions | options.continuousCompressions | options.indexedCompressions;
    return options.RewritesContent() || options.ChangesFontPrograms() || options.removeStandardFonts ||
           options.reduceColorComplexity || compressions != 0 || options.extractImages ||
           options.extractFonts;
}

} // namespace

bool COptimizer::Open(BSE::CByteStreamPtr stream, const CTextString& password) {
    Close();
    if (!m_input.Open(std::move(stream), password)) return false;
    // Taken from the input, as the argument has been moved from. ReadAnew opens this stream again.
    m_stream = m_input.GetStream();
    m_password = password;
    m_wasEncrypted = m_input.WasEncrypted();
    return true;
}

bool COptimizer::Close() {
    m_redundantObjects.Clear();
    m_purpose.reset();
    m_analysis = {};
    m_isInputChanged = false;
    // Has to be asked before the input closes. Open calls Close too: with nothing open yet, font
    // requests and a least version set beforehand survive for the document to come.
    if (m_input.IsOpen()) {
        m_leastVersion = {};
        m_fontRequests.clear();
    }
    m_stream.Reset();
    m_password = {};
    return m_input.Close();
}

bool COptimizer::SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection) {
    if (!m_input.IsOpen()) return false;
    try {
        if (!Prepare()) return false;
        const std::uint32_t unextracted = ExtractFiles();
        COptions options = GetOptionsForInput();
        if (m_analysis.needsItsColors) options.colorConversion = eConvNone;
        constexpr std::uint32_t annotations = eStripForms | eStripLinks | eStripAnnots;
        bool isTooCostly = m_analysis.isIncomplete && (NeedsAnalysis(options) || !m_fontRequests.empty());
        // Annotations that weren't read can't be judged, so all three kinds stay. The warning
        // follows only if one of them was to go.
        if (m_analysis.hasUnreadAnnotations) {
            isTooCostly |= (options.strip & annotations) != 0;
            options.strip &= ~annotations;
        }
        CVersion version = GetOutputVersion();
        // Gets the options as lowered above: once needsItsColors has switched the conversion off,
        // the device colours of new drawings must fit the output intents by themselves.
        if (version.IsPDFA() && !CanClaimPDFA(version, options)) DropPDFA(version);
        CFontPass fonts(m_input, options, m_fontRequests, m_redundantObjects, version);
        // Set before Run, so that even a font pass that throws halfway makes the next Prepare read
        // the input anew.
        m_isInputChanged = true;
        fonts.Run();
        CCopyPass copy(m_input, m_output, options, m_analysis, m_redundantObjects);
        // PDF/A wants its fonts embedded, and whether they are is known only after Run. The copy
        // gets its version after this.
        if (fonts.HasUnembeddedFonts()) DropPDFA(version);
        copy.SetVersion(version);
        copy.SetHasUnembeddedFonts(fonts.HasUnembeddedFonts());
        copy.SetLinearize(m_options.linearize);
        for (const auto& [key, value] : m_infoEntries) copy.SetInfoEntry(key, value);
        if (!copy.SaveAs(std::move(stream), protection)) return false;
        // Hosts see only the last report: what somebody will miss comes behind all others, the worst at the
        // end.
        isTooCostly |= copy.HasCostlyImages() || HasTooCostlyStreams(m_input.GetFile()) ||
                       m_input.GetColorSpaces().IsTooCostly();
        if (isTooCostly) BSE::ReportError(m_errors, PDF_OPT_W_TOOCOSTLY);
        if (!m_analysis.liveAnnotations.empty()) BSE::ReportError(m_errors, PDF_OPT_E_ANNOTAPPEAR);
        // Asks m_options, because the local options have already lost this bit where the form is
        // dynamic.
        if ((m_options.strip & eStripForms) != 0 && HasDynamicForm(m_input))
            BSE::ReportError(m_errors, PDF_E_XFANEEDSRENDERING);
        if (unextracted != 0) BSE::ReportError(m_errors, unextracted);
        if (const int count = copy.CountLostComments(); count > 0)
            BSE::ReportError(m_errors, PDF_OPT_W_RMCOMMENTS, {{"n", std::to_string(count)}});
        const bool isLaidOpen = m_wasEncrypted && !protection.IsWanted();
        if (copy.HasLostSignatures())
            BSE::ReportError(m_errors, isLaidOpen ? PDF_OPT_W_RMSIGPROTECTION : PDF_OPT_W_RMSIGANNOT);
        else if (isLaidOpen)
            BSE::ReportError(m_errors, PDF_OPT_W_RMPROTECTION);
        return true;
    } catch (...) {
        BSE::ReportError(m_errors, BSE::ErrorFromException(std::current_exception()));
        return false;
    }
}

bool COptimizer::ListFonts(std::u16string_view path) {
    // Without the qualifier, the member of the same name would hide the free function.
    return WriteList(path, [this](BSE::CTextOutputStream& list) { PDF::ListFonts(m_input, list); });
}

bool COptimizer::ListImages(std::u16string_view path) {
    return WriteList(path,
                     [this](BSE::CTextOutputStream& list) { PDF::ListImages(m_input, m_analysis, list); });
}

template <typename Lister>
bool COptimizer::WriteList(std::u16string_view path, Lister list) {
    if (!m_input.IsOpen() || !Prepare()) return false;
    const std::uint32_t unextracted = ExtractFiles();
    BSE::COutputFile file(path.empty() ? u"/dev/stdout" : path);
    bool isWritten = file.IsValid();
    if (isWritten) {
        const auto text = BSE::MakeObject<BSE::CTextOutputStream>(file.GetStream(), BSE::TextEncoding::Utf8,
                                                                  false, BSE::LineEnd::CrLf);
        list(*text);
        // Finish comes first: when it fails, the file isn't committed.
        isWritten = text->Finish() && file.Commit();
    }
    if (m_analysis.isIncomplete) BSE::ReportError(m_errors, PDF_OPT_W_TOOCOSTLY);
    if (!isWritten)
        BSE::ReportUnwrittenFile(m_errors, file.GetErrorCode());
    else if (unextracted != 0)
        BSE::ReportError(m_errors, unextracted);
    return isWritten;
}

bool COptimizer::RenameFont(std::u16string_view name, std::u16string_view newName) {
    if (!IsFontName(name) || !IsFontName(newName)) return false;
    // Both kinds of request for a name share one entry, so a font can be unembedded and renamed in
    // the same save. A second new name replaces the first.
    m_fontRequests[std::u16string(name)].newName = newName;
    return true;
}

bool COptimizer::UnembedFont(std::u16string_view name) {
    if (!IsFontName(name)) return false;
    m_fontRequests[std::u16string(name)].unembed = true;
    return true;
}

COptions COptimizer::GetOptionsForInput() {
    // Changes a copy, so that the host's choice still counts for other documents. The pages of a
    // dynamic form are made from the form itself, which therefore has to stay.
    COptions options = m_options;
    if (HasDynamicForm(m_input)) options.strip &= ~eStripForms;
    return options;
}

bool COptimizer::Prepare() {
    const CAnalysisPurpose purpose(GetOptionsForInput());
    // An analysis serves as long as its purpose fits: a list and then a save with the same options
    // need only one. A second save finds m_isInputChanged set by the first and starts from the
    // stream again.
    const bool isOutdated = m_purpose && *m_purpose != purpose;
    if ((m_isInputChanged || isOutdated) && !ReadAnew()) return false;
    if (m_purpose) return true;
    (void)m_input.GetVersion(); // what is read from here on is judged by it
    m_isInputChanged = true;    // should the analysis not come to its end
    if (purpose.redundantObjects) m_redundantObjects.FindDuplicates(m_input, *purpose.redundantObjects);
    m_analysis = CAnalysisPass(m_input, purpose, m_redundantObjects, m_errors).Run();
    m_purpose = purpose;
    m_isInputChanged = false;
    return true;
}

std::uint32_t COptimizer::ExtractFiles() {
    // Images that are to be removed aren't extracted either. A failure with the fonts doesn't keep
    // the images from being tried.
    const bool hasImages = m_options.extractImages && !m_options.removeImages;
    const std::uint32_t fonts = m_options.extractFonts ? WriteFontFiles(m_input) : 0;
    const std::uint32_t images = hasImages ? WriteImageFiles(m_input, m_analysis) : 0;
    return std::max(fonts, images); // errors are higher than warnings
}

// Unlike Close, keeps the stream, the password, the font requests and the least version, as the
// same document comes back. After a failure m_isInputChanged stays true.
bool COptimizer::ReadAnew() {
    m_redundantObjects.Clear();
    m_purpose.reset();
    m_analysis = {};
    m_input.Close();
    // Whatever there is to say about the file was said when it was opened.
    struct CSilence {
        CFile& file;
        // Reads file, so it must be declared after it. The destructor puts the old context back on
        // every way out, even when Open throws.
        BSE::IErrorContext* errors = file.GetParentContext();
        ~CSilence() { file.SetParentContext(errors); }
    } silence{m_input.GetFile()};
    silence.file.SetParentContext(nullptr);
    m_isInputChanged = !m_input.Open(m_stream, m_password);
    if (m_isInputChanged) BSE::ReportError(m_errors, PDF_E_FILEOPEN);
    return !m_isInputChanged;
}

bool COptimizer::CanProtect(const CProtection& protection) {
    if (!protection.IsWanted()) return true;
    // AESV3 takes passwords in UTF-8, older handlers in a one-byte encoding, so a password may fit
    // one and not the other.
    const std::int32_t revision = protection.streamFilter == "AESV3" ? 5 : 3;
    const bool isEncodable = BSE::PreparePassword(protection.userPassword.GetBytes(), revision) &&
                             BSE::PreparePassword(protection.ownerPassword.GetBytes(), revision);
    // PDF/A forbids encryption. The claim counts as the options leave it: if they strip the
    // metadata, it is gone and encryption is possible. What only the analysis or the font pass
    // would end still counts.
    if (isEncodable && !GetOutputVersion().IsPDFA()) return true;
    if (isEncodable)
        BSE::ReportError(m_errors, PDF_W_NOENCRYPTION);
    else
        BSE::ReportError(m_errors, PDF_E_ENCPARAM,
                         {{"Reason", "Passwords can only have the letters of Western European languages"}});
    return false;
}

void COptimizer::SetInfoEntry(std::u16string_view key, std::u16string_view value) {
    m_infoEntries.insert_or_assign(std::u16string(key), std::u16string(value));
}

// A claim of PDF/A must not outlive what it rests on: the metadata that make it, the output intents with
// colours that they describe, and for level A the structure tree.
CVersion COptimizer::GetOutputVersion() {
    CVersion version = m_input.GetVersion();
    const CVersion::Number least = m_leastVersion.GetVersion();
    version.SetMinVersion(least.major, least.minor);
    if (!version.IsPDFA()) return version;
    // An example is the print profile, which converts to CMYK and strips the structure tree:
    // PDF/A-2a becomes 2b if the input has an output intent for DeviceCMYK, and loses the claim
    // otherwise.
    const std::optional<TColorSpaceFamily> colors = m_options.GetTargetColors();
    const bool hasOtherColors = colors && !m_input.HasOutputIntentFor(*colors);
    if ((m_options.strip & (eStripMetadata | eStripOutputIntents)) != 0 || hasOtherColors)
        DropPDFA(version);
    else if ((m_options.strip & eStripStructTree) != 0 &&
             version.GetConformance() == CVersion::Conformance::A)
        version.SetPDFA(version.GetPart(), CVersion::Conformance::B);
    return version;
}

// Drawings for annotations without one are made by the rules for any PDF.
bool COptimizer::CanClaimPDFA(const CVersion& version, const COptions& options) const {
    // Blending and unlisted fonts end a claim of part 1 only, foreign fonts that of any part. With
    // no device colours in new drawings, the last test holds for an empty list.
    const CNewDrawings& drawings = m_analysis.newDrawings;
    const bool isForLaterParts = drawings.areBlended || drawings.useUnlistedFonts;
    if (drawings.useForeignFonts || (isForLaterParts && version.GetPart() == 1)) return false;
    // Others are converted to those of the output intent, or the claim is gone already.
    return options.colorConversion != eConvNone ||
           std::ranges::all_of(drawings.deviceColors,
                               [&](TColorSpaceFamily colors) { return m_input.HasOutputIntentFor(colors); });
}

} // namespace PDF
