// The arithmetic coder of ISO/IEC 15444-1 Annex C in both directions, and the raw bits of the
// arithmetic-coding bypass.
//
// Both coders spend most of a picture's time here. Their working registers are therefore small records of
// their own, which a caller copies into a local, works on for the length of a coding pass, and stores back.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// The contexts of Annex D as this codec numbers them: a label of the standard plus one, after run-length.
inline constexpr uint32_t JP2_MQ_RUN_LENGTH = 0;
inline constexpr uint32_t JP2_MQ_UNIFORM = 18;
inline constexpr std::size_t JP2_MQ_CONTEXTS = 19;

// One probability state with one sense of the more probable symbol, so that a switch of the sense is a
// transition like any other. All in one word, which stays in one register.
class JP2_MQ_State {
public:
    static constexpr int scale = 47;

    constexpr JP2_MQ_State() = default;
    constexpr JP2_MQ_State(uint64_t qe, uint64_t mps, uint64_t shift, uint64_t nextMps, uint64_t nextLps)
        : m_word(qe << scale | nextLps << 24 | nextMps << 16 | shift << 8 | mps) {}

    uint32_t Mps() const { return m_word & 1; }
    // The less probable symbol's share of the interval, plain and times 2^scale.
    uint32_t Qe() const { return static_cast<uint32_t>(m_word >> scale); }
    uint64_t Scaled_Qe() const { return m_word >> scale << scale; }
    // That renormalises an interval of Qe.
    int Shift() const { return static_cast<int>(m_word >> 8 & 0xFF); }
    // Index of the state after the less or the more probable symbol.
    std::size_t Next(bool lps) const { return m_word >> (lps ? 24 : 16) & 0xFF; }

    // a if the condition is 1, b if it is 0, without a branch.
    static JP2_MQ_State Select(uint64_t condition, JP2_MQ_State a, JP2_MQ_State b) {
        a.m_word = ((a.m_word ^ b.m_word) & -condition) ^ b.m_word;
        return a;
    }

private:
    uint64_t m_word = 0;
};

// Entry 2s + m is row s of Table C.2 with the sense m.
extern const std::array<JP2_MQ_State, 94> JP2_MQ_States;

using JP2_MQ_Contexts = std::array<JP2_MQ_State, JP2_MQ_CONTEXTS>;

void JP2_MQ_Reset_Contexts(JP2_MQ_Contexts& contexts);

// Codes decisions into a buffer of the caller, who provides enough room: a decision adds less than two bytes.
class JP2_MQ_Encoder {
public:
    // The byte before `output` must exist and must not be 0xFF; it is read, never changed.
    void Init(uint8_t* output);
    void Reset_Contexts() { JP2_MQ_Reset_Contexts(m_contexts); }

    // Codes a list of decisions, each given as 2 * context + decision.
    void Encode(std::span<const uint8_t> decisions);

    // Ends the codeword; Stored is the whole length afterwards.
    void Flush();
    // Ends the codeword and begins another one right behind it. The contexts go on.
    void Restart();

    // Whether anything was coded since the last Init or Restart.
    [[nodiscard]] bool Has_Coded() const { return m_a != 0x8000 || m_c != 0 || m_ct != 12; }
    [[nodiscard]] uint32_t Stored() const;
    // How many bytes behind the stored ones a decoder needs at most for all that was coded so far.
    [[nodiscard]] uint32_t Length_Estimate() const;

private:
    void Begin_Codeword();

    uint32_t m_a = 0x8000;
    uint32_t m_c = 0;
    uint32_t m_ct = 12;
    uint8_t* m_pending = nullptr; // the last byte formed, which a carry may still change
    uint8_t* m_start = nullptr;
    uint8_t* m_codeword = nullptr;
    JP2_MQ_Contexts m_contexts{};
};

// How much of a codeword is needed: a decoder supplies a trailing 0xFF, and the ones after it, by itself.
std::size_t JP2_MQ_Needed_Length(std::span<const uint8_t> codeword);

// Reads the codeword segments of one code-block. Past the end of a segment, or past a marker in it, it
// supplies one-bits, as the encoder counts on.
class JP2_MQ_Decoder {
public:
    // The interval, less the half that it never falls below, and the code register. Both hold 47 bits below
    // the 16 of the standard, so that bytes are fetched several at a time and a decision that needs no
    // renormalisation shows in the signs alone.
    struct Registers {
        uint64_t a;
        uint64_t c;
        int64_t bits; // fetched ones below the 16 bits
    };

    void Reset_Contexts() { JP2_MQ_Reset_Contexts(contexts); }
    // Each takes the bytes of one codeword segment, which must live as long as it is read.
    void Begin_MQ(std::span<const uint8_t> segment);
    void Begin_Raw(std::span<const uint8_t> segment);

    // Whether decisions now rest on supplied bits.
    [[nodiscard]] bool Past_End(const Registers& r) const { return r.bits < m_supplied; }
    [[nodiscard]] bool Raw_Past_End() const { return m_supplied != 0; }

    [[gnu::always_inline]] uint32_t Decode(Registers& r, uint32_t context);
    // The same without branches on the outcome, which is faster where that is close to random.
    [[gnu::always_inline]] uint32_t Decode_Evenly(Registers& r, uint32_t context);
    [[nodiscard]] uint32_t Read_Raw_Bit();

    Registers registers{};
    JP2_MQ_Contexts contexts{};

private:
    struct Filled {
        uint64_t c;
        int64_t bits;
    };
    static constexpr int kFraction = JP2_MQ_State::scale;
    static constexpr uint64_t kHalf = uint64_t{0x8000} << kFraction;

    [[gnu::noinline]] Filled Fill(uint64_t c, int64_t bits);

    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;
    int64_t m_supplied = 0; // one-bits given instead of data
    uint32_t m_byte = 0;    // the last one fetched
    uint32_t m_rawBits = 0;
};

inline uint32_t JP2_MQ_Decoder::Decode(Registers& r, uint32_t context) {
    const JP2_MQ_State state = contexts[context];
    const uint64_t qe = state.Scaled_Qe();
    if (static_cast<int64_t>((r.a - qe) | (r.c - qe)) >= 0) {
        r.a -= qe;
        r.c -= qe;
        return state.Mps();
    }
    return Decode_Evenly(r, context);
}

inline uint32_t JP2_MQ_Decoder::Decode_Evenly(Registers& r, uint32_t context) {
    const JP2_MQ_State state = contexts[context];
    const uint64_t qe = state.Scaled_Qe();
    r.a -= qe;
    r.c -= qe;
    const uint64_t upper = r.a + kHalf;
    const uint64_t below = static_cast<uint64_t>(static_cast<int64_t>(r.c) >> 63);
    const uint64_t lps = (below & 1) ^ static_cast<uint64_t>(upper < qe);
    const uint64_t small = upper < kHalf;
    uint64_t shift = small + (upper < kHalf / 2);
    shift = ((static_cast<uint64_t>(state.Shift()) ^ shift) & below) ^ shift;
    r.a = ((((upper ^ qe) & below) ^ upper) << shift) - kHalf;
    r.c = (r.c + (qe & below)) << shift;
    r.bits -= static_cast<int64_t>(shift);
    contexts[context] = JP2_MQ_State::Select(small | (below & 1), JP2_MQ_States[state.Next(lps)], state);
    if (r.bits < 0) {
        const Filled filled = Fill(r.c, r.bits);
        r.c = filled.c;
        r.bits = filled.bits;
    }
    return state.Mps() ^ static_cast<uint32_t>(lps);
}
