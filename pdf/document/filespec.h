// File specifications (ISO 32000-1, 7.11): names of files outside and inside a document.
#pragma once

#include "pdf/core/object.h"

#include <optional>
#include <string>
#include <string_view>

namespace PDF {

// Files have native paths here; in the document solidi separate their parts and a drive is the first part. A
// key chooses one of the names for different systems (UF, F, DOS, Mac, Unix); without one the first present
// counts.
class CFileSpec {
public:
    explicit CFileSpec(CObjectPtr object) : m_object(std::move(object)) {}
    // A path or a URL.
    explicit CFileSpec(std::u16string_view name);

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    [[nodiscard]] bool IsURL() const;
    [[nodiscard]] bool IsRelative(std::string_view key = {}) const;
    // A native path or a URL; nothing when there is no name.
    [[nodiscard]] std::optional<std::u16string> GetFileName(std::string_view key = {}) const;
    // As it stands in the document.
    [[nodiscard]] std::optional<std::u16string> GetFileNameForPlatform(std::string_view key = {}) const;
    [[nodiscard]] CObjectPtr GetNameEntry(std::string_view key = {}) const;
    [[nodiscard]] CObjectPtr GetEmbeddedFile(std::string_view key = {}) const;

    // Makes relative names absolute: they are meant from where `base` lies.
    void ResolveAll(const CFileSpec& base);

private:
    bool ResolveAgainstBase(const CFileSpec& base, std::string_view key);

    CObjectPtr m_object;
};

} // namespace PDF
