// The comments name the productions of the RDF/XML grammar (W3C RDF/XML Syntax Specification, 7.2).
#include "metadata/rdf/xmlparser.h"

#include "base/errorcodes.h"

#include <algorithm>
#include <array>
#include <optional>

namespace RDF {

namespace {

using Object = std::variant<CLiteral, CResource*>;
using Names = std::span<const std::string_view>;

// These steer the reading, so ReadProperties skips them. "type" isn't among them: an rdf:type
// attribute goes on to become a property.
constexpr std::string_view kSyntaxAttributes[] = {"about",     "aboutEach", "aboutEachPrefix", "ID",
                                                  "parseType", "resource",  "nodeID"};
constexpr std::string_view kNoPropertyNames[] = {
    "Description", "RDF",      "ID",     "about",     "bagID",
    "parseType",   "resource", "nodeID", "aboutEach", "aboutEachPrefix"};
// These pass without a report. Other names in RDF's namespace are kept too, but reported as
// RDF_I_RDFNS.
constexpr std::string_view kPropertyNames[] = {"subject", "predicate", "object", "type",
                                               "value",   "first",     "rest"};
// "li" stands here but not in kNoPropertyNames: it can't name a node, though it can name a
// property.
constexpr std::string_view kNoTypeNames[] = {"RDF",      "ID",     "about", "bagID",     "parseType",
                                             "resource", "nodeID", "li",    "aboutEach", "aboutEachPrefix"};
constexpr std::string_view kTypeNames[] = {"Seq",      "Bag",        "Alt", "Statement",
                                           "Property", "XMLLiteral", "List"};

bool IsOneOf(std::string_view name, Names names) {
    return std::ranges::find(names, name) != names.end();
}

// Node elements and property elements take turns: ReadNodeElement goes through ReadProperties and
// ReadProperty to ReadPropertyElement, which calls ReadNodeElement for a child. The recursion goes
// as deep as the elements are nested.
class CXmlParser {
public:
    // m_rdf only views text that the XML document owns, so the document must outlive the parser.
    CXmlParser(const XML::CElement& rdf, CGraph& graph) : m_rdf(rdf.GetNamespace()), m_graph(graph) {}

    CResource* ReadNodeElement(XML::CElement& element);

private:
    CResource* FindSubject(XML::CElement& element);
    CResource* ReadPropertyAsResource(XML::CElement& element);
    const XML::CUri* ReadIdentifier(XML::CAttr& attribute);
    bool IsForbidden(XML::CAttr& attribute);
    bool ReadType(XML::CElement& element, CResource& subject);
    void ReadProperties(XML::CElement& element, CResource& subject);
    void ReadProperty(XML::CNSNode& node, CResource& subject, std::uint32_t& itemCount);
    std::optional<Object> ReadPropertyElement(XML::CElement& element, const XML::CUri* predicate);
    std::optional<Object> ReadParseType(XML::CElement& element, const std::string& type);
    std::optional<Object> ReadLiteral(XML::CElement& element);

    // In RDF's namespace, or in none, as before namespaces were asked for.
    bool IsSyntax(const XML::CAttr& attribute) const {
        return attribute.GetNamespace().empty() || attribute.GetNamespace() == m_rdf;
    }
    // When both spellings are there, the one in RDF's namespace wins.
    XML::CAttr* FindSyntaxAttribute(const XML::CElement& element, std::string_view name) const {
        XML::CAttr* attribute = element.GetAttributeNode(m_rdf, name);
        return attribute ? attribute : element.GetAttributeNode({}, name);
    }
    // Attributes such as xml:lang don't count, so an otherwise plain property element with only
    // these is still read as a literal.
    bool HasPropertyAttributes(const XML::CElement& element) const {
        return std::ranges::any_of(element.GetAttributes(), [&](const auto& attribute) {
            return !IsSyntax(*attribute) && attribute->GetNamespace() != XML::kXmlNamespace;
        });
    }
    // The reference is relative to the xml:base in force at the attribute. Interning gives equal
    // URIs one address, which lets other methods compare pointers.
    const XML::CUri& Resolve(const XML::CAttr& attribute, std::string_view reference) {
        return m_graph.GetNames().Intern(XML::Resolve(attribute.GetBaseUri(), reference));
    }
    // What is said of a resource within its own description, as in a history of the document, belongs to that
    // place alone.
    bool IsOpen(const CResource& resource) const {
        return std::ranges::find(m_open, &resource) != m_open.end();
    }
    static void ReportFeature(XML::CNode& node, std::uint32_t code, std::string_view feature) {
        BSE::ReportError(&node, code, {{"feature", feature}});
    }

