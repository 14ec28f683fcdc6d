/*
 * Builds the table of coder states at compile time and allocates the zeroed contexts that a
 * segment's coders share.
 */
#include "codecs/jbig2/mqcontexts.h"

#include "common/mqestimates.h"

namespace jbig2 {

namespace {

constexpr std::array<JB2_MQ_State, 94> ExpandStates() {
    std::array<JB2_MQ_State, 94> states{};
    for (unsigned i = 0; i < states.size(); ++i) {
        const common::MqEstimate& estimate = common::kMqEstimates[i / 2];
        const unsigned mps = i % 2;
        // Index 2n + s is estimate n with s as the more probable symbol. From index 0, an afterLps
        // of 1 with a switch leads to 3.
        states[i] = {estimate.qe, static_cast<std::uint8_t>(2 * estimate.afterMps + mps),
                     static_cast<std::uint8_t>(2 * estimate.afterLps + (mps ^ (estimate.switches ? 1 : 0)))};
    }
    return states;
}

} // namespace

constinit const std::array<JB2_MQ_State, 94> JB2_MQ_States = ExpandStates();

// The integer contexts hold 512 bytes for each of the 13 procedures, the stride that Integer()
// uses.
JB2_MQ_Contexts::JB2_MQ_Contexts(JB2_Memory& memory, unsigned codeLength)
    : m_codeLength(codeLength), m_integers(13 * 512, 0, memory), m_generic(1 << 16, 0, memory),
      m_refinement(1 << 13, 0, memory), m_symbolIds(memory) {
    // Symbol numbers address symbols that exist, so longer codes can't be valid.
    if (codeLength > 30) throw std::bad_alloc();
    m_symbolIds.assign(std::size_t{1} << codeLength, 0);
}

} // namespace jbig2
