/*
 * Finds pairs of symbols that recur at the same distance and replaces each pair by one aggregate
 * symbol. Run goes through the sorted instances, picks a close neighbour for each and collects all
 * places where the same two stand alike. Only when every pair is chosen does it add aggregates and
 * change instances, because the search relies on their positions and symbols as they were. An
 * instance goes into one pair at most, which m_taken records.
 */
#include "codecs/jbig2/aggregation.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace jbig2 {

namespace {

constexpr std::size_t kNone = SIZE_MAX;

// Indices into the instances. `second` is always the greater one.
struct Occurrence {
    std::size_t first;
    std::size_t second;
};

// Two symbols at a fixed distance, and where they stand so.
struct Pair {
    JB2_Symbol* first;
    JB2_Symbol* second;
    std::int64_t dx; // from corner to corner; dy is never negative
    std::int64_t dy;
    JB2_Vector<Occurrence> occurrences;

    // The width of the box around both bitmaps. With dx = -3 and widths 10 and 12 the right edge
    // is max(9, 10) = 10 and the left one -3, which makes 13.
    std::int64_t Width() const {
        return std::max<std::int64_t>(dx + second->bitmap.Width(), first->bitmap.Width()) -
               std::min<std::int64_t>(dx, 0);
    }
    std::int64_t Height() const {
        return std::max<std::int64_t>(dy + second->bitmap.Height(), first->bitmap.Height());
    }
};

class Aggregation {
public:
    Aggregation(JB2_Memory& memory, JB2_Vector<JB2_Symbol_Instance>& instances)
        : m_memory(memory), m_instances(instances), m_taken(instances.size(), memory), m_pairs(memory) {}

    std::int32_t Run(JB2_Symbol_Dictionary& dictionary);

private:
    std::size_t Find_Neighbour(std::size_t index) const;
    Pair Collect(std::size_t index, std::size_t neighbour) const;
    std::int32_t Replace(JB2_Symbol_Dictionary& dictionary, const Pair& pair);

