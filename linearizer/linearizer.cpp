#include "linearizer/linearizer.h"

#include "base/errorcodes.h"
#include "base/library.h"
#include "base/streams/filestream.h"
#include "base/streams/outputfile.h"
#include "linearizer/classification.h"
#include "linearizer/output.h"

#include <array>
#include <memory>
#include <string>

namespace PDL {
namespace {

bool Fail(BSE::IErrorContext* errors, std::uint32_t code) {
    BSE::ReportError(errors, code);
    return false;
}

// An opened input and what its output needs to know.
class CJob {
public:
    CJob(const PDProtection& protection, BSE::IErrorContext* errors, bool isFresh)
        : m_protection(protection), m_errors(errors), m_isFresh(isFresh) {}

    bool Open(const BSE::CByteStreamPtr& input, std::string_view password) {
        if (!m_source.Read(input) || !m_input.Open(m_source)) return Refuse();
        if (m_input.IsEncrypted() && !m_input.Authenticate(password)) return Fail(m_errors, PDF_E_PASSWORD);
        // What everybody may open stays protected as it was: the password gives no more rights than before.
        m_keepsProtection = m_input.IsEncrypted() && password.empty() && m_protection.userPassword.empty() &&
                            m_protection.ownerPassword.empty();
        const bool hasPages = m_input.ClassifyObjects(); // a document without any isn't worth a report
        return m_input.HasLostObjects() || m_input.IsTangled() ? Refuse() : hasPages;
    }

    bool Write(BSE::IByteStream& output) {
        std::unique_ptr<PDSecurity> created;
        const PDSecurity* security = m_keepsProtection ? m_input.GetSecurity() : nullptr;
        // The first part is that of the document, and the key depends on it; the second one that of this
        // file.
        const std::string ownId = MakeId();
        const PDFileId fileId{security ? security->GetFileId() : ownId, ownId};
        if (!security && m_protection.IsWanted()) {
            created = PDSecurity::Create(m_protection, ownId);
            if (!created) return Fail(m_errors, PDF_E_LINEARIZATION);
            security = created.get();
        }
        return PDLOutput(m_input, m_source, security, fileId, m_isFresh).Write(output) ||
               Fail(m_errors, PDF_E_LINEARIZATION);
    }

private:
    bool Refuse() { return Fail(m_errors, m_input.IsTangled() ? PDF_E_CORRUPT : PDF_E_FILEOPEN); }

    static std::string MakeId() {
        std::array<char, 16> bytes;
        BSE::CLibrary::GetRandomBytes(bytes.data(), bytes.size());
        return std::string(bytes.begin(), bytes.end());
    }

    PDSource m_source;
    PDLInput m_input;
    const PDProtection& m_protection;
    BSE::IErrorContext* m_errors;
    const bool m_isFresh;
    bool m_keepsProtection = false;
};

} // namespace

bool LinearizeFile(std::u16string_view inputPath, std::string_view password, std::u16string_view outputPath,
                   const PDProtection& protection, BSE::IErrorContext* errors) {
    const auto input = BSE::MakeObject<BSE::CFileStream>(inputPath, BSE::FileMode::Read, nullptr);
    if (inputPath.empty() || !input->IsValid()) return Fail(errors, PDF_E_FILEOPEN);
    CJob job(protection, errors, false);
    if (!job.Open(input, password)) return false;
    // The input is still open, so it can't be the output too.
    BSE::COutputFile output(outputPath);
    if (!output.IsValid()) return Fail(errors, PDF_E_FILECREATE);
    return job.Write(*output.GetStream()) && (output.Commit() || Fail(errors, PDF_E_LINEARIZATION));
}

bool LinearizeStream(const BSE::CByteStreamPtr& input, std::string_view password,
                     const BSE::CByteStreamPtr& output, const PDProtection& protection,
                     BSE::IErrorContext* errors) {
    CJob job(protection, errors, true);
    if (!job.Open(input, password)) return false;
    if (output->IsSeekable() && !output->Rewind()) return Fail(errors, PDF_E_FILECREATE);
    return job.Write(*output) && (output->Finish() || Fail(errors, PDF_E_LINEARIZATION));
}

} // namespace PDL
