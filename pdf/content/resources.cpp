/*
 * Looks objects up in a resources dictionary by category and then by name, and picks names by
 * which content can refer to objects. The Add methods differ only in the category and prefix they
 * hand to AddResource, which searches the category for the object first and makes up a name only
 * when it isn't there. Lookup and naming share m_dictionary.
 */
#include "pdf/content/resources.h"

#include "base/trace.h"

namespace PDF {
namespace {

constexpr std::string_view kTag = "PDF Resources";

} // namespace

CObjectPtr CResources::GetResource(std::string_view category, std::string_view name) const {
    return m_dictionary[category][name];
}

CObjectPtr CResources::GetXObject(std::string_view name) const {
    const CObjectPtr object = GetResource("XObject", name);
    if (!object) BSE::Trace(BSE::TraceSeverity::Error, kTag, "XObject resource not found %s", name);
    return object;
}

CObjectPtr CResources::GetFont(std::string_view name) const {
    const CObjectPtr font = GetResource("Font", name);
    if (!font) BSE::Trace(BSE::TraceSeverity::Error, kTag, "Font resource not found %s", name);
    return font;
}

std::string CResources::AddFont(IContentDocument* document, const CObjectPtr& font) {
    return AddResource(document, "Font", "F", font);
}
std::string CResources::AddXObject(IContentDocument* document, const CObjectPtr& object) {
    return AddResource(document, "XObject", "X", object);
}
std::string CResources::AddColorSpace(IContentDocument* document, const CObjectPtr& colorSpace) {
    return AddResource(document, "ColorSpace", "CS", colorSpace);
}
std::string CResources::AddExtGState(IContentDocument* document, const CObjectPtr& state) {
    return AddResource(document, "ExtGState", "GS", state);
}
std::string CResources::AddPattern(IContentDocument* document, const CObjectPtr& pattern) {
    return AddResource(document, "Pattern", "P", pattern);
}

std::string CResources::AddResource(IContentDocument* document, std::string_view category,
                                    std::string_view prefix, const CObjectPtr& object) {
    if (!m_dictionary || !object) return {};
    CObjectPtr entries = m_dictionary[category];
    // A category that is missing or holds something else than a dictionary is replaced by an empty
    // one, so a malformed value is lost with the first addition.
    if (!entries.IsDictionary()) {
        entries = Make<CDictionaryObject>();
        m_dictionary.AddEntry(category, entries);
    }
    for (const auto& [name, resource] : Entries(entries))
        if (resource == object) return name;

    // With three entries and no document the first try is F3 and, if that is taken, F4. With a
    // document each round takes a fresh number from it, so the increment has no effect.
    auto number = static_cast<std::uint32_t>(entries.GetSize());
    std::string name;
    do {
        if (document) number = document->TakeResourceNumber();
        name = std::string(prefix) + std::to_string(number++);
    } while (entries[name]);
    entries.AddEntry(name, object);
    return name;
}

} // namespace PDF
