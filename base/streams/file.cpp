/*
 * Keeps an absolute path as a string, cuts and joins it at slashes and dots, and asks the platform
 * layer to test, make and list folders. Setting and joining go through platform::AbsolutePath,
 * while cutting and extension changes edit m_path directly. An empty path is the invalid state.
 * IsDirectory and CreateDirectory hand refusals to the error context through Fail. The finder
 * filters one listing when it is constructed and then only steps through it.
 */
#include "base/streams/file.h"

#include "platform/path.h"

#include <algorithm>

namespace BSE {
namespace {

std::u16string_view FolderOf(std::u16string_view path) {
    const std::size_t separator = path.rfind(u'/');
    // The root keeps its slash: "/a" gives "/", and "/" gives itself, which ends the climb in
    // MakeWithParents.
    return separator == path.npos ? std::u16string_view()
                                  : path.substr(0, std::max<std::size_t>(separator, 1));
}

platform::Code MakeWithParents(std::u16string_view path) {
    const platform::Code code = platform::MakeFolder(path);
    const std::u16string_view parent = FolderOf(path);
    if (code != platform::PathNotFound || parent.size() == path.size()) return code;
    // With only "/a" there, "/a/b/c" fails first, "/a/b" is made here, and "/a/b/c" is tried again
    // below. A parent that has appeared meanwhile is as good as one just made.
    const platform::Code parentCode = MakeWithParents(parent);
    if (parentCode != platform::NoError && parentCode != platform::AlreadyExists) return parentCode;
    return platform::MakeFolder(path);
}

} // namespace

CFile::CFile(std::u16string_view path, IErrorContext* context) : m_context(context) {
    SetPath(path);
}

CFile::CFile(const CFile& folder, std::u16string_view name, IErrorContext* context) : m_context(context) {
    Combine(folder, name);
}

void CFile::SetPath(std::u16string_view path) {
    m_path = platform::AbsolutePath(path);
}

std::u16string_view CFile::GetFileName() const {
    // Without a slash, npos + 1 wraps to 0 and the whole path is the name.
    return std::u16string_view(m_path).substr(m_path.rfind(u'/') + 1);
}

std::optional<std::u16string_view> CFile::GetExtension() const {
    const std::u16string_view name = GetFileName();
    const std::size_t dot = name.rfind(u'.');
    if (dot == name.npos) return std::nullopt;
    return name.substr(dot + 1);
}

bool CFile::HasExtension(std::u16string_view extension, bool ignoreCase) const {
    const auto own = GetExtension();
    return own && (ignoreCase ? platform::EqualIgnoringCase(*own, extension) : *own == extension);
}

void CFile::Combine(const CFile& folder, std::u16string_view name) {
    std::u16string path = folder.m_path;
    if (!path.empty()) path += u'/';
    SetPath(path.append(name));
}

void CFile::AddExtension(std::u16string_view extension) {
    m_path.append(u".").append(extension);
}

void CFile::RemoveExtension() {
    // The dot goes too: "/a/b.txt" has 8 characters, and 8 - 3 - 1 leaves "/a/b".
    if (const auto extension = GetExtension()) m_path.resize(m_path.size() - extension->size() - 1);
}

void CFile::SetExtension(std::u16string_view extension) {
    RemoveExtension();
    AddExtension(extension);
}

void CFile::RemoveFileName() {
    m_path = std::u16string(FolderOf(m_path));
}

void CFile::SetToDirectoryOf(const CFile& source) {
    m_path = std::u16string(FolderOf(source.m_path));
}

void CFile::SetToTempPath() {
    SetPath(platform::TempFolder());
}

void CFile::SetToLocalAppData() {
    SetPath(platform::UserCacheFolder());
}

bool CFile::Exists() const {
    return IsValid() && platform::Exists(m_path);
}

bool CFile::IsDirectory() const {
    platform::Code code = platform::NoError;
    const bool isFolder = platform::IsFolder(m_path, code);
    return code == platform::NoError ? isFolder : Fail(code);
}

bool CFile::CreateDirectory(bool recursive) const {
    if (!IsValid()) return false;
    const platform::Code code = recursive ? MakeWithParents(m_path) : platform::MakeFolder(m_path);
    if (code == platform::NoError) return true;
    platform::Code ignored = platform::NoError;
    // The name may also belong to a file, so the platform is asked again. If it is no folder, the
    // first code is reported, not that of this question.
    if (recursive && code == platform::AlreadyExists && platform::IsFolder(m_path, ignored)) return true;
    return Fail(code);
}

bool CFile::Fail(std::uint32_t code) const {
    ReportError(m_context, std::make_unique<CFileError>(code, m_path));
    return false;
}

CFileFinder::CFileFinder(const CFile& folder, bool filesOnly, std::u16string_view extension)
    : m_folder(folder) {
    platform::ListFolder(folder.GetPath(), m_entries);
    // The dot belongs to the ending: "txt" takes "a.txt" but not "atxt".
    const std::u16string ending = extension.empty() ? std::u16string() : u"." + std::u16string(extension);
    std::erase_if(m_entries, [&](const platform::Entry& entry) {
        const std::u16string_view name = entry.name;
        // The length is compared first, or the subtraction would wrap for a short name and substr
        // would throw.
        return (filesOnly && entry.isFolder) || name.size() < ending.size() ||
               !platform::EqualIgnoringCase(name.substr(name.size() - ending.size()), ending);
    });
}

bool CFileFinder::FindNext() {
    if (IsValid()) ++m_next;
    return IsValid();
}

} // namespace BSE
