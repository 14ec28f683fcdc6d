// A short memory of values that nobody uses at the moment.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

namespace PDF {

class CIndirectObject;

// Indirect objects let go of their value when their last user does. Walking a document asks for the same few
// objects over and over, so each file keeps the last ones released and drops the oldest in their place.
//
// Dropping a value releases the objects it refers to, which come here in turn: they wait in a list, not on
// the stack, so that a long chain of objects is no deep recursion. Where there is no memory for the list, the
// value just stays with its object: destructors end here, and they must not throw.
class CRecentValues {
public:
    void Add(CIndirectObject& object);
    void Remove(CIndirectObject& object);

private:
    void Place(CIndirectObject& object);

    static constexpr std::size_t kCount = 512;
    std::array<CIndirectObject*, kCount> m_ring{};
    std::size_t m_next = 0;
    std::vector<CIndirectObject*> m_waiting;
    bool m_isBusy = false;
};

} // namespace PDF
