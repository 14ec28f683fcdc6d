// A short memory of values that nobody uses at the moment.
#pragma once

#include <cstddef>
#include <vector>

namespace PDF {

class CIndirectObject;

// Indirect objects let go of their value when their last user does. Walking a document asks for the same few
// objects over and over, so each file keeps the last ones released and drops the oldest in their place.
//
// Dropping a value releases the objects it refers to, which come here in turn: they wait in a list, not on
// the stack, so that a long chain of objects is no deep recursion.
class CRecentValues {
public:
    void Add(CIndirectObject& object);
    void Remove(CIndirectObject& object);

private:
    void Place(CIndirectObject& object);

    static constexpr std::size_t kCount = 512;
    std::vector<CIndirectObject*> m_ring;
    std::size_t m_next = 0;
    std::vector<CIndirectObject*> m_waiting;
    bool m_isBusy = false;
};

} // namespace PDF
