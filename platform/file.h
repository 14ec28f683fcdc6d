#pragma once

#include "platform/errorcode.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace platform {

enum class Open {
    Read = 1,
    CreateReadWrite = 2, // an existing file is emptied
    ReadWrite = 3,       // the file must exist
    CreateWrite = 4,     // an existing file is emptied
    Append = 5,          // created when missing; every write goes to the end
    ReadRegular = 6,     // refuses pipes and devices, which could keep us waiting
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
    // For reading and writing, in the folder of `path`. Closed before Replace has put it somewhere, it
    // vanishes.
    [[nodiscard]] static File CreateBeside(std::u16string_view path, Code& code);

    [[nodiscard]] bool IsOpen() const { return m_descriptor >= 0; }
    // False for pipes, terminals and devices, which have neither size nor positions, and for the standard
    // handles: a shell may write to the same file before and after us.
    [[nodiscard]] bool IsDisk() const { return m_isDisk; }
    // -1 when it has none.
    [[nodiscard]] std::int64_t Size() const;
    // Whether somebody has written to the file since it was opened for reading: what was read may not fit
    // together.
    [[nodiscard]] bool HasChanged() const;

    // All four move everything asked for unless the data end or an error comes first, and return how much.
    std::size_t ReadAt(std::int64_t position, void* to, std::size_t count);
    std::size_t WriteAt(std::int64_t position, const void* from, std::size_t count);
    // All its bytes as memory, which the system fills where it is looked at; null when that can't be done.
    // Only for a file that nobody else can reach: when a mapped file gets shorter, the process may end.
    [[nodiscard]] std::shared_ptr<const unsigned char> Map() const;
    // For pipes and the like. Read returns what is there, and waits only when nothing is.
    std::size_t Read(void* to, std::size_t count);
    std::size_t Write(const void* from, std::size_t count);

    // Puts a file from CreateBeside in the place of `path` in one step: whoever opens that finds the old or
    // the new file, never a part. The old one's owner and permissions are kept; where that can't be done,
    // nothing changes. LastError tells whether data of this file were lost.
    [[nodiscard]] Code Replace(std::u16string_view path);
    // Copies this file over the content of the file `path`, which is left alone when there is no room for it.
    [[nodiscard]] Code Overwrite(std::u16string_view path);

    [[nodiscard]] Code LastError() const { return m_error; }
    // Some file systems tell of a failed write only when a descriptor is closed. This asks them without
    // giving up the file.
    Code CheckWrites();
    Code Close();

private:
    File(int descriptor, bool isStandard);

    [[nodiscard]] bool Reserve(std::int64_t size);
    bool Sync();
    void Fail(int number);
    // The count of a read, or 0 after noting its failure.
    std::size_t Told(std::int64_t got);

    int m_descriptor = -1;
    bool m_isDisk = false;
    bool m_isStandard = false;
    bool m_isRegistered = false;
    Code m_error = NoError;
    // Known while the file is only read.
    std::optional<std::pair<std::chrono::nanoseconds, std::int64_t>> m_lastWriteAndSize;
    std::string m_passingName; // to be removed, unless the file gets another one
};

// Appends a record that other processes may append to at the same time; a new file gets the header first.
Code AppendLocked(std::u16string_view path, std::string_view header, std::string_view record);

} // namespace platform
