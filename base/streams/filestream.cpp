/*
 * Reads and writes platform files as byte streams. Each stream counts its own position and passes
 * it along with every disk transfer, so duplicates can share one open file without disturbing each
 * other; pipes and terminals are used in sequence. Temporary data go through two layers: the outer
 * one keeps a position, and the storage below it, shared by duplicates, holds a temporary file
 * that it can exchange for memory in the middle of a write.
 */
#include "base/streams/filestream.h"

#include "base/streams/file.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "common/checked.h"
#include "platform/path.h"

#include <algorithm>

namespace BSE {
namespace {

platform::File OpenStandard(FileMode mode) {
    switch (mode) {
    case FileMode::Read:
        return platform::File::Standard(0);
    case FileMode::CreateReadWrite:
        return platform::File::Standard(1);
    case FileMode::CreateWrite:
        return platform::File::Standard(2);
    default:
        return {};
    }
}

// What a temporary stream shares with its duplicates, so that they move to memory together.
class CTempStorage final : public CDelegateFilter {
public:
    CTempStorage() : CDelegateFilter(OpenTemporaryFile()) {
        if (!IsValid()) MoveToMemory();
    }

    [[nodiscard]] bool IsFile() const override { return false; }
    // Ask again after each write: once the data have moved to memory this is null, and a file
    // fetched earlier no longer receives them.
    [[nodiscard]] CFileStream* GetFile() const { return dynamic_cast<CFileStream*>(m_inner.Get()); }

    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override {
        if (HasFailed()) return 0; // moving would hide it
        std::uint64_t taken = CDelegateFilter::Write(from, count);
        // If the file takes 40 of 100 bytes, what it holds is copied to memory and the other 60
        // follow there, at the position the first call has already advanced.
        if (taken < count && MoveToMemory()) taken += CDelegateFilter::Write(from + taken, count - taken);
        return taken;
    }

private:
    bool MoveToMemory() {
        const auto memory = MakeObject<CMemoryStream>(0, 65536);
        const auto length = static_cast<std::uint64_t>(GetLength());
        // The copy starts from the front, hence the rewind. The inner position needs no restoring,
        // since each transfer sets it anew. m_inner is replaced only after a complete copy, so a
        // failed move leaves the data where they were.
        if (length > 0 && (!m_inner->Rewind() || !memory->CopyFrom(m_inner.Get(), length))) return false;
        m_inner = memory;
        return true;
    }
};

} // namespace

CFileStream::CFileStream(std::u16string_view path, FileMode mode, IErrorContext* context)
    : m_file(std::make_shared<platform::File>()) {
    if (path.empty())
        *m_file = OpenStandard(mode);
    else
        Open(path, mode, context);
}

CFileStream::CFileStream(platform::File file, std::u16string path)
    : CFileStream(std::make_shared<platform::File>(std::move(file)), std::move(path)) {}

CFileStream::CFileStream(std::shared_ptr<platform::File> file, std::u16string path)
    : m_file(std::move(file)), m_path(std::move(path)) {}

void CFileStream::Open(std::u16string_view path, FileMode mode, IErrorContext* context) {
    // Stays the reported code when the path can't be made absolute and no open is tried.
    platform::Code code = platform::BadArguments;
    m_path = platform::AbsolutePath(path);
    if (!m_path.empty()) {
        code = platform::NoError;
        *m_file = platform::File::OpenPath(m_path, mode, code);
    }
    if (IsValid()) {
        if (mode == FileMode::Append) m_position = std::max<std::int64_t>(m_file->Size(), 0);
        return;
    }
    Trace(TraceSeverity::Error, "File Stream", "Error %d while opening file '%S': %S", code, path,
          platform::CodeText(code));
    if (context) ReportError(context, std::make_unique<CFileError>(code, m_path.empty() ? path : m_path));
}

bool CFileStream::Skip(std::uint64_t count) {
    const auto target = common::CheckedAdd(m_position, static_cast<std::int64_t>(count));
    // SetPos would take -1 for the end, so a negative target is refused here. A count with all
    // bits set becomes -1: from 10 it leads to 9, from 0 it fails.
    return target && *target >= 0 && SetPos(*target);
}

bool CFileStream::SetPos(std::int64_t position) {
    // Staying in place succeeds on a pipe too, so rewinding one that is still unread works.
    if (position == m_position) return IsValid();
    if (!IsSeekable() || position < -1) return false;
    m_position = position == -1 ? m_file->Size() : position;
    return true;
}

std::uint64_t CFileStream::Read(unsigned char* to, std::uint64_t count) {
    if (!IsValid()) return 0;
    const std::size_t got = IsSeekable() ? m_file->ReadAt(m_position, to, count) : m_file->Read(to, count);
    m_position += static_cast<std::int64_t>(got);
    return got;
}

std::uint64_t CFileStream::Write(const unsigned char* from, std::uint64_t count) {
    if (!IsValid()) return 0;
    const std::size_t taken =
        IsSeekable() ? m_file->WriteAt(m_position, from, count) : m_file->Write(from, count);
    m_position += static_cast<std::int64_t>(taken);
    return taken;
}

CByteStreamPtr CFileStream::Duplicate() {
    // The duplicate starts at 0, not at this stream's position.
    return new CFileStream(m_file, m_path);
}

bool CFileStream::Finish() {
    // Goes before HasFailed, so that the answer covers what this check brings to light.
    m_file->CheckWrites();
    return !HasFailed();
}

bool CFileStream::HasFailed() const {
    return !IsValid() || IByteStream::HasFailed() || m_file->LastError() != platform::NoError ||
           m_file->HasChanged();
}

CObjectPtr<CFileStream> OpenTemporaryFile() {
    platform::Code code = platform::NoError;
    platform::File file = platform::File::Temporary(platform::TempFolder(), code);
    if (!file.IsOpen()) Trace(TraceSeverity::Error, "File Stream", "Failed to create temporary file.");
    return MakeObject<CFileStream>(std::move(file));
}

// Duplicates get the same storage as their inner stream. If they held the file itself, they would
// stay behind with it when the data move.
CTempFileStream::CTempFileStream() : CDelegateFilter(new CTempStorage) {}

CObjectPtr<CFileStream> CTempFileStream::GetFile() const {
    // The cast holds because the constructor puts a CTempStorage there and nothing replaces it.
    return static_cast<const CTempStorage&>(*m_inner).GetFile();
}

} // namespace BSE
