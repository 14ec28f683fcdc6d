/*
 * Rebuilds the coefficients of a code-block from its coded segments, starting at the highest
 * bit-plane. Decode resets the shared state, walks the segments and hands each pass to
 * Decode_Pass. The passes go through stripes of four rows and share m_columns, where one entry
 * keeps the significant, visited and refined flags of four samples. Flags left by one pass steer
 * the next, so the order significance, refinement, cleanup matters, and m_bitplane drops after
 * each cleanup.
 */
#include "codecs/jpeg2000/blockdecoder.h"

#include <algorithm>
#include <bit>

using namespace T1;

namespace {

// Passes are counted from the first cleanup pass on. With the bypass, the significance and refinement passes
// from the fifth bit-plane on are raw.
constexpr uint32_t kFirstRawPass = 10;

// Beyond this a value has no room beside its sign; only inconsistent headers ask for it.
constexpr uint32_t kMaxBitplanes = 30;

} // namespace

uint32_t* JP2_Block_Decoder::Decode(const JP2_Codeblock_Data& data, uint32_t width, uint32_t height,
                                    JP2_Orientation orientation, uint8_t style) {
    m_width = width;
    m_height = height;
    m_orientation = orientation;
    m_style = style;
    // Cleared before the early return below, so that a block without usable data yields zeros. The
    // block has to fit JP2_T1_MAX_SAMPLES.
    std::fill_n(m_coefficients.begin(), width * height, 0);
    // With 30 bit-planes the first value written is 3 << 29, which fills bits 29 and 30 and leaves
    // bit 31 to the sign.
    if (data.bitplanes == 0 || data.bitplanes > kMaxBitplanes || data.bytes.empty())
        return m_coefficients.data();
    // A spare stripe above and below and a spare entry on either side give the neighbours of edge
    // samples a place. A block of 64 by 64 takes 18 * 66 entries.
    std::fill_n(m_columns.begin(), ((height + 3) / 4 + 2) * (width + 2), 0);

    m_bitplane = data.bitplanes;
    m_coder.Reset_Contexts();
    std::span<const uint8_t> rest = data.bytes;
    // The top bit-plane has a cleanup pass only, the others have three, so 3 bit-planes give 7
    // passes. Stopping there also keeps m_bitplane above 0 in each pass, as the shifts by
    // m_bitplane - 1 require.
    const uint32_t maxPasses = 3 * data.bitplanes - 2;
    uint32_t pass = 0;
    for (const JP2_Segment& segment : data.segments) {
        const std::size_t available = std::min<std::size_t>(segment.length, rest.size());
        const bool truncated = available < segment.length;
        bool raw = false;
        for (uint32_t i = 0; i < segment.passes; ++i, ++pass) {
            if (pass == maxPasses) return m_coefficients.data();
            // Pass 0 gives 2, a cleanup; passes 1, 2 and 3 give significance, refinement and
            // cleanup of the next bit-plane.
            const Pass kind = static_cast<Pass>((pass + 2) % 3);
            if (i == 0) {
                raw = (style & JP2_STYLE_BYPASS) && pass >= kFirstRawPass && kind != Pass::Cleanup;
                if (raw)
                    m_coder.Begin_Raw(rest.first(available));
                else
                    m_coder.Begin_MQ(rest.first(available));
            }
            Decode_Pass(kind, raw, truncated);
            // Once a shortened segment is used up, later passes and segments are dropped.
            if (truncated && (raw ? m_coder.Raw_Past_End() : m_coder.Past_End(m_coder.registers)))
                return m_coefficients.data();
            if (style & JP2_STYLE_RESET) m_coder.Reset_Contexts();
            if (kind == Pass::Cleanup) --m_bitplane;
        }
        rest = rest.subspan(available);
    }
    return m_coefficients.data();
}

