/*
 * Turns the coefficients of a code-block into MQ-coded passes, each with a cumulative length and
 * distortion. For each bit-plane Encode gathers the bits by columns and runs the passes, which
 * only write decisions, bytes of twice the context plus the bit, to m_decisions. End_Pass then
 * feeds these to the coder and records the pass, so it has to follow each pass before the next one
 * starts. The flags in m_columns carry over between passes in the same way as in the decoder,
 * which must derive the same contexts.
 */
#include "codecs/jpeg2000/blockencoder.h"

#include <algorithm>
#include <bit>

using namespace T1;

JP2_Coded_Block JP2_Block_Encoder::Encode(const Task& task) {
    m_task = task;
    m_stripes = (task.height + 3) / 4;
    m_passCount = 0;
    const uint32_t samples = task.width * task.height;
    // Zeros complete the last stripe, because Collect_Bits reads four rows at a time. A block of 5
    // by 6 has 2 stripes, so 40 - 30 = 10 zeros are added.
    std::fill_n(m_coefficients.begin() + samples, 4 * m_stripes * task.width - samples, 0);
    uint32_t all = 0;
    for (uint32_t i = 0; i < samples; ++i) all |= m_coefficients[i];
    // The OR of all values is as wide as the largest magnitude: 5 and 9 give 13, which needs 4
    // bit-planes. The mask keeps signs out, and a block of zeros returns without passes.
    const uint32_t bitplanes = static_cast<uint32_t>(std::bit_width(all & 0x7FFFFFFF));
    if (bitplanes == 0) return {};

    const bool measured = task.distortion != nullptr;
    if (measured) {
        const JP2_T1_Distortion_Tables& tables = *task.distortion;
        m_significanceTable =
            task.reversible ? &tables.reversibleSignificance : &tables.irreversibleSignificance;
        m_refinementTable = task.reversible ? &tables.reversibleRefinement : &tables.irreversibleRefinement;
    }
    // Includes the border of one stripe or entry around the block, as in the decoder.
    std::fill_n(m_columns.begin(), (m_stripes + 2) * (task.width + 2), 0);
    Collect_Bits(31, m_signs.data());
    // The coded bytes start at index 1, behind this zero; the output span below skips it.
    m_output[0] = 0;
    m_coder.Init(m_output.data() + 1);
    m_decision = m_decisions.data();

    for (m_bitplane = bitplanes; m_bitplane-- > 0;) {
        Collect_Bits(m_bitplane, m_bits.data());
        // Nothing is significant before the top bit-plane, so it has a cleanup pass only. With 3
        // bit-planes that makes 1 + 3 + 3 passes.
        if (m_bitplane + 1 != bitplanes) {
            measured ? Significance_Pass<true>() : Significance_Pass<false>();
            End_Pass(false);
            measured ? Refinement_Pass<true>() : Refinement_Pass<false>();
            End_Pass(false);
        }
        measured ? Cleanup_Pass<true>() : Cleanup_Pass<false>();
        // Written before End_Pass, so that these decisions count as part of the cleanup pass.
        if (task.style & JP2_STYLE_SEGMENTATION)
            for (const uint8_t bit : {1, 0, 1, 0}) *m_decision++ = 2 * JP2_MQ_UNIFORM + bit;
        End_Pass(m_bitplane == 0);
    }

    // Lengths noted during coding are estimates and can exceed the final output, so they are
    // limited to it and then cut to what JP2_MQ_Needed_Length reports. This has to wait until the
    // last End_Pass has finished the output.
    const std::span<const uint8_t> output = std::span(m_output).subspan(1, m_coder.Stored());
    for (JP2_Pass& pass : std::span(m_passes).first(m_passCount - 1)) {
        const std::size_t length = std::min<std::size_t>(pass.length, output.size());
        pass.length = static_cast<uint32_t>(JP2_MQ_Needed_Length(output.first(length)));
    }
    // The last pass takes everything. There is at least one pass here, because a block without
    // bit-planes has already returned.
    m_passes[m_passCount - 1].length = static_cast<uint32_t>(output.size());
    return {output, std::span(m_passes).first(m_passCount), bitplanes};
}

