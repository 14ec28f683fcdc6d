#include "codecs/jpeg2000/mqcoder.h"

#include "common/byteorder.h"
#include "common/mqestimates.h"

#include <algorithm>
#include <bit>

namespace {

constexpr std::array<JP2_MQ_State, 94> BuildStates() {
    std::array<JP2_MQ_State, 94> states{};
    for (std::size_t i = 0; i < states.size(); ++i) {
        const common::MqEstimate& row = common::kMqEstimates[i / 2];
        const std::size_t mps = i % 2;
        states[i] = JP2_MQ_State(row.qe, mps, static_cast<uint64_t>(std::countl_zero(row.qe)),
                                 2u * row.afterMps + mps, 2u * row.afterLps + (row.switches ? 1 - mps : mps));
    }
    return states;
}

struct CodeRegister {
    uint32_t c;
    uint32_t ct;
};

// BYTEOUT of C.2.7.
inline CodeRegister ByteOut(uint32_t c, uint8_t*& pending) {
    if (*pending != 0xFF && c >= 0x8000000) {
        ++*pending;
        c &= 0x7FFFFFF;
    }
    if (*pending == 0xFF) {
        *++pending = static_cast<uint8_t>(c >> 20);
        return {c & 0xFFFFF, 7};
    }
    *++pending = static_cast<uint8_t>(c >> 19);
    return {c & 0x7FFFF, 8};
}

// Columns without a significant sample make long runs of one decision, close to half of all on a scanned
// page.
constexpr uint32_t plainColumns = 8;

inline bool Begins_With_Plain_Columns(std::span<const uint8_t> decisions) {
    static_assert(JP2_MQ_RUN_LENGTH == 0);
    return decisions.size() >= plainColumns && common::LoadBigEndian<uint64_t>(decisions.data()) == 0;
}

} // namespace

constexpr std::array<JP2_MQ_State, 94> JP2_MQ_States = BuildStates();

void JP2_MQ_Reset_Contexts(JP2_MQ_Contexts& contexts) {
    contexts.fill(JP2_MQ_States[0]);
    contexts[JP2_MQ_RUN_LENGTH] = JP2_MQ_States[2 * 3];
    contexts[1] = JP2_MQ_States[2 * 4]; // no significant neighbour
    contexts[JP2_MQ_UNIFORM] = JP2_MQ_States[2 * 46];
}

void JP2_MQ_Encoder::Init(uint8_t* output) {
    m_start = output;
    m_pending = output - 1;
    Begin_Codeword();
    Reset_Contexts();
}

void JP2_MQ_Encoder::Begin_Codeword() {
    m_a = 0x8000;
    m_c = 0;
    m_ct = 12;
    m_codeword = m_pending + 1;
}

void JP2_MQ_Encoder::Encode(std::span<const uint8_t> decisions) {
    uint32_t a = m_a, c = m_c, ct = m_ct;
    uint8_t* pending = m_pending;
    while (!decisions.empty()) {
        const uint8_t decision = decisions.front();
        if (decision == 0 && Begins_With_Plain_Columns(decisions)) {
            // As long as they are probable and need no renormalisation, each takes the same from the
            // interval.
            const JP2_MQ_State state = m_contexts[JP2_MQ_RUN_LENGTH];
            const uint32_t taken = plainColumns * state.Qe();
            if (state.Mps() == 0 && a >= 0x8000 + taken) {
                a -= taken;
                c += taken;
                decisions = decisions.subspan(plainColumns);
                continue;
            }
        }
        decisions = decisions.subspan(1);
        // Whether another decision is the probable one, and whether it needs renormalisation, is close to
        // random, so the common path has no branch on either.
        JP2_MQ_State& context = m_contexts[decision >> 1];
        const JP2_MQ_State state = context;
        const uint32_t qe = state.Qe();
        const uint32_t lps = (decision & 1) ^ state.Mps();
        a -= qe;
        const JP2_MQ_State successor = JP2_MQ_States[state.Next(lps)];
        // The more probable symbol has the upper part of the interval, or the larger one if that is the
        // lower.
        const uint32_t lower = -(lps ^ static_cast<uint32_t>(a < qe));
        const uint32_t small = a < 0x8000;
        uint32_t shift = small + (a < 0x4000);
        shift = (lower & (static_cast<uint32_t>(state.Shift()) ^ shift)) ^ shift;
        c += qe & ~lower;
        a = ((lower & (a ^ qe)) ^ a) << shift;
        context = JP2_MQ_State::Select(lps | small, successor, state);
        while (shift >= ct) {
            shift -= ct;
            const CodeRegister next = ByteOut(c << ct, pending);
            c = next.c;
            ct = next.ct;
        }
        c <<= shift;
        ct -= shift;
    }
    m_a = a;
    m_c = c;
    m_ct = ct;
    m_pending = pending;
}

