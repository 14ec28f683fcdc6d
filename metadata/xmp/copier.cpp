/*
 * Rebuilds metadata node by node inside another tree. A whole tree and a single structure both
 * take each property through the node copy, which picks the kind and recurses. The target tree
 * creates all nodes, so the copy shares none with its source, and prefixes follow as properties
 * and qualifiers are set.
 */
#include "metadata/xmp/copier.h"

namespace XMP {
namespace {

void CopyProperties(const CStructure& source, CStructure& copy) {
    CMeta& target = copy.GetMeta();
    for (const CStructure::Property& property : source.GetProperties()) {
        copy.SetProperty(property.ns, property.name, Copy(*property.node, target));
        CopyPrefix(source.GetMeta(), property.ns, target);
    }
}

CNodePtr CopyLiteral(const CLiteral& source, CMeta& target) {
    auto copy = target.NewLiteral(*source.GetValue(), source.GetLanguage());
    CopyQualifiers(source, *copy);
    return copy;
}

CNodePtr CopyArray(const CArray& source, CMeta& target) {
    auto copy = target.NewArray(source.GetKind());
    for (const CNodePtr& item : source.GetItems()) copy->Append(Copy(*item, target));
    return copy;
}

} // namespace

std::unique_ptr<CMeta> Copy(const CMeta& source, BSE::IErrorContext* context) {
    auto copy = std::make_unique<CMeta>(context);
    copy->SetAboutUri(source.GetAboutUri());
    CopyProperties(source, *copy);
    return copy;
}

CNodePtr Copy(const CNode& source, CMeta& target) {
    if (const auto* literal = dynamic_cast<const CLiteral*>(&source)) return CopyLiteral(*literal, target);
    if (const auto* array = dynamic_cast<const CArray*>(&source)) return CopyArray(*array, target);
    auto copy = target.NewStructure();
    // What is neither literal nor array must be a structure here: a further kind of node needs its
    // own test above, or this cast goes wrong.
    CopyProperties(static_cast<const CStructure&>(source), *copy);
    return copy;
}

void CopyQualifiers(const CNode& source, CNode& copy) {
    const CStructure* qualifiers = source.GetQualifiers();
    if (!qualifiers) return;
    for (const CStructure::Property& qualifier : qualifiers->GetProperties()) {
        copy.SetQualifier(qualifier.ns, qualifier.name, Copy(*qualifier.node, copy.GetMeta()));
        CopyPrefix(source.GetMeta(), qualifier.ns, copy.GetMeta());
    }
}

void CopyPrefix(const CMeta& source, std::string_view ns, CMeta& target) {
    // The target's own prefix wins: if it writes the namespace as "a" and the source as "b", it
    // stays "a".
    if (target.GetPrefix(ns).empty()) target.SetPrefix(ns, source.GetPrefix(ns));
}

} // namespace XMP
