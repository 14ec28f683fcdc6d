// Finds resources that are stored more than once, so that one of them can stand for all.
#pragma once

#include "pdf/core/traverser.h"
#include "pdf/core/values.h"

#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace PDF {

class CDocument;

// Looks at the resources of a document's pages, annotations and form, and at everything that these refer to.
// Knows objects by their numbers, so what it has found holds for the open document alone: Clear afterwards.
//
// Objects that others tell apart by their number never stand for each other, however equal they look: pages,
// annotations, structure elements and layers.
class CRedundantObjectOptimizer {
public:
    enum class Scope { Fonts, AllResources };

    // Two objects are equal when their digests are and a comparison of all they hold confirms it.
    void FindDuplicates(CDocument& document, Scope scope);
    void Clear();

    // The object that stands for this one, often the object itself.
    [[nodiscard]] CObjectPtr GetRepresentative(const CObjectPtr& object) const;
    // The same for a font, whose parts are replaced by what stands for them. Without that, a change to one of
    // two equal programs would reach the fonts of both.
    CObjectPtr UnifyFont(const CObjectPtr& font);
    // In depth. What fonts and XObjects call themselves doesn't count, nor do rounding errors.
    [[nodiscard]] bool CompareObjects(const CObjectPtr& a, const CObjectPtr& b);
    // From now on `b` stands for `a` and for all that `a` stood for. Nothing happens to an object that
    // another one stands for already.
    void UnionGroups(const CObjectPtr& a, const CObjectPtr& b);

private:
    using Record = CObjectDigestComputer::Record;
    class CDigestComputer;

    void SearchResources(const CObjectPtr& resources, const CMatrix& matrix = {}); // that of their content
    [[nodiscard]] bool IsNew(const CObjectPtr& object); // to the search, which has seen it afterwards
    void SearchFields(const CObjectPtr& fields);
    void SearchAnnotation(const CObjectPtr& annotation);
    void JoinEqualObjects(CFile& file);
    void Join(std::uint32_t a, std::uint32_t b);

    [[nodiscard]] std::uint32_t GetRepresentative(std::uint32_t number) const;
    void ReplaceEntries(const CObjectPtr& dictionary) const;
    [[nodiscard]] bool CanBeEqual(std::uint32_t a, std::uint32_t b) const;
    [[nodiscard]] bool Compare(const CObjectPtr& a, const CObjectPtr& b);
    [[nodiscard]] bool CompareReferences(const CObjectPtr& a, const CObjectPtr& b);
    [[nodiscard]] bool CompareArrays(const CObjectPtr& a, const CObjectPtr& b);
    [[nodiscard]] bool CompareDictionaries(const CObjectPtr& a, const CObjectPtr& b);

    Scope m_scope = Scope::AllResources;
    std::unordered_map<std::uint32_t, Record> m_records; // of the objects that have been digested
    std::unordered_set<std::uint32_t> m_seen;            // by the search
    // References that are equal if the comparison in progress ends well.
    std::set<std::pair<std::uint32_t, std::uint32_t>> m_assumedEqual;
    int m_depth = 0;
    std::uint64_t m_compared = 0; // objects and pages of data, by the comparison in progress
};

} // namespace PDF
