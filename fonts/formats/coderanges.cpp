#include "fonts/formats/coderanges.h"

#include <algorithm>
#include <map>

namespace PDF {
namespace {

constexpr auto kStartsBehind = [](std::uint32_t key, const CCodeRange& range) { return key < range.first; };

CCodeRange GetTail(const CCodeRange& range, std::uint32_t first) {
    return {first, range.last, range.GetValue(first)};
}

} // namespace

void CCodeRangeArray::AddRange(std::uint32_t first, std::uint32_t last, std::uint32_t value) {
    if (!m_ranges.empty()) {
        CCodeRange& end = m_ranges.back();
        if (first != 0 && end.last == first - 1 && end.GetValue(first) == value) {
            end.last = last;
            return;
        }
    }
    m_ranges.push_back({first, last, value});
}

void CCodeRangeArray::Sort() {
    const auto overlaps = [](const CCodeRange& a, const CCodeRange& b) { return b.first <= a.last; };
    if (std::ranges::adjacent_find(m_ranges, overlaps) == m_ranges.end()) return;

    std::map<std::uint32_t, CCodeRange> sorted; // by first key, without overlaps
    for (const CCodeRange& range : m_ranges) {
        auto next = sorted.lower_bound(range.first);
        if (next != sorted.begin()) {
            CCodeRange& before = std::prev(next)->second;
            if (before.last > range.last)
                next = sorted.emplace(range.last + 1, GetTail(before, range.last + 1)).first;
            if (before.last >= range.first) before.last = range.first - 1;
        }
        while (next != sorted.end() && next->first <= range.last) {
            if (next->second.last > range.last)
                sorted.emplace(range.last + 1, GetTail(next->second, range.last + 1));
            next = sorted.erase(next);
        }
        sorted.emplace(range.first, range);
    }
    m_ranges.clear();
    for (const auto& [first, range] : sorted) AddRange(first, range.last, range.value);
}

void CCodeRangeArray::Set(std::uint32_t key, std::uint32_t value) {
    auto next = std::upper_bound(m_ranges.begin(), m_ranges.end(), key, kStartsBehind);
    if (next == m_ranges.end() && (m_ranges.empty() || m_ranges.back().last < key))
        return AddRange(key, key, value);
    if (next != m_ranges.begin() && std::prev(next)->last >= key) {
        CCodeRange& holder = *std::prev(next);
        if (holder.GetValue(key) == value) return;
        const CCodeRange old = holder;
        if (old.first == key) {
            holder = {key, key, value};
        } else {
            holder.last = key - 1;
            next = std::next(m_ranges.insert(next, {key, key, value}));
        }
        if (old.last > key) m_ranges.insert(next, GetTail(old, key + 1));
        return;
    }
    m_ranges.insert(next, {key, key, value});
}

std::optional<std::uint32_t> CCodeRangeArray::Lookup(std::uint32_t key) const {
    const auto next = std::upper_bound(m_ranges.begin(), m_ranges.end(), key, kStartsBehind);
    if (next == m_ranges.begin() || std::prev(next)->last < key) return std::nullopt;
    return std::prev(next)->GetValue(key);
}

std::optional<std::uint32_t> CCodeRangeArray::FindKey(std::uint32_t value) const {
    const auto found = std::ranges::find_if(m_ranges, [&](const CCodeRange& range) {
        return value >= range.value && value - range.value <= range.last - range.first;
    });
    if (found == m_ranges.end()) return std::nullopt;
    return found->first + (value - found->value);
}

} // namespace PDF
