/*
 * Decides where a new file is built and carries the finished bytes to the stream that asked for
 * them. BuildFor pairs a buffer with that receiver; the buffer is filled first, then one of the
 * two deliveries copies it over or sends it through the linearizer. Without a receiver there is
 * nothing to deliver, and both return true at once.
 */
#include "pdf/core/filetarget.h"

#include "base/errorcodes.h"
#include "base/streams/file.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "base/streams/outputfile.h"
#include "base/trace.h"
#include "linearizer/linearizer.h"
#include "pdf/core/error.h"

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF File";

// The finished file may be too large for the memory.
BSE::CByteStreamPtr MakeBuffer(const BSE::CByteStreamPtr& stream) {
    if (stream && stream->IsFile()) return BSE::MakeObject<BSE::CTempFileStream>();
    return BSE::MakeObject<BSE::CMemoryStream>(0, 65536);
}

} // namespace

CFileTarget CFileTarget::WriteTo(BSE::CByteStreamPtr stream) {
    CFileTarget target;
    target.m_output = std::move(stream);
    return target;
}

CFileTarget CFileTarget::BuildFor(BSE::CByteStreamPtr stream) {
    // A null stream passes this test and gets a memory buffer without a receiver. Only a stream
    // that is there but unusable gives the empty target.
    if (stream && !stream.IsValid()) return {};
    CFileTarget target = WriteTo(MakeBuffer(stream));
    target.m_stream = std::move(stream);
    return target;
}

bool CFileTarget::Deliver(BSE::IErrorContext& errors) const {
    if (!m_stream) return true;
    if (m_output->Rewind() && m_stream->CopyFrom(m_output.Get(), BSE::kToEnd) && m_stream->Finish())
        return true;
    ReportWriteError(m_stream, errors);
    return false;
}

bool CFileTarget::DeliverLinearized(const PDL::PDProtection& protection, BSE::IErrorContext& errors) const {
    if (!m_stream) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent,
                   "Memory buffer in file was disabled. Linearization skipped.");
        return true;
    }
    if (PDL::LinearizeStream(m_output, protection.userPassword, m_stream, protection, nullptr)) return true;
    BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Linearization of output file failed.");
    errors.Report(std::make_unique<CError>(PDF_E_LINEARIZATION));
    // A receiver that hasn't failed gets the plain copy, and the result is that of the copy: true
    // can mean a file that isn't linearized, with the error already reported.
    if (!m_stream->HasFailed()) return Deliver(errors);
    ReportWriteError(m_stream, errors); // part of the file is there already
    return false;
}

void CFileTarget::ReportWriteError(const BSE::CByteStreamPtr& stream, BSE::IErrorContext& errors) {
    const auto* file = dynamic_cast<const BSE::CFileStream*>(stream.Get());
    const platform::Code reason = file ? file->GetErrorCode() : platform::NoError;
    if (reason != platform::NoError)
        errors.Report(std::make_unique<BSE::CFileError>(reason, file->GetName()));
    BSE::ReportUnwrittenFile(&errors, reason);
}

} // namespace PDF
