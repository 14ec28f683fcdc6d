// The Resources dictionary of a page, form, pattern or glyph (ISO 32000-1, 7.8.3).
#pragma once

#include "pdf/content/contentdocument.h"

#include <string>
#include <string_view>

namespace PDF {

// Finds resources by the names that content uses, and names new ones. The dictionary may be empty: then
// nothing is found or added.
class CResources {
public:
    explicit CResources(CObjectPtr dictionary = {}) : m_dictionary(std::move(dictionary)) {}
    [[nodiscard]] const CObjectPtr& GetObject() const { return m_dictionary; }

    [[nodiscard]] CObjectPtr GetResource(std::string_view category, std::string_view name) const;
    [[nodiscard]] CObjectPtr GetExtGState(std::string_view name) const {
        return GetResource("ExtGState", name);
    }
    [[nodiscard]] CObjectPtr GetPattern(std::string_view name) const { return GetResource("Pattern", name); }
    [[nodiscard]] CObjectPtr GetProperties(std::string_view name) const {
        return GetResource("Properties", name);
    }
    [[nodiscard]] CObjectPtr GetShading(std::string_view name) const { return GetResource("Shading", name); }
    [[nodiscard]] CObjectPtr GetColorSpace(std::string_view name) const {
        return GetResource("ColorSpace", name);
    }
    // These two trace what they don't find.
    [[nodiscard]] CObjectPtr GetXObject(std::string_view name) const;
    [[nodiscard]] CObjectPtr GetFont(std::string_view name) const;

    // The name under which content may use the object: the one it has already, or a new one such as F3 or
    // X12. Without a document the numbers count the entries of the category.
    std::string AddFont(IContentDocument* document, const CObjectPtr& font);
    std::string AddXObject(IContentDocument* document, const CObjectPtr& object);
    std::string AddColorSpace(IContentDocument* document, const CObjectPtr& colorSpace);
    std::string AddExtGState(IContentDocument* document, const CObjectPtr& state);
    std::string AddPattern(IContentDocument* document, const CObjectPtr& pattern);

private:
    std::string AddResource(IContentDocument* document, std::string_view category, std::string_view prefix,
                            const CObjectPtr& object);

    CObjectPtr m_dictionary;
};

} // namespace PDF
