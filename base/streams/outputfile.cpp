#include "base/streams/outputfile.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "platform/folder.h"
#include "platform/path.h"

namespace BSE {
namespace {

using platform::File;

// The caller's wish to write the file, tried without touching it. False for a file that isn't there.
bool IsWritableFile(std::u16string_view path, platform::Code& code) {
    const bool exists = File::OpenPath(path, platform::Open::ReadWrite, code).IsOpen();
    if (code == platform::FileNotFound) code = platform::NoError;
    return exists;
}

} // namespace

COutputFile::COutputFile(std::u16string_view path) : m_path(platform::AbsolutePath(path)) {
    platform::Code code = platform::NoError;
    if (platform::IsStandardOutput(m_path)) {
        *m_file = File::Standard(1);
    } else if (platform::IsDevice(m_path)) {
        *m_file = File::OpenPath(m_path, platform::Open::CreateWrite, code);
    } else {
        m_isPutInPlace = true;
        m_path = platform::FollowLinks(m_path);
        const bool exists = IsWritableFile(m_path, code);
        if (code == platform::NoError) *m_file = File::CreateBeside(m_path, code);
        // A folder that takes no new file may still hold one that can be written.
        if (!m_file->IsOpen() && exists) *m_file = File::Temporary(platform::TempFolder(), code);
    }
    if (!m_file->IsOpen()) Fail(code);
    m_stream = MakeObject<CFileStream>(m_file, m_path);
}

bool COutputFile::Commit() {
    if (!m_stream->Finish()) return Fail(m_file->LastError());
    if (m_isPutInPlace && m_file->Replace(m_path) != platform::NoError) {
        // What the disk has lost can't be copied either.
        const platform::Code lost = m_file->LastError();
        const platform::Code code = lost != platform::NoError ? lost : m_file->Overwrite(m_path);
        if (code != platform::NoError) return Fail(code);
    }
    const platform::Code code = m_file->Close();
    return code == platform::NoError || Fail(code);
}

bool COutputFile::Fail(platform::Code code) {
    m_error = code;
    Trace(TraceSeverity::Error, "File Stream", "Error %d while writing file '%S': %S", code, m_path,
          platform::CodeText(code));
    return false;
}

void ReportUnwrittenFile(IErrorContext* context, platform::Code reason) {
    auto error = std::make_unique<CError>(PDF_E_FILECREATE);
    if (reason != platform::NoError) error->GetProperties().SetText("Reason", platform::CodeText(reason));
    ReportError(context, std::move(error));
}

} // namespace BSE