void JP2_MQ_Encoder::Flush() {
    const uint32_t top = m_c + m_a;
    m_c |= 0xFFFF;
    if (m_c >= top) m_c -= 0x8000;
    for (int i = 0; i < 2; ++i) {
        const CodeRegister next = ByteOut(m_c << m_ct, m_pending);
        m_c = next.c;
        m_ct = next.ct;
    }
    // One past the codeword, as Stored expects of a byte that is still pending.
    m_pending = m_codeword + JP2_MQ_Needed_Length({m_codeword, m_pending + 1});
}

void JP2_MQ_Encoder::Restart() {
    Flush();
    --m_pending;
    Begin_Codeword();
}

uint32_t JP2_MQ_Encoder::Stored() const {
    // Before the first byte of a codeword nothing is pending.
    return static_cast<uint32_t>(std::max(m_pending, m_codeword) - m_start);
}

uint32_t JP2_MQ_Encoder::Length_Estimate() const {
    const bool mayStuff = m_pending >= m_codeword && *m_pending >= 0xFE;
    return m_ct < (mayStuff ? 5u : 4u) ? 5 : 4;
}

std::size_t JP2_MQ_Needed_Length(std::span<const uint8_t> codeword) {
    std::size_t length = codeword.size();
    for (;;) {
        if (length > 0 && codeword[length - 1] == 0xFF)
            --length;
        else if (length > 1 && codeword[length - 2] == 0xFF && codeword[length - 1] == 0x7F)
            length -= 2;
        else
            return length;
    }
}

void JP2_MQ_Decoder::Begin_Raw(std::span<const uint8_t> segment) {
    m_next = segment.data();
    m_end = m_next + segment.size();
    m_supplied = 0;
    m_byte = 0;
    m_rawBits = 0;
}

void JP2_MQ_Decoder::Begin_MQ(std::span<const uint8_t> segment) {
    Begin_Raw(segment);
    // The first bit of the data stands one below the top bit of the interval.
    const Filled filled = Fill(0, -15);
    registers = {0, filled.c, filled.bits};
}

JP2_MQ_Decoder::Filled JP2_MQ_Decoder::Fill(uint64_t c, int64_t bits) {
    if (m_byte != 0xFF && m_end - m_next >= 4) {
        const uint32_t four = common::LoadBigEndian<uint32_t>(m_next);
        const bool stuffing = ((~four - 0x01010101u) & four & 0x80808080u) != 0;
        if (!stuffing) {
            m_next += 4;
            m_byte = four & 0xFF;
            return {c + (uint64_t{four} << (kFraction - bits - 32)), bits + 32};
        }
    }
    while (bits <= kFraction - 8) {
        if (m_next == m_end || (m_byte == 0xFF && *m_next > 0x8F)) {
            // Ones for good: the data ended, or a marker stands in it.
            m_end = m_next;
            m_supplied += kFraction - bits;
            return {c + ((uint64_t{1} << (kFraction - bits)) - 1), kFraction};
        }
        // After 0xFF a byte has only seven new bits; its top one is a carry.
        const int width = m_byte == 0xFF ? 7 : 8;
        m_byte = *m_next++;
        c += uint64_t{m_byte} << (kFraction - bits - width);
        bits += width;
    }
    return {c, bits};
}

uint32_t JP2_MQ_Decoder::Read_Raw_Bit() {
    if (m_rawBits == 0) {
        if (m_next == m_end || (m_byte == 0xFF && *m_next > 0x8F)) {
            m_end = m_next;
            m_supplied = 1;
            return 1;
        }
        m_rawBits = m_byte == 0xFF ? 7 : 8;
        m_byte = *m_next++;
    }
    return m_byte >> --m_rawBits & 1;
}
