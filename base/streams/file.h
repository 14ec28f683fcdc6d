// Paths and folders.
#pragma once

#include "base/error.h"
#include "base/errorcontext.h"
#include "platform/folder.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace BSE {

// A file operation that the system refused; the property "File" names the path.
class CFileError final : public CSystemError {
public:
    CFileError(std::uint32_t code, std::u16string_view path) : CSystemError(code) {
        m_properties.SetText("File", path);
    }
    [[nodiscard]] CErrorPtr Clone() const override { return std::make_unique<CFileError>(*this); }
};

// An absolute path, or none when there was none to be had. The error context receives what folder operations
// fail with; it may be null and must outlive the path.
class CFile {
public:
    explicit CFile(IErrorContext* context = nullptr) : m_context(context) {}
    explicit CFile(std::u16string_view path, IErrorContext* context = nullptr);
    CFile(const CFile& folder, std::u16string_view name, IErrorContext* context = nullptr);

    void SetPath(std::u16string_view path);
    [[nodiscard]] bool IsValid() const { return !m_path.empty(); }
    [[nodiscard]] const std::u16string& GetPath() const { return m_path; }
    [[nodiscard]] std::u16string_view GetFileName() const;
    // Without its dot; nothing when the last name has no dot.
    [[nodiscard]] std::optional<std::u16string_view> GetExtension() const;
    [[nodiscard]] bool HasExtension(std::u16string_view extension, bool ignoreCase) const;

    void Combine(const CFile& folder, std::u16string_view name);
    void Append(std::u16string_view name) { Combine(CFile(*this), name); }
    void AddExtension(std::u16string_view extension);
    void RemoveExtension();
    void SetExtension(std::u16string_view extension);
    void RemoveFileName();
    void SetToDirectoryOf(const CFile& source);
    void SetToTempPath();
    void SetToLocalAppData();

    [[nodiscard]] bool Exists() const;
    [[nodiscard]] bool IsDirectory() const;
    // `recursive` makes missing parents too, and is content with a folder that exists.
    bool CreateDirectory(bool recursive) const;

    [[nodiscard]] IErrorContext* GetErrorContext() const { return m_context; }

private:
    bool Fail(std::uint32_t code) const;

    std::u16string m_path;
    IErrorContext* m_context;
};

// The entries of a folder, one after the other, in the system's order.
class CFileFinder {
public:
    // Stands on the first match. An empty extension matches every name.
    CFileFinder(const CFile& folder, bool filesOnly, std::u16string_view extension = {});

    // False when there is no (further) match.
    [[nodiscard]] bool IsValid() const { return m_next < m_entries.size(); }
    bool FindNext();
    [[nodiscard]] CFile GetFile() const { return CFile(m_folder, m_entries[m_next].name); }
    [[nodiscard]] bool IsDirectory() const { return m_entries[m_next].isFolder; }

private:
    CFile m_folder;
    std::vector<platform::Entry> m_entries;
    std::size_t m_next = 0;
};

} // namespace BSE
