// The tree of pages (ISO 32000-1, 7.7.3).
#pragma once

#include "pdf/core/file.h"

#include <cstdint>
#include <vector>

namespace PDF {

// Finds the pages of a document, and appends pages to a new one. Pages are numbered from 1.
//
// Existing trees are walked once, whatever their Count entries say. Damage ends there: a branch that is
// reached a second time is left out, and a node gets the Parent that it was reached from, since pages inherit
// through it. Each node also gets what it inherits, so that no page has far to look, however deep the tree.
// That changes the document in memory only.
//
// New trees have at most 20 kids a node and all pages at one depth. Nodes are written as soon as they are
// full.
class CBTree {
public:
    static constexpr int kMostKids = 20;

    // Pages of a new document follow what its version asks of them.
    explicit CBTree(CFile& file, const CVersion* version = nullptr) : m_file(file), m_version(version) {}

    [[nodiscard]] int GetPageCount();
    // Empty when there is no such page.
    [[nodiscard]] CObjectPtr GetPage(int number);
    // No page was found, though the tree names some or is missing.
    [[nodiscard]] bool HasLostAllPages();
    // The tree names pages that aren't there.
    [[nodiscard]] bool HasLostPages();
    // The object numbers of the nodes above the pages.
    [[nodiscard]] const std::vector<std::uint32_t>& GetNodes();

    // Begins a new tree; its root goes into the catalog.
    CObjectPtr CreateRoot();
    // The object that stands for `source` in this file. It is locked until it is added: fill it in between.
    [[nodiscard]] CIndirectPtr CreatePage(const CObjectPtr& source);
    // Appends and writes the page. Without a size or resources it gets US Letter and no resources.
    bool AddPage(const CIndirectPtr& page);
    // Writes the nodes that could still have grown. No page can be added afterwards.
    bool Store();

private:
    // One node of each height is open: the last one. The first has the pages.
    struct Level {
        CObjectLock node; // writing a page would take its parent along
        int pages = 0;
    };

    void Walk();
    void ShareResources(const CObjectPtr& node);
    void FindLostPages();
    [[nodiscard]] CObjectLock CreateNode(const CObjectPtr& parent);
    void CreateLevelAbove();
    void MakeRoom();
    bool StoreNode(std::size_t height);

    CFile& m_file;
    const CVersion* m_version;
    bool m_isWalked = false;
    bool m_hasLostPages = false;
    bool m_hasDeadEnds = false;         // nodes met before or without kids, or pages that are only counted
    std::vector<std::uint32_t> m_pages; // object numbers, from page 1 on
    std::vector<std::uint32_t> m_nodes;
    std::vector<Level> m_levels;
    CObjectLock m_newPage;
};

} // namespace PDF
