// Files, and the standard handles of the process, as byte streams.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/filter.h"
#include "base/streams/stream.h"
#include "platform/file.h"

#include <memory>

namespace BSE {

using FileMode = platform::Open;

// Duplicates share the open file and have positions of their own. A pipe or a terminal can only be used from
// front to back.
//
// A file that is open for reading can't be opened for writing: the open fails with code 32 and the file stays
// whole. Once a transfer has failed, Finish and HasFailed of all duplicates tell it; so does HasFailed when
// another process has written to a file that is read.
class CFileStream final : public IByteStream {
public:
    // Without a path: the standard input, output or error for Read, CreateReadWrite and CreateWrite. A failed
    // open is reported to the context, which may be null, and leaves the stream invalid.
    CFileStream(std::u16string_view path, FileMode mode, IErrorContext* context);
    explicit CFileStream(platform::File file, std::u16string path = {});
    explicit CFileStream(std::shared_ptr<platform::File> file, std::u16string path = {});

    [[nodiscard]] bool IsValid() const override { return m_file->IsOpen(); }
    [[nodiscard]] std::int64_t GetLength() override { return m_file->Size(); }
    [[nodiscard]] bool IsSeekable() const override { return m_file->IsDisk(); }
    bool Rewind() override { return SetPos(0); }
    bool Skip(std::uint64_t count) override; // kToEnd is one element back
    [[nodiscard]] std::int64_t GetPos() override { return m_position; }
    bool SetPos(std::int64_t position) override; // -1 is the end
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;
    [[nodiscard]] bool IsFile() const override { return true; }
    [[nodiscard]] std::u16string GetName() const override { return m_path; }
    [[nodiscard]] CByteStreamPtr Duplicate() override;

    bool Finish() override;
    [[nodiscard]] bool HasFailed() const override;
    // For all duplicates. False when a write has failed, or when the system only now tells that one has.
    bool Close() { return m_file->Close() == platform::NoError; }
    // See platform::File.
    [[nodiscard]] std::shared_ptr<const unsigned char> Map() const { return m_file->Map(); }
    // What the first failed transfer met; 0 while there was none.
    [[nodiscard]] platform::Code GetErrorCode() const { return m_file->LastError(); }

private:
    void Open(std::u16string_view path, FileMode mode, IErrorContext* context);

    std::shared_ptr<platform::File> m_file;
    std::u16string m_path;
    std::int64_t m_position = 0;
};

// For reading and writing; nobody else sees the file, and it vanishes with its last user. Invalid when it
// couldn't be made.
[[nodiscard]] CObjectPtr<CFileStream> OpenTemporaryFile();

// For data that may be too large for the memory. They lie in a temporary file as long as there is one that
// takes them: without a temporary folder, and from when its disk is full, they lie in memory. Where that
// doesn't suffice either, writing throws std::bad_alloc.
class CTempFileStream final : public CDelegateFilter {
public:
    CTempFileStream();

    // Null when the data lie in memory.
    [[nodiscard]] CObjectPtr<CFileStream> GetFile() const;
};

} // namespace BSE
