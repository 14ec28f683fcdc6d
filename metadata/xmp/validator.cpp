/*
 * Compares a metadata tree with schema descriptions and reports what doesn't fit. Validate joins
 * the extension schemas found in the metadata to the given ones, then checks the types these use,
 * and after that each property of the root. CheckValue picks a check by the kind of node, and the
 * checks for arrays and structures call it again for items and fields, so the recursion follows
 * the tree. Findings that go through Warn make the result false; those sent straight to
 * ReportError are only information.
 */
#include "metadata/xmp/validator.h"

#include "base/errorcodes.h"
#include "metadata/xmp/builtinvalues.h"
#include "metadata/xmp/extensionschemas.h"

namespace XMP {
namespace {

class Validator {
public:
    Validator(CMeta& meta, const CSchemaDescriptionPool& schemas) : m_meta(meta), m_schemas(schemas) {}

    // Types that the extension schemas use but nobody declares.
    void CheckTypes() {
        for (const auto& [ns, schema] : m_schemas.GetOwnSchemas()) {
            for (const auto& [name, property] : schema.properties) CheckType(*property.type);
            for (const auto& [name, type] : schema.types)
                if (const auto* structure = dynamic_cast<const CStructTypeDescription*>(type.get()))
                    for (const auto& [fieldName, field] : structure->fields) CheckType(*field.type);
        }
    }

    void CheckProperties() {
        for (const CStructure::Property& property : m_meta.GetProperties()) CheckProperty(property);
    }

    [[nodiscard]] bool IsValid() const { return m_isValid; }

private:
    // A finding counts against the result only if it comes through here; nothing sets m_isValid
    // back to true.
    void Warn(CNode& node, std::uint32_t code, BSE::ErrorTexts texts = {}) {
        m_isValid = false;
        BSE::ReportError(&node, code, texts);
    }

    // Containers are unwrapped down to the innermost item type, the only name looked up: for a seq
    // of bags of X that is X. Each use is checked by itself, so two properties of the same unknown
    // type give two warnings.
    void CheckType(const CType& type) {
        const CType* resolved = &type;
        while (const auto* container = dynamic_cast<const CContainerType*>(resolved))
            resolved = container->GetItemType();
        if (!m_schemas.GetType(resolved->GetName()))
            Warn(m_meta, XMP_W_SVAL_TYPENDEF, {{"type", resolved->GetName()}});
    }

    void CheckProperty(const CStructure::Property& property) {
        const std::string_view prefix = m_meta.GetPrefix(property.ns);
        const CSchemaDescription* schema = m_schemas.GetSchema(property.ns);
        if (!schema) return Warn(m_meta, XMP_W_SVAL_NOSCHEMA, {{"prefix", prefix}, {"schema", property.ns}});
        // A different prefix doesn't end the check, and it is reported again for each property
        // that the root has in this namespace.
        CheckPrefix(m_meta, property.ns, schema->prefix, schema->isPrefixRequired);

        const CPropertyDescription* description = schema->properties.Find(property.name);
        if (!description)
            return Warn(m_meta, XMP_W_SVAL_PROPNDEF,
                        {{"prefix", prefix}, {"name", property.name}, {"schema", schema->description}});
        if (const auto& instead = description->replacement) {
            const CSchemaDescription* other = m_schemas.GetSchema(instead->nameSpace);
            const BSE::ErrorTexts texts = {{"prefix", prefix},
                                           {"name", property.name},
                                           {"reqprefix", other ? other->prefix : std::string_view()},
                                           {"reqname", instead->name}};
            // A required replacement ends the check here, so the old property's value is not
            // looked at. Otherwise there is only a notice and the value is still checked.
            if (instead->isRequired) return Warn(m_meta, XMP_W_SVAL_PROPDEPR, texts);
            BSE::ReportError(&m_meta, XMP_I_SVAL_PROPDEPR, texts);
        }
        CheckValue(*property.node, *description->type);
    }

    void CheckPrefix(CNode& node, std::string_view ns, std::string_view expected, bool isRequired) {
        const std::string_view prefix = m_meta.GetPrefix(ns);
        if (prefix == expected) return;
        if (isRequired)
            return Warn(node, XMP_W_SVAL_PREFIX, {{"prefix", prefix}, {"ns", ns}, {"req", expected}});
        BSE::ReportError(&node, XMP_I_SVAL_PREFIX, {{"prefix", prefix}, {"ns", ns}, {"pref", expected}});
    }

