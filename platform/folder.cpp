#include "platform/folder.h"

#include "platform/descriptor.h"

#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <memory>

namespace platform {

namespace {

std::optional<struct stat> GetStatus(std::u16string_view path) {
    Code code;
    const std::optional<std::string> name = SystemPath(path, code);
    struct stat status;
    if (!name || stat(name->c_str(), &status) != 0) return std::nullopt;
    return status;
}

} // namespace

bool Exists(std::u16string_view path) {
    return GetStatus(path).has_value();
}

bool IsDevice(std::u16string_view path) {
    const auto status = GetStatus(path);
    return status && !S_ISREG(status->st_mode) && !S_ISDIR(status->st_mode);
}

bool IsStandardOutput(std::u16string_view path) {
    const auto status = GetStatus(path);
    struct stat output;
    return status && fstat(STDOUT_FILENO, &output) == 0 && output.st_dev == status->st_dev &&
           output.st_ino == status->st_ino;
}

bool IsFolder(std::u16string_view path, Code& code) {
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return false;
    struct stat status;
    if (stat(name->c_str(), &status) != 0) {
        code = CodeFromErrno(errno);
        return false;
    }
    return S_ISDIR(status.st_mode);
}

Code ListFolder(std::u16string_view folder, std::vector<Entry>& entries) {
    Code code;
    const std::optional<std::string> name = SystemPath(folder, code);
    if (!name) return code;
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(name->c_str()), &closedir);
    if (!listing) return errno == ENOENT ? PathNotFound : CodeFromErrno(errno);
    for (;;) {
        errno = 0;
        const dirent* entry = readdir(listing.get());
        if (!entry) return CodeFromErrno(errno);
        const std::string_view entryName = entry->d_name;
        if (entryName == "." || entryName == "..") continue;
        bool isFolder = entry->d_type == DT_DIR;
        if (entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) {
            struct stat status;
            isFolder =
                fstatat(dirfd(listing.get()), entry->d_name, &status, 0) == 0 && S_ISDIR(status.st_mode);
        }
        entries.push_back({PathText(entryName), isFolder});
    }
}

Code MakeFolder(std::u16string_view path) {
    Code code;
    const std::optional<std::string> name = SystemPath(path, code);
    if (!name) return code;
    if (mkdir(name->c_str(), 0777) == 0) return NoError;
    return errno == ENOENT ? PathNotFound : CodeFromErrno(errno);
}

bool EqualIgnoringCase(std::u16string_view a, std::u16string_view b) {
    const auto lower = [](char16_t c) { return c >= 'A' && c <= 'Z' ? char16_t(c + 32) : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::u16string FindIgnoringCase(std::u16string_view folder, std::u16string_view name) {
    std::u16string path(folder);
    if (!path.ends_with(u'/')) path += u'/';
    const std::size_t start = path.size();
    path += name;
    if (Exists(path)) return path;
    std::vector<Entry> entries;
    ThrowIfPassing(ListFolder(folder, entries));
    for (const Entry& entry : entries)
        if (EqualIgnoringCase(entry.name, name)) return path.replace(start, path.npos, entry.name);
    return {};
}

} // namespace platform
