// Sets of things that hang together, found link by link.
#pragma once

#include <cstddef>
#include <cstdint>

#include "codecs/jbig2/host.h"

namespace jbig2 {

// The numbers from 0 on, each in a set of its own at first.
class JB2_Disjoint_Sets {
public:
    JB2_Disjoint_Sets(JB2_Memory& memory, std::size_t count);

    // False when both were in one set already.
    bool Join(std::uint32_t a, std::uint32_t b);
    // The set of each member. Sets are numbered from 0 by their lowest members.
    JB2_Vector<std::uint32_t> Number();

private:
    std::uint32_t Find(std::uint32_t member);

    JB2_Vector<std::uint32_t> m_parents; // a set's root is its lowest member
};

} // namespace jbig2
