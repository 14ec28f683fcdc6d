// The adaptive state of the MQ coder (T.88 Annex E): the probability estimator and the contexts that one
// segment's coders share. A context is one byte, an index into JB2_MQ_States; 0 is the initial state.
#pragma once

#include <array>
#include <cstdint>

#include "codecs/jbig2/host.h"

namespace jbig2 {

// One state of T.88 Table E.1 for one value of the more probable symbol, which is the index's lowest bit.
struct JB2_MQ_State {
    std::uint16_t qe;
    std::uint8_t afterMps;
    std::uint8_t afterLps; // the switch of the more probable symbol included
};

extern const std::array<JB2_MQ_State, 94> JB2_MQ_States;

// The integer coding procedures of T.88 Annex A.
enum class JB2_Integer : std::uint8_t {
    IAAI,
    IADH,
    IADS,
    IADT,
    IADW,
    IAEX,
    IAFS,
    IAIT,
    IARDH,
    IARDW,
    IARDX,
    IARDY,
    IARI
};

class JB2_MQ_Contexts {
public:
    // `codeLength` is that of the symbol numbers coded with IAID; at most 31.
    explicit JB2_MQ_Contexts(JB2_Memory& memory, unsigned codeLength = 0);

    [[nodiscard]] std::uint8_t* Integer(JB2_Integer procedure) {
        return m_integers.data() + 512 * static_cast<std::size_t>(procedure);
    }
    [[nodiscard]] std::uint8_t* Generic() { return m_generic.data(); }       // by the 16-bit context
    [[nodiscard]] std::uint8_t* Refinement() { return m_refinement.data(); } // by the 13-bit context
    [[nodiscard]] std::uint8_t* Symbol_IDs() { return m_symbolIds.data(); }  // by PREV
    [[nodiscard]] unsigned Code_Length() const { return m_codeLength; }

private:
    unsigned m_codeLength;
    JB2_Vector<std::uint8_t> m_integers;
    JB2_Vector<std::uint8_t> m_generic;
    JB2_Vector<std::uint8_t> m_refinement;
    JB2_Vector<std::uint8_t> m_symbolIds;
};

} // namespace jbig2