    JB2_Memory& m_memory;
    JB2_Vector<JB2_Symbol_Instance>& m_instances;
    JB2_Vector<std::uint8_t> m_taken; // by a pair
    JB2_Vector<Pair> m_pairs;
};

std::int32_t Aggregation::Run(JB2_Symbol_Dictionary& dictionary) {
    for (std::size_t i = 0; i < m_instances.size(); ++i) {
        // Taken instances are skipped here, in Find_Neighbour and in Collect, so pairs never share
        // one.
        if (m_taken[i] != 0) continue;
        const std::size_t neighbour = Find_Neighbour(i);
        if (neighbour == kNone) continue;
        Pair pair = Collect(i, neighbour);
        // Rarer pairs don't pay for their place in the dictionary.
        if (pair.occurrences.size() < 5 || pair.dx < -127 || pair.dx > 126 || pair.dy > 126) continue;
        // In a row of equal symbols one can be in two pairs: the first has it.
        std::erase_if(pair.occurrences, [this](const Occurrence& occurrence) {
            // Of the pairs (0,1), (1,2), (2,3) in such a row, the first and the last stay. Fewer
            // than five may be left, but the first occurrence always survives since neither of its
            // instances was taken, and the sort below relies on that when it calls front().
            if (m_taken[occurrence.first] != 0 || m_taken[occurrence.second] != 0) return true;
            m_taken[occurrence.first] = m_taken[occurrence.second] = 1;
            return false;
        });
        m_pairs.push_back(std::move(pair));
    }

    std::sort(m_pairs.begin(), m_pairs.end(), [](const Pair& a, const Pair& b) {
        // Height and width stand on swapped sides, so the tallest pairs come first and, among
        // equals, the widest. The first instance settles ties; no two pairs share it, so the order
        // is fully fixed.
        return std::tuple(b.Height(), b.Width(), a.occurrences.front().first) <
               std::tuple(a.Height(), a.Width(), b.occurrences.front().first);
    });
    for (const Pair& pair : m_pairs)
        if (const std::int32_t code = Replace(dictionary, pair); code != 0) return code;
    return JB2_SUCCESS;
}

// The next instance to the right of the given one or just below it, not more than a few pixels away.
std::size_t Aggregation::Find_Neighbour(std::size_t index) const {
    const JB2_Symbol_Instance& own = m_instances[index];
    const std::int64_t right = own.x + own.symbol->bitmap.Width();
    std::int64_t xLimit = right + 8;
    std::int64_t yLimit = own.y + own.symbol->bitmap.Height() + 8;
    std::size_t found = kNone;
    // Sorting by y lets the loop stop at the first instance that is too low.
    for (std::size_t i = index + 1; i < m_instances.size() && m_instances[i].y < yLimit; ++i) {
        const JB2_Symbol_Instance& other = m_instances[i];
        const std::uint64_t black = std::uint64_t{own.component->count} + other.component->count;
        if (m_taken[i] != 0 || black < 30 || other.x < own.x - 8) continue;
        if (other.x < xLimit) {
            // A candidate further left also lowers the bar for y by as much. With a limit of 128,
            // one at x = 123 takes 5 off yLimit, so whatever replaces it must be higher up as
            // well.
            yLimit -= xLimit - other.x;
            xLimit = other.x;
        } else if (other.x < right) {
            // This one lies under the given symbol, though right of the best so far. No later
            // instance has a smaller y, so the new limit ends the loop and this one is the result.
            yLimit = other.y;
        } else {
            continue;
        }
        found = i;
    }
    return found;
}

Pair Aggregation::Collect(std::size_t index, std::size_t neighbour) const {
    const JB2_Symbol_Instance& one = m_instances[index];
    const JB2_Symbol_Instance& other = m_instances[neighbour];
    Pair pair{one.symbol, other.symbol, other.x - one.x, other.y - one.y, JB2_Vector<Occurrence>(m_memory)};
    // Starts at `index`, as Run has already dealt with the earlier instances.
    for (std::size_t i = index; i < m_instances.size(); ++i) {
        if (m_instances[i].symbol != pair.first || m_taken[i] != 0) continue;
        // y stands before x, as in the sort order, or the binary search would not work.
        const std::pair place(m_instances[i].y + pair.dy, m_instances[i].x + pair.dx);
        const auto before = [](const JB2_Symbol_Instance& instance,
                               const std::pair<std::int64_t, std::int64_t>& p) {
            return std::tie(instance.y, instance.x) < std::tie(p.first, p.second);
        };
        auto at = std::lower_bound(m_instances.begin(), m_instances.end(), place, before);
        // Several instances may stand at the same place, so all of them are looked at.
        for (; at != m_instances.end() && std::pair(at->y, at->x) == place; ++at) {
            const auto found = static_cast<std::size_t>(at - m_instances.begin());
            // When dx and dy are both 0 the place is the instance's own; the first test keeps it
            // from being paired with itself.
            if (found > i && m_taken[found] == 0 && at->symbol == pair.second)
                pair.occurrences.push_back({i, found});
        }
    }
    return pair;
}

std::int32_t Aggregation::Replace(JB2_Symbol_Dictionary& dictionary, const Pair& pair) {
    JB2_Symbol* aggregate = nullptr;
    const std::int32_t code =
        dictionary.Add_Aggregate(*pair.first, *pair.second, static_cast<std::int32_t>(pair.dx),
                                 static_cast<std::int32_t>(pair.dy), aggregate);
    // Nothing of this pair has been changed yet, but the pairs before it stay replaced.
    if (code != 0) return code;
    for (const Occurrence& occurrence : pair.occurrences) {
        JB2_Symbol_Instance& first = m_instances[occurrence.first];
        JB2_Symbol_Instance& second = m_instances[occurrence.second];
        // The aggregate starts at the further left of the two. y stays, because the first is never
        // the lower one.
        first.x = std::min(first.x, second.x);
        first.symbol = aggregate;
        // The second stays in the list, since removing it would shift the indices that other pairs
        // hold.
        second.absorbed = true;
        ++aggregate->useCount;
        // If both halves are the same symbol, it rightly loses two uses.
        --pair.first->useCount;
        --pair.second->useCount;
    }
    return JB2_SUCCESS;
}

} // namespace

std::int32_t JB2_Aggregate_Instances(JB2_Symbol_Dictionary& dictionary,
                                     JB2_Vector<JB2_Symbol_Instance>& instances) {
    return Aggregation(dictionary.Segment().Host().memory, instances).Run(dictionary);
}

} // namespace jbig2
