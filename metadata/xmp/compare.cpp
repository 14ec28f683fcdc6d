/*
 * Walks two XMP trees in step and notes whether they differ, reporting each difference if asked
 * to. Compare looks at kinds and qualifiers first, then passes literals, arrays, structures or
 * whole metadata to the method for them, and those for containers and qualifiers call Compare
 * again for each pair they match. Every difference ends in Differ. The walk goes on after one, so
 * that a single run finds the others too.
 */
#include "metadata/xmp/compare.h"

#include "base/errorcodes.h"

#include <algorithm>

namespace XMP {

namespace {

// CMeta has to be tested before CStructure, which it derives from, or it would be called a
// structure. Arrays are named by their kind, so two arrays of different kinds count as different
// types.
std::string_view GetKindName(const CNode& node) {
    if (auto* array = dynamic_cast<const CArray*>(&node)) return GetArrayKindName(array->GetKind());
    if (dynamic_cast<const CMeta*>(&node)) return "meta";
    return dynamic_cast<const CStructure*>(&node) ? "structure" : "literal";
}

std::string_view FirstOf(std::string_view text, std::string_view otherwise) {
    return text.empty() ? otherwise : text;
}

class CCompare {
public:
    explicit CCompare(bool reports) : m_reports(reports) {}

    void Compare(const CNode& left, const CNode& right);
    [[nodiscard]] bool AreEqual() const { return m_areEqual; }

private:
    void CompareLiterals(const CLiteral& left, const CLiteral& right);
    void CompareArrays(const CArray& left, const CArray& right);
    void CompareStructures(const CStructure& left, const CStructure& right);
    void CompareMeta(const CMeta& left, const CMeta& right);
    void CompareFields(const CStructure& left, const CStructure& right, std::uint32_t missingCode);
    void CompareQualifiers(const CNode& left, const CNode& right);
    void Differ(const CNode& node, std::uint32_t code, BSE::ErrorTexts texts);

