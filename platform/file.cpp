#include "platform/file.h"

#include "platform/descriptor.h"
#include "platform/folder.h"
#include "platform/passingfiles.h"

#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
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

constexpr std::size_t kCopySize = 1 << 20;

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
    case Open::ReadRegular:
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

// Both, since a large file that is emptied gets its new size some milliseconds before the new time.
std::pair<std::chrono::nanoseconds, std::int64_t> LastWriteAndSize(const struct stat& status) {
    const std::chrono::nanoseconds time =
        std::chrono::seconds(status.st_mtim.tv_sec) + std::chrono::nanoseconds(status.st_mtim.tv_nsec);
    return {time, status.st_size};
}

std::string FolderOf(const std::string& path) {
    const std::size_t separator = path.rfind('/');
    return separator == path.npos ? "." : path.substr(0, separator + 1);
}

// Offers names that may be free until one is taken. Empty, with errno set, when that failed for another
// reason.
template <typename Take>
std::string TakeFreeName(const std::string& folder, Take take) {
    for (int number = 1; number < 10000; ++number) {
        std::string free = folder + "/unfinished" + std::to_string(number) + ".tmp";
        if (take(free)) return free;
        if (errno != EEXIST) break;
    }
    return {};
}

} // namespace

File::File(int descriptor, bool isStandard) : m_descriptor(descriptor), m_isStandard(isStandard) {
    struct stat status;
    m_isDisk = !isStandard && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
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
    m_lastWriteAndSize = other.m_lastWriteAndSize;
    m_passingName = std::exchange(other.m_passingName, {});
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
    if (mode == Open::ReadRegular && IsDevice(path)) { // opening a pipe waits for its writer
        code = AccessDenied;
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
        if (row.flags == O_RDONLY) file.m_lastWriteAndSize = LastWriteAndSize(status);
    }
    if (code != NoError) return {};
    return file;
}

File File::Standard(int descriptor) {
    if (descriptor < 0 || descriptor > 2 || fcntl(descriptor, F_GETFD) < 0) return {};
    // What the host has printed before comes before our data.
    if (descriptor == 1) std::fflush(stdout);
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

File File::CreateBeside(std::u16string_view path, Code& code) {
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return {};
    // What replaces a private file is never open to others, not even for a moment.
    struct stat old;
    const mode_t mode = stat(name->c_str(), &old) == 0 ? old.st_mode & kNewFile : kNewFile;
    const std::string folder = FolderOf(*name);
    File file;
    // A file without a name is gone even when this process is killed. Only through /proc can it get one.
    if (access("/proc/self/fd", X_OK) == 0)
        file = File(open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode), false);
    if (!file.IsOpen()) {
        int descriptor = -1;
        std::string taken = TakeFreeName(folder, [&](const std::string& free) {
            descriptor = open(free.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode);
            return descriptor >= 0;
        });
        if (taken.empty()) code = MissingCode(*name, errno);
        file = File(descriptor, false);
        if (!taken.empty()) AddPassingFile(taken);
        file.m_passingName = std::move(taken);
    }
    return file;
}

Code File::Replace(std::u16string_view path) {
    Code code;
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return code;
    struct stat old, own;
    if (stat(name->c_str(), &old) == 0) {
        if (fstat(m_descriptor, &own) != 0) return CodeFromErrno(errno);
        if ((own.st_uid != old.st_uid || own.st_gid != old.st_gid) &&
            fchown(m_descriptor, old.st_uid, old.st_gid) != 0)
            return CodeFromErrno(errno);
        // Some file systems have one mode for all files and refuse to be asked for it.
        if (own.st_mode != old.st_mode && fchmod(m_descriptor, old.st_mode & 07777) != 0)
            return CodeFromErrno(errno);
        // The old content must not go before the new one is safe.
        if (!Sync()) return m_error;
    }
    if (m_passingName.empty()) {
        const std::string self = "/proc/self/fd/" + std::to_string(m_descriptor);
        const auto link = [&](const std::string& free) {
            return linkat(AT_FDCWD, self.c_str(), AT_FDCWD, free.c_str(), AT_SYMLINK_FOLLOW) == 0;
        };
        if (link(*name)) return NoError; // where nothing stood
        m_passingName = TakeFreeName(FolderOf(*name), link);
        if (m_passingName.empty()) return CodeFromErrno(errno);
    }
    if (rename(m_passingName.c_str(), name->c_str()) != 0) return MissingCode(*name, errno);
    ForgetPassingFile(m_passingName);
    m_passingName.clear();
    return NoError;
}

Code File::Overwrite(std::u16string_view path) {
    Code code;
    File target = OpenPath(path, Open::ReadWrite, code);
    if (code != NoError) return code;
    const std::int64_t size = Size();
    if (!target.Reserve(size)) return target.LastError();
    std::vector<char> block(kCopySize);
    for (std::int64_t position = 0; position < size;) {
        const std::size_t got = ReadAt(position, block.data(), block.size());
        if (got == 0) return LastError() != NoError ? LastError() : GeneralFailure;
        if (target.WriteAt(position, block.data(), got) < got) return target.LastError();
        position += static_cast<std::int64_t>(got);
    }
    if (ftruncate(target.m_descriptor, size) != 0) target.Fail(errno);
    target.Sync();
    return target.Close();
}

bool File::Sync() {
    // Some file systems don't know this call.
    if (fsync(m_descriptor) == 0 || errno == EINVAL) return true;
    Fail(errno);
    return false;
}

// So that overwriting can't fail half-way.
bool File::Reserve(std::int64_t size) {
    const std::int64_t before = Size();
    WriteSignalsHeld signals;
    const int failure = size > 0 ? posix_fallocate(m_descriptor, 0, size) : 0;
    if (failure == 0) return true;
    signals.TakeBack(failure);
    Fail(failure);
    if (ftruncate(m_descriptor, before) != 0) Fail(errno);
    return false;
}

std::int64_t File::Size() const {
    struct stat status;
    return m_isDisk && fstat(m_descriptor, &status) == 0 ? status.st_size : -1;
}

bool File::HasChanged() const {
    struct stat status;
    return m_lastWriteAndSize && fstat(m_descriptor, &status) == 0 &&
           LastWriteAndSize(status) != *m_lastWriteAndSize;
}

std::size_t File::ReadAt(std::int64_t position, void* to, std::size_t count) {
    return Told(ReadWhole(count, [&](std::size_t done) {
        return pread(m_descriptor, static_cast<char*>(to) + done, count - done,
                     position + static_cast<std::int64_t>(done));
    }));
}

std::size_t File::WriteAt(std::int64_t position, const void* from, std::size_t count) {
    const std::size_t done = WriteWhole(count, [&](std::size_t done) {
        return pwrite(m_descriptor, static_cast<const char*>(from) + done, count - done,
                      position + static_cast<std::int64_t>(done));
    });
    if (done < count) Fail(errno);
    return done;
}

std::shared_ptr<const unsigned char> File::Map() const {
    const std::int64_t size = Size();
    if (size <= 0) return nullptr;
    const auto length = static_cast<std::size_t>(size);
    void* const memory = mmap(nullptr, length, PROT_READ, MAP_SHARED, m_descriptor, 0);
    if (memory == MAP_FAILED) return nullptr;
    return {static_cast<const unsigned char*>(memory),
            [length](const unsigned char* start) { munmap(const_cast<unsigned char*>(start), length); }};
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
    if (!m_passingName.empty()) {
        unlink(m_passingName.c_str());
        ForgetPassingFile(m_passingName);
    }
    m_passingName.clear();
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
