/*
 * Compares the components of a group with each other, sorts them into classes and arranges each
 * class as a tree whose edges join similar members. Scoring comes first, then the choice of
 * classes, then spanning trees built from the cheapest pairs within each class. Afterwards a class
 * may adopt the root of a class in another group of the same height or one row less as its
 * prototype.
 */
#include "codecs/jbig2/componentgroup.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "codecs/jbig2/componentclusters.h"
#include "codecs/jbig2/disjointsets.h"

namespace jbig2 {

namespace {

// Indexed by quality from 0 to 10; a higher quality gives a smaller factor and so a stricter
// match.
constexpr std::array<double, 11> kQualityFactors{1.8, 1.6, 1.4, 1.2, 1.0, 0.8, 0.65, 0.5, 0.35, 0.25, 0.17};

// Beyond these a comparison costs more than it finds.
bool IsTooLarge(const JB2_Component& component) {
    return component.count > 15000 || component.width > 500 || component.height > 500;
}

// Visits the members of spanning trees depth first, neighbours in the order of the edges.
class TreeWalk {
public:
    // The neighbours of all members share one array, with a slice per member as long as its
    // degree: degrees 1, 2, 1 start at 0, 1 and 3. The degrees must therefore be counted from
    // exactly these edges.
    TreeWalk(JB2_Memory& memory, std::span<const JB2_Scored_Pair> edges,
             const JB2_Vector<std::uint32_t>& degrees)
        : m_neighbours(edges.size() * 2, memory), m_members(degrees.size(), memory), m_path(memory) {
        std::uint32_t offset = 0;
        for (std::size_t i = 0; i < degrees.size(); ++i) {
            m_members[i].next = m_members[i].end = offset;
            offset += degrees[i];
        }
        for (const JB2_Scored_Pair& edge : edges) {
            // `end` starts at the slice's beginning and moves up as the slice fills.
            m_neighbours[m_members[edge.first].end++] = {edge.second, edge.score};
            m_neighbours[m_members[edge.second].end++] = {edge.first, edge.score};
        }
    }

    // Calls `visit` with each member, its parent and the score of the edge between them.
    template <class Visit>
    void Run(std::uint32_t root, Visit&& visit) {
        // The root is given as its own parent, with no score. Every other member is visited after
        // its parent.
        visit(root, root, JB2_SCORE_NONE);
        m_path.push_back(root);
        while (!m_path.empty()) {
            const std::uint32_t parent = m_path.back();
            Member& member = m_members[parent];
            if (member.next == member.end) {
                m_path.pop_back();
                continue;
            }
            const Neighbour neighbour = m_neighbours[member.next++];
            // In a tree the only way back is to the parent, the last but one on the path, so no
            // marks for visited members are needed. The walk uses up `next`, so each tree can be
            // walked only once.
            if (m_path.size() > 1 && neighbour.member == m_path[m_path.size() - 2]) continue;
            visit(neighbour.member, parent, neighbour.score);
            m_path.push_back(neighbour.member);
        }
    }

private:
    struct Neighbour {
        std::uint32_t member;
        std::uint32_t score;
    };
    struct Member {
        std::uint32_t next; // the first neighbour not looked at
        std::uint32_t end;
    };

