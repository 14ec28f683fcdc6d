/*
 * Builds the RDF elements for a CMeta. Write groups the top-level properties by namespace, and
 * WriteProperty, WriteValue and WriteFields then call each other down the nested values. They
 * share m_description, which has to be set before WriteProperty runs, because the namespaces of
 * nested elements are declared there too.
 */
#include "metadata/xmp/rdf.h"

#include "base/map.h"

namespace XMP {

namespace {

class CRdfWriter {
public:
    explicit CRdfWriter(const CMeta& meta) : m_meta(meta) {}

    void Write(XML::CElement& parent);

private:
    void WriteProperty(XML::CElement& parent, std::string_view ns, std::string_view name, const CNode& node);
    void WriteValue(XML::CElement& element, const CNode& node);
    void WriteLiteral(XML::CElement& element, const CLiteral& literal);
    void WriteArray(XML::CElement& element, const CArray& array);
    void WriteFields(XML::CElement& element, const CStructure& structure);

    const CMeta& m_meta;
    XML::CElement* m_description = nullptr; // declares the namespaces of all that it holds
};

XML::CElement& AppendRdf(XML::CElement& parent, std::string_view name) {
    return parent.AppendElement(RDF::kNamespace, "rdf", name);
}

void SetParseType(XML::CElement& element) {
    element.AppendAttribute(RDF::kNamespace, "rdf", "parseType", "Resource");
}

// A name that XML can't write would make the whole packet unreadable.
std::vector<CStructure::Property> GetWritableProperties(const CStructure& structure) {
    // Works on a copy of the list, so the tree itself keeps the properties that are left out.
    std::vector<CStructure::Property> properties = structure.GetProperties();
    std::erase_if(properties, [](const auto& property) { return !XML::IsNCName(property.name); });
    return properties;
}

void CRdfWriter::Write(XML::CElement& parent) {
    XML::CElement& rdf = AppendRdf(parent, "RDF");
    BSE::CBasicMap<std::string, XML::CElement*> descriptions;
    for (const auto& property : GetWritableProperties(m_meta)) {
        // Properties of one namespace need not stand together: with a:x, b:y and a:z, the third
        // goes back to the element that was made for the first.
        m_description = descriptions.Lookup(property.ns);
        if (!m_description) {
            m_description = &AppendRdf(rdf, "Description");
            m_description->AppendAttribute(RDF::kNamespace, "rdf", "about", m_meta.GetAboutUri());
            descriptions.SetAt(property.ns, m_description);
        }
        WriteProperty(*m_description, property.ns, property.name, *property.node);
    }
}

void CRdfWriter::WriteProperty(XML::CElement& parent, std::string_view ns, std::string_view name,
                               const CNode& node) {
    // Declared on the description and not on the parent, so that all fields below can share the
    // declaration. The prefix to write is the one that comes back, not the one that was asked for.
    const std::string prefix = m_description->DeclareNamespace(ns, m_meta.GetPrefix(ns));
    WriteValue(parent.AppendElement(ns, prefix, name), node);
}

void CRdfWriter::WriteValue(XML::CElement& element, const CNode& node) {
    if (auto* literal = dynamic_cast<const CLiteral*>(&node)) {
        WriteLiteral(element, *literal);
    } else if (auto* array = dynamic_cast<const CArray*>(&node)) {
        WriteArray(element, *array);
    } else {
        // What is neither literal nor array is cast to a structure without a check. Another kind
        // of node would need its own branch before this one.
        SetParseType(element);
        WriteFields(element, static_cast<const CStructure&>(node));
    }
}

void CRdfWriter::WriteLiteral(XML::CElement& element, const CLiteral& literal) {
    XML::CElement* value = &element;
    // A text with qualifiers turns into a resource: the text and its language move into an
    // rdf:value child, and the qualifiers follow as siblings of that child.
    if (literal.GetQualifiers()) {
        SetParseType(element);
        value = &AppendRdf(element, "value");
    }
    if (!literal.GetLanguage().empty())
        value->AppendAttribute(XML::kXmlNamespace, "xml", "lang", literal.GetLanguage());
    value->AppendText(*literal.GetValue());
    if (literal.GetQualifiers()) WriteFields(element, *literal.GetQualifiers());
}

void CRdfWriter::WriteArray(XML::CElement& element, const CArray& array) {
    // Indexed by the number of the ArrayKind, so the order has to follow that of the enum.
    static constexpr std::string_view names[] = {"Seq", "Bag", "Alt"};
    XML::CElement& items = AppendRdf(element, names[static_cast<int>(array.GetKind())]);
    for (const CNodePtr& item : array.GetItems()) WriteValue(AppendRdf(items, "li"), *item);
}

void CRdfWriter::WriteFields(XML::CElement& element, const CStructure& structure) {
    for (const auto& field : GetWritableProperties(structure))
        WriteProperty(element, field.ns, field.name, *field.node);
}

} // namespace

void WriteRdf(const CMeta& meta, XML::CElement& parent) {
    CRdfWriter(meta).Write(parent);
}

} // namespace XMP
