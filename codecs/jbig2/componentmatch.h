// How alike two connected components are.
#pragma once

#include <cstdint>

#include "codecs/jbig2/component.h"

namespace jbig2 {

// A score is 0 for equal pixels and grows with clustered differences. The values at the top of the range say
// why there is no score; as numbers they are worse than any.
constexpr std::uint32_t JB2_SCORE_NONE = 0xFFFFFFFF;
constexpr std::uint32_t JB2_SCORE_TOPOLOGY = 0xFFFFFFFD; // close, but together the shapes have other holes
constexpr std::uint32_t JB2_SCORE_COUNTS = 0xFFFFFFFC;   // the black pixel counts are too far apart

constexpr bool JB2_Score_Is_Real(std::uint32_t score) {
    return score < JB2_SCORE_COUNTS;
}

// Compares candidates with one reference component. One object serves many references in turn.
class JB2_Component_Match {
public:
    explicit JB2_Component_Match(JB2_Memory& memory) : m_memory(memory), m_xor(memory) {}

    // The component must stay in place as long as it is the reference.
    void Reset(const JB2_Component& reference);

    // With a shift of 1 the candidate lies one row lower than the reference. `strict` is for lossy coding,
    // where a match may replace the shape.
    std::uint32_t Score(const JB2_Component& candidate, std::uint32_t shift, bool strict);

    // The number of different pixels; JB2_SCORE_NONE for another width or above the limit.
    std::uint32_t Same_Width(const JB2_Component& candidate, std::uint32_t limit);

private:
    bool Xor(const JB2_Component& candidate, std::uint32_t shift, std::uint32_t limit, std::uint32_t& count);
    bool Weighted(std::uint32_t limit, std::uint32_t& sum) const;

    JB2_Memory& m_memory;
    const JB2_Component* m_reference = nullptr;
    // Differing pixels by the last call of Xor, in words with a white row above and below.
    JB2_Vector<std::uint64_t> m_xor;
    std::size_t m_wordsPerRow = 0;
    std::uint64_t m_lastWordMask = 0;
};

} // namespace jbig2
