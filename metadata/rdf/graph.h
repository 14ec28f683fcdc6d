// An RDF graph: resources with properties, whose values are literals or other resources.
#pragma once

#include "metadata/rdf/namespacepool.h"

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

namespace RDF {

inline constexpr std::string_view kNamespace = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";

class CResource;

struct CLiteral {
    std::string text;
    std::string language;                // empty for none
    const XML::CUri* datatype = nullptr; // null for a plain literal
};

struct CProperty {
    const XML::CUri* predicate;
    std::variant<CLiteral, CResource*> object;

    // Null when the value is of the other kind.
    [[nodiscard]] const CLiteral* GetLiteral() const { return std::get_if<CLiteral>(&object); }
    [[nodiscard]] CResource* GetResource() const {
        auto* resource = std::get_if<CResource*>(&object);
        return resource ? *resource : nullptr;
    }
};

class CResource {
public:
    explicit CResource(const XML::CUri* uri) : m_uri(uri) {}

    // Null for a blank resource.
    [[nodiscard]] const XML::CUri* GetUri() const { return m_uri; }
    // In the order in which they were added; a predicate may occur more than once.
    [[nodiscard]] const std::vector<CProperty>& GetProperties() const { return m_properties; }
    // The first property with the predicate, or null.
    [[nodiscard]] const CProperty* FindProperty(const XML::CUri* predicate) const;
    // Lists may be long: their room is made at once.
    void ExpectProperties(std::size_t count) {
        if (m_properties.empty()) m_properties.reserve(count);
    }
    // A null predicate adds nothing.
    void AddProperty(const XML::CUri* predicate, std::variant<CLiteral, CResource*> object);
    // Whether it is the value of some property.
    [[nodiscard]] bool IsObject() const { return m_isObject; }

private:
    const XML::CUri* m_uri;
    std::vector<CProperty> m_properties;
    bool m_isObject = false;
};

// Owns its resources, so that they may refer to each other in any way.
class CGraph {
public:
    [[nodiscard]] CUriNamespacePool& GetNames() const { return m_names; }
    // The URI of a name of RDF's own, such as "type".
    [[nodiscard]] const XML::CUri* MakeRdfUri(std::string_view local) const {
        return m_names.MakeUri(kNamespace, local);
    }

    // The resource with this URI, made when there is none yet.
    CResource& GetResource(const XML::CUri& uri);
    CResource& NewBlankResource();
    // In the order in which they were made.
    [[nodiscard]] const std::vector<std::unique_ptr<CResource>>& GetResources() const { return m_resources; }
    // Whether it lacks something that was said where it comes from.
    [[nodiscard]] bool HasGaps() const { return m_hasGaps; }
    void SetHasGaps() { m_hasGaps = true; }

private:
    mutable CUriNamespacePool m_names; // whoever asks for a name makes it known
    std::vector<std::unique_ptr<CResource>> m_resources;
    std::unordered_map<const XML::CUri*, CResource*> m_byUri;
    bool m_hasGaps = false;
};

// The N of rdf:_N; 0 for other names and numbers that nobody counts to.
[[nodiscard]] std::uint32_t GetItemNumber(std::string_view localName);

} // namespace RDF
