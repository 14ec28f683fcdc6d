/*
 * Turns the schema descriptions inside metadata into entries of a pool, and a pool's own schemas
 * back into descriptions. Reading hands each described structure to one SchemaReader, which
 * gathers a schema with its types and properties and then moves it into the pool. An item without
 * a usable name or type is reported and skipped while its siblings are still read, and the reader
 * remembers that for the final result. Writing appends nested entries to the tree through Entry.
 * It puts out plain fields only, so what the reader takes from qualifiers isn't written.
 */
#include "metadata/xmp/extensionschemas.h"

#include "base/errorcodes.h"
#include "metadata/xmp/namespaces.h"

#include <algorithm>

namespace XMP {
namespace {

// Fields go by their local names: whether they are in the right namespace is for the validation to say.
CNode* FindField(const CStructure& structure, std::string_view name) {
    // The first match wins when two fields share a local name in different namespaces.
    for (const CStructure::Property& field : structure.GetProperties())
        if (field.name == name) return field.node;
    return nullptr;
}

std::string GetText(const CStructure& structure, std::string_view name) {
    return GetText(FindField(structure, name));
}

// Each value of a type leads to its names, and each message repeats a description.
constexpr std::size_t kLongestText = 1000;

// Too long a name counts as missing.
std::string GetName(const CStructure& structure, std::string_view name) {
    const std::string text = GetText(structure, name);
    // A name of 1000 bytes passes, one of 1001 comes back empty, and callers handle that like a
    // missing one. Cutting it, as GetDescription does, would yield a different name.
    return text.size() <= kLongestText ? text : std::string();
}
std::string GetDescription(const CStructure& structure, std::string_view name) {
    return GetText(structure, name).substr(0, kLongestText);
}

std::string GetQualifierText(const CNode* node, std::string_view name) {
    return GetText(node ? node->GetQualifier(Ns::schemaQualifier, name) : nullptr);
}

// What a description names may become the name of an element or a prefix when metadata are repaired, and must
// not break the packet then. Letters beyond ASCII are legal there too, but nobody is known to use them.
bool IsXmlName(std::string_view text) {
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_'; };
    // A colon isn't allowed, so a name that carries a prefix fails: "a-1" passes, "a:b" and "1a"
    // don't.
    const auto isNameChar = [&](char c) {
        return isLetter(c) || (c >= '0' && c <= '9') || c == '-' || c == '.';
    };
    return !text.empty() && isLetter(text[0]) && std::ranges::all_of(text, isNameChar);
}

// Calls `read` for a structure, or for each one in an array of them.
template <typename F>
void ForEachStructure(CNode* node, const F& read) {
    // Null and texts match neither cast and are passed over, so callers needn't check whether the
    // field exists. Arrays within arrays are walked too.
    if (const auto* array = dynamic_cast<CArray*>(node)) {
        for (const CNodePtr& item : array->GetItems()) ForEachStructure(item.get(), read);
    } else if (auto* structure = dynamic_cast<CStructure*>(node)) {
        read(*structure);
    }
}

// Reads one schema after the other; `m_schema` is the present one.
class SchemaReader {
public:
    explicit SchemaReader(CSchemaDescriptionPool& pool) : m_pool(pool) {}

    void Read(CStructure& from) {
        // Starts afresh, since the last schema was either moved away or given up halfway.
        m_schema = {};
        // Comes first because the reports on this schema, its types and its properties name it by
        // the description.
        m_schema.description = GetDescription(from, "schema");
        m_schema.nameSpace = GetName(from, "namespaceURI");
        if (m_schema.nameSpace.empty())
            return LeaveOut(from, XMP_E_SPARS_NOSCHEMURI, {{"schema", m_schema.description}});
        ReadPrefix(from, m_schema.prefix, m_schema.isPrefixRequired);
        ForEachStructure(FindField(from, "valueType"), [this](CStructure& type) { ReadType(type); });
        ForEachStructure(FindField(from, "property"),
                         [this](CStructure& property) { ReadProperty(property); });
        // Kept apart because the report needs the URI after m_schema has been moved from. A schema
        // that the pool refuses is reported, but doesn't count as left out: m_isComplete stays as
        // it was.
        const std::string nameSpace = m_schema.nameSpace;
        if (!m_pool.AddSchema(std::move(m_schema)))
            BSE::ReportError(&from, XMP_I_SPARS_MULTSCHEMURI, {{"uri", nameSpace}});
    }

    // Nothing was left out.
    [[nodiscard]] bool IsComplete() const { return m_isComplete; }

private:
    // Every omission must pass through here, or ReadExtensionSchemas would still return true.
    void LeaveOut(CStructure& from, std::uint32_t code, BSE::ErrorTexts texts) {
        m_isComplete = false;
        BSE::ReportError(&from, code, texts);
    }

