#include "platform/file.h"

#include "platform/descriptor.h"

#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <system_error>
#include <utility>
#include <vector>

namespace platform {

namespace {

constexpr mode_t kNewFile = 0666; // the umask takes away from it

// A pipe that nobody reads and a file beyond the size limit raise signals that end the process, unless they
// are held back. The one we caused is taken out again; one that was waiting before stays.
class WriteSignalsHeld {
public:
    WriteSignalsHeld() {
        sigemptyset(&m_signals);
        sigaddset(&m_signals, SIGPIPE);
        sigaddset(&m_signals, SIGXFSZ);
        pthread_sigmask(SIG_BLOCK, &m_signals, &m_before);
    }
    ~WriteSignalsHeld() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }

    void TakeBack(int failure) {
        const int caused = failure == EPIPE ? SIGPIPE : failure == EFBIG ? SIGXFSZ : 0;
        if (caused == 0 || sigismember(&m_before, caused)) return;
        sigset_t one;
        sigemptyset(&one);
        sigaddset(&one, caused);
        const timespec now{};
        Uninterrupted([&] { return sigtimedwait(&one, nullptr, &now); });
    }

private:
    sigset_t m_signals, m_before;
};

// Writes everything or fails with errno set. `write` gets how much is done already.
template <typename WriteRest>
std::size_t WriteWhole(std::size_t count, WriteRest write) {
    WriteSignalsHeld signals;
    std::size_t done = 0;
    while (done < count) {
        const ssize_t written = Uninterrupted([&] { return write(done); });
        if (written < 0) {
            const int failure = errno;
            signals.TakeBack(failure);
            errno = failure;
            break;
        }
        done += static_cast<std::size_t>(written);
    }
    return done;
}

// Reads until everything is there or the data end. -1 with errno set when that failed on the way.
template <typename ReadRest>
std::int64_t ReadWhole(std::size_t count, ReadRest read) {
    std::size_t done = 0;
    while (done < count) {
        const ssize_t got = Uninterrupted([&] { return read(done); });
        if (got < 0) return -1;
        if (got == 0) break;
        done += static_cast<std::size_t>(got);
    }
    return static_cast<std::int64_t>(done);
}

// What every open file of this process does and lets others do. Linux has no sharing rules of its own:
// without these a save over the open input would empty it before it is read.
class OpenFiles {
public:
    struct Rights {
        bool reads, writes, letsRead, letsWrite;
    };

    static OpenFiles& Get() {
        // Never destroyed: files may be closed while the process ends.
        static OpenFiles& files = *new OpenFiles;
        return files;
    }

    bool Add(int descriptor, const struct stat& status, Rights rights) {
        const std::lock_guard lock(m_lock);
        for (const Item& other : m_items)
            if (other.device == status.st_dev && other.inode == status.st_ino && Clash(rights, other.rights))
                return false;
        m_items.push_back({descriptor, status.st_dev, status.st_ino, rights});
        return true;
    }
    void Remove(int descriptor) {
        const std::lock_guard lock(m_lock);
        std::erase_if(m_items, [&](const Item& item) { return item.descriptor == descriptor; });
    }

private:
    struct Item {
        int descriptor;
        dev_t device;
        ino_t inode;
        Rights rights;
    };

    static bool Clash(Rights a, Rights b) {
        return (a.reads && !b.letsRead) || (a.writes && !b.letsWrite) || (b.reads && !a.letsRead) ||
               (b.writes && !a.letsWrite);
    }

    std::mutex m_lock;
    std::vector<Item> m_items;
};

struct OpenRow {
    int flags;
    bool emptiesFile;
    OpenFiles::Rights rights;
};

OpenRow RowOf(Open mode) {
    switch (mode) {
    case Open::Read:
        return {O_RDONLY, false, {true, false, true, false}};
    case Open::CreateReadWrite:
        return {O_RDWR | O_CREAT, true, {true, true, false, false}};
    case Open::ReadWrite:
        return {O_RDWR, false, {true, true, false, false}};
    case Open::CreateWrite:
        return {O_WRONLY | O_CREAT, true, {false, true, true, false}};
    case Open::Append:
        return {O_WRONLY | O_CREAT | O_APPEND, false, {false, true, true, false}};
    }
    return {-1, false, {}};
}

// The system answers "no such file" for both; hosts tell a missing folder from a missing file.
Code MissingCode(const std::string& path, int number) {
    if (number == ENOENT) {
        const std::filesystem::path parent = std::filesystem::path(path).parent_path();
        std::error_code error;
        if (!parent.empty() && !std::filesystem::is_directory(parent, error)) return PathNotFound;
    }
    return CodeFromErrno(number);
}

} // namespace