    std::string_view m_rdf; // the namespace that counts as RDF's
    CGraph& m_graph;
    // A stack: ReadProperties pushes a resource before it reads and pops it afterwards, so the
    // innermost is last.
    std::vector<const CResource*> m_open; // whose properties are being read
};

// nodeElement. Null when the element is left out.
CResource* CXmlParser::ReadNodeElement(XML::CElement& element) {
    CResource* subject = FindSubject(element);
    // If the description of "a" holds a property whose child describes "a" again, that property
    // points to a blank resource, and the outer "a" doesn't get the inner properties.
    if (subject && IsOpen(*subject)) subject = &m_graph.NewBlankResource();
    if (!subject || !ReadType(element, *subject)) return nullptr;
    ReadProperties(element, *subject);
    return subject;
}

// The subject comes from about or ID, and is a new blank resource when neither is there. Null, for
// a forbidden attribute or a second identifier, makes the caller drop the element with all it
// contains.
CResource* CXmlParser::FindSubject(XML::CElement& element) {
    const XML::CUri* identifier = nullptr;
    for (const auto& attribute : element.GetAttributes()) {
        if (!IsSyntax(*attribute)) continue;
        if (IsForbidden(*attribute)) return nullptr;
        const XML::CUri* uri = ReadIdentifier(*attribute);
        if (!uri) continue;
        if (attribute->GetNamespace().empty()) {
            const std::string& name = attribute->GetLocalName();
            BSE::ReportError(attribute.get(), RDF_I_UNQUAL, {{"attr1", name}, {"attr2", name}});
        }
        if (identifier) {
            BSE::ReportError(attribute.get(), RDF_W_MULTID);
            return nullptr;
        }
        identifier = uri;
    }
    // about="" still counts as an identifier: the empty text is resolved against the base, so the
    // subject isn't blank.
    return identifier ? &m_graph.GetResource(*identifier) : &m_graph.NewBlankResource();
}

bool CXmlParser::IsForbidden(XML::CAttr& attribute) {
    const std::string& name = attribute.GetLocalName();
    const bool isNodeId = name == "nodeID";
    if (!isNodeId && name != "bagID" && name != "aboutEach" && name != "aboutEachPrefix") return false;
    ReportFeature(attribute, isNodeId ? RDF_E_FEATNIMPL : RDF_E_FEATREM, "rdf:" + name);
    return true;
}

// Null means that the attribute identifies nothing, not that it is wrong. An ID is reported as not
// implemented and used nevertheless: ID="x" is resolved as "#x".
const XML::CUri* CXmlParser::ReadIdentifier(XML::CAttr& attribute) {
    if (attribute.GetLocalName() == "about") return &Resolve(attribute, attribute.GetValue());
    if (attribute.GetLocalName() != "ID") return nullptr;
    ReportFeature(attribute, RDF_E_FEATNIMPL, "rdf:ID");
    return &Resolve(attribute, '#' + attribute.GetValue());
}

// The name of a node element is the type of its resource. False when it can't be one.
bool CXmlParser::ReadType(XML::CElement& element, CResource& subject) {
    const std::string& name = element.GetLocalName();
    std::string_view ns = element.GetNamespace();
    if (ns == m_rdf) {
        if (name == "Description") return true;
        if (IsOneOf(name, kNoTypeNames)) {
            BSE::ReportError(&element, RDF_E_KEYWORD, {{"n1", name}, {"n2", "typed node element name"}});
            return false;
        }
        if (!IsOneOf(name, kTypeNames)) BSE::ReportError(&element, RDF_I_RDFNS, {{"name", name}});
        // Swaps whatever the document uses as RDF's namespace for the real one before the type's
        // URI is built.
        ns = kNamespace;
    }
    // Null when the URI was first made from another split. The type is then omitted, yet the
    // properties are still read.
    const XML::CUri* type = m_graph.GetNames().MakeUri(ns, name);
    if (type) subject.AddProperty(m_graph.MakeRdfUri("type"), &m_graph.GetResource(*type));
    m_graph.GetNames().SetPrefix(ns, element.GetPrefix());
    return true;
}

// Attributes come first, then child elements. The subject stays in m_open throughout, because
// reading a child can come back here for a nested resource.
void CXmlParser::ReadProperties(XML::CElement& element, CResource& subject) {
    m_open.push_back(&subject);
    // Starts anew for each element: two rdf:li in one rdf:Seq become _1 and _2, and a sequence
    // nested in the first begins at _1 again.
    std::uint32_t itemCount = 0;
    for (const auto& attribute : element.GetAttributes()) {
        // Name and namespace must both fit: an "about" in a foreign namespace is an ordinary
        // property. The prefix test drops xml:lang, while a prefix such as "xmp" passes.
        const bool isSyntax = IsSyntax(*attribute) && IsOneOf(attribute->GetLocalName(), kSyntaxAttributes);
        if (!isSyntax && !attribute->GetPrefix().starts_with("xml"))
            ReadProperty(*attribute, subject, itemCount);
    }
    const std::vector<XML::CElement*> children = element.GetChildElements();
    subject.ExpectProperties(children.size());
    for (XML::CElement* child : children) ReadProperty(*child, subject, itemCount);
    m_open.pop_back();
}

// propertyElt and propertyAttr.
void CXmlParser::ReadProperty(XML::CNSNode& node, CResource& subject, std::uint32_t& itemCount) {
    std::string name = node.GetLocalName();
    std::string_view ns = node.GetNamespace();
    auto* element = dynamic_cast<XML::CElement*>(&node);
    // Only "type" may come without a namespace; it is taken as rdf:type further down.
    if (ns.empty() && name != "type") {
        BSE::ReportError(&node, RDF_I_NONS, {{"property", name}});
        return m_graph.SetHasGaps();
    }
    if (ns.empty() || ns == m_rdf) {
        if (IsOneOf(name, kNoPropertyNames)) {
            BSE::ReportError(&node, RDF_E_KEYWORD, {{"n1", name}, {"n2", "property name"}});
            return m_graph.SetHasGaps();
        }
        if (name == "li") {
            if (!element) BSE::ReportError(&node, RDF_E_ATTRLI);
            // The count goes up first, so numbers begin at 1. An rdf:li attribute is reported, but
            // numbered like an element.
            name = '_' + std::to_string(++itemCount);
        } else if (!IsOneOf(name, kPropertyNames) && GetItemNumber(name) == 0) {
            BSE::ReportError(&node, RDF_I_RDFNS, {{"name", name}});
        }
        ns = kNamespace;
    }
    const XML::CUri* predicate = m_graph.GetNames().MakeUri(ns, name);
    m_graph.GetNames().SetPrefix(ns, node.GetPrefix());
    if (element) {
        // The value is read in full, nested resources included, before the subject gets the
        // property.
        if (auto object = ReadPropertyElement(*element, predicate))
            subject.AddProperty(predicate, std::move(*object));
        else
            m_graph.SetHasGaps();
    } else if (predicate == m_graph.MakeRdfUri("type")) {
        // A type is a resource, not a literal. The text is interned as it stands, without
        // resolving it against the base.
        subject.AddProperty(predicate,
                            &m_graph.GetResource(m_graph.GetNames().Intern(node.GetTextContent())));
    } else {
        subject.AddProperty(predicate, CLiteral{node.GetTextContent(), std::string(node.GetLanguage())});
    }
}

// The value of a property element; nothing when there is none that we can read.
std::optional<Object> CXmlParser::ReadPropertyElement(XML::CElement& element, const XML::CUri* predicate) {
    if (element.GetAttributeNode(m_rdf, "ID")) ReportFeature(element, RDF_E_FEATNIMPL, "rdf:ID");
    if (element.GetAttributeNode(m_rdf, "bagID")) ReportFeature(element, RDF_E_FEATREM, "rdf:bagID");

    // The order of the tests decides between attributes that occur together: parseType goes before
    // resource, resource before nodeID, and all three before child elements and text. An empty
    // parseType is passed over.
    const XML::CAttr* parseType = FindSyntaxAttribute(element, "parseType");
    if (parseType && !parseType->GetValue().empty()) return ReadParseType(element, parseType->GetValue());
    // Child elements are then read as properties of that resource, not as node elements.
    if (FindSyntaxAttribute(element, "resource")) return ReadPropertyAsResource(element);
    if (FindSyntaxAttribute(element, "nodeID")) {
        ReportFeature(element, RDF_E_FEATNIMPL, "rdf:nodeID");
        return std::nullopt;
    }
    // Once there is a child element, text around it isn't looked at, such as the line breaks of an
    // indented file.
    if (const auto children = element.GetChildElements(); !children.empty()) {
        CResource* resource = ReadNodeElement(*children.front());
        return resource ? std::optional<Object>(resource) : std::nullopt;
    }
    // With x:a="1" on an empty property element, the value is a blank resource that has the
    // property x:a.
    if (HasPropertyAttributes(element)) return ReadPropertyAsResource(element);
    if (predicate == m_graph.MakeRdfUri("type"))
        return &m_graph.GetResource(m_graph.GetNames().Intern(element.GetTextContent()));
    return ReadLiteral(element);
}

// Only "Resource" gives a value. For the others the empty result makes ReadProperty leave out the
// property and mark the gap.
std::optional<Object> CXmlParser::ReadParseType(XML::CElement& element, const std::string& type) {
    if (type == "Resource") return ReadPropertyAsResource(element);
    if (type == "Literal" || type == "Collection")
        ReportFeature(element, RDF_E_FEATNIMPL, "parseType='" + type + '\'');
    else
        BSE::ReportError(&element, RDF_E_PARSETYPE, {{"type", type}});
    return std::nullopt;
}

// emptyPropertyElt and parseTypeResourcePropertyElt: the element stands for the resource that is its value,
// and holds that resource's properties.
CResource* CXmlParser::ReadPropertyAsResource(XML::CElement& element) {
    XML::CAttr* uri = FindSyntaxAttribute(element, "resource");
    if (uri && uri->GetNamespace().empty())
        BSE::ReportError(uri, RDF_I_UNQUAL, {{"attr1", "resource"}, {"attr2", "resource"}});
    CResource* resource =
        uri ? &m_graph.GetResource(Resolve(*uri, uri->GetValue())) : &m_graph.NewBlankResource();
    // A bare reference to a resource that is being described is a plain link to it. If the element
    // brings properties of its own, they go to a blank resource instead.
    if (IsOpen(*resource)) {
        if (!HasPropertyAttributes(element) && element.GetChildElements().empty()) return resource;
        resource = &m_graph.NewBlankResource();
    }
    ReadProperties(element, *resource);
    return resource;
}

std::optional<Object> CXmlParser::ReadLiteral(XML::CElement& element) {
    XML::CAttr* datatype = element.GetAttributeNode(m_rdf, "datatype");
    if (!datatype) return CLiteral{element.GetTextContent(), std::string(element.GetLanguage())};
    const XML::CUri& uri = m_graph.GetNames().Intern(datatype->GetValue());
    // The datatype isn't resolved against the base, so a relative one can't be used and costs the
    // property its value.
    if (uri.IsRelative()) {
        BSE::ReportError(datatype, RDF_E_URI, {{"uri", uri}});
        return std::nullopt;
    }
    // A typed literal carries no language, even where an xml:lang is in force.
    return CLiteral{element.GetTextContent(), {}, &uri};
}

} // namespace

CGraph ParseXml(const XML::CElement& rdf) {
    CGraph graph;
    CXmlParser parser(rdf, graph);
    // A node element that is left out only marks the graph; reading goes on with the next one.
    for (XML::CElement* child : rdf.GetChildElements())
        if (!parser.ReadNodeElement(*child)) graph.SetHasGaps();
    return graph;
}

} // namespace RDF
