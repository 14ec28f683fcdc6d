// Name trees (ISO 32000-1, 7.9.6): objects found by byte strings.
#pragma once

#include "pdf/core/file.h"

#include <map>
#include <vector>

namespace PDF {

class COutputNameTree;

// Reads a tree that stands in a file.
class CNameTree {
public:
    explicit CNameTree(CObjectPtr root) : m_root(std::move(root)) {}
    // Empty when the tree doesn't have the key.
    [[nodiscard]] CObjectPtr Lookup(const CString& key) const;
    [[nodiscard]] std::vector<CObjectPtr> GetValues() const;
    // Adds the entries whose keys the other tree doesn't have.
    void CopyTo(COutputNameTree& tree) const;

private:
    // Calls the visitor for each node in the order of the keys. It tells whether to go on below the node.
    template <typename Visitor>
    void Visit(Visitor visitor) const;

    CObjectPtr m_root;
};

// Collects entries and writes them as a balanced tree: up to 64 entries a leaf and 64 kids a node, all leaves
// at one depth.
class COutputNameTree {
public:
    void SetAt(const CString& key, const CObjectPtr& value) { m_entries.insert_or_assign(key, value); }
    [[nodiscard]] CObjectPtr Lookup(const CString& key) const;
    [[nodiscard]] bool IsEmpty() const { return m_entries.empty(); }
    void Clear() { m_entries.clear(); }

    // The root, written with all that is below it; empty without entries. The entries stay.
    [[nodiscard]] CObjectPtr Store(CFile& file) const;

private:
    std::map<CString, CObjectPtr> m_entries; // strings order by their bytes, as name trees do
};

} // namespace PDF
