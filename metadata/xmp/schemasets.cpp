/*
 * Turns the constant rows of Tables::kSchemas into pools, one per SchemaSet, on first request.
 * GetSchemaSet picks a template instance whose static pool is filled by MakeSet; from there
 * MakeSchema, MakeType and MakeProperty copy the rows whose mask meets the set. The PDF/A sets lie
 * on top of an XMP set, the others stand alone. One CTypeTexts per pool lets equal type texts
 * share one parsed type.
 */
#include "metadata/xmp/schemasets.h"

#include "metadata/xmp/schematables.h"

#include <algorithm>

namespace XMP {
namespace {

// Hundreds of properties share some thirty types.
class CTypeTexts {
public:
    CTypePtr Parse(const char* text) {
        const CTypePtr* known = m_types.Find(text);
        if (known) return *known;
        CTypePtr type = ParseValueType(text);
        m_types.SetAt(text, type);
        return type;
    }

private:
    BSE::CBasicMap<std::string, CTypePtr> m_types;
};

CFieldDescription MakeField(const Tables::Field& row, CTypeTexts& texts) {
    return {row.name, texts.Parse(row.type), row.description, row.requirement};
}

std::shared_ptr<const CTypeDescription> MakeType(const Tables::Type& row, const Tables::Schema& schema,
                                                 Tables::Sets set, CTypeTexts& texts) {
    // Must come before the test for fields: the built-in rows have none and would end as simple
    // types. The position in kBuiltinTypeNames is the enum value, so "Integer" at index 2 gives
    // BuiltinType::Integer; the two lists must keep the same order.
    if (const auto* builtin = std::ranges::find(kBuiltinTypeNames, row.name);
        builtin != std::end(kBuiltinTypeNames))
        return std::make_shared<CBuiltinTypeDescription>(
            static_cast<BuiltinType>(builtin - std::begin(kBuiltinTypeNames)));
    if (row.fields.empty()) return std::make_shared<CSimpleTypeDescription>(row.name, row.description);

    auto type = std::make_shared<CStructTypeDescription>(row.name, row.description);
    type->fieldNamespace = row.fieldNamespace;
    type->prefix = row.prefix;
    type->isPrefixRequired = schema.arePrefixesRequired;
    for (const Tables::Field& field : row.fields)
        if (field.sets & set) type->AddField(MakeField(field, texts));
    return type;
}

CPropertyDescription MakeProperty(const Tables::Property& row, CTypeTexts& texts) {
    CPropertyDescription property{row.name, texts.Parse(row.type), row.category, row.description, {}};
    // An empty namespace marks a property without a successor; the optional then stays empty.
    if (const auto& [nameSpace, name, isRequired] = row.replacement; !nameSpace.empty())
        property.replacement = {std::string(nameSpace), name, isRequired};
    return property;
}

CSchemaDescription MakeSchema(const Tables::Schema& row, Tables::Sets set, CTypeTexts& texts) {
    CSchemaDescription schema;
    schema.description = row.description;
    schema.nameSpace = row.nameSpace;
    schema.prefix = row.prefix;
    schema.isPrefixRequired = row.arePrefixesRequired;
    for (const Tables::Type& type : row.types)
        if (type.sets & set) schema.types.SetAt(type.name, MakeType(type, row, set, texts));
    schema.properties.Reserve(row.properties.size());
    for (const Tables::Property& property : row.properties)
        if (property.sets & set) schema.properties.SetAt(property.name, MakeProperty(property, texts));
    return schema;
}

CSchemaDescriptionPool MakeSet(SchemaSet which, const CSchemaDescriptionPool* below = nullptr) {
    // Open, because PdfA1 adds InstanceID to the xmpMM schema that Xmp2004 below already has.
    CSchemaDescriptionPool pool(below, CSchemaDescriptionPool::Below::Open);
    const Tables::Sets set = Tables::In(which);
    CTypeTexts texts;
    // The two xmpMM rows have no set in common, so AddSchema takes both, each in its own pool.
    for (const Tables::Schema& schema : Tables::kSchemas)
        if (schema.sets & set) pool.AddSchema(MakeSchema(schema, set, texts));
    return pool;
}

template <SchemaSet set>
const CSchemaDescriptionPool& GetStandalone() {
    static const CSchemaDescriptionPool pool = MakeSet(set);
    return pool;
}

template <SchemaSet set, SchemaSet below>
const CSchemaDescriptionPool& GetRefined() {
    // GetStandalone finishes the pool below before this one is complete, so at exit this one is
    // destroyed first and its pointer stays valid.
    static const CSchemaDescriptionPool pool = MakeSet(set, &GetStandalone<below>());
    return pool;
}

} // namespace

const CSchemaDescriptionPool& GetSchemaSet(SchemaSet set) {
    using enum SchemaSet;
    switch (set) {
    case Xmp2004:
        return GetStandalone<Xmp2004>();
    case PdfA1:
        return GetRefined<PdfA1, Xmp2004>();
    case PdfA2:
        return GetRefined<PdfA2, Xmp2005>();
    case PdfA3:
        return GetRefined<PdfA3, Xmp2005>();
    case ZugferdCandidate:
        return GetStandalone<ZugferdCandidate>();
    case Zugferd:
        return GetStandalone<Zugferd>();
    case Ocr:
        return GetStandalone<Ocr>();
    case PdfUA:
        return GetStandalone<PdfUA>();
    case ProducerControl:
        return GetStandalone<ProducerControl>();
    case Xmp2005:
        break;
    }
    // Also the answer for a value outside the enum.
    return GetStandalone<Xmp2005>();
}

} // namespace XMP