File::File(int descriptor, bool isStandard) : m_descriptor(descriptor), m_isStandard(isStandard) {
    struct stat status;
    m_isDisk = fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
}

File::~File() {
    Close();
}

File::File(File&& other) noexcept {
    *this = std::move(other);
}

File& File::operator=(File&& other) noexcept {
    if (this == &other) return *this;
    Close();
    m_descriptor = std::exchange(other.m_descriptor, -1);
    m_isDisk = other.m_isDisk;
    m_isStandard = other.m_isStandard;
    m_isRegistered = std::exchange(other.m_isRegistered, false);
    m_error = other.m_error;
    return *this;
}

File File::OpenPath(std::u16string_view path, Open mode, Code& code) {
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return {};
    const OpenRow row = RowOf(mode);
    if (row.flags < 0) {
        code = BadArguments;
        return {};
    }
    const int descriptor =
        Uninterrupted([&] { return open(name->c_str(), row.flags | O_CLOEXEC | O_NOCTTY, kNewFile); });
    if (descriptor < 0) {
        code = MissingCode(*name, errno);
        return {};
    }
    File file(descriptor, false);
    struct stat status;
    if (fstat(descriptor, &status) != 0) {
        code = CodeFromErrno(errno);
    } else if (S_ISDIR(status.st_mode)) {
        code = AccessDenied;
    } else if (file.m_isDisk) {
        file.m_isRegistered = OpenFiles::Get().Add(descriptor, status, row.rights);
        if (!file.m_isRegistered)
            code = InUse;
        else if (row.emptiesFile && status.st_size > 0 && ftruncate(descriptor, 0) != 0)
            code = CodeFromErrno(errno);
    }
    if (code != NoError) return {};
    return file;
}

File File::Standard(int descriptor) {
    if (descriptor < 0 || descriptor > 2 || fcntl(descriptor, F_GETFD) < 0) return {};
    return File(descriptor, true);
}