// Codes what the pass decided, and notes where it ends.
void JP2_Block_Encoder::End_Pass(bool last) {
    m_coder.Encode({m_decisions.data(), m_decision});
    m_decision = m_decisions.data();
    const bool terminate = m_task.style & JP2_STYLE_TERMINATE;
    if (terminate) {
        // A pass without decisions leaves nothing to terminate and keeps the length of the pass
        // before it.
        if (m_coder.Has_Coded()) m_coder.Restart();
    } else if (last) {
        m_coder.Flush();
    }
    if (m_task.style & JP2_STYLE_RESET) m_coder.Reset_Contexts();

    JP2_Pass& pass = m_passes[m_passCount];
    pass = {};
    // Lengths and distortions are totals from the first pass on, so each record starts as a copy
    // of the previous one.
    if (m_passCount > 0) pass = m_passes[m_passCount - 1];
    // Without termination some of the pass may still be held in the coder, so an estimate is added
    // to the stored bytes. The maximum keeps the lengths from falling.
    const uint32_t estimate = terminate || last ? 0 : m_coder.Length_Estimate();
    pass.length = std::max(pass.length, m_coder.Stored() + estimate);
    const float unit = static_cast<float>(1u << m_bitplane);
    // The tables count in units of the current bit-plane, so the gain is scaled by the square of
    // its step: bit-plane 3 has a step of 8 and a factor of 64.
    pass.distortion += static_cast<float>(m_gain) * (unit * unit * m_task.distortionWeight);
    m_gain = 0;
    ++m_passCount;
}

// One bit of every coefficient, gathered by columns.
void JP2_Block_Encoder::Collect_Bits(uint32_t bit, Bits* bits) const {
    // The rows go to bits 0, 3, 6 and 9, the spacing of the flags in Column, so both can be
    // combined with a plain AND. Row bits 1, 0, 1, 1 give 1 + 64 + 512 = 577.
    const uint32_t width = m_task.width;
    for (uint32_t stripe = 0; stripe < m_stripes; ++stripe) {
        const uint32_t* row0 = m_coefficients.data() + std::size_t{4} * stripe * width;
        const uint32_t* row1 = row0 + width;
        const uint32_t* row2 = row1 + width;
        const uint32_t* row3 = row2 + width;
        Bits* to = bits + stripe * width;
        for (uint32_t x = 0; x < width; ++x)
            to[x] = static_cast<Bits>((row0[x] >> bit & 1) | (row1[x] >> bit & 1) << 3 |
                                      (row2[x] >> bit & 1) << 6 | (row3[x] >> bit & 1) << 9);
    }
}

template <bool Measured>
inline void JP2_Block_Encoder::Measure(const std::array<int32_t, 128>* table, uint32_t stripe, uint32_t x,
                                       uint32_t shift) {
    if constexpr (Measured) {
        const uint32_t row = 4 * stripe + shift / 3;
        // The shifts drop the sign and all higher bits and keep seven bits from the current one
        // down. For 13 in bit-plane 2, the low bits 101 become 1010000, which is index 80.
        m_gain += (*table)[m_coefficients[row * m_task.width + x] << (31 - m_bitplane) >> 25];
    }
}

template <bool Measured>
void JP2_Block_Encoder::Significance_Pass() {
    const Zero_Contexts& zeroContexts = Zero_Contexts_Of(m_task.orientation);
    const bool causal = m_task.style & JP2_STYLE_CAUSAL;
    const uint32_t width = m_task.width;
    const std::ptrdiff_t stride = width + 2;
    uint8_t* decision = m_decision;
    for (uint32_t stripe = 0; stripe < m_stripes; ++stripe) {
        Column* columns = m_columns.data() + (stripe + 1) * stride + 1;
        const Bits* allBits = m_bits.data() + stripe * width;
        const Column inside = Rows(m_task.height - 4 * stripe);
        for (uint32_t x = 0; x < width; ++x) {
            Column column = columns[x];
            if (!(column & kAnySignificant)) continue;
            Column members = With_Neighbours(column) & ~Significant(column) & inside;
            const Column bits = allBits[x];
            // True when no candidate becomes significant, so that neither the flags nor the set of
            // candidates can change within the column.
            if (!(members & bits)) {
                // Nothing changes in this column, so its decisions are written without a branch.
                for (int shift = 0; shift < 12; shift += 3) {
                    *decision = static_cast<uint8_t>(2 * zeroContexts[column >> shift & kNeighbours]);
                    // A byte is written for each row, but the pointer moves on for members only,
                    // so the next write replaces the others. This needs a spare byte behind the
                    // last decision.
                    decision += members >> shift & 1;
                }
                columns[x] = column | members << kVisited;
                continue;
            }
            Column visited = 0;
            while (members) {
                const int shift = std::countr_zero(members);
                const Column row = Column{1} << shift;
                const Column shifted = column >> shift;
                visited |= row;
                const bool bit = bits & row;
                *decision++ = static_cast<uint8_t>(2 * zeroContexts[shifted & kNeighbours] + bit);
                members &= members - 1;
                if (!bit) continue;
                const Column negative = m_signs[stripe * width + x] >> shift & 1;
                *decision++ = static_cast<uint8_t>(Sign_Contexts[Sign_Index(shifted)] ^ negative);
                Measure<Measured>(m_significanceTable, stripe, x, static_cast<uint32_t>(shift));
                Mark_Significant(columns + x, column, stride, shift, negative, causal);
                // A sample that has just become significant can make rows further down candidates;
                // rows up to this one are masked out.
                members = With_Neighbours(column) & ~Significant(column) & inside & ~(2 * row - 1);
            }
            columns[x] = column | visited << kVisited;
        }
    }
    m_decision = decision;
}

