#include "pdf/document/treecopiers.h"

#include "pdf/core/file.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace PDF {
namespace {

// Links are complete now.
void Finish(const CObjectPtr& object) {
    object->Unlock();
    object->Store(true);
}

} // namespace

// Walks with a list of its own: outlines may be as deep as they are long.
CObjectPtr CTreeCopier::CopyTree(const CObjectPtr& root) {
    if (!root.IsDictionary()) return {};
    struct Level {
        CObjectPtr parent;
        CObjectPtr last; // the kid copied last, and what follows it in the source
        CObjectPtr next;
    };
    const CObjectPtr tree = CopyNode(root);
    std::vector<Level> levels;
    levels.push_back({tree, {}, root["First"]});
    std::unordered_set<std::uint32_t> seen{root.GetObjNumber()}; // a damaged chain may lead back into itself
    while (!levels.empty()) {
        Level& level = levels.back();
        const CObjectPtr source = level.next;
        if (!source.IsDictionary() || !source.IsIndirect() || !seen.insert(source.GetObjNumber()).second) {
            if (level.last) {
                level.parent->AddEntry("Last", level.last);
                Finish(level.last);
            }
            levels.pop_back();
            continue;
        }
        const CObjectPtr item = CopyNode(source);
        if (!item) {
            level.next.Reset();
            continue;
        }
        item->AddEntry("Parent", level.parent);
        if (level.last) {
            item->AddEntry("Prev", level.last);
            level.last->AddEntry("Next", item);
            Finish(level.last);
        } else {
            level.parent->AddEntry("First", item);
        }
        level.last = item;
        level.next = source["Next"];
        levels.push_back({item, {}, source["First"]});
    }
    Finish(tree);
    return tree;
}

// Locked: references to it must not write it before its time.
CObjectPtr CTreeCopier::CopyNode(const CObjectPtr& source) {
    const CObjectPtr target = source.IsIndirect()
                                  ? GetTarget().MapObject(source->GetFile(), source.GetObjNumber()).object
                                  : GetTarget().GetObject(0);
    if (!target) return target;
    target->Lock();
    const CObjectPtr copy = Make<CDictionaryObject>();
    constexpr std::string_view links[] = {"First", "Last", "Next", "Prev", "Parent"};
    for (int p = source->GetBegin(); p != source->GetEnd(); p = source->GetNext(p)) {
        const std::string_view key = source->GetKey(p);
        if (std::ranges::find(links, key) == std::end(links))
            copy->AddEntry(key, DictEntry(source, key, source->GetValue(p)));
    }
    target->SetValueObject(copy);
    return target;
}

CObjectPtr CListCopier::CopyThread(const CObjectPtr& thread) {
    CopyBeads(thread["F"]);
    return Copy(thread);
}

// All beads have their counterparts before the first one is copied: a thread that a bead refers to finds its
// own first bead there.
CObjectPtr CListCopier::CopyBeads(const CObjectPtr& bead) {
    struct Bead {
        CObjectPtr source;
        CObjectPtr target;
    };
    std::vector<Bead> ring;
    std::unordered_set<std::uint32_t> seen;
    for (CObjectPtr next = bead; next.IsIndirect() && next.IsDictionary(); next = next["N"]) {
        if (!seen.insert(next.GetObjNumber()).second) break;
        const auto [target, isNew] = GetTarget().MapObject(next->GetFile(), next.GetObjNumber());
        if (!target || (ring.empty() && !isNew)) return target;
        target->Lock();
        ring.push_back({next, target});
    }
    const std::size_t count = ring.size();
    for (std::size_t i = 0; i < count; ++i) {
        const auto& [source, target] = ring[i];
        const CObjectPtr copy = Make<CDictionaryObject>();
        for (int p = source->GetBegin(); p != source->GetEnd(); p = source->GetNext(p)) {
            const std::string_view key = source->GetKey(p);
            const CObjectPtr value = source->GetValue(p);
            if (key == "P")
                copy->AddEntry(key, GetTarget().FindMappedObject(value->GetFile(), value.GetObjNumber()));
            else if (key != "N" && key != "V")
                copy->AddEntry(key, DictEntry(source, key, value));
        }
        copy->AddEntry("N", ring[(i + 1) % count].target);
        copy->AddEntry("V", ring[(i + count - 1) % count].target);
        target->SetValueObject(copy);
    }
    for (const Bead& entry : ring) Finish(entry.target);
    return ring.empty() ? CObjectPtr() : ring.front().target;
}

// Elements have a structure type in S; the root's kids come first too.
CObjectPtr CStructTreeCopier::Dictionary(const CObjectPtr& dictionary) {
    const bool isNode = dictionary["S"].IsName() || dictionary["Type"].IsName("StructTreeRoot");
    const CObjectPtr kids = isNode ? dictionary["K"] : CObjectPtr();
    if (!kids) return CObjectCopier::Dictionary(dictionary);
    const CObjectPtr copy = Make<CDictionaryObject>();
    copy->AddEntry("K", DictEntry(dictionary, "K", kids));
    for (int p = dictionary->GetBegin(); p != dictionary->GetEnd(); p = dictionary->GetNext(p))
        if (const std::string_view key = dictionary->GetKey(p); key != "K")
            copy->AddEntry(key, DictEntry(dictionary, key, dictionary->GetValue(p)));
    return copy;
}

} // namespace PDF
