/*
 * Builds a second tree from the source, property by property, with each value shaped by the type
 * its schema gives. RepairProperty drops, renames or stores a property; Store calls Fit, which
 * picks the treatment for the type and comes back to itself for items and fields. A null from Fit
 * means that the value can't be used, and the caller reports the loss or passes the null on. New
 * nodes are made by m_target, while reports go to nodes of the source. Run gives the target away,
 * so a Repairer works once.
 */
#include "metadata/xmp/repair.h"

#include "base/errorcodes.h"
#include "common/budget.h"
#include "metadata/xmp/builtinvalues.h"
#include "metadata/xmp/copier.h"

namespace XMP {
namespace {

constexpr std::string_view kDefaultLanguage = "x-default";

// Looks through arrays of one entry, nested ones too: a Bag with a Seq with one text gives that
// text. An array with no entries or several ends the loop with null, and the cast below then
// yields null as well.
const CLiteral* AsSingleText(const CNode* node) {
    while (const auto* array = dynamic_cast<const CArray*>(node))
        node = array->GetCount() == 1 ? array->GetAt(0) : nullptr;
    return dynamic_cast<const CLiteral*>(node);
}

// Compares texts whether or not they are wrapped in arrays. No language and the default language
// count as equal, because a repair may add the latter. Structures and longer arrays are never
// taken to be the same, even when they are.
bool SaysTheSame(const CNode& a, const CNode& b) {
    const CLiteral *left = AsSingleText(&a), *right = AsSingleText(&b);
    if (!left || !right) return false;
    const auto languageOf = [](const CLiteral& text) {
        return text.GetLanguage() == kDefaultLanguage ? std::string_view() : text.GetLanguage();
    };
    return left->GetValue() == right->GetValue() && languageOf(*left) == languageOf(*right);
}

class Repairer {
public:
    Repairer(CMeta& source, const CSchemaDescriptionPool& schemas, Unknown unknown)
        : m_source(source), m_schemas(schemas), m_unknown(unknown) {}

    std::unique_ptr<CMeta> Run() {
        m_target = std::make_unique<CMeta>(m_source.GetParentContext());
        m_target->SetAboutUri(m_source.GetAboutUri());
        for (const CStructure::Property& property : m_source.GetProperties()) RepairProperty(property);
        return std::move(m_target);
    }

private:
    const CPropertyDescription* FindDescription(std::string_view ns, std::string_view name) const {
        const CSchemaDescription* schema = m_schemas.GetSchema(ns);
        return schema ? schema->properties.Find(name) : nullptr;
    }

    void RepairProperty(const CStructure::Property& property) {
        const CPropertyDescription* description = FindDescription(property.ns, property.name);
        // A property without a description is kept only on request; it then has no type and is
        // copied as it is.
        if (!description && m_unknown == Unknown::Remove)
            return BSE::ReportError(property.node, XMP_W_SREP_RM);
        if (description && description->replacement) return Rename(property, *description->replacement);
        Store(property, property.ns, property.name, description ? description->type.get() : nullptr);
    }

    // Moves a deprecated property to its new name, provided that the new name is described and
    // still free. A value that already has the new name wins.
    void Rename(const CStructure::Property& property, const CPropertyDescription::Replacement& to) {
        const CPropertyDescription* description = FindDescription(to.nameSpace, to.name);
        if (!description) return BSE::ReportError(property.node, XMP_W_SREP_RM);

        // The source is asked first, as the property with the new name may come later in the loop.
        // The target is asked as well, because two deprecated properties may have the same
        // replacement.
        const CNode* present = m_source.GetProperty(to.nameSpace, to.name);
        if (!present) present = m_target->GetProperty(to.nameSpace, to.name);
        // Dropping a repetition loses nothing and is a remark; dropping a different value is a
        // warning.
        if (present)
            return BSE::ReportError(property.node,
                                    SaysTheSame(*property.node, *present) ? XMP_I_SREP_RM : XMP_W_SREP_RM);

        if (Store(property, to.nameSpace, to.name, description->type.get()))
            BSE::ReportError(property.node, XMP_I_SREP_MVPROP,
                             {{"prefix", m_target->GetPrefix(to.nameSpace)}, {"name", to.name}});
    }

    bool Store(const CStructure::Property& property, std::string_view ns, std::string_view name,
               const CType* type) {
        CNodePtr value = Fit(*property.node, type);
        if (!value) {
            BSE::ReportError(property.node, XMP_W_SREP_RM);
            return false;
        }
        m_target->SetProperty(ns, name, std::move(value));
        const CSchemaDescription* schema = m_schemas.GetSchema(ns);
        // The old prefix is looked up by the namespace that the property had in the source, which
        // differs from the new one after a renaming.
        ChoosePrefix(m_source, property.ns, ns, schema ? schema->prefix : "");
        return true;
    }