void JP2_Block_Decoder::Decode_Pass(Pass pass, bool raw, bool truncated) {
    switch (pass) {
    case Pass::Significance:
        if (raw)
            truncated ? Significance_Pass<true, true>() : Significance_Pass<true, false>();
        else
            truncated ? Significance_Pass<false, true>() : Significance_Pass<false, false>();
        break;
    case Pass::Refinement:
        if (raw)
            truncated ? Refinement_Pass<true, true>() : Refinement_Pass<true, false>();
        else
            truncated ? Refinement_Pass<false, true>() : Refinement_Pass<false, false>();
        break;
    case Pass::Cleanup:
        truncated ? Cleanup_Pass<true>() : Cleanup_Pass<false>();
        // The encoder ends a cleanup pass with 1, 0, 1, 0 in this mode. They are read to keep the
        // coder in step; their values are not compared.
        if (m_style & JP2_STYLE_SEGMENTATION)
            for (int i = 0; i < 4; ++i) m_coder.Decode(m_coder.registers, JP2_MQ_UNIFORM);
        break;
    }
}

template <bool Raw, bool Truncated>
void JP2_Block_Decoder::Significance_Pass() {
    const Zero_Contexts& zeroContexts = Zero_Contexts_Of(m_orientation);
    const bool causal = m_style & JP2_STYLE_CAUSAL;
    const uint32_t width = m_width;
    const std::ptrdiff_t stride = width + 2;
    // The new one bit with the half bit below it. For m_bitplane 3 this is 12, twice 6, the middle
    // of 4 to 8.
    const uint32_t value = 3u << (m_bitplane - 1);
    // The pass works on a copy, which has to be written back on every way out, since Decode and
    // the next pass read m_coder.registers.
    JP2_MQ_Decoder::Registers registers = m_coder.registers;
    for (uint32_t y = 0; y < m_height; y += 4) {
        Column* columns = m_columns.data() + (y / 4 + 1) * stride + 1;
        uint32_t* coefficients = m_coefficients.data() + y * width;
        const Column inside = Rows(m_height - y);
        for (uint32_t x = 0; x < width; ++x) {
            Column column = columns[x];
            if (!(column & kAnySignificant)) continue;
            if constexpr (Truncated)
                if (Raw ? m_coder.Raw_Past_End() : m_coder.Past_End(registers)) {
                    m_coder.registers = registers;
                    return;
                }
            // Samples still insignificant that have a significant neighbour; inside removes the
            // rows that a short last stripe lacks.
            Column members = With_Neighbours(column) & ~Significant(column) & inside;
            if (!members) continue;
            Column visited = 0;
            do {
                // Rows lie three bits apart, so shift is 0, 3, 6 or 9 and shift / 3 is the row.
                const int shift = std::countr_zero(members);
                const Column row = Column{1} << shift;
                const Column shifted = column >> shift;
                visited |= row;
                members &= members - 1;
                if (!(Raw ? m_coder.Read_Raw_Bit()
                          : m_coder.Decode_Evenly(registers, zeroContexts[shifted & kNeighbours])))
                    continue;
                Column negative;
                if constexpr (Raw) {
                    negative = m_coder.Read_Raw_Bit();
                } else {
                    const uint32_t sign = Sign_Contexts[Sign_Index(shifted)];
                    // Bit 0 of the table entry is the expected sign, the bits above it are the
                    // context. The decoded bit tells whether the expectation failed.
                    negative = m_coder.Decode_Evenly(registers, sign >> 1) ^ (sign & 1);
                }
                coefficients[static_cast<uint32_t>(shift) / 3 * width + x] =
                    value | static_cast<uint32_t>(negative) << 31;
                Mark_Significant(columns + x, column, stride, shift, negative, causal);
                // The new significant sample can draw in rows below it, so the set is rebuilt.
                // With shift 3, row is 8 and the mask 15 leaves only the rows at 6 and 9.
                members = With_Neighbours(column) & ~Significant(column) & inside & ~(2 * row - 1);
            } while (members);
            // Samples that decoded to zero are marked too: refinement must skip what became
            // significant here, and cleanup all that was coded here.
            columns[x] = column | visited << kVisited;
        }
    }
    m_coder.registers = registers;
}

