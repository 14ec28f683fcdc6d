/*
 * Builds and searches the graph. URIs are compared by address, never by text, so equal ones must
 * be the same object, as a shared name pool provides.
 */
#include "metadata/rdf/graph.h"

#include <algorithm>
#include <charconv>

namespace RDF {

const CProperty* CResource::FindProperty(const XML::CUri* predicate) const {
    const auto found = std::ranges::find(m_properties, predicate, &CProperty::predicate);
    return found == m_properties.end() ? nullptr : &*found;
}

void CResource::AddProperty(const XML::CUri* predicate, std::variant<CLiteral, CResource*> object) {
    if (!predicate) return;
    m_properties.push_back({predicate, std::move(object)});
    // Null for literals, which have nothing to mark.
    if (CResource* resource = m_properties.back().GetResource()) resource->m_isObject = true;
}

CResource& CGraph::GetResource(const XML::CUri& uri) {
    // A reference to the map's slot: filling it in below also registers the new resource.
    CResource*& resource = m_byUri[&uri];
    if (!resource) resource = m_resources.emplace_back(std::make_unique<CResource>(&uri)).get();
    return *resource;
}

CResource& CGraph::NewBlankResource() {
    return *m_resources.emplace_back(std::make_unique<CResource>(nullptr));
}

// "_12" gives 12; "_", "_0", "_-3", "_1x" and "_2147483648", which overflows, give 0.
std::uint32_t GetItemNumber(std::string_view localName) {
    if (!localName.starts_with('_')) return 0;
    const char* end = localName.data() + localName.size();
    std::int32_t number = 0;
    const auto [stop, error] = std::from_chars(localName.data() + 1, end, number);
    return error == std::errc() && stop == end && number > 0 ? static_cast<std::uint32_t>(number) : 0;
}

} // namespace RDF
