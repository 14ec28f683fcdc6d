// The hints of one glyph on their way from one charstring language to the other.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace PS {

// Keeps the stems that hold where the glyph starts to draw. Later ones replace them for parts of the outline,
// which the languages express so differently that they are left out: the glyph's shape doesn't depend on
// them.
class CStemList {
public:
    struct TStem {
        double edge = 0;
        double width = 0;
        bool operator==(const TStem&) const = default;
    };

    void AddHorizontal(double y, double height) { Add({y, height}, false); }
    void AddVertical(double x, double width) { Add({x, width}, true); }
    void Select(std::span<const std::uint8_t> mask) {
        if (m_isClosed) return;
        for (std::size_t i = 0; i < m_entries.size(); ++i)
            m_entries[i].isActive = i / 8 < mask.size() && (mask[i / 8] << i % 8 & 128) != 0;
    }
    void Close() { m_isClosed = true; }

    // From the lowest edge up, without those that overlap a stem before them.
    [[nodiscard]] std::vector<TStem> Get(bool isVertical) const {
        std::vector<TStem> stems;
        for (const TEntry& entry : m_entries)
            if (entry.isActive && entry.isVertical == isVertical) stems.push_back(entry.stem);
        std::ranges::stable_sort(stems, {}, [](const TStem& stem) { return GetLow(stem); });
        std::vector<TStem> apart;
        for (const TStem& stem : stems)
            if (apart.empty() || GetLow(stem) >= GetHigh(apart.back())) apart.push_back(stem);
        return apart;
    }

private:
    struct TEntry {
        TStem stem;
        bool isVertical;
        bool isActive = true;
    };

    // A negative width marks a single edge.
    static double GetLow(const TStem& stem) { return std::min(stem.edge, stem.edge + stem.width); }
    static double GetHigh(const TStem& stem) { return std::max(stem.edge, stem.edge + stem.width); }

    void Add(TStem stem, bool isVertical) {
        if (!m_isClosed) m_entries.push_back({stem, isVertical});
    }

    std::vector<TEntry> m_entries;
    bool m_isClosed = false;
};

} // namespace PS