    // The value as its type wants it; null when that can't be done. Without a type any value fits.
    CNodePtr Fit(CNode& node, const CType* type) {
        if (!type) return Copy(node, *m_target);
        // Choices and references have to be resolved first, or the casts below would not see the
        // array or structure type behind them.
        type = m_schemas.Resolve(type);
        auto* array = dynamic_cast<CArray*>(&node);
        // Arrays are settled before anything else: a single value is wrapped where an array is
        // wanted, but an array where a single value is wanted is refused, even with one entry.
        if (const auto* arrayType = dynamic_cast<const CArrayType*>(type))
            return array ? FitArray(*array, *arrayType) : Wrap(node, *arrayType);
        if (array) return nullptr;
        if (auto* literal = dynamic_cast<CLiteral*>(&node)) return FitLiteral(*literal, *type);
        const auto* structureType = dynamic_cast<const CStructTypeDescription*>(type);
        // Only a structure is left here. It fits no type but a structure type.
        return structureType ? FitStructure(static_cast<CStructure&>(node), *structureType) : nullptr;
    }

    CNodePtr FitLiteral(CLiteral& literal, const CType& type) {
        std::string value(*literal.GetValue());
        if (const auto* builtin = dynamic_cast<const CBuiltinTypeDescription*>(&type)) {
            auto proper = ToProperValue(builtin->GetKind(), value);
            // Null means that no proper form could be found for the text; the caller then drops
            // it.
            if (!proper) return nullptr;
            if (*proper != value && BSE::IsReportWanted(&literal, XMP_I_SREP_CHVAL))
                BSE::ReportError(&literal, XMP_I_SREP_CHVAL, {{"oldvalue", value}, {"newvalue", *proper}});
            value = std::move(*proper);
        } else if (!AllowsAnyText(type)) {
            return nullptr;
        }
        auto copy = m_target->NewLiteral(value, literal.GetLanguage());
        CopyQualifiers(literal, *copy);
        return copy;
    }

    CNodePtr FitArray(CArray& array, const CArrayType& type) {
        // A change of kind touches neither the items nor their order.
        if (array.GetKind() != type.GetKind())
            BSE::ReportError(&array, XMP_I_SREP_CHARR,
                             {{"oldarr", GetArrayKindName(array.GetKind())},
                              {"newarr", GetArrayKindName(type.GetKind())}});
        auto copy = m_target->NewArray(type.GetKind());
        if (type.IsLanguageAlternative()) {
            FitLanguages(array, type, *copy);
        } else {
            for (const CNodePtr& item : array.GetItems()) copy->Append(FitItem(*item, type));
        }
        return copy;
    }

    // The default comes first, and every text has a language.
    void FitLanguages(CArray& array, const CArrayType& type, CArray& copy) {
        CLiteral* standard = array.FindLanguage(kDefaultLanguage);
        // Copied ahead of the loop, which is what puts it first; the loop then skips it. It counts
        // as a change of order only if it stood elsewhere before.
        const CNode* first = standard ? copy.Append(FitItem(*standard, type)) : nullptr;
        if (first && standard != array.GetAt(0)) BSE::ReportError(&array, XMP_I_SREP_CHORD);

        for (const CNodePtr& item : array.GetItems()) {
            if (item.get() == standard) continue;
            CNodePtr fitted = FitItem(*item, type);
            auto* text = dynamic_cast<CLiteral*>(fitted.get());
            if (text && text->GetLanguage().empty()) {
                // A text without a language can become the default only if there is none yet and
                // it is the first item. Take "Hi", a German "Hallo", "Hi" and "Ho", where only the
                // second has a language: the first becomes the default, the third goes as a
                // repetition and the fourth with a warning.
                if (standard || item != array.GetItems().front()) {
                    const bool isRepetition = first && first->GetValue() == text->GetValue();
                    BSE::ReportError(item.get(), isRepetition ? XMP_I_SREP_RM : XMP_W_SREP_RM);
                    continue;
                }
                SetDefaultLanguage(*text, *item);
                // Later texts are compared with this one. The pointer outlasts the move below,
                // which hands over the node without copying it.
                first = text;
            }
            copy.Append(std::move(fitted));
        }
    }

    CNodePtr FitItem(CNode& item, const CArrayType& type) {
        CNodePtr copy = Fit(item, type.GetItemType());
        if (!copy) BSE::ReportError(&item, XMP_W_SREP_RM);
        return copy;
    }