template <bool Measured>
void JP2_Block_Encoder::Refinement_Pass() {
    const uint32_t width = m_task.width;
    uint8_t* decision = m_decision;
    for (uint32_t stripe = 0; stripe < m_stripes; ++stripe) {
        Column* columns = m_columns.data() + (stripe + 1) * (width + 2) + 1;
        const Bits* allBits = m_bits.data() + stripe * width;
        for (uint32_t x = 0; x < width; ++x) {
            const Column column = columns[x];
            const Column members = Significant(column) & ~Visited(column);
            if (!members) continue;
            // Neighbours and refined flags are taken from the column as it was before this pass,
            // since refinement makes nothing significant.
            const Column neighbours = With_Neighbours(column);
            const Column refined = column >> kRefined;
            const uint32_t bits = allBits[x];
            for (int shift = 0; shift < 12; shift += 3) {
                const uint32_t context =
                    refined >> shift & 1 ? kLaterRefinement : kFirstRefinement + (neighbours >> shift & 1);
                *decision = static_cast<uint8_t>(2 * context + (bits >> shift & 1));
                decision += members >> shift & 1;
                // Zeros are measured as well as ones, because either narrows the interval of the
                // value.
                if constexpr (Measured)
                    if (members >> shift & 1)
                        Measure<Measured>(m_refinementTable, stripe, x, static_cast<uint32_t>(shift));
            }
            columns[x] = column | members << kRefined;
        }
    }
    m_decision = decision;
}

template <bool Measured>
void JP2_Block_Encoder::Cleanup_Pass() {
    const Zero_Contexts& zeroContexts = Zero_Contexts_Of(m_task.orientation);
    const bool causal = m_task.style & JP2_STYLE_CAUSAL;
    const uint32_t width = m_task.width;
    const std::ptrdiff_t stride = width + 2;
    uint8_t* decision = m_decision;
    for (uint32_t stripe = 0; stripe < m_stripes; ++stripe) {
        Column* columns = m_columns.data() + (stripe + 1) * stride + 1;
        const Bits* allBits = m_bits.data() + stripe * width;
        const Column inside = Rows(m_task.height - 4 * stripe);
        for (uint32_t x = 0; x < width; ++x) {
            Column column = columns[x];
            const Column bits = allBits[x];
            Column members = ~Significant(column) & ~Visited(column) & inside;
            bool found = false; // by the run-length decisions, which replace its own
            if (!(column & kAnySignificant) && inside == kAllRows) {
                *decision++ = 2 * JP2_MQ_RUN_LENGTH + (bits != 0);
                // The single zero decision covers all four rows.
                if (!bits) continue;
                const int shift = std::countr_zero(bits);
                const int row = shift / 3;
                *decision++ = static_cast<uint8_t>(2 * JP2_MQ_UNIFORM + (row >> 1));
                *decision++ = static_cast<uint8_t>(2 * JP2_MQ_UNIFORM + (row & 1));
                // If rows 2 and 3 hold ones, shift is 6, the decisions 1 and 0 name row 2, and
                // rows 0 and 1 leave the set.
                members &= ~((Column{1} << shift) - 1);
                found = true;
            }
            while (members) {
                const int shift = std::countr_zero(members);
                const Column shifted = column >> shift;
                const bool bit = bits >> shift & 1;
                // For the row named by the run-length decisions, the one bit is already told, so
                // only its sign follows.
                if (!found) *decision++ = static_cast<uint8_t>(2 * zeroContexts[shifted & kNeighbours] + bit);
                found = false;
                members &= members - 1;
                if (!bit) continue;
                const Column negative = m_signs[stripe * width + x] >> shift & 1;
                *decision++ = static_cast<uint8_t>(Sign_Contexts[Sign_Index(shifted)] ^ negative);
                Measure<Measured>(m_significanceTable, stripe, x, static_cast<uint32_t>(shift));
                Mark_Significant(columns + x, column, stride, shift, negative, causal);
            }
            // Clears the visited flags for the next bit-plane; significant and refined flags stay.
            columns[x] = column & ~(kAllRows << kVisited);
        }
    }
    m_decision = decision;
}
