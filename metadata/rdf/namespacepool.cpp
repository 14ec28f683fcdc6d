#include "metadata/rdf/namespacepool.h"

namespace RDF {

const XML::CUri* CUriNamespacePool::MakeUri(std::string_view ns, std::string_view local) {
    const XML::CUri& nsUri = Intern(ns);
    const XML::CUri& uri = Intern(nsUri.GetText() + std::string(local));
    const auto name = m_names.try_emplace(&uri, Name{&nsUri, std::string(local)}).first;
    return name->second.ns == &nsUri ? &uri : nullptr;
}

const CUriNamespacePool::Name* CUriNamespacePool::GetName(const XML::CUri& uri) const {
    const auto found = m_names.find(&uri);
    return found == m_names.end() ? nullptr : &found->second;
}

void CUriNamespacePool::SetPrefix(std::string_view ns, std::string_view prefix) {
    // All names of the namespace will be written with it, however short those were that others wrote.
    constexpr std::size_t kLongest = 100;
    if (!ns.empty() && !prefix.empty() && prefix.size() <= kLongest)
        m_prefixes.SetAt(&Intern(ns), std::string(prefix));
}

} // namespace RDF
