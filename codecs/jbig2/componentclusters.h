// Sorts the components of a group into sets, each of which becomes a class.
#pragma once

#include <cstdint>
#include <numeric>
#include <span>
#include <utility>

#include "codecs/jbig2/componentgroup.h"

namespace jbig2 {

// Disjoint sets of the numbers from 0 on.
class JB2_Disjoint_Sets {
public:
    JB2_Disjoint_Sets(JB2_Memory& memory, std::size_t count) : m_parents(count, memory) {
        std::iota(m_parents.begin(), m_parents.end(), 0u);
    }

    std::uint32_t Find(std::uint32_t member) {
        while (m_parents[member] != member) member = m_parents[member] = m_parents[m_parents[member]];
        return member;
    }

    // False when both were in one set already.
    bool Join(std::uint32_t a, std::uint32_t b) {
        a = Find(a), b = Find(b);
        if (a > b) std::swap(a, b);
        m_parents[b] = a;
        return a != b;
    }

    // The sets in the order of their lowest members, as numbers from 0 on: one for each member.
    JB2_Vector<std::uint32_t> Number();

private:
    JB2_Vector<std::uint32_t> m_parents; // a set's root is its lowest member
};

// Lossless coding: whatever hangs together through pairs. Every difference will be coded.
JB2_Vector<std::uint32_t> JB2_Linked_Sets(JB2_Memory& memory, std::size_t componentCount,
                                          std::span<const JB2_Scored_Pair> pairs);

// Lossy coding: only components that may stand for each other. A lower factor matches more strictly.
JB2_Vector<std::uint32_t> JB2_Lossy_Clusters(JB2_Memory& memory, std::span<const JB2_Component> components,
                                             std::span<const JB2_Scored_Pair> pairs, double factor);

} // namespace jbig2