template <bool Raw, bool Truncated>
void JP2_Block_Decoder::Refinement_Pass() {
    const uint32_t width = m_width;
    // A zero clears the former middle bit; either way the middle moves one bit down.
    const uint32_t middle = 1u << (m_bitplane - 1);
    JP2_MQ_Decoder::Registers registers = m_coder.registers;
    for (uint32_t y = 0; y < m_height; y += 4) {
        Column* columns = m_columns.data() + (y / 4 + 1) * (width + 2) + 1;
        uint32_t* coefficients = m_coefficients.data() + y * width;
        for (uint32_t x = 0; x < width; ++x) {
            const Column column = columns[x];
            Column members = Significant(column) & ~Visited(column);
            if (!members) continue;
            if constexpr (Truncated)
                if (Raw ? m_coder.Raw_Past_End() : m_coder.Past_End(registers)) {
                    m_coder.registers = registers;
                    return;
                }
            // The local column keeps the old flags, so the context below still tells a first
            // refinement from a later one.
            columns[x] = column | members << kRefined;
            const Column neighbours = With_Neighbours(column);
            do {
                const int shift = std::countr_zero(members);
                members &= members - 1;
                const uint32_t context = column >> (kRefined + shift) & 1
                                             ? kLaterRefinement
                                             : kFirstRefinement + (neighbours >> shift & 1);
                const uint32_t bit = Raw ? m_coder.Read_Raw_Bit() : m_coder.Decode_Evenly(registers, context);
                uint32_t& coefficient = coefficients[static_cast<uint32_t>(shift) / 3 * width + x];
                // Take 12 with m_bitplane 2: a one gives 14, twice 7, and a zero gives 12 ^ 4 | 2
                // = 10, twice 5.
                coefficient = (coefficient ^ (1 - bit) << m_bitplane) | middle;
            } while (members);
        }
    }
    m_coder.registers = registers;
}

template <bool Truncated>
void JP2_Block_Decoder::Cleanup_Pass() {
    const Zero_Contexts& zeroContexts = Zero_Contexts_Of(m_orientation);
    const bool causal = m_style & JP2_STYLE_CAUSAL;
    const uint32_t width = m_width;
    const std::ptrdiff_t stride = width + 2;
    const uint32_t value = 3u << (m_bitplane - 1);
    JP2_MQ_Decoder::Registers registers = m_coder.registers;
    for (uint32_t y = 0; y < m_height; y += 4) {
        Column* columns = m_columns.data() + (y / 4 + 1) * stride + 1;
        uint32_t* coefficients = m_coefficients.data() + y * width;
        const Column inside = Rows(m_height - y);
        for (uint32_t x = 0; x < width; ++x) {
            if constexpr (Truncated)
                if (m_coder.Past_End(registers)) {
                    m_coder.registers = registers;
                    return;
                }
            Column column = columns[x];
            Column members = ~Significant(column) & ~Visited(column) & inside;
            bool found = false; // by the run-length decisions, which replace its own
            if (!(column & kAnySignificant) && inside == kAllRows) {
                // A zero leaves the whole column insignificant. It has no visited flags to clear,
                // because the significance pass skips such columns too.
                if (!m_coder.Decode(registers, JP2_MQ_RUN_LENGTH)) continue;
                const uint32_t high = m_coder.Decode(registers, JP2_MQ_UNIFORM);
                const uint32_t row = 2 * high + m_coder.Decode(registers, JP2_MQ_UNIFORM);
                // Decisions 1 and 0 mean row 2; the mask 63 then removes rows 0 and 1, which are
                // known to be zero.
                members &= ~((Column{1} << (3 * row)) - 1);
                found = true;
            }
            while (members) {
                const int shift = std::countr_zero(members);
                const Column shifted = column >> shift;
                members &= members - 1;
                if (!found && !m_coder.Decode(registers, zeroContexts[shifted & kNeighbours])) continue;
                found = false;
                const uint32_t sign = Sign_Contexts[Sign_Index(shifted)];
                const Column negative = m_coder.Decode_Evenly(registers, sign >> 1) ^ (sign & 1);
                coefficients[static_cast<uint32_t>(shift) / 3 * width + x] =
                    value | static_cast<uint32_t>(negative) << 31;
                Mark_Significant(columns + x, column, stride, shift, negative, causal);
            }
            // The visited flags are valid for one bit-plane only, so the next significance pass
            // starts without them.
            columns[x] = column & ~(kAllRows << kVisited);
        }
    }
    m_coder.registers = registers;
}
