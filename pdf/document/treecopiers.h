// Copiers for the parts of a document whose objects point at each other: outlines, article threads, the
// structure tree. They share what has been copied with every other copier between the same files.
#pragma once

#include "pdf/core/traverser.h"

namespace PDF {

// Outlines (ISO 32000-1, 12.3.3). The tree is what First and Next say; Parent, Prev and Last are made anew,
// so wrong ones don't survive. Each item is written once its neighbours are known.
//
// Only the items' links are treated so: all other entries go through DictEntry.
class CTreeCopier : public CObjectCopier {
public:
    using CObjectCopier::CObjectCopier;
    [[nodiscard]] CObjectPtr CopyTree(const CObjectPtr& root);

private:
    [[nodiscard]] CObjectLock CopyNode(const CObjectPtr& source);
};

// Article threads (ISO 32000-1, 12.4.3) with their rings of beads, linked anew by what N says. Beads on pages
// that haven't been mapped lose their page.
class CListCopier : public CObjectCopier {
public:
    using CObjectCopier::CObjectCopier;
    [[nodiscard]] CObjectPtr CopyThread(const CObjectPtr& thread);
    // The ring that the bead belongs to; returns the copy of this bead.
    CObjectPtr CopyBeads(const CObjectPtr& bead);
};

// The structure tree (ISO 32000-1, 14.7): elements are written in the order of the tree, before anything else
// that they refer to.
class CStructTreeCopier : public CObjectCopier {
public:
    using CObjectCopier::CObjectCopier;

protected:
    CObjectPtr Dictionary(const CObjectPtr& dictionary) override;
};

} // namespace PDF
