// What XMP metadata may hold: schemas list the properties of one namespace each, and the types of their
// values. Some schemas are built in (schemasets.h), a PDF/A document may describe more. All of it is plain
// data, built once and then only read.
#pragma once

#include "base/map.h"
#include "metadata/xmp/tree.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace XMP {

// The type of a value. Types are immutable and shared.
class CType {
public:
    virtual ~CType() = default;
    // For messages; of an array it tells the kind only.
    [[nodiscard]] virtual std::string GetName() const = 0;
    // The whole type as schema descriptions write it, such as "bag ProperName".
    virtual void AppendText(std::string& to) const { to += GetName(); }
};
using CTypePtr = std::shared_ptr<const CType>;

// Stands for a named type, which may be declared later, in another schema, or not at all:
// CSchemaDescriptionPool::GetType tells.
class CTypeReference : public CType {
public:
    explicit CTypeReference(std::string_view name) : m_name(name) {}
    [[nodiscard]] std::string GetName() const override { return m_name; }

private:
    std::string m_name;
};

class CContainerType : public CType {
public:
    explicit CContainerType(CTypePtr itemType) : m_itemType(std::move(itemType)) {}
    [[nodiscard]] const CType* GetItemType() const { return m_itemType.get(); }
    void AppendText(std::string& to) const override;

private:
    CTypePtr m_itemType;
};

class CArrayType : public CContainerType {
public:
    CArrayType(ArrayKind kind, CTypePtr itemType) : CContainerType(std::move(itemType)), m_kind(kind) {}
    [[nodiscard]] ArrayKind GetKind() const { return m_kind; }
    // Every item carries xml:lang: one text in several languages.
    [[nodiscard]] virtual bool IsLanguageAlternative() const { return false; }
    [[nodiscard]] std::string GetName() const override { return std::string(GetArrayKindName(m_kind)); }

private:
    ArrayKind m_kind;
};

class CLanguageAlternativeType : public CArrayType {
public:
    CLanguageAlternativeType() : CArrayType(ArrayKind::Alt, std::make_shared<CTypeReference>("Text")) {}
    [[nodiscard]] bool IsLanguageAlternative() const override { return true; }
    [[nodiscard]] std::string GetName() const override { return "lang alt"; }
    void AppendText(std::string& to) const override { to += GetName(); }
};

// A choice from a list of values. The lists are not kept: any value of the item type will do.
class CChoiceType : public CContainerType {
public:
    CChoiceType(bool isOpen, CTypePtr itemType) : CContainerType(std::move(itemType)), m_isOpen(isOpen) {}
    [[nodiscard]] std::string GetName() const override {
        return m_isOpen ? "open choice of" : "closed choice of";
    }

private:
    bool m_isOpen;
};

// Reads "bag ProperName", "closed choice of seq Integer" and the like. Whatever begins with no known word is
// a reference to a type of that name.
[[nodiscard]] CTypePtr ParseValueType(std::string_view text);

// A type with a name of its own.
class CTypeDescription : public CType {
public:
    explicit CTypeDescription(std::string_view name, std::string_view description = {})
        : m_name(name), m_description(description) {}
    [[nodiscard]] std::string GetName() const override { return m_name; }
    [[nodiscard]] const std::string& GetDescription() const { return m_description; }

private:
    std::string m_name;
    std::string m_description;
};

enum class BuiltinType { Boolean, Date, Integer, Locale, Real, MIMEType, ProperName, Text, URI, URL, XPath };
inline constexpr std::string_view kBuiltinTypeNames[] = {
    "Boolean", "Date", "Integer", "Locale", "Real", "MIMEType", "ProperName", "Text", "URI", "URL", "XPath"};

// The types whose values can be checked and put into their proper form.
class CBuiltinTypeDescription : public CTypeDescription {
public:
    explicit CBuiltinTypeDescription(BuiltinType kind);
    [[nodiscard]] BuiltinType GetKind() const { return m_kind; }

private:
    BuiltinType m_kind;
};

// A text of which nothing more is known.
class CSimpleTypeDescription : public CTypeDescription {
public:
    using CTypeDescription::CTypeDescription;
};

enum class Requirement { Optional, Required, RequiredIfStrict };

struct CFieldDescription {
    std::string name;
    CTypePtr type;
    std::string description;
    Requirement requirement = Requirement::Optional;
};

class CStructTypeDescription : public CTypeDescription {
public:
    using CTypeDescription::CTypeDescription;

    // Replaces one of the same name.
    void AddField(CFieldDescription field);

    std::string fieldNamespace; // may be empty: then any will do
    std::string prefix;
    bool isPrefixRequired = false;
    BSE::CBasicMap<std::string, CFieldDescription> fields;
    // The names of those that aren't optional. A document may describe many fields, and have many structures.
    std::vector<std::string> requiredFields;
};

// Whether a text of this type can't be wrong. A structure without fields says as little as a simple type.
[[nodiscard]] bool AllowsAnyText(const CType& type);

// Internal properties are kept by programs, external ones by people.
enum class Category { Internal, External };

struct CPropertyDescription {
    // The property that took the place of a deprecated one.
    struct Replacement {
        std::string nameSpace;
        std::string name;
        bool isRequired = true; // otherwise it is merely recommended
    };

    std::string name;
    CTypePtr type;
    Category category = Category::External;
    std::string description;
    std::optional<Replacement> replacement;
};

struct CSchemaDescription {
    std::string description;
    std::string nameSpace;
    std::string prefix;
    bool isPrefixRequired = false;
    BSE::CBasicMap<std::string, CPropertyDescription> properties;
    BSE::CBasicMap<std::string, std::shared_ptr<const CTypeDescription>> types;
};

// Schemas by namespace, on top of another pool that answers what this one doesn't know. The names of types
// are common to the whole chain.
class CSchemaDescriptionPool {
public:
    // Whether a schema may define anew what the pools below define already. Those of a document may not.
    enum class Below { Sealed, Open };

    // The pool below must outlive this one.
    explicit CSchemaDescriptionPool(const CSchemaDescriptionPool* below = nullptr,
                                    Below rights = Below::Sealed)
        : m_below(below), m_rights(rights) {}

    // False when the pool has a schema for the namespace, which then stays.
    bool AddSchema(CSchemaDescription schema);

    // What all levels say about a namespace together, the uppermost first; null when none knows it.
    [[nodiscard]] const CSchemaDescription* GetSchema(std::string_view nameSpace) const;
    [[nodiscard]] const CTypeDescription* GetType(std::string_view name) const;

    // The type that a value must have: references and choices are followed to an array type or a named one. A
    // reference that leads nowhere stays.
    [[nodiscard]] const CType* Resolve(const CType* type) const;

    // The schemas that were added to this very pool, with what the pools below add to them.
    [[nodiscard]] const BSE::CBasicMap<std::string, CSchemaDescription>& GetOwnSchemas() const {
        return m_schemas;
    }

private:
    [[nodiscard]] bool IsSealed(std::string_view nameSpace) const;

    const CSchemaDescriptionPool* m_below;
    Below m_rights;
    BSE::CBasicMap<std::string, CSchemaDescription> m_schemas;
    BSE::CBasicMap<std::string, std::shared_ptr<const CTypeDescription>> m_types;
};

} // namespace XMP
