/*
 * Groups components into sets, either by plain linking through pairs or by a stricter clustering
 * for lossy coding. The clustering first unites nearly equal components, then goes through the
 * remaining pairs in sorted order and merges two clusters if their scores, widths and holes allow
 * it. A score matrix holds the worst known score between clusters, while rings of pair indices
 * hold the pairs not yet tried between them. Each merge must update both, along with the cluster
 * numbers and statistics, because the next decision reads them all.
 */
#include "codecs/jbig2/componentclusters.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "codecs/jbig2/disjointsets.h"

namespace jbig2 {

namespace {

constexpr std::uint32_t kNone = std::numeric_limits<std::uint32_t>::max();

// Starts from sets of nearly equal components and joins them pair by pair, the most alike first.
class Clustering {
public:
    Clustering(JB2_Memory& memory, std::span<const JB2_Component> components,
               std::span<const JB2_Scored_Pair> pairs, double factor);

    JB2_Vector<std::uint32_t> Run();

private:
    struct Cluster {
        std::uint32_t count = 0; // 0 when joined to another
        double meanBlack = 0;
        std::uint32_t smallestWidth = 15000;
        std::uint32_t largestWidth = 0;
        std::uint32_t limit = 0;
        std::uint32_t first = kNone; // the lowest member, which carries the cluster's scores
    };
    struct Pair : JB2_Scored_Pair {
        std::uint32_t next; // in the ring of the untried pairs between the same two clusters
    };

    void Set_Limit(Cluster& cluster) const;
    void Collect_Statistics();
    void Collect_Pairs(std::span<const JB2_Scored_Pair> pairs);
    bool May_Merge(const Pair& pair, std::uint32_t a, std::uint32_t b, std::uint32_t ring);
    void Merge(std::uint32_t a, std::uint32_t b);
    void Merge_Scores(std::uint32_t to, std::uint32_t from);

    std::uint32_t& Score(std::uint32_t a, std::uint32_t b) {
        return m_scores[std::size_t{a} * m_components.size() + b];
    }
    void Set_Score(std::uint32_t a, std::uint32_t b, std::uint32_t score) {
        Score(a, b) = Score(b, a) = score;
    }
    // The last pair of the ring between two clusters, kNone for an empty one.
    std::uint32_t& Ring(std::uint32_t a, std::uint32_t b) {
        // The smaller number picks the row, so both orders of a and b reach the same entry.
        return m_rings[std::size_t{std::min(a, b)} * m_clusters.size() + std::max(a, b)];
    }
    void Join_Rings(std::uint32_t& to, std::uint32_t& from);

