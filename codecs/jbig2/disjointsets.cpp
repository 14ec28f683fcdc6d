/*
 * Union-find over the numbers from 0 to `count` - 1, in which the root of a set is its smallest
 * member: Join hangs the larger root under the smaller one, and Number relies on that.
 */
#include "codecs/jbig2/disjointsets.h"

#include <numeric>
#include <utility>

namespace jbig2 {

JB2_Disjoint_Sets::JB2_Disjoint_Sets(JB2_Memory& memory, std::size_t count) : m_parents(count, memory) {
    std::iota(m_parents.begin(), m_parents.end(), 0u);
}

bool JB2_Disjoint_Sets::Join(std::uint32_t a, std::uint32_t b) {
    a = Find(a);
    b = Find(b);
    if (a > b) std::swap(a, b);
    m_parents[b] = a;
    return a != b;
}

JB2_Vector<std::uint32_t> JB2_Disjoint_Sets::Number() {
    JB2_Vector<std::uint32_t> numbers(m_parents.size(), m_parents.get_allocator());
    std::uint32_t next = 0;
    for (std::uint32_t i = 0; i < numbers.size(); ++i) {
        const std::uint32_t root = Find(i);
        // The root is never larger than i, so its number is already set. With 0 and 2 joined out
        // of four members, the result is 0, 1, 0, 2.
        numbers[i] = root == i ? next++ : numbers[root];
    }
    return numbers;
}

std::uint32_t JB2_Disjoint_Sets::Find(std::uint32_t member) {
    while (m_parents[member] != member) member = m_parents[member] = m_parents[m_parents[member]];
    return member;
}

} // namespace jbig2
