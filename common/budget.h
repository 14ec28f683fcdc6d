// Bounds work that a file can ask for over and over: a few bytes may refer to the same large thing many
// times.
#pragma once

#include <cstdint>

namespace common {

// Shared by all that draw on it. Whoever finds it overdrawn gives up what it was at:
//
//     if (!budget.Take(text.size())) return Refuse();
class Budget {
public:
    explicit Budget(std::uint64_t amount) : m_rest(amount) {}

    // False when less is left; then nothing is left from now on.
    [[nodiscard]] bool Take(std::uint64_t amount) {
        m_isOverdrawn |= amount > m_rest;
        m_rest = m_isOverdrawn ? 0 : m_rest - amount;
        return !m_isOverdrawn;
    }
    [[nodiscard]] bool IsOverdrawn() const { return m_isOverdrawn; }
    [[nodiscard]] std::uint64_t GetRest() const { return m_rest; }

private:
    std::uint64_t m_rest;
    bool m_isOverdrawn = false;
};

} // namespace common