    JB2_Vector<Neighbour> m_neighbours;
    JB2_Vector<Member> m_members;
    JB2_Vector<std::uint32_t> m_path;
};

} // namespace

// A quality above 10 throws std::out_of_range from `at`. The factor is also kept for lossless
// groups, because Match_Previous needs it.
JB2_Component_Group::JB2_Component_Group(JB2_Memory& memory, std::span<JB2_Component> components,
                                         bool lossless, std::uint32_t quality)
    : m_memory(memory), m_components(components), m_factor(kQualityFactors.at(quality)), m_classes(memory) {
    JB2_Vector<JB2_Scored_Pair> pairs = Score_Pairs(!lossless);
    Make_Trees(pairs, lossless ? JB2_Linked_Sets(memory, components.size(), pairs)
                               : JB2_Lossy_Clusters(memory, components, pairs, m_factor));
}

JB2_Vector<JB2_Scored_Pair> JB2_Component_Group::Score_Pairs(bool strict) const {
    JB2_Vector<JB2_Scored_Pair> pairs(m_memory);
    JB2_Component_Match match(m_memory);
    // A component equal to an earlier one is tied to that one only: its other pairs would score the same.
    JB2_Vector<std::uint8_t> repeated(m_components.size(), m_memory);
    for (std::uint32_t i = 0; i + 1 < m_components.size(); ++i) {
        if (repeated[i] != 0) continue;
        const JB2_Component& reference = m_components[i];
        // A component one row high is a single black run, so its width says everything: equal
        // widths score 0, one pixel more scores 2. No bitmap is compared, and the size limit
        // doesn't apply.
        const bool isLine = reference.height == 1;
        if (!isLine) {
            if (IsTooLarge(reference)) continue;
            match.Reset(reference);
        }
        for (std::uint32_t j = i + 1; j < m_components.size(); ++j) {
            // The components must come by ascending width, or the unsigned difference would wrap.
            // The first one more than a pixel wider ends the search, as all later ones are at
            // least as wide.
            const std::uint32_t wider = m_components[j].width - reference.width;
            if (wider > 1) break;
            if (repeated[j] != 0) continue;
            const std::uint32_t score = isLine ? 2 * wider : match.Score(m_components[j], 0, strict);
            if (score != JB2_SCORE_NONE) pairs.push_back({i, j, score});
            // Set at the first score of 0, which takes the component out of all later comparisons,
            // both as reference and as candidate.
            repeated[j] = score == 0;
        }
    }
    return pairs;
}

// Kruskal's spanning trees, for all classes at once.
void JB2_Component_Group::Make_Trees(JB2_Vector<JB2_Scored_Pair>& pairs,
                                     const JB2_Vector<std::uint32_t>& classNumbers) {
    std::erase_if(pairs, [&classNumbers](const JB2_Scored_Pair& pair) {
        return classNumbers[pair.first] != classNumbers[pair.second];
    });
    std::sort(pairs.begin(), pairs.end());

    JB2_Vector<std::uint32_t> roots(m_memory);
    for (std::uint32_t i = 0; i < classNumbers.size(); ++i)
        if (classNumbers[i] == roots.size()) roots.push_back(i);
    JB2_Vector<std::uint32_t> degrees(m_components.size(), m_memory);
    JB2_Disjoint_Sets parts(m_components.size(), m_memory);
    std::erase_if(pairs, [&](const JB2_Scored_Pair& pair) {
        // A pair whose ends are already connected would close a cycle and is dropped. Since the
        // pairs are sorted, the connection already there uses no worse ones.
        if (!parts.Join(pair.first, pair.second)) return true;
        std::uint32_t& root = roots[classNumbers[pair.first]];
        // The root moves to the member with the most edges; on a tie the earlier one stays. After
        // edges 0-1 and 1-2, member 1 has degree 2 and takes over from 0.
        for (const std::uint32_t member : {pair.first, pair.second})
            if (++degrees[member] > degrees[root]) root = member;
        return false;
    });

    TreeWalk walk(m_memory, pairs, degrees);
    m_classes.reserve(roots.size());
    for (const std::uint32_t root : roots) {
        JB2_Component_Class& group = m_classes.emplace_back(m_memory);
        // The tree lists parents before children, with the root first. Its entries point into the
        // caller's components, which must stay in place.
        walk.Run(root, [&](std::uint32_t member, std::uint32_t parent, std::uint32_t score) {
            group.tree.push_back({&m_components[member], &m_components[parent], degrees[member], score});
        });
    }
}

void JB2_Component_Group::Match_Previous(JB2_Component_Group& previous) {
    // If the previous group is taller, the unsigned difference wraps to a huge number, so this one
    // test admits only equal heights and one row less.
    const std::uint32_t shift = Height() - previous.Height();
    if (shift > 1) return;
    JB2_Component_Match match(m_memory);
    for (JB2_Component_Class& own : m_classes) {
        const JB2_Component& root = own.Root();
        match.Reset(root);
        JB2_Component_Class* best = nullptr;
        std::uint32_t bestScore = JB2_SCORE_NONE;
        for (JB2_Component_Class& other : previous.m_classes) {
            const JB2_Component& candidate = other.Root();
            // With a row of difference, classes that have a prototype themselves are passed over.
            // The widths of the two roots may differ by one pixel either way.
            if ((shift != 0 && other.prototype != nullptr) || candidate.width + 1 < root.width) continue;
            if (candidate.width > root.width + 1) break;
            const std::uint32_t score = match.Score(candidate, shift, true);
            // The flood fills come last, so they run only for a candidate that beats the best so
            // far. On equal scores the earlier class wins.
            if (score >= bestScore || !JB2_Component_Same_Topology(m_memory, root, candidate)) continue;
            best = &other;
            bestScore = score;
        }
        if (best == nullptr) continue;
        const std::uint32_t black = std::min(root.count, best->Root().count);
        // Small shapes are treated as if they had 40 black pixels: with a factor of 0.5, a root of
        // 20 pixels accepts scores up to 19.
        if (bestScore >= std::floor(std::max(black, 40u) * m_factor)) continue;
        own.prototype = &best->Root();
        own.shift = static_cast<std::int32_t>(shift);
        ++best->adoptions;
    }
}

} // namespace jbig2
