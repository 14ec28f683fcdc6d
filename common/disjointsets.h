// Sets of things that hang together, found link by link.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <numeric>
#include <utility>
#include <vector>

namespace common {

// The numbers from 0 on, each in a set of its own at first.
template <typename Allocator = std::allocator<std::uint32_t>>
class CDisjointSets {
public:
    using CNumbers = std::vector<std::uint32_t, Allocator>;

    explicit CDisjointSets(std::size_t count, const Allocator& allocator = {}) : m_parents(count, allocator) {
        std::iota(m_parents.begin(), m_parents.end(), std::uint32_t{0});
    }

    // False when both were in one set already.
    bool Join(std::uint32_t a, std::uint32_t b) {
        a = Find(a);
        b = Find(b);
        if (a > b) std::swap(a, b);
        m_parents[b] = a;
        return a != b;
    }

    // The set of each member. Sets are numbered from 0 by their lowest members.
    [[nodiscard]] CNumbers Number() {
        CNumbers numbers(m_parents.size(), m_parents.get_allocator());
        std::uint32_t next = 0;
        for (std::uint32_t i = 0; i < numbers.size(); ++i) {
            const std::uint32_t root = Find(i);
            numbers[i] = root == i ? next++ : numbers[root];
        }
        return numbers;
    }

private:
    std::uint32_t Find(std::uint32_t member) {
        while (m_parents[member] != member) member = m_parents[member] = m_parents[m_parents[member]];
        return member;
    }

    CNumbers m_parents; // a set's root is its lowest member
};

} // namespace common