File File::Temporary(std::u16string_view folder, Code& code) {
    const std::optional<std::string> name = SystemPath(folder, code);
    if (!name) return {};
    int descriptor = open(name->c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (descriptor < 0 && (errno == EOPNOTSUPP || errno == EISDIR || errno == EINVAL)) {
        std::string pattern = *name + "/XXXXXX";
        descriptor = mkostemp(pattern.data(), O_CLOEXEC);
        if (descriptor >= 0) unlink(pattern.c_str());
    }
    if (descriptor < 0) {
        code = CodeFromErrno(errno);
        return {};
    }
    return File(descriptor, false);
}

File File::CreateNew(std::u16string_view path, std::u16string& created, Code& code) {
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return {};
    for (int number = 1; number < 10000; ++number) {
        const std::string candidate = number == 1 ? *name : *name + '.' + std::to_string(number);
        const int descriptor = Uninterrupted(
            [&] { return open(candidate.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, kNewFile); });
        if (descriptor >= 0) {
            created = PathText(candidate);
            return File(descriptor, false);
        }
        if (errno != EEXIST) {
            code = MissingCode(candidate, errno);
            return {};
        }
    }
    code = AlreadyExists;
    return {};
}

std::int64_t File::Size() const {
    struct stat status;
    return m_isDisk && fstat(m_descriptor, &status) == 0 ? status.st_size : -1;
}

std::int64_t File::StartPosition() const {
    return m_isDisk ? lseek(m_descriptor, 0, SEEK_CUR) : 0;
}

// A standard handle shares its position with the programs before and after us, so it has to move along.
std::size_t File::ReadAt(std::int64_t position, void* to, std::size_t count) {
    const bool moves = m_isStandard;
    if (moves && lseek(m_descriptor, position, SEEK_SET) < 0) return Told(-1);
    return Told(ReadWhole(count, [&](std::size_t done) {
        char* const next = static_cast<char*>(to) + done;
        return moves ? read(m_descriptor, next, count - done)
                     : pread(m_descriptor, next, count - done, position + static_cast<std::int64_t>(done));
    }));
}

std::size_t File::WriteAt(std::int64_t position, const void* from, std::size_t count) {
    if (m_isStandard) {
        if (lseek(m_descriptor, position, SEEK_SET) >= 0) return Write(from, count);
        Fail(errno);
        return 0;
    }
    const std::size_t done = WriteWhole(count, [&](std::size_t done) {
        return pwrite(m_descriptor, static_cast<const char*>(from) + done, count - done,
                      position + static_cast<std::int64_t>(done));
    });
    if (done < count) Fail(errno);
    return done;
}

std::size_t File::Read(void* to, std::size_t count) {
    return Told(Uninterrupted([&] { return read(m_descriptor, to, count); }));
}

std::size_t File::Told(std::int64_t got) {
    if (got >= 0) return static_cast<std::size_t>(got);
    Fail(errno);
    return 0;
}

std::size_t File::Write(const void* from, std::size_t count) {
    const std::size_t done = WriteWhole(count, [&](std::size_t done) {
        return write(m_descriptor, static_cast<const char*>(from) + done, count - done);
    });
    if (done < count) Fail(errno);
    return done;
}

Code File::Close() {
    if (!IsOpen()) return m_error;
    if (m_isRegistered) OpenFiles::Get().Remove(m_descriptor);
    m_isRegistered = false;
    const int descriptor = std::exchange(m_descriptor, -1);
    // Linux closes the descriptor even when it reports an interruption.
    if (!m_isStandard && close(descriptor) != 0 && errno != EINTR) Fail(errno);
    return m_error;
}

Code File::CheckWrites() {
    const int copy = IsOpen() ? fcntl(m_descriptor, F_DUPFD_CLOEXEC, 0) : -1;
    if (copy >= 0 && close(copy) != 0 && errno != EINTR) Fail(errno);
    return m_error;
}

void File::Fail(int number) {
    if (m_error == NoError) m_error = CodeFromErrno(number);
}

Code RemoveFile(std::u16string_view path) {
    Code code;
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return code;
    return unlink(name->c_str()) == 0 ? NoError : MissingCode(*name, errno);
}

Code ReplaceFile(std::u16string_view from, std::u16string_view to) {
    Code code;
    const std::optional<std::string> source = SystemPath(from, code);
    if (!source) return code;
    const std::optional<std::string> name = SystemPath(to, code);
    if (!name) return code;

    std::string target = *name;
    struct stat status;
    if (stat(target.c_str(), &status) == 0) {
        std::error_code error;
        const std::string real = std::filesystem::canonical(target, error).native();
        if (!error) target = real;
        struct stat own;
        if (stat(source->c_str(), &own) != 0) return MissingCode(*source, errno);
        // Some file systems have one mode for all files and refuse to be asked for it.
        if (own.st_mode != status.st_mode && chmod(source->c_str(), status.st_mode & 07777) != 0)
            return CodeFromErrno(errno);
    }
    return rename(source->c_str(), target.c_str()) == 0 ? NoError : MissingCode(target, errno);
}

Code AppendLocked(std::u16string_view path, std::string_view header, std::string_view record) {
    Code code;
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return code;
    const int descriptor = Uninterrupted(
        [&] { return open(name->c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOCTTY, kNewFile); });
    if (descriptor < 0) return MissingCode(*name, errno);
    const auto write = [&](std::string_view text) {
        return WriteWhole(text.size(), [&](std::size_t done) {
                   return ::write(descriptor, text.data() + done, text.size() - done);
               }) == text.size();
    };
    struct stat status;
    const bool done = Uninterrupted([&] { return flock(descriptor, LOCK_EX); }) == 0 &&
                      fstat(descriptor, &status) == 0 && (status.st_size > 0 || write(header)) &&
                      write(record);
    if (!done) code = CodeFromErrno(errno);
    if (close(descriptor) != 0 && code == NoError) code = CodeFromErrno(errno);
    return code;
}

} // namespace platform
