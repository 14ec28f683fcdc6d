// Tables from one kind of number to another (codes to CIDs, CIDs to characters) in which runs are common.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace PDF {

// The key first + n stands for value + n.
struct CCodeRange {
    std::uint32_t first = 0;
    std::uint32_t last = 0;
    std::uint32_t value = 0;

    [[nodiscard]] std::uint32_t GetValue(std::uint32_t key) const { return value + (key - first); }
    bool operator==(const CCodeRange&) const = default;
};

// Filled first, then sorted by one of the two ways below, then asked. Ranges that are added in order need
// neither.
class CCodeRangeArray {
public:
    // A range that goes on from the last one makes it longer.
    void AddRange(std::uint32_t first, std::uint32_t last, std::uint32_t value);
    // Sorts the ranges; where several have a key, the one that was added last keeps it.
    void Sort();
    // Gives one key of a sorted array another value. Quick for keys in ascending order.
    void Set(std::uint32_t key, std::uint32_t value);

    [[nodiscard]] std::optional<std::uint32_t> Lookup(std::uint32_t key) const;
    // The lowest key that has the value.
    [[nodiscard]] std::optional<std::uint32_t> FindKey(std::uint32_t value) const;

    [[nodiscard]] auto begin() const { return m_ranges.begin(); }
    [[nodiscard]] auto end() const { return m_ranges.end(); }
    [[nodiscard]] std::size_t size() const { return m_ranges.size(); }
    [[nodiscard]] bool empty() const { return m_ranges.empty(); }
    // For rules of their own about ranges that overlap.
    [[nodiscard]] std::vector<CCodeRange>& GetRanges() { return m_ranges; }

private:
    std::vector<CCodeRange> m_ranges;
};

} // namespace PDF
