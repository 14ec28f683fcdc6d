// Codes the quantised coefficients of one code-block after the other (ISO/IEC 15444-1 Annex D).
#pragma once

#include "codecs/jpeg2000/blockcontexts.h"
#include "codecs/jpeg2000/tier1.h"

// Some 200 kB of working memory that every block reuses; one object serves a whole tile-component or more.
class JP2_Block_Encoder {
public:
    // Where the caller puts a block's coefficients before Encode: row after row without gaps, magnitude in
    // bits 0-30 and the sign in bit 31. At most JP2_T1_MAX_SAMPLES of them.
    uint32_t* Coefficients() { return m_coefficients.data(); }

    struct Task {
        uint32_t width, height; // not 0
        JP2_Orientation orientation;
        uint8_t style; // the bypass is not supported and is ignored
        bool reversible;
        float distortionWeight;
        // Without tables the passes carry no distortions, which saves their computation.
        const JP2_T1_Distortion_Tables* distortion;
    };
    // The result lasts until the next call.
    JP2_Coded_Block Encode(const Task& task);

private:
    static constexpr uint32_t kMaxBitplanes = 31;
    static constexpr uint32_t kMaxPasses = 3 * kMaxBitplanes - 2;
    // Decisions of one pass: at most two for each sample, and three for a column's run-length mode.
    static constexpr uint32_t kMaxDecisions = 2 * JP2_T1_MAX_SAMPLES + 3 * JP2_T1_MAX_EDGE + 8;

    using Bits = uint16_t; // one for each row of a column, three apart

    void Collect_Bits(uint32_t bit, Bits* bits) const;
    template <bool Measured>
    void Significance_Pass();
    template <bool Measured>
    void Refinement_Pass();
    template <bool Measured>
    void Cleanup_Pass();
    template <bool Measured>
    void Measure(const std::array<int32_t, 128>* table, uint32_t stripe, uint32_t x, uint32_t shift);
    void End_Pass(bool last);

    Task m_task{};
    uint32_t m_stripes = 0;
    uint32_t m_bitplane = 0;
    const std::array<int32_t, 128>* m_significanceTable = nullptr;
    const std::array<int32_t, 128>* m_refinementTable = nullptr;
    int64_t m_gain = 0; // of the current pass, in units of the distortion tables
    uint8_t* m_decision = nullptr;
    uint32_t m_passCount = 0;
    JP2_MQ_Encoder m_coder;

    // Three rows to spare, so that the last stripe is whole.
    std::array<uint32_t, JP2_T1_MAX_SAMPLES + 3 * JP2_T1_MAX_EDGE> m_coefficients;
    std::array<T1::Column, JP2_T1_MAX_COLUMNS> m_columns;
    std::array<Bits, JP2_T1_MAX_EDGE> m_signs;
    std::array<Bits, JP2_T1_MAX_EDGE> m_bits; // of the current bit-plane
    std::array<uint8_t, kMaxDecisions> m_decisions;
    std::array<JP2_Pass, kMaxPasses> m_passes;
    // Four bytes hold a coefficient of 31 bits. Even data made to mislead the coder stays far below three
    // times that.
    std::array<uint8_t, 12 * JP2_T1_MAX_SAMPLES> m_output;
};
