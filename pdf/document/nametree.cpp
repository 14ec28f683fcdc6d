/*
 * Reading walks a tree with a stack instead of recursion, and lookup, listing and copying differ
 * only in the visitor that they pass to that walk. Writing starts from a sorted map: it fills
 * leaves from left to right, then groups each finished level under new nodes until one is left,
 * the root. Every node is stored as soon as its entries are complete, so its Limits must be added
 * before that.
 */
#include "pdf/document/nametree.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace PDF {
namespace {

constexpr std::size_t kMostEntries = 64; // of a leaf, and kids of a node

// Both keys point into the map of the tree being stored, which must not change until the root is
// written.
struct Node {
    CIndirectPtr object;
    const CString* first;
    const CString* last;
};

// The root alone has no Limits.
void StoreNode(const Node& node, bool isRoot) {
    if (!isRoot) {
        const CObjectPtr limits = Make<CArrayObject>();
        limits.Add(Make<CStringObject>(*node.first));
        limits.Add(Make<CStringObject>(*node.last));
        node.object.AddEntry("Limits", limits);
    }
    node.object->Store();
}

// Limits that are missing or don't have two elements exclude nothing, so such a node is searched
// anyway.
bool IsOutside(const CObjectPtr& limits, const CString& key) {
    return limits.GetSize() == 2 && (key < limits[0].GetString() || limits[1].GetString() < key);
}

} // namespace

// Nodes are visited once: a damaged tree may lead back to itself.
template <typename Visitor>
void CNameTree::Visit(Visitor visitor) const {
    std::vector<CObjectPtr> waiting{m_root};
    std::unordered_set<std::uint32_t> seen;
    while (!waiting.empty()) {
        const CObjectPtr node = std::move(waiting.back());
        waiting.pop_back();
        if (node.IsIndirect() && !seen.insert(node.GetObjNumber()).second) continue;
        if (!visitor(node) || node["Names"].IsArray()) continue;
        const CObjectPtr kids = node["Kids"];
        // Pushed from last to first, so that the first kid is popped first and the keys come in
        // order.
        for (int i = kids.GetSize(); i-- > 0;) waiting.push_back(kids[i]);
    }
}

CObjectPtr CNameTree::Lookup(const CString& key) const {
    CObjectPtr value;
    Visit([&](const CObjectPtr& node) {
        // Once the value is found every waiting node is turned down, which merely empties the
        // stack.
        if (value || IsOutside(node["Limits"], key)) return false;
        const CObjectPtr names = node["Names"];
        for (int i = 0; i + 1 < names.GetSize() && !value; i += 2)
            if (names[i].GetString() == key) value = names[i + 1];
        return true;
    });
    return value;
}

std::vector<CObjectPtr> CNameTree::GetValues() const {
    std::vector<CObjectPtr> values;
    Visit([&](const CObjectPtr& node) {
        const CObjectPtr names = node["Names"];
        for (int i = 0; i + 1 < names.GetSize(); i += 2) values.push_back(names[i + 1]);
        return true;
    });
    return values;
}

void CNameTree::CopyTo(COutputNameTree& tree) const {
    Visit([&](const CObjectPtr& node) {
        const CObjectPtr names = node["Names"];
        // Keys and values alternate; a last key without a value is passed over. The first of
        // several equal keys wins.
        for (int i = 0; i + 1 < names.GetSize(); i += 2)
            if (!tree.Lookup(names[i].GetString())) tree.SetAt(names[i].GetString(), names[i + 1]);
        return true;
    });
}

CObjectPtr COutputNameTree::Lookup(const CString& key) const {
    const auto found = m_entries.find(key);
    return found != m_entries.end() ? found->second : CObjectPtr();
}

CObjectPtr COutputNameTree::Store(CFile& file) const {
    if (m_entries.empty()) return {};
    std::vector<Node> level;
    for (auto entry = m_entries.begin(); entry != m_entries.end();) {
        Node leaf{file.NewObject(), &entry->first, nullptr};
        const CObjectPtr names = Make<CArrayObject>();
        for (std::size_t i = 0; i < kMostEntries && entry != m_entries.end(); ++i, ++entry) {
            names.Add(Make<CStringObject>(entry->first));
            names.Add(entry->second);
            leaf.last = &entry->first;
        }
        leaf.object.AddEntry("Names", names);
        StoreNode(leaf, m_entries.size() <= kMostEntries);
        level.push_back(leaf);
    }
    // With 5000 entries there are 79 leaves, then 2 nodes, then the root. Only a level that fits
    // under one node, here the 2, gets a parent without Limits.
    while (level.size() > 1) {
        std::vector<Node> above;
        for (std::size_t i = 0; i < level.size(); i += kMostEntries) {
            const std::size_t end = std::min(i + kMostEntries, level.size());
            const CObjectPtr kids = Make<CArrayObject>();
            for (std::size_t k = i; k < end; ++k) kids.Add(level[k].object);
            above.push_back({file.NewObject(), level[i].first, level[end - 1].last});
            above.back().object.AddEntry("Kids", kids);
            StoreNode(above.back(), level.size() <= kMostEntries);
        }
        level = std::move(above);
    }
    return level.front().object;
}

} // namespace PDF
