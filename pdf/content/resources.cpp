#include "pdf/content/resources.h"

#include "base/trace.h"

namespace PDF {
namespace {

constexpr std::string_view kTag = "PDF Resources";

} // namespace

void CResources::SetObject(CObjectPtr dictionary) {
    m_dictionary = std::move(dictionary);
    m_fonts.clear();
    m_colorSpaces.clear();
}

CObjectPtr CResources::GetResource(std::string_view category, std::string_view name) const {
    return m_dictionary[category][name];
}

CObjectPtr CResources::GetXObject(std::string_view name) const {
    const CObjectPtr object = GetResource("XObject", name);
    if (!object) BSE::Trace(BSE::TraceSeverity::Error, kTag, "XObject resource not found %s", name);
    return object;
}

const CFont* CResources::GetFont(IContentDocument& document, std::string_view name) {
    if (const auto known = m_fonts.find(name); known != m_fonts.end()) return known->second;
    const CObjectPtr dictionary = GetResource("Font", name);
    if (!dictionary) BSE::Trace(BSE::TraceSeverity::Error, kTag, "Font resource not found %s", name);
    const CFont* font = document.GetFonts().Get(dictionary);
    m_fonts.emplace(name, font);
    return font;
}

const CColorSpace* CResources::GetColorSpace(IContentDocument& document, std::string_view name) {
    CColorSpaceCache& cache = document.GetColorSpaces();
    if (name.starts_with("Device"))
        if (const CColorSpace* device = cache.GetDevice(name)) return device;
    if (const auto known = m_colorSpaces.find(name); known != m_colorSpaces.end()) return known->second;
    const CColorSpace* space = cache.Get(GetResource("ColorSpace", name));
    if (!space) space = cache.GetDevice(name); // Pattern, and the short names of inline images
    m_colorSpaces.emplace(name, space);
    return space;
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
    if (!entries.IsDictionary()) {
        entries = Make<CDictionaryObject>();
        m_dictionary->AddEntry(category, entries);
    }
    for (int p = entries->GetBegin(); p != entries->GetEnd(); p = entries->GetNext(p))
        if (entries->GetValue(p) == object) return std::string(entries->GetKey(p));

    auto number = static_cast<std::uint32_t>(entries.GetSize());
    std::string name;
    do {
        if (document) number = document->TakeResourceNumber();
        name = std::string(prefix) + std::to_string(number++);
    } while (entries[name]);
    entries->AddEntry(name, object);
    // The owner of a direct dictionary doesn't notice the change by itself.
    if (!entries.IsIndirect()) m_dictionary->SetDirty(true);
    return name;
}

} // namespace PDF