    JB2_Memory& m_memory;
    std::span<const JB2_Component> m_components;
    double m_factor;
    JB2_Vector<std::uint32_t> m_scores; // between components; those of a cluster's first stand for all of it
    JB2_Vector<std::uint32_t> m_clusterOf;
    JB2_Vector<Cluster> m_clusters;
    JB2_Vector<Pair> m_pairs;
    JB2_Vector<std::uint32_t> m_rings;
};

// The steps build on each other: the scores must be in the matrix before the statistics fold them
// together, and the pairs are sorted into rings by the cluster numbers found here.
Clustering::Clustering(JB2_Memory& memory, std::span<const JB2_Component> components,
                       std::span<const JB2_Scored_Pair> pairs, double factor)
    : m_memory(memory), m_components(components), m_factor(factor),
      m_scores(components.size() * components.size(), JB2_SCORE_NONE, memory), m_clusterOf(memory),
      m_clusters(memory), m_pairs(memory), m_rings(memory) {
    JB2_Disjoint_Sets tight(components.size(), memory);
    for (std::uint32_t i = 0; i < components.size(); ++i) Score(i, i) = 0;
    for (const JB2_Scored_Pair& pair : pairs) {
        Set_Score(pair.first, pair.second, pair.score);
        const std::uint32_t black = std::min(components[pair.first].count, components[pair.second].count);
        // A difference of up to a sixteenth of the smaller black count unites at once: 12 for 200
        // pixels, and only 0 below 16 pixels. Such unions chain, so two members of a set may
        // differ by more than that.
        if (pair.score <= black / 16) tight.Join(pair.first, pair.second);
    }
    m_clusterOf = tight.Number();
    Collect_Statistics();
    Collect_Pairs(pairs);
}

void Clustering::Set_Limit(Cluster& cluster) const {
    // The tolerance grows with the cluster up to 50 members. With a factor of 1 and a mean of 100
    // black pixels, the limit is 163 for one member and 320 from 50 members on.
    const double growth = 1.6 * std::min(cluster.count, 50u) / 50;
    cluster.limit = static_cast<std::uint32_t>(
        std::min((growth + 1.6) * m_factor * cluster.meanBlack, double{JB2_SCORE_COUNTS}));
}

void Clustering::Collect_Statistics() {
    // Cluster numbers have no gaps, so the largest plus one is their count. There must be at least
    // one component.
    m_clusters.resize(*std::max_element(m_clusterOf.begin(), m_clusterOf.end()) + std::size_t{1});
    for (std::uint32_t i = 0; i < m_components.size(); ++i) {
        const JB2_Component& component = m_components[i];
        Cluster& cluster = m_clusters[m_clusterOf[i]];
        ++cluster.count;
        cluster.meanBlack += component.count;
        cluster.smallestWidth = std::min(cluster.smallestWidth, component.width);
        cluster.largestWidth = std::max(cluster.largestWidth, component.width);
        // Components come in ascending order, so the first one met is the lowest member. The
        // scores of each later member are folded into its row.
        if (cluster.first == kNone)
            cluster.first = i;
        else
            Merge_Scores(cluster.first, i);
    }
    for (Cluster& cluster : m_clusters) {
        // Until here meanBlack holds a sum. The limit depends on the mean and so comes after the
        // division.
        cluster.meanBlack /= cluster.count;
        Set_Limit(cluster);
    }
}

void Clustering::Collect_Pairs(std::span<const JB2_Scored_Pair> pairs) {
    for (const JB2_Scored_Pair& pair : pairs)
        if (JB2_Score_Is_Real(pair.score) && m_clusterOf[pair.first] != m_clusterOf[pair.second])
            m_pairs.push_back({pair, kNone});
    // Sorting must come before the rings are built, since these refer to pairs by index.
    std::sort(m_pairs.begin(), m_pairs.end());
    m_rings.assign(m_clusters.size() * m_clusters.size(), kNone);
    for (std::uint32_t i = 0; i < m_pairs.size(); ++i) {
        // Each pair starts as a ring of one that points to itself. Join_Rings clears its second
        // argument, hence the copy of the index.
        m_pairs[i].next = i;
        std::uint32_t single = i;
        Join_Rings(Ring(m_clusterOf[m_pairs[i].first], m_clusterOf[m_pairs[i].second]), single);
    }
}

JB2_Vector<std::uint32_t> Clustering::Run() {
    for (const Pair& pair : m_pairs) {
        // The numbers are looked up anew for each pair, as earlier merges may have changed them.
        // If both ends are already in one cluster, the ring is empty, because none is ever filled
        // between a cluster and itself.
        const std::uint32_t a = m_clusterOf[pair.first], b = m_clusterOf[pair.second];
        // Two clusters are tried once, by their closest pair: an empty ring means that they were.
        const std::uint32_t ring = std::exchange(Ring(a, b), kNone);
        if (ring != kNone && May_Merge(pair, a, b, ring)) Merge(a, b);
    }

    JB2_Vector<std::uint32_t> numbers(m_clusters.size(), m_memory);
    std::uint32_t next = 0;
    // Merged clusters leave gaps, which are closed here so that the result again counts from 0.
    for (std::size_t i = 0; i < m_clusters.size(); ++i)
        if (m_clusters[i].count > 0) numbers[i] = next++;
    for (std::uint32_t& cluster : m_clusterOf) cluster = numbers[cluster];
    // The numbers are moved out of the object, so Run can be called only once.
    return std::move(m_clusterOf);
}

bool Clustering::May_Merge(const Pair& pair, std::uint32_t a, std::uint32_t b, std::uint32_t ring) {
    const Cluster& first = m_clusters[a];
    const Cluster& second = m_clusters[b];
    // The more tolerant of the two clusters decides. Both the pair at hand and the worst known
    // score between the clusters must stay below its limit.
    const std::uint32_t limit = std::max(first.limit, second.limit);
    const std::uint32_t score = Score(first.first, second.first);
    // Clusters of the narrowest shapes never merge: two columns below their widest lies past zero.
    if (pair.score >= limit || score >= limit || first.smallestWidth < second.largestWidth - 2 ||
        second.smallestWidth < first.largestWidth - 2)
        return false;

    std::uint32_t i = ring;
    do {
        // The ring is entered at its last pair, so the first step leads to its first, and the loop
        // ends after the last. One pair of shapes with more than 30 black pixels each whose holes
        // don't agree is enough to refuse.
        i = m_pairs[i].next;
        const JB2_Component& one = m_components[m_pairs[i].first];
        const JB2_Component& other = m_components[m_pairs[i].second];
        if (m_pairs[i].score <= score && std::min(one.count, other.count) > 30 &&
            !JB2_Component_Same_Topology(m_memory, one, other))
            return false;
    } while (i != ring);
    return true;
}

void Clustering::Merge(std::uint32_t a, std::uint32_t b) {
    Cluster& to = m_clusters[a];
    Cluster& from = m_clusters[b];
    for (std::uint32_t& cluster : m_clusterOf)
        if (cluster == b) cluster = a;
    // Untried pairs of b now belong to a. A cluster that a was already tried against can thus get
    // a second chance through the pairs that b brings along.
    for (std::uint32_t other = 0; other < m_clusters.size(); ++other)
        if (other != a && other != b) Join_Rings(Ring(a, other), Ring(b, other));

    // The mean needs both old counts and must be updated before them: 3 members of mean 100 and 1
    // of mean 140 give 110.
    to.meanBlack = (to.meanBlack * to.count + from.meanBlack * from.count) / (to.count + from.count);
    to.count += from.count;
    to.smallestWidth = std::min(to.smallestWidth, from.smallestWidth);
    to.largestWidth = std::max(to.largestWidth, from.largestWidth);
    Set_Limit(to);
    // `low` and `high` are references to the two `first` fields, so to.first may be overwritten
    // only after their last use.
    const auto [low, high] = std::minmax(to.first, from.first);
    Merge_Scores(low, high);
    to.first = low;
    from.count = 0;
}

// The worse score of each component counts, but a pair that was never compared says nothing.
void Clustering::Merge_Scores(std::uint32_t to, std::uint32_t from) {
    for (std::uint32_t k = 0; k < m_components.size(); ++k) {
        if (k == to) continue;
        // Scores 20 and 35 give 35, while 20 and JB2_SCORE_NONE give 20. Both halves of the matrix
        // are written, so later merges may read it either way round.
        const std::uint32_t own = Score(to, k);
        const std::uint32_t other = Score(from, k);
        if (own == JB2_SCORE_NONE)
            Set_Score(to, k, other);
        else if (other != JB2_SCORE_NONE)
            Set_Score(to, k, std::max(own, other));
    }
}

void Clustering::Join_Rings(std::uint32_t& to, std::uint32_t& from) {
    if (from == kNone) return;
    // Swapping the links of the two last pairs makes one ring out of two, without a walk. With 0,
    // 1 in `to` and 4 in `from`, 1 now leads to 4 and 4 back to 0, and 4 becomes the last.
    if (to != kNone) std::swap(m_pairs[to].next, m_pairs[from].next);
    to = std::exchange(from, kNone);
}

} // namespace

JB2_Vector<std::uint32_t> JB2_Linked_Sets(JB2_Memory& memory, std::size_t componentCount,
                                          std::span<const JB2_Scored_Pair> pairs) {
    // Linking is transitive: pairs 0-1 and 1-2 put 0 and 2 into one set even if they were never
    // matched. A component without pairs gets a set of its own.
    JB2_Disjoint_Sets sets(componentCount, memory);
    for (const JB2_Scored_Pair& pair : pairs) sets.Join(pair.first, pair.second);
    return sets.Number();
}

JB2_Vector<std::uint32_t> JB2_Lossy_Clusters(JB2_Memory& memory, std::span<const JB2_Component> components,
                                             std::span<const JB2_Scored_Pair> pairs, double factor) {
    return Clustering(memory, components, pairs, factor).Run();
}

} // namespace jbig2
