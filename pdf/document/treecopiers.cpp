/*
 * Copies linked PDF structures into another file: outlines, rings of beads and structure elements.
 * For the first two, source objects get their counterparts from the copy map, which are filled and
 * linked while a lock holds them back, and Finish then releases and writes them. The structure
 * tree needs no links of its own, only another order of entries.
 */
#include "pdf/document/treecopiers.h"

#include "pdf/core/file.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace PDF {
namespace {

// Links are complete now.
void Finish(CObjectLock& lock) {
    // The object is taken out first, so that it is still at hand once the lock is gone.
    const CIndirectPtr object = lock.GetObject();
    lock.Release();
    object->Store();
}

} // namespace

// Walks with a list of its own: outlines may be as deep as they are long.
CObjectPtr CTreeCopier::CopyTree(const CObjectPtr& root) {
    // The last level on the stack is the deepest one open, and an item's kids come before its next
    // sibling. Take a root R with the kids A and B, where A has the kid C: C is written when A's
    // level closes, A once B is known, B when R's level closes, and R at the end.
    if (!root.IsDictionary()) return {};
    struct Level {
        CObjectPtr parent;
        CObjectLock last; // the kid copied last, and what follows it in the source
        CObjectPtr next;
    };
    CObjectLock treeLock = CopyNode(root);
    const CObjectPtr tree = treeLock.GetObject();
    std::vector<Level> levels;
    levels.push_back({tree, {}, root["First"]});
    std::unordered_set<std::uint32_t> seen{root.GetObjNumber()}; // a damaged chain may lead back into itself
    while (!levels.empty()) {
        Level& level = levels.back();
        const CObjectPtr source = level.next;
        // A level ends at a missing, direct or repeated item. In a chain of objects 5, 6, 5 the
        // second 5 ends it, and the copy of 6 becomes Last. Where no kid was copied, the parent
        // gets neither First nor Last.
        if (!source.IsDictionary() || !source.IsIndirect() || !seen.insert(source.GetObjNumber()).second) {
            if (const CObjectPtr last = level.last.GetObject()) {
                level.parent.AddEntry("Last", last);
                Finish(level.last);
            }
            levels.pop_back();
            continue;
        }
        CObjectLock itemLock = CopyNode(source);
        const CObjectPtr item = itemLock.GetObject();
        if (!item) {
            // Without a target the rest of this chain is dropped. The next pass closes the level
            // with the kids it has so far.
            level.next.Reset();
            continue;
        }
        item.AddEntry("Parent", level.parent);
        if (const CObjectPtr last = level.last.GetObject()) {
            item.AddEntry("Prev", last);
            last.AddEntry("Next", item);
            // The previous item has all its links now: its own level was closed before this one
            // came up again.
            Finish(level.last);
        } else {
            level.parent.AddEntry("First", item);
        }
        level.last = std::move(itemLock);
        level.next = source["Next"];
        // This must stay the last step: the vector may move its levels as it grows, and `level`
        // would then refer to freed memory.
        levels.push_back({item, {}, source["First"]});
    }
    Finish(treeLock);
    return tree;
}

// References to it must not write it before its time.
CObjectLock CTreeCopier::CopyNode(const CObjectPtr& source) {
    // An indirect source gets the object that the copy map holds for it, so references from
    // elsewhere lead to this copy. A direct one can't be referred to and gets a new object.
    CObjectLock target(
        source.IsIndirect()
            ? GetTarget().GetCopyMap().MapObject(source.GetFile(), source.GetObjNumber()).object
            : GetTarget().NewObject());
    if (!target.GetObject()) return target;
    const CObjectPtr copy = Make<CDictionaryObject>();
    constexpr std::string_view links[] = {"First", "Last", "Next", "Prev", "Parent"};
    for (const auto& [key, value] : Entries(source))
        if (std::ranges::find(links, key) == std::end(links))
            copy.AddEntry(key, DictEntry(source, key, value));
    target.GetObject()->SetValueObject(copy);
    return target;
}

CObjectPtr CListCopier::CopyThread(const CObjectPtr& thread) {
    // The beads go first, so that Copy finds the first one mapped and already linked.
    CopyBeads(thread["F"]);
    return Copy(thread);
}

// All beads have their counterparts before the first one is copied: a thread that a bead refers to finds its
// own first bead there.
CObjectPtr CListCopier::CopyBeads(const CObjectPtr& bead) {
    struct Bead {
        CObjectPtr source;
        CObjectLock target;
    };
    std::vector<Bead> ring;
    std::unordered_set<std::uint32_t> seen;
    for (CObjectPtr next = bead; next.IsIndirect() && next.IsDictionary(); next = next["N"]) {
        if (!seen.insert(next.GetObjNumber()).second) break;
        const auto [target, isNew] = GetTarget().GetCopyMap().MapObject(next.GetFile(), next.GetObjNumber());
        // If the first bead was mapped before, its counterpart is returned as it is and the ring
        // isn't linked a second time.
        if (!target || (ring.empty() && !isNew)) return target;
        ring.push_back({next, CObjectLock(target)});
    }
    const std::size_t count = ring.size();
    for (std::size_t i = 0; i < count; ++i) {
        const auto& [source, target] = ring[i];
        const CObjectPtr copy = Make<CDictionaryObject>();
        for (const auto& [key, value] : Entries(source)) {
            // The page is only looked up, so that a bead doesn't bring a page into the target
            // file.
            if (key == "P")
                copy.AddEntry(
                    key, GetTarget().GetCopyMap().FindMappedObject(value.GetFile(), value.GetObjNumber()));
            else if (key != "N" && key != "V")
                copy.AddEntry(key, DictEntry(source, key, value));
        }
        // In a ring of three, N of bead 2 is (2 + 1) % 3 = 0 and V of bead 0 is (0 + 3 - 1) % 3 =
        // 2. Adding the count first keeps the unsigned index from falling below zero. A single
        // bead points at itself both ways.
        copy.AddEntry("N", ring[(i + 1) % count].target.GetObject());
        copy.AddEntry("V", ring[(i + count - 1) % count].target.GetObject());
        target.GetObject()->SetValueObject(copy);
    }
    const CObjectPtr first = ring.empty() ? CIndirectPtr() : ring.front().target.GetObject();
    // No bead is written before the whole ring is linked, as each one names two others.
    for (Bead& entry : ring) Finish(entry.target);
    return first;
}

// Elements have a structure type in S; the root's kids come first too.
CObjectPtr CStructTreeCopier::Dictionary(const CObjectPtr& dictionary) {
    // Other dictionaries with a name in S, such as actions, match too. Without K they are copied
    // the usual way, and with it only the order of their entries changes.
    const bool isNode = dictionary["S"].IsName() || dictionary["Type"].IsName("StructTreeRoot");
    const CObjectPtr kids = isNode ? dictionary["K"] : CObjectPtr();
    if (!kids) return CObjectCopier::Dictionary(dictionary);
    const CObjectPtr copy = Make<CDictionaryObject>();
    // Kids are copied while K is added, so it has to come before entries that may lead to other
    // objects.
    copy.AddEntry("K", DictEntry(dictionary, "K", kids));
    for (const auto& [key, value] : Entries(dictionary))
        if (key != "K") copy.AddEntry(key, DictEntry(dictionary, key, value));
    return copy;
}

} // namespace PDF