    static void ReadPrefix(const CStructure& from, std::string& prefix, bool& isRequired) {
        const CNode* node = FindField(from, "prefix");
        prefix = GetText(node);
        // Names that start with "xml" are reserved in XML. An unusable prefix is only cleared: the
        // schema or type itself stays, and so does the answer whether a prefix is required.
        if (!IsXmlName(prefix) || prefix.starts_with("xml")) prefix.clear();
        isRequired = GetQualifierText(node, "required") == "True";
    }

    // Null when there is none.
    static CTypePtr ReadValueType(const CStructure& from) {
        const CNode* node = FindField(from, "valueType");
        // The qualifier goes before the written type: a property with the type "Text" and
        // validateAs "Integer" is read as Integer. Callers leave out the item when the result is
        // null.
        std::string text = GetQualifierText(node, "validateAs");
        if (text.empty()) text = GetText(node);
        return text.empty() || text.size() > kLongestText ? nullptr : ParseValueType(text);
    }

    void ReadProperty(CStructure& from) {
        CPropertyDescription property;
        property.name = GetName(from, "name");
        if (property.name.empty())
            return LeaveOut(from, XMP_E_SPARS_PROPNONAME, {{"schema", m_schema.description}});
        property.type = ReadValueType(from);
        if (!property.type)
            return LeaveOut(from, XMP_W_SPARS_PROPNOTYPE,
                            {{"prop", property.name}, {"schema", m_schema.description}});
        // Whatever isn't "internal" counts as external, a missing category included.
        property.category = IsInternal(GetText(from, "category")) ? Category::Internal : Category::External;
        property.description = GetDescription(from, "description");
        property.replacement = ReadReplacement(from);
        // Stored only when complete, so the early returns above leave nothing half read in the
        // schema.
        m_schema.properties.SetAt(property.name, property);
    }

    static bool IsInternal(std::string_view category) {
        // Setting the bit 0x20 makes capitals small: 'I' is 0x49 and becomes 0x69, 'i'. Only
        // letters can turn into the letters compared here. The lengths must agree as well, so
        // "Internal" matches and "Internal " with a blank doesn't.
        return std::ranges::equal(category, std::string_view("internal"), {},
                                  [](char c) { return static_cast<char>(c | 0x20); });
    }

    static std::optional<CPropertyDescription::Replacement> ReadReplacement(const CStructure& property) {
        const auto* from =
            dynamic_cast<CStructure*>(property.GetQualifier(Ns::schemaQualifier, "useInstead"));
        if (!from) return std::nullopt;
        // Required unless it says "False", so a missing field means yes. For prefixes it is the
        // other way round: there only "True" does.
        CPropertyDescription::Replacement replacement{GetText(*from, "schemaURI"), GetText(*from, "name"),
                                                      GetText(*from, "required") != "False"};
        // A replacement without a namespace or with a name that can't be an element's is dropped
        // without a report, and the property is kept.
        if (replacement.nameSpace.empty() || !IsXmlName(replacement.name)) return std::nullopt;
        return replacement;
    }

    void ReadType(CStructure& from) {
        const std::string name = GetName(from, "type"), description = GetDescription(from, "description");
        if (name.empty()) return LeaveOut(from, XMP_E_SPARS_TYPENONAME, {{"schema", m_schema.description}});
        // The presence of this field decides the kind of the type: even an empty list of fields
        // makes it a structure. WriteType keeps to the same rule.
        CNode* fields = FindField(from, "field");
        if (!fields) {
            m_schema.types.SetAt(name, std::make_shared<CSimpleTypeDescription>(name, description));
            return;
        }
        auto type = std::make_shared<CStructTypeDescription>(name, description);
        type->fieldNamespace = GetName(from, "namespaceURI");
        ReadPrefix(from, type->prefix, type->isPrefixRequired);
        // The type has its name by now, which the reports of ReadField need, and it is moved into
        // the schema only after the last field.
        ForEachStructure(fields, [&](CStructure& field) { ReadField(field, *type); });
        m_schema.types.SetAt(name, std::move(type));
    }

    void ReadField(CStructure& from, CStructTypeDescription& type) {
        CFieldDescription field;
        field.name = GetName(from, "name");
        if (field.name.empty())
            return LeaveOut(from, XMP_E_SPARS_FDNONAME,
                            {{"type", type.GetName()}, {"schema", m_schema.description}});
        field.type = ReadValueType(from);
        if (!field.type)
            return LeaveOut(
                from, XMP_W_SPARS_FDNOTYPE,
                {{"field", field.name}, {"type", type.GetName()}, {"schema", m_schema.description}});
        field.description = GetDescription(from, "description");
        // The qualifier sits on the field's structure, not on its name. A field called "1st" can't
        // be an element, so it keeps the default requirement even if marked "True".
        const std::string required = IsXmlName(field.name) ? GetQualifierText(&from, "required") : "";
        if (required == "True") field.requirement = Requirement::Required;
        if (required == "TrueIfStrict") field.requirement = Requirement::RequiredIfStrict;
        type.AddField(std::move(field));
    }