    CNodePtr Wrap(CNode& node, const CArrayType& type) {
        CNodePtr item = Fit(node, type.GetItemType());
        if (!item) return nullptr;
        auto* text = dynamic_cast<CLiteral*>(item.get());
        // Only a language alternative needs this; in other arrays a text may stay without a
        // language.
        if (text && text->GetLanguage().empty() && type.IsLanguageAlternative())
            SetDefaultLanguage(*text, node);
        auto array = m_target->NewArray(type.GetKind());
        array->Append(std::move(item));
        BSE::ReportError(&node, XMP_I_SREP_GENARR, {{"arrtype", GetArrayKindName(type.GetKind())}});
        return array;
    }

    static void SetDefaultLanguage(CLiteral& text, CNode& source) {
        text.SetLanguage(kDefaultLanguage);
        BSE::ReportError(&source, XMP_I_SREP_LANG);
    }

    CNodePtr FitStructure(CStructure& structure, const CStructTypeDescription& type) {
        auto copy = m_target->NewStructure();
        for (const CStructure::Property& field : structure.GetProperties()) {
            const CFieldDescription* description = type.fields.Find(field.name);
            // Unknown fields are treated like unknown properties: copied without a type or
            // removed.
            const bool isWanted = description || m_unknown == Unknown::Keep;
            CNodePtr value =
                isWanted ? Fit(*field.node, description ? description->type.get() : nullptr) : nullptr;
            if (!value) {
                BSE::ReportError(field.node, XMP_W_SREP_RM);
                continue;
            }
            // A field that the type doesn't know belongs to another vocabulary and stays there.
            std::string_view ns = field.ns;
            if (description && !type.fieldNamespace.empty() && ns != type.fieldNamespace) {
                ns = type.fieldNamespace;
                BSE::ReportError(&structure, XMP_I_SREP_CHNS, {{"oldns", field.ns}, {"newns", ns}});
            }
            copy->SetProperty(ns, field.name, std::move(value));
            ChoosePrefix(structure, field.ns, ns, description ? type.prefix : "");
        }
        // Comes after the loop, so a required field that was there but didn't fit counts as
        // missing too and may get an empty array.
        AddMissingArrays(*copy, type);
        return copy;
    }

    // Required lists that have no entries are often left out.
    void AddMissingArrays(CStructure& structure, const CStructTypeDescription& type) {
        for (const std::string& name : type.requiredFields) {
            if (structure.GetProperty(type.fieldNamespace, name)) continue;
            // The budget is shared by all structures of one repair. A name of 25 bytes costs 125,
            // so 800 such fields use it up. Missing fields that aren't arrays are charged as well.
            if (!m_missingFields.Take(100 + name.size())) return;
            // Followed without a check: AddField enters a name in both the list of required fields
            // and the fields themselves.
            const CFieldDescription& field = *type.fields.Find(name);
            const auto* array = dynamic_cast<const CArrayType*>(m_schemas.Resolve(field.type.get()));
            // The requirement is looked at again because a later AddField with the same name can
            // make the field optional while its name stays in the list.
            if (array && field.requirement != Requirement::Optional)
                structure.SetProperty(type.fieldNamespace, name, m_target->NewArray(array->GetKind()));
        }
    }

    // The first choice for a namespace is the prefix that everybody knows it by.
    void ChoosePrefix(CNode& reportTo, std::string_view sourceNs, std::string_view ns,
                      std::string_view preferred) {
        // The first prefix chosen for a namespace stays, and later calls neither change nor report
        // it. Without a preferred one, the source's prefix is taken over.
        if (!m_target->GetPrefix(ns).empty()) return;
        const std::string_view old = m_source.GetPrefix(sourceNs);
        m_target->SetPrefix(ns, preferred.empty() ? old : preferred);
        if (!preferred.empty() && preferred != old)
            BSE::ReportError(&reportTo, XMP_I_SREP_CHPREFIX,
                             {{"schema", ns}, {"oldprefix", old}, {"newprefix", preferred}});
    }

    CMeta& m_source;
    const CSchemaDescriptionPool& m_schemas;
    Unknown m_unknown;
    std::unique_ptr<CMeta> m_target;
    // A document may ask for thousands of fields, and have thousands of structures that lack them. In bytes.
    common::Budget m_missingFields{100'000};
};

} // namespace

std::unique_ptr<CMeta> Repair(CMeta& source, const CSchemaDescriptionPool& schemas, Unknown unknown) {
    return Repairer(source, schemas, unknown).Run();
}

} // namespace XMP