    // A type that nobody declares has been reported where it is used: nothing can be said about its values.
    void CheckValue(CNode& node, const CType& declared) {
        const CType& type = *m_schemas.Resolve(&declared);
        if (dynamic_cast<const CTypeReference*>(&type)) return;
        if (auto* literal = dynamic_cast<CLiteral*>(&node)) {
            CheckLiteral(*literal, type);
        } else if (auto* array = dynamic_cast<CArray*>(&node)) {
            CheckArray(*array, type);
        } else {
            // The cast holds because a node that is neither literal nor array is a CStructure; a
            // new kind of node would need a branch before this one.
            CheckStructure(static_cast<CStructure&>(node), type);
        }
    }

    void CheckLiteral(CLiteral& literal, const CType& type) {
        const auto* builtin = dynamic_cast<const CBuiltinTypeDescription*>(&type);
        if (builtin ? !IsProperValue(builtin->GetKind(), *literal.GetValue()) : !AllowsAnyText(type))
            WarnOfType(literal, type);
    }

    void CheckArray(CArray& array, const CType& type) {
        const auto* arrayType = dynamic_cast<const CArrayType*>(&type);
        // The wrong kind of array doesn't end the check: a bag where a seq of X is declared gives
        // one warning for the bag, and its items are then checked as X. Only without an array type
        // is there nothing to check them against.
        if (!arrayType || arrayType->GetKind() != array.GetKind()) WarnOfType(array, type);
        if (!arrayType) return;
        for (const CNodePtr& item : array.GetItems()) {
            CheckValue(*item, *arrayType->GetItemType());
            const auto* literal = dynamic_cast<const CLiteral*>(item.get());
            if (literal && literal->GetLanguage().empty() && arrayType->IsLanguageAlternative())
                Warn(*item, XMP_W_SVAL_NOLANG);
        }
    }

    void CheckStructure(CStructure& structure, const CType& type) {
        const auto* structureType = dynamic_cast<const CStructTypeDescription*>(&type);
        if (!structureType) return WarnOfType(structure, type);
        const std::string_view ns = structure.GetFieldNamespace();
        const std::string typeName = type.GetName();
        // An empty structure has no namespace to compare, so only its required fields are checked.
        if (!structure.IsEmpty()) {
            const std::string& expected = structureType->fieldNamespace;
            if (!expected.empty() && ns != expected)
                Warn(structure, XMP_W_SVAL_FDNS, {{"exp", expected}, {"found", ns}, {"type", typeName}});
            if (!structureType->prefix.empty())
                CheckPrefix(structure, ns, structureType->prefix, structureType->isPrefixRequired);
        }
        CheckRequiredFields(structure, *structureType);
        for (const CStructure::Property& field : structure.GetProperties()) {
            // Looked up by local name alone; the namespace was compared once for the whole
            // structure above.
            if (const CFieldDescription* description = structureType->fields.Find(field.name)) {
                CheckValue(*field.node, *description->type);
            } else {
                Warn(structure, XMP_W_SVAL_FDNDEF, {{"field", field.name}, {"type", typeName}});
            }
        }
    }

    // The first that are missing tell enough of a structure that has nothing to do with its type.
    void CheckRequiredFields(CStructure& structure, const CStructTypeDescription& type) {
        constexpr int kMostMissing = 10;
        int missing = 0;
        for (const std::string& name : type.requiredFields) {
            // The result of Find is used unchecked, so each name in requiredFields must also be in
            // fields.
            const bool isRequired = type.fields.Find(name)->requirement == Requirement::Required;
            // Searched for in the namespace that the structure uses, not the one its type expects:
            // fields that all sit in a wrong namespace give one warning for that and aren't called
            // missing as well.
            if (!isRequired || structure.GetProperty(structure.GetFieldNamespace(), name)) continue;
            Warn(structure, XMP_W_SVAL_FDMISS, {{"field", name}, {"type", type.GetName()}});
            if (++missing == kMostMissing) return;
        }
    }

    void WarnOfType(CNode& node, const CType& type) {
        Warn(node, XMP_W_SVAL_TYPE, {{"type", type.GetName()}});
    }

    CMeta& m_meta;
    const CSchemaDescriptionPool& m_schemas;
    bool m_isValid = true;
};

} // namespace

bool Validate(CMeta& meta, const CSchemaDescriptionPool& schemas) {
    CSchemaDescriptionPool all(&schemas);
    // Has to come before the checks, or properties of extension schemas would be reported as
    // having no schema. A failure doesn't stop the checks but makes the result false.
    const bool areReadable = ReadExtensionSchemas(meta, all);
    Validator validator(meta, all);
    validator.CheckTypes();
    validator.CheckProperties();
    return areReadable && validator.IsValid();
}

} // namespace XMP
