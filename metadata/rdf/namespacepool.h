// RDF names properties by whole URIs; XML and XMP name them by namespace and local name.
#pragma once

#include "base/map.h"
#include "metadata/xml/uri.h"

#include <string>
#include <string_view>
#include <unordered_map>

namespace RDF {

// Joins namespaces with local names, knows how to take the result apart again, and remembers the prefix that
// each namespace is written with.
class CUriNamespacePool {
public:
    struct Name {
        const XML::CUri* ns;
        std::string local;
    };

    [[nodiscard]] const XML::CUri& Intern(std::string_view text) { return m_uris.Intern(text); }

    // Null when the same URI came from another split before ("…/a" + "bc" after "…/ab" + "c"): only the
    // first one can be told back.
    [[nodiscard]] const XML::CUri* MakeUri(std::string_view ns, std::string_view local);
    // Null for a URI that MakeUri didn't make.
    [[nodiscard]] const Name* GetName(const XML::CUri& uri) const;

    // Of a namespace in this pool; empty when it has none.
    [[nodiscard]] std::string_view GetPrefix(const XML::CUri& ns) const { return m_prefixes.Lookup(&ns); }
    // Replaces an earlier prefix; one that is empty, or longer than any in use, changes nothing.
    void SetPrefix(std::string_view ns, std::string_view prefix);
    // The prefixes by namespace, in the order in which namespaces first got one.
    using Prefixes = BSE::CBasicMap<const XML::CUri*, std::string>;
    [[nodiscard]] const Prefixes& GetPrefixes() const { return m_prefixes; }

private:
    XML::CUriPool m_uris;
    std::unordered_map<const XML::CUri*, Name> m_names;
    Prefixes m_prefixes;
};

} // namespace RDF