    bool m_reports;
    // Cleared by Differ and never set again, so each comparison needs a new CCompare.
    bool m_areEqual = true;
};

void CCompare::Compare(const CNode& left, const CNode& right) {
    const std::string_view kinds[] = {GetKindName(left), GetKindName(right)};
    // No return here: two arrays of different kinds still have their items compared, and a meta
    // beside a plain structure still has its fields compared, as both casts to CStructure succeed.
    if (kinds[0] != kinds[1]) Differ(left, XMP_W_COMP_TYPE, {{"type1", kinds[0]}, {"type2", kinds[1]}});
    // Two metas leave before qualifiers are looked at, and before the cast to CStructure below,
    // which would fit them as well.
    if (auto* a = dynamic_cast<const CMeta*>(&left), *b = dynamic_cast<const CMeta*>(&right); a && b) {
        CompareMeta(*a, *b);
        return;
    }
    CompareQualifiers(left, right);
    if (auto* a = dynamic_cast<const CLiteral*>(&left), *b = dynamic_cast<const CLiteral*>(&right); a && b)
        CompareLiterals(*a, *b);
    if (auto* a = dynamic_cast<const CArray*>(&left), *b = dynamic_cast<const CArray*>(&right); a && b)
        CompareArrays(*a, *b);
    if (auto* a = dynamic_cast<const CStructure*>(&left), *b = dynamic_cast<const CStructure*>(&right);
        a && b)
        CompareStructures(*a, *b);
}

void CCompare::CompareLiterals(const CLiteral& left, const CLiteral& right) {
    if (left.GetValue() != right.GetValue())
        Differ(left, XMP_W_COMP_LITCONT, {{"content1", *left.GetValue()}, {"content2", *right.GetValue()}});
    // Checked apart from the value, so one pair of literals can yield two differences.
    if (left.GetLanguage() != right.GetLanguage())
        Differ(left, XMP_W_COMP_LITLANG,
               {{"language1", left.GetLanguage()}, {"language2", right.GetLanguage()}});
}

void CCompare::CompareArrays(const CArray& left, const CArray& right) {
    const std::size_t counts[] = {left.GetCount(), right.GetCount()};
    if (counts[0] != counts[1])
        Differ(left, XMP_W_COMP_ARRSIZE,
               {{"size1", std::to_string(counts[0])}, {"size2", std::to_string(counts[1])}});
    // Items are matched by position alone. With 3 items against 5, the sizes are reported and the
    // first 3 pairs compared; the other 2 show up only in the size. One item inserted at the front
    // therefore shifts all pairs behind it.
    for (std::size_t i = 0; i < std::min(counts[0], counts[1]); ++i) Compare(*left.GetAt(i), *right.GetAt(i));
}

void CCompare::CompareStructures(const CStructure& left, const CStructure& right) {
    const std::string_view namespaces[] = {left.GetFieldNamespace(), right.GetFieldNamespace()};
    // An empty namespace on either side is no difference here; the fields are then looked up by
    // their own namespaces.
    if (!namespaces[0].empty() && !namespaces[1].empty() && namespaces[0] != namespaces[1])
        Differ(left, XMP_W_COMP_FIELDNS, {{"ns1", namespaces[0]}, {"ns2", namespaces[1]}});
    CompareFields(left, right, XMP_W_COMP_FIELD);
}

void CCompare::CompareMeta(const CMeta& left, const CMeta& right) {
    if (left.GetAboutUri() != right.GetAboutUri())
        Differ(left, XMP_W_COMP_METAURI, {{"uri1", left.GetAboutUri()}, {"uri2", right.GetAboutUri()}});
    CompareFields(left, right, XMP_W_COMP_PROPERTY);
}

// The code for missing fields also tells who calls: with the one for properties, as CompareMeta
// passes it, names are always matched together with their own namespaces.
void CCompare::CompareFields(const CStructure& left, const CStructure& right, std::uint32_t missingCode) {
    // Structures that keep to one namespace each are matched by local names.
    const bool isCommon = !left.GetFieldNamespace().empty() && !right.GetFieldNamespace().empty() &&
                          missingCode == XMP_W_COMP_FIELD;
    // If the left structure keeps to namespace A and the right one to B, the left field A:width is
    // looked up on the right as B:width. The differing namespaces were already reported once by
    // CompareStructures.
    const auto find = [&](const CStructure& in, const CStructure::Property& field) {
        return in.GetProperty(isCommon ? in.GetFieldNamespace() : field.ns, field.name);
    };
    const auto prefixIn = [&](const CStructure& in, const CStructure::Property& field) {
        return in.GetMeta().GetPrefix(isCommon ? in.GetFieldNamespace() : field.ns);
    };
    // The error goes to the structure that lacks the field, and the number says which side that
    // is, "1" for left and "2" for right. That side may have no prefix for the namespace, in which
    // case the prefix comes from the other.
    const auto reportMissing = [&](const CStructure& in, const CStructure& from, std::string_view number,
                                   const CStructure::Property& field) {
        const std::string_view prefix = FirstOf(prefixIn(in, field), prefixIn(from, field));
        Differ(in, missingCode, {{"prefix", prefix}, {"name", field.name}, {"lr", number}});
    };
    for (const auto& field : left.GetProperties()) {
        const CNode* other = find(right, field);
        if (!other) {
            reportMissing(right, left, "2", field);
            continue;
        }
        // A different prefix alone makes the trees unequal, even when namespace, name and value
        // agree.
        const std::string_view prefixes[] = {prefixIn(left, field), prefixIn(right, field)};
        if (prefixes[0] != prefixes[1])
            Differ(*field.node, XMP_W_COMP_PREFIX, {{"prefix1", prefixes[0]}, {"prefix2", prefixes[1]}});
        Compare(*field.node, *other);
    }
    // Pairs were compared in the first loop, so this one only looks for fields that the left side
    // lacks. Comparing them again would report each difference twice.
    for (const auto& field : right.GetProperties())
        if (!find(left, field)) reportMissing(left, right, "1", field);
}

void CCompare::CompareQualifiers(const CNode& left, const CNode& right) {
    // Unlike a missing field, a missing qualifier is reported at the node that has it. The number
    // still names the side that lacks it.
    const auto reportMissing = [&](const CNode& has, std::string_view number, const CStructure::Property& q) {
        Differ(has, XMP_W_COMP_QUALIFIER,
               {{"prefix", has.GetMeta().GetPrefix(q.ns)}, {"name", q.name}, {"lr", number}});
    };
    if (left.GetQualifiers()) {
        for (const auto& qualifier : left.GetQualifiers()->GetProperties()) {
            // Matched by namespace and name, so their order doesn't matter. As Compare is called
            // for each pair, qualifiers of qualifiers are covered too.
            if (const CNode* other = right.GetQualifier(qualifier.ns, qualifier.name))
                Compare(*qualifier.node, *other);
            else
                reportMissing(left, "2", qualifier);
        }
    }
    if (right.GetQualifiers()) {
        for (const auto& qualifier : right.GetQualifiers()->GetProperties())
            if (!left.GetQualifier(qualifier.ns, qualifier.name)) reportMissing(right, "1", qualifier);
    }
}

void CCompare::Differ(const CNode& node, std::uint32_t code, BSE::ErrorTexts texts) {
    // Set before asking about reports, since AreEqual relies on it with reporting turned off.
    m_areEqual = false;
    // Reporting changes nothing in the tree.
    if (m_reports) BSE::ReportError(const_cast<CNode*>(&node), code, texts);
}

} // namespace

bool AreEqual(const CNode& left, const CNode& right) {
    CCompare compare(false);
    compare.Compare(left, right);
    return compare.AreEqual();
}

// True when nothing differs. Unlike AreEqual it takes nodes that may be changed, because errors
// are reported at them.
bool ReportDifferences(CNode& left, CNode& right) {
    CCompare compare(true);
    compare.Compare(left, right);
    return compare.AreEqual();
}

} // namespace XMP
