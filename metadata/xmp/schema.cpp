/*
 * Parses the names of value types and keeps schemas in pools that lie on top of each other.
 * AddSchema merges a new schema with what the pools below say about its namespace, so that
 * GetSchema can return the nearest one without looking further. Types are parsed as plain
 * references and looked up later by Resolve, so a type may be named before it is defined.
 */
#include "metadata/xmp/schema.h"

#include "base/trace.h"

#include <algorithm>

namespace XMP {
namespace {

constexpr std::string_view kComponent = "XMP Schema";
// No real type has more than two levels.
constexpr int kMaxTypeDepth = 16;

void SkipBlanks(std::string_view& text) {
    // Text of nothing but blanks becomes empty: the search then gives npos, which min cuts down to
    // the size.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
}

// Takes a word and the blank behind it, in capitals or not: documents write "Bag Text" and "Lang Alt" as
// well.
bool TakeWord(std::string_view& text, std::string_view word) {
    // Only the text is put into lower case, so the word has to be passed in lower case to match.
    // On failure the text is left untouched, and the next word can be tried.
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    if (text.size() < word.size() || !std::ranges::equal(text.substr(0, word.size()), word, {}, lower))
        return false;
    text.remove_prefix(word.size());
    return true;
}

CTypePtr ParseValueType(std::string_view text, int depth) {
    SkipBlanks(text);
    // Ends the recursion for names that nest without end: after 16 containers the rest of the text
    // is taken as one name.
    if (depth == kMaxTypeDepth) return std::make_shared<CTypeReference>(text);
    if (TakeWord(text, "lang alt")) return std::make_shared<CLanguageAlternativeType>();

    // Works on what TakeWord has left of the text, and the "of" may be missing. "Closed Choice of
    // Text" loses "closed choice ", then "of ", and ends as a closed choice over a reference to
    // "Text".
    const auto item = [&] {
        SkipBlanks(text);
        TakeWord(text, "of ");
        return ParseValueType(text, depth + 1);
    };
    for (const ArrayKind kind : {ArrayKind::Bag, ArrayKind::Seq, ArrayKind::Alt})
        if (TakeWord(text, std::string(GetArrayKindName(kind)) + ' '))
            return std::make_shared<CArrayType>(kind, item());
    for (const bool isOpen : {true, false})
        if (TakeWord(text, isOpen ? "open choice " : "closed choice "))
            return std::make_shared<CChoiceType>(isOpen, item());
    return std::make_shared<CTypeReference>(text);
}

// Takes out what the lower level already defines. Complete then puts the lower definitions in
// their place, so it has to run after this.
void RemoveSealed(CSchemaDescription& schema, const CSchemaDescription& lower) {
    for (const auto& [name, property] : lower.properties) {
        if (!schema.properties.Find(name)) continue;
        BSE::Trace(BSE::TraceSeverity::Error, kComponent,
                   "Property %s:%s already defined and sealed, deleting.", schema.prefix, name);
        schema.properties.RemoveKey(name);
    }
}

// Adds what a lower level says about the same property.
void Complete(CPropertyDescription& property, const CPropertyDescription& lower) {
    // The type is not touched: where both levels define a property, the upper one decides on it.
    if (property.description.empty()) property.description = lower.description;
    if (!property.replacement) property.replacement = lower.replacement;
}

void Complete(CSchemaDescription& schema, const CSchemaDescription& lower) {
    if (schema.description.empty()) schema.description = lower.description;
    // The prefix and whether it is required belong together and are taken over as a pair.
    if (schema.prefix.empty()) {
        schema.prefix = lower.prefix;
        schema.isPrefixRequired = lower.isPrefixRequired;
    }
    for (const auto& [name, property] : lower.properties) {
        if (CPropertyDescription* own = schema.properties.Find(name)) {
            Complete(*own, property);
        } else {
            schema.properties.SetAt(name, property);
        }
    }
}

} // namespace

void CContainerType::AppendText(std::string& to) const {
    to += GetName() + ' ';
    m_itemType->AppendText(to);
}

CTypePtr ParseValueType(std::string_view text) {
    return ParseValueType(text, 0);
}

CBuiltinTypeDescription::CBuiltinTypeDescription(BuiltinType kind)
    : CTypeDescription(kBuiltinTypeNames[static_cast<std::size_t>(kind)]), m_kind(kind) {}

void CStructTypeDescription::AddField(CFieldDescription field) {
    const auto isRequired = [](const CFieldDescription& any) {
        return any.requirement != Requirement::Optional;
    };
    const CFieldDescription* former = fields.Find(field.name);
    // A field that is added again as required isn't listed twice. One that becomes optional stays
    // listed, so whoever uses the list has to check the requirement too.
    if (isRequired(field) && !(former && isRequired(*former))) requiredFields.push_back(field.name);
    // Copied because the field is moved away in the same call that needs its name.
    const std::string name = field.name;
    fields.SetAt(name, std::move(field));
}

// Besides the simple types, a structure type that lists no fields counts, as nothing is known of
// its form.
bool AllowsAnyText(const CType& type) {
    const auto* structure = dynamic_cast<const CStructTypeDescription*>(&type);
    return structure ? structure->fields.GetCount() == 0
                     : dynamic_cast<const CSimpleTypeDescription*>(&type) != nullptr;
}

bool CSchemaDescriptionPool::AddSchema(CSchemaDescription schema) {
    // Only this pool's own schemas stand in the way; one from below is extended instead.
    if (m_schemas.Find(schema.nameSpace)) return false;
    if (const CSchemaDescription* lower = m_below ? m_below->GetSchema(schema.nameSpace) : nullptr) {
        if (IsSealed(schema.nameSpace)) RemoveSealed(schema, *lower);
        // Happens once, on adding: what a lower pool gets afterwards doesn't reach this schema.
        Complete(schema, *lower);
    }
    for (const auto& [name, type] : schema.types) {
        // The clash is traced, but the new type still replaces the old one.
        if (m_types.Find(name))
            BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Value Type already defined");
        m_types.SetAt(name, type);
    }
    const std::string nameSpace = schema.nameSpace;
    m_schemas.SetAt(nameSpace, std::move(schema));
    return true;
}

bool CSchemaDescriptionPool::IsSealed(std::string_view nameSpace) const {
    if (!m_below) return false;
    // An open pool passes the question down; otherwise whatever is described below is sealed. With
    // an open pool on top of a closed one on top of a base, the namespaces of the base are sealed
    // for the top, but those that only the middle one has are not.
    return m_rights == Below::Open ? m_below->IsSealed(nameSpace) : m_below->GetSchema(nameSpace) != nullptr;
}

const CSchemaDescription* CSchemaDescriptionPool::GetSchema(std::string_view nameSpace) const {
    if (const CSchemaDescription* schema = m_schemas.Find(nameSpace)) return schema;
    return m_below ? m_below->GetSchema(nameSpace) : nullptr;
}

const CTypeDescription* CSchemaDescriptionPool::GetType(std::string_view name) const {
    if (const auto* type = m_types.Find(name)) return type->get();
    return m_below ? m_below->GetType(name) : nullptr;
}

const CType* CSchemaDescriptionPool::Resolve(const CType* type) const {
    while (const auto* choice = dynamic_cast<const CChoiceType*>(type)) type = choice->GetItemType();
    // An unknown name gives the reference itself and not null, so callers have to expect one. Null
    // comes back only for null.
    if (const auto* reference = dynamic_cast<const CTypeReference*>(type))
        if (const CType* found = GetType(reference->GetName())) return found;
    return type;
}

} // namespace XMP
