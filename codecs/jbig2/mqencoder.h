// The encoding half of the MQ coder (T.88 Annex E), with the integer procedures of Annex A.
#pragma once

#include <cstdint>

#include "codecs/jbig2/mqcontexts.h"
#include "codecs/jbig2/segment.h"

namespace jbig2 {

// One encoder makes the coded data of one segment; everything coded into the segment shares its contexts.
// The caller must Finish it.
class JB2_MQ_Encoder {
public:
    // `codeLength` is that of the symbol numbers passed to Encode_Symbol_ID.
    explicit JB2_MQ_Encoder(JB2_Memory& memory, unsigned codeLength = 0)
        : m_contexts(memory, codeLength), m_bytes(memory) {}

    JB2_MQ_Contexts& Contexts() { return m_contexts; }
    JB2_Memory& Memory() const { return m_bytes.get_allocator().Memory(); }

    void Encode(std::uint8_t& context, unsigned bit);
    // The same as `count` times Encode of the same bit.
    void Encode_Run(std::uint8_t& context, unsigned bit, std::uint32_t count);
    void Encode_Integer(JB2_Integer procedure, std::int64_t value);
    void Encode_Out_Of_Band(JB2_Integer procedure);
    void Encode_Symbol_ID(std::uint32_t number);

    // Ends the code and stores it in the segment's data from `offset` on.
    [[nodiscard]] std::int32_t Finish(JB2_Segment& segment, std::uint32_t offset);

private:
    void Encode_Magnitude(std::uint8_t* contexts, std::uint32_t magnitude, bool negative);
    void Renormalise();
    void Byte_Out();
    void Flush();

    JB2_MQ_Contexts m_contexts;
    JB2_Vector<std::uint8_t> m_bytes; // begins with a byte that isn't part of the code
    // The registers of the standard's flow charts.
    std::uint32_t m_a = 0x8000;
    std::uint32_t m_c = 0;
    std::uint32_t m_ct = 12;
    std::uint8_t m_b = 0;
};

inline void JB2_MQ_Encoder::Encode(std::uint8_t& context, unsigned bit) {
    const JB2_MQ_State& state = JB2_MQ_States[context];
    m_a -= state.qe;
    if (bit == (context & 1u)) {
        if ((m_a & 0x8000) != 0) {
            m_c += state.qe;
            return;
        }
        if (m_a < state.qe)
            m_a = state.qe;
        else
            m_c += state.qe;
        context = state.afterMps;
    } else {
        if (m_a < state.qe)
            m_c += state.qe;
        else
            m_a = state.qe;
        context = state.afterLps;
    }
    Renormalise();
}

inline void JB2_MQ_Encoder::Renormalise() {
    do {
        m_a <<= 1;
        m_c <<= 1;
        if (--m_ct == 0) Byte_Out();
    } while ((m_a & 0x8000) == 0);
}

} // namespace jbig2
