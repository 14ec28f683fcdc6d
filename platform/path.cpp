/*
 * Turns paths from the UTF-16 of the callers into the bytes that the system takes and back,
 * completes them, follows links, and finds the folders that fonts, profiles, caches and passing
 * files are kept in. Text goes through PathBytes on its way to the system, and what comes back
 * goes through PathText, so the two must stay exact inverses for names that aren't UTF-8.
 * Environment variables count only where they hold absolute paths; otherwise the user database or
 * fixed folders step in.
 */
#include "platform/path.h"

#include "common/utf.h"
#include "platform/process.h"

#include <dlfcn.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

namespace platform {

namespace {

constexpr char16_t kFirstEscape = 0xDC00; // plus the byte

bool IsExistingFolder(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

std::string HomeFolder() {
    if (const auto home = Environment("HOME"); home && home->starts_with('/')) return *home;
    char buffer[4096];
    passwd entry;
    passwd* found = nullptr;
    // A user without an entry gives 0 with `found` null, so both are looked at. The strings of the
    // entry lie in `buffer`, hence the copy on return.
    if (getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) != 0 || !found || !found->pw_dir)
        return {};
    return found->pw_dir;
}

// Empty when the user has no home.
std::string InHomeFolder(std::string_view name) {
    const std::string home = HomeFolder();
    return home.empty() ? home : home + std::string(name);
}

std::vector<std::u16string> SelectExisting(std::initializer_list<std::string> candidates) {
    std::vector<std::u16string> folders;
    for (const std::string& folder : candidates)
        if (!folder.empty() && IsExistingFolder(folder)) folders.push_back(PathText(folder));
    return folders;
}

} // namespace

std::string PathBytes(std::u16string_view path) {
    std::string bytes;
    bytes.reserve(path.size());
    while (!path.empty()) {
        const common::Decoded step = common::DecodeUtf16(path);
        // Matters only when decoding failed: 0xDCE9 gives the byte 0xE9 again. A unit below
        // 0xDC80, such as 0xDC2F, must not turn into '/'.
        const char16_t unit = path[0];
        if (step.valid)
            common::AppendUtf8(bytes, step.codePoint);
        else if (unit >= kFirstEscape + 0x80 && unit <= kFirstEscape + 0xFF)
            bytes += static_cast<char>(unit - kFirstEscape);
        else
            common::AppendUtf8(bytes, unit);
        path.remove_prefix(step.length);
    }
    return bytes;
}

std::u16string PathText(std::string_view bytes) {
    std::u16string path;
    path.reserve(bytes.size());
    while (!bytes.empty()) {
        const common::Decoded step = common::DecodeUtf8(bytes);
        // Only what PathBytes writes the same way may pass as text.
        static constexpr char32_t least[] = {0, 0, 0x80, 0x800, 0x10000};
        // The bytes C0 AF would mean 0x2F, below least[2] = 0x80, and would come back as the
        // single byte 2F, another name. ED B2 80 would mean U+DC80, which looks like an escape and
        // would come back as the byte 80.
        const bool strict = step.valid && step.codePoint >= least[step.length] &&
                            step.codePoint <= 0x10FFFF &&
                            (step.codePoint < 0xD800 || step.codePoint > 0xDFFF);
        if (strict) {
            common::AppendUtf16(path, step.codePoint);
            bytes.remove_prefix(step.length);
        } else {
            path += static_cast<char16_t>(kFirstEscape + static_cast<unsigned char>(bytes[0]));
            // Just one byte is given up, so a valid sequence right behind it is still read as
            // text.
            bytes.remove_prefix(1);
        }
    }
    return path;
}

std::u16string AbsolutePath(std::u16string_view path) {
    if (path.empty()) return {};
    std::error_code error;
    const std::filesystem::path full = std::filesystem::absolute(PathBytes(path), error);
    if (error) return {};
    std::string absolute;
    // In /home/u the path a//./b/ becomes /home/u/a/b; the trailing separator shows up here as an
    // empty name.
    for (const std::filesystem::path& name : full.relative_path())
        if (!name.empty() && name != ".") absolute += '/' + name.native();
    return absolute.empty() ? u"/" : PathText(absolute);
}

std::u16string FollowLinks(std::u16string_view path) {
    constexpr int mostLinks = 40; // as many as the system follows
    std::filesystem::path file = PathBytes(path);
    for (int i = 0; i < mostLinks; ++i) {
        std::error_code error;
        const std::filesystem::path next = std::filesystem::read_symlink(file, error);
        if (error) break;
        // A link /a/b to c leads to /a/c, while an absolute target replaces the whole path.
        file = file.parent_path() / next;
    }
    return PathText(file.native());
}

std::u16string ExecutablePath() {
    std::error_code error;
    return PathText(std::filesystem::read_symlink("/proc/self/exe", error).native());
}

std::u16string LibraryPath() {
    // Its address lies in the module that holds this code, which is how dladdr finds the right
    // one.
    static const char here = 0;
    Dl_info info;
    if (dladdr(&here, &info) == 0 || !info.dli_fname) return ExecutablePath();
    // For the program itself the loader only knows how it was called, perhaps by its bare name.
    const std::u16string name = PathText(info.dli_fname);
    return name.find(u'/') == name.npos ? ExecutablePath() : AbsolutePath(name);
}

std::u16string TempFolder() {
    if (const auto folder = Environment("TMPDIR");
        folder && folder->starts_with('/') && IsExistingFolder(*folder))
        return AbsolutePath(PathText(*folder));
    return u"/tmp";
}

std::u16string UserCacheFolder() {
    std::string folder;
    if (const auto set = Environment("XDG_CACHE_HOME"); set && set->starts_with('/')) {
        folder = *set;
    } else {
        folder = HomeFolder();
        if (folder.empty()) return {};
        folder += "/.cache";
    }
    // The result isn't needed: it fails when the folder is there already, and the check below
    // decides. Only the last level is made.
    mkdir(folder.c_str(), 0700);
    return IsExistingFolder(folder) ? AbsolutePath(PathText(folder)) : std::u16string();
}

std::vector<std::u16string> ColourProfileFolders() {
    return SelectExisting({InHomeFolder("/.local/share/icc"), "/usr/local/share/color/icc",
                           "/usr/share/color/icc", "/usr/share/color/icc/colord"});
}

std::vector<std::u16string> FontFolders() {
    return SelectExisting(
        {"/usr/share/fonts", "/usr/local/share/fonts", InHomeFolder("/.local/share/fonts")});
}

} // namespace platform