    CSchemaDescriptionPool& m_pool;
    CSchemaDescription m_schema;
    // Covers all schemas that this reader sees, so Read must not reset it.
    bool m_isComplete = true;
};

// A structure at the end of an array, with text fields of one namespace.
class Entry {
public:
    // The list owns the new structure and the entry merely refers to it. A temporary Entry is
    // therefore enough to write one, as in WriteProperty.
    Entry(CArray& list, std::string_view ns)
        : m_structure(static_cast<CStructure&>(*list.Append(list.GetMeta().NewStructure()))), m_ns(ns) {}

    Entry& Text(std::string_view name, std::string_view text) {
        m_structure.SetText(m_ns, name, text);
        return *this;
    }
    Entry& ValueType(const CType& type) {
        std::string text;
        // Writes the type as text, the form that ReadValueType hands to ParseValueType.
        type.AppendText(text);
        return Text("valueType", text);
    }
    CArray& List(std::string_view name) {
        CNode* list = m_structure.SetProperty(m_ns, name, m_structure.GetMeta().NewArray(ArrayKind::Seq));
        return static_cast<CArray&>(*list);
    }

private:
    CStructure& m_structure;
    // Not a copy: the text must outlive the entry, as the constants in Ns do.
    std::string_view m_ns;
};

void WriteProperty(const CPropertyDescription& property, CArray& to) {
    Entry(to, Ns::pdfaProperty)
        .Text("name", property.name)
        .ValueType(*property.type)
        .Text("category", property.category == Category::External ? "external" : "internal")
        .Text("description", property.description);
}

void WriteType(const CTypeDescription& type, CArray& to) {
    // Built-in types get no description, so they don't appear in the list.
    if (dynamic_cast<const CBuiltinTypeDescription*>(&type)) return;
    Entry entry(to, Ns::pdfaType);
    entry.Text("type", type.GetName());
    const auto* structure = dynamic_cast<const CStructTypeDescription*>(&type);
    if (structure) entry.Text("namespaceURI", structure->fieldNamespace).Text("prefix", structure->prefix);
    entry.Text("description", type.GetDescription());
    // Ends before the list of fields is created, because an empty one would make ReadType take a
    // simple type for a structure.
    if (!structure) return;
    CArray& fields = entry.List("field");
    for (const auto& [name, field] : structure->fields)
        Entry(fields, Ns::pdfaField)
            .Text("name", name)
            .ValueType(*field.type)
            .Text("description", field.description);
}

void WriteSchema(const CSchemaDescription& schema, CArray& to) {
    Entry entry(to, Ns::pdfaSchema);
    entry.Text("schema", schema.description)
        .Text("namespaceURI", schema.nameSpace)
        .Text("prefix", schema.prefix);
    // The lists for properties and types are created even if nothing goes into them.
    CArray& properties = entry.List("property");
    for (const auto& [name, property] : schema.properties) WriteProperty(property, properties);
    CArray& types = entry.List("valueType");
    for (const auto& [name, type] : schema.types) WriteType(*type, types);
}

} // namespace

bool ReadExtensionSchemas(const CMeta& meta, CSchemaDescriptionPool& pool) {
    SchemaReader reader(pool);
    ForEachStructure(meta.GetProperty(Ns::pdfaExtension, "schemas"),
                     [&](CStructure& schema) { reader.Read(schema); });
    // Metadata without any schemas give true, since nothing was left out.
    return reader.IsComplete();
}

void WriteExtensionSchemas(const CSchemaDescriptionPool& pool, CMeta& meta) {
    meta.SetPrefix(Ns::pdfaExtension, "pdfaExtension");
    meta.SetPrefix(Ns::pdfaSchema, "pdfaSchema");
    meta.SetPrefix(Ns::pdfaProperty, "pdfaProperty");
    meta.SetPrefix(Ns::pdfaType, "pdfaType");
    meta.SetPrefix(Ns::pdfaField, "pdfaField");
    // An existing list is kept and the descriptions go to its end. Nothing compares them with
    // those already there, so a second call adds the same schemas again.
    auto* schemas = dynamic_cast<CArray*>(meta.GetProperty(Ns::pdfaExtension, "schemas"));
    if (!schemas)
        schemas = static_cast<CArray*>(
            meta.SetProperty(Ns::pdfaExtension, "schemas", meta.NewArray(ArrayKind::Bag)));
    for (const auto& [nameSpace, schema] : pool.GetOwnSchemas()) WriteSchema(schema, *schemas);
}

} // namespace XMP
