#pragma once

#include "platform/errorcode.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

enum class Open {
    Read = 1,
    CreateReadWrite = 2, // an existing file is emptied
    ReadWrite = 3,       // the file must exist
    CreateWrite = 4,     // an existing file is emptied
    Append = 5,          // created when missing; every write goes to the end
};

// One open file, pipe or device. Move-only; the destructor closes it, except for the standard handles.
//
// Within this process files are shared as hosts expect it: readers may share a file, and nobody may write or
// empty a file that is open for reading (code 32, InUse). So saving over the open input fails and leaves the
// input whole.
//
// A failed transfer sticks: LastError tells the first failure until the file is closed, and Close tells it
// too, together with errors that the system only finds at the end. After a short read it tells a broken disk
// from the end of the data.
class File {
public:
    File() = default;
    ~File();
    File(File&& other) noexcept;
    File& operator=(File&& other) noexcept;

    [[nodiscard]] static File OpenPath(std::u16string_view path, Open mode, Code& code);
    // 0, 1 or 2: the process's standard input, output or error.
    [[nodiscard]] static File Standard(int descriptor);
    // For reading and writing; it has no name and vanishes when it is closed.
    [[nodiscard]] static File Temporary(std::u16string_view folder, Code& code);
    // For reading and writing, under a free name: `path`, or with a number appended when that is taken.
    // Nothing that exists is overwritten. `created` receives the name; removing the file is the caller's
    // duty.
    [[nodiscard]] static File CreateNew(std::u16string_view path, std::u16string& created, Code& code);

    [[nodiscard]] bool IsOpen() const { return m_descriptor >= 0; }
    // False for pipes, terminals and devices: they have neither size nor positions.
    [[nodiscard]] bool IsDisk() const { return m_isDisk; }
    // -1 when it has none.
    [[nodiscard]] std::int64_t Size() const;
    // Where a standard handle stands when we get it: a shell may have written to the same file before.
    [[nodiscard]] std::int64_t StartPosition() const;

    // All four move everything asked for unless the data end or an error comes first, and return how much.
    std::size_t ReadAt(std::int64_t position, void* to, std::size_t count);
    std::size_t WriteAt(std::int64_t position, const void* from, std::size_t count);
    // For pipes and the like. Read returns what is there, and waits only when nothing is.
    std::size_t Read(void* to, std::size_t count);
    std::size_t Write(const void* from, std::size_t count);

    [[nodiscard]] Code LastError() const { return m_error; }
    // Some file systems tell of a failed write only when a descriptor is closed. This asks them without
    // giving up the file.
    Code CheckWrites();
    Code Close();

private:
    File(int descriptor, bool isStandard);

    void Fail(int number);
    // The count of a read, or 0 after noting its failure.
    std::size_t Told(std::int64_t got);

    int m_descriptor = -1;
    bool m_isDisk = false;
    bool m_isStandard = false;
    bool m_isRegistered = false;
    Code m_error = NoError;
};

Code RemoveFile(std::u16string_view path);
// Puts `from` in the place of `to` in one step: whoever opens `to` finds the old or the new file, never a
// part. The new file gets the old one's permissions; when `to` is a link, the file it leads to is replaced.
Code ReplaceFile(std::u16string_view from, std::u16string_view to);
// Appends a record that other processes may append to at the same time; a new file gets the header first.
Code AppendLocked(std::u16string_view path, std::string_view header, std::string_view record);

} // namespace platform
