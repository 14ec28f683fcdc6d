// Which components of one height look alike, and from which of them each is best coded.
#pragma once

#include <cstdint>
#include <span>

#include "codecs/jbig2/component.h"
#include "codecs/jbig2/componentmatch.h"

namespace jbig2 {

// Two components of a group, by their indices, that were compared and didn't just fail.
struct JB2_Scored_Pair {
    std::uint32_t first;
    std::uint32_t second; // the larger index
    std::uint32_t score;

    // The most alike first, then in the order of the components.
    bool operator<(const JB2_Scored_Pair& other) const {
        const auto key = [](const JB2_Scored_Pair& pair) {
            return std::uint64_t{pair.score} << 32 | pair.first;
        };
        return key(*this) != key(other) ? key(*this) < key(other) : second < other.second;
    }
};

// Components that look alike, as a tree: each is close to its parent, the root has the most neighbours.
struct JB2_Component_Class {
    struct Entry {
        JB2_Component* component;
        JB2_Component* parent; // the root's is the root
        std::uint32_t degree;  // tree edges at the component
        std::uint32_t score;   // against the parent
    };

    explicit JB2_Component_Class(JB2_Memory& memory) : tree(memory) {}

    JB2_Component& Root() const { return *tree.front().component; }

    JB2_Vector<Entry> tree; // parents before their children
    // Lossy coding only: the root of a class of the group before, whose symbol serves this class too.
    JB2_Component* prototype = nullptr;
    std::int32_t shift = 0;      // the rows by which the prototype lies lower than this class's components
    std::uint32_t adoptions = 0; // classes of the next group that have this class's root as prototype
};

// Components of one height in the order of their widths. They must outlive the group.
class JB2_Component_Group {
public:
    // Classifies them. The quality, 0 to 10, matters for lossy coding only.
    JB2_Component_Group(JB2_Memory& memory, std::span<JB2_Component> components, bool lossless,
                        std::uint32_t quality);

    // Lets classes that look like one of the previous group share its symbol.
    void Match_Previous(JB2_Component_Group& previous);

    std::span<JB2_Component_Class> Classes() { return m_classes; }
    std::uint32_t Height() const { return m_components.front().height; }

private:
    JB2_Vector<JB2_Scored_Pair> Score_Pairs(bool strict) const;
    // `classNumbers` holds the class of each component, counted from 0.
    void Make_Trees(JB2_Vector<JB2_Scored_Pair>& pairs, const JB2_Vector<std::uint32_t>& classNumbers);

    JB2_Memory& m_memory;
    std::span<JB2_Component> m_components;
    double m_factor;
    JB2_Vector<JB2_Component_Class> m_classes;
};

} // namespace jbig2
