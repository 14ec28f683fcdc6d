/*
 * Rebuilds the rows of a tile component from its wavelet subbands, on demand and up to a chosen
 * resolution. Pulling a row makes the highest level draw in pairs of a low and a high row: the low
 * half of a low row is pulled from the level below in the same way, the other halves come from the
 * subband decoders. Each row is merged horizontally on entry and lifted vertically afterwards, in
 * a ring buffer of eight rows. Levels and bands start near the first wanted row and only move
 * forward, so rows have to be pulled in order.
 */
#include "codecs/jpeg2000/lifting.h"
#include "codecs/jpeg2000/subbanddecoder.h"
#include "codecs/jpeg2000/synthesisscale.h"
#include "codecs/jpeg2000/wavelet.h"

#include <utility>
#include <variant>

namespace {

template <typename Filter>
class InverseTransform {
public:
    using Sample = typename Filter::Sample;

    InverseTransform(std::pmr::memory_resource* memory, const JP2_Tile_Component& component, uint32_t top)
        : m_levels(memory), m_bands(memory) {
        m_levels.reserve(top);
        m_bands.reserve(3 * top + 1);
        const uint32_t shift = component.coding.levels - top;
        const JP2_Rect& bounds = component.resolutions[top].bounds;
        // The window counts in full resolution. With a shift of 2, rows 10 up to but not including
        // 21 become 2 up to 6: the start rounds down and the end up, so that partly covered rows
        // are kept.
        m_begin = std::max(component.window.y0 >> shift, bounds.y0);
        m_end = std::min(JP2_Ceil_Shift(component.window.y1, shift), bounds.y1);
        // Begin() then equals End(), and no row is pulled.
        if (component.window.Empty() || bounds.Empty()) m_end = m_begin;

        // What the current level must hand out. Each turn widens this by the reach of the filter
        // and halves it for the level below.
        uint32_t begin = m_begin, end = m_end;
        for (uint32_t r = top; r > 0; --r) {
            const JP2_Resolution& resolution = component.resolutions[r];
            const Level& level = m_levels.emplace_back(memory, resolution.bounds, begin, end);
            // Low row n stands at 2n and high row n at 2n + 1. A level that begins at 6 needs low
            // 3 and high 3 first, one that begins at 5 low 3 and high 2.
            const uint32_t firstLow = static_cast<uint32_t>((level.begin + 1) / 2);
            const uint32_t firstHigh = static_cast<uint32_t>(level.begin / 2);
            // HL is the high half of the low rows and so counts along with them; LH and HH make up
            // the high rows.
            for (const JP2_Band& band : resolution.bands)
                m_bands.emplace_back(memory, band, JP2_Synthesis_Scale(component, top, band),
                                     band.orientation == JP2_Orientation::HL ? firstLow : firstHigh);
            begin = firstLow;
            // Exclusive again: an end of 9 takes in the even rows 0 to 8, which are low rows 0 to
            // 4, so 5.
            end = static_cast<uint32_t>((level.end + 1) / 2);
        }
        const JP2_Band& lowest = component.resolutions[0].bands[0];
        m_bands.emplace_back(memory, lowest, JP2_Synthesis_Scale(component, top, lowest), begin);
    }

    // The rows that can be pulled, in the bounds of the highest resolution.
    uint32_t Begin() const { return m_begin; }
    uint32_t End() const { return m_end; }
    Sample* Pull_Line(JP2_Block_Input& input) { return Next_Row(0, input); }

private:
    // Rows of a level are numbered as in its bounds, so that their parity tells low from high.
    struct Level {
        static constexpr uint32_t slots = 8; // at least the steps plus three, and a power of two
        static constexpr uint32_t reach = 4; // of the longest filter

        // Rows [first, last) are wanted. Those around them that the filter needs are made too, and treated as
        // if the level ended there: what that spoils doesn't reach the wanted ones.
        Level(std::pmr::memory_resource* memory, const JP2_Rect& area, uint32_t first, uint32_t last)
            : bounds(area), begin(std::max(area.y0, (first - std::min(first, reach)) & ~1u)),
              end(std::min<int64_t>(area.y1, int64_t{last} + reach)), next(begin | 1), out(first),
              rows(std::size_t{slots} * area.Width(), memory) {}

        Sample* Row(int64_t row) { return rows.data() + (row % slots) * bounds.Width(); }
        bool Has(int64_t row) const { return row >= begin && row < end; }

        JP2_Rect bounds;
        // For a first wanted row of 11, begin is 11 - 4 = 7, made even to 6 so that input starts
        // with a low row. Only the top of the level itself can make it odd; the first pair then
        // lacks its low row.
        int64_t begin, end;
        int64_t next; // odd row that the next step brings in
        int64_t out;  // row to hand out next
        JP2_Vector<Sample> rows;
    };

    // The level behind the last one is the strip of the lowest band.
    Sample* Next_Row(std::size_t index, JP2_Block_Input& input) {
        if (index == m_levels.size()) return m_bands.back().Next_Row(input);
        Level& level = m_levels[index];
        // Happens below a level of one odd column, where Merge doesn't touch the low half.
        if (level.bounds.Empty()) return nullptr;
        if (level.bounds.Height() == 1) return Merge_Single_Row(index, input);
        // The row above the last finished one is still needed by its neighbour.
        while (level.out > level.next - 2 - Filter::steps) Advance(index, input);
        // The caller may overwrite the row, as Merge does, because no later step of this level
        // reads it.
        return level.Row(level.out++);
    }

    // Takes in a low and a high row. Every lifting step runs one row behind the one before it.
    void Advance(std::size_t index, JP2_Block_Input& input) {
        // With four steps and odd = 9, rows 8 and 9 come in, then step 4 lifts row 8, step 3 row
        // 7, step 2 row 6 and step 1 row 5. Row 6 has its final values too, but the next round
        // reads it to lift row 7, so only rows up to 5 may go out.
        Level& level = m_levels[index];
        const int64_t odd = level.next;
        // Past the end no more rows come in, and the calls just push the last ones through the
        // remaining steps.
        if (level.Has(odd - 1)) Merge_Low_Row(index, level.Row(odd - 1), input);
        if (level.Has(odd)) Merge_High_Row(index, level.Row(odd), input);
        [&]<int... Behind>(std::integer_sequence<int, Behind...>) {
            (Lift_Row<Filter::steps - Behind>(level, odd - Behind - 1), ...);
        }
        (std::make_integer_sequence<int, Filter::steps>());
        level.next += 2;
    }

    template <int Step>
    static void Lift_Row(Level& level, int64_t row) {
        if (!level.Has(row)) return;
        // Mirrors at the ends of the rows that are made, which may lie inside the level. A level
        // of one row has no neighbour to mirror and is handled apart.
        const Sample* above = level.Row(level.Has(row - 1) ? row - 1 : row + 1);
        const Sample* below = level.Row(level.Has(row + 1) ? row + 1 : row - 1);
        JP2_Lift<Filter, Step, true>(level.Row(row), above, below, level.bounds.Width());
    }

    Sample* Merge_Single_Row(std::size_t index, JP2_Block_Input& input) {
        Level& level = m_levels[index];
        // Any slot will do, since the level has just this row.
        Sample* row = level.Row(0);
        if (level.bounds.y0 % 2 == 0) {
            Merge_Low_Row(index, row, input);
            return row;
        }
        Merge_High_Row(index, row, input);
        // Takes back the doubling of a lone high row in the forward transform.
        for (uint32_t x = 0; x < level.bounds.Width(); ++x) row[x] = Filter::Halve(row[x]);
        return row;
    }

    void Merge_Low_Row(std::size_t index, Sample* row, JP2_Block_Input& input) {
        // The level below may have to take in several pairs of its own before it can give this
        // row.
        Sample* low = Next_Row(index + 1, input);
        Merge(m_levels[index].bounds, low, m_bands[3 * index].Next_Row(input), row);
    }

    void Merge_High_Row(std::size_t index, Sample* row, JP2_Block_Input& input) {
        Sample* low = m_bands[3 * index + 1].Next_Row(input);
        Merge(m_levels[index].bounds, low, m_bands[3 * index + 2].Next_Row(input), row);
    }

    // Lifts in place, so the contents of low and high are used up afterwards.
    static void Merge(const JP2_Rect& bounds, Sample* low, Sample* high, Sample* row) {
        const uint32_t width = bounds.Width(), odd = bounds.x0 % 2;
        if (width == 1) {
            // With an odd x0 there is no low column, and low may be null.
            row[0] = odd ? Filter::Halve(high[0]) : low[0];
            return;
        }
        const uint32_t lowCount = (width + 1 - odd) / 2, highCount = width - lowCount;
        const int oddOffset = odd ? -1 : 0, evenOffset = odd ? 0 : -1;
        // The forward steps are undone from the last to the first, so that each sees the
        // neighbours it was made with.
        if constexpr (Filter::steps == 4) {
            JP2_Lift_Along<Filter, 4, true>(low, lowCount, high, highCount, evenOffset);
            JP2_Lift_Along<Filter, 3, true>(high, highCount, low, lowCount, oddOffset);
        }
        JP2_Lift_Along<Filter, 2, true>(low, lowCount, high, highCount, evenOffset);
        JP2_Lift_Along<Filter, 1, true>(high, highCount, low, lowCount, oddOffset);
        const Sample* first = odd ? high : low;
        const Sample* second = odd ? low : high;
        // Column 0 belongs to first. Of 5 columns, two pairs are woven here, and first[2] remains
        // for the last one.
        for (uint32_t i = 0; i < width / 2; ++i) {
            row[2 * i] = first[i];
            row[2 * i + 1] = second[i];
        }
        if (width % 2 != 0) row[width - 1] = first[width / 2];
    }

    uint32_t m_begin = 0, m_end = 0;
    JP2_Vector<Level> m_levels;                      // the highest resolution first
    JP2_Vector<JP2_Subband_Decoder<Sample>> m_bands; // HL, LH and HH of each level, and LL at the end
};

using AnyTransform =
    std::variant<InverseTransform<JP2_Filter_53<int16_t>>, InverseTransform<JP2_Filter_53<int32_t>>,
                 InverseTransform<JP2_Filter_97_Fixed>, InverseTransform<JP2_Filter_97_Float>>;

// This also settles the sample type behind the untyped rows of Pull_Line, so their reader must go
// by the same two flags.
AnyTransform MakeTransform(std::pmr::memory_resource* memory, const JP2_Tile_Component& component,
                           uint32_t resolution) {
    if (component.coding.reversible) {
        if (component.wide) return InverseTransform<JP2_Filter_53<int32_t>>(memory, component, resolution);
        return InverseTransform<JP2_Filter_53<int16_t>>(memory, component, resolution);
    }
    if (component.wide) return InverseTransform<JP2_Filter_97_Float>(memory, component, resolution);
    return InverseTransform<JP2_Filter_97_Fixed>(memory, component, resolution);
}

} // namespace

struct JP2_Inverse_Wavelet::State {
    State(std::pmr::memory_resource* memory, const JP2_Tile_Component& component, uint32_t resolution,
          JP2_Codeblock_Source& source)
        : row(component.resolutions[resolution].bounds.y0), input{component, source, memory},
          transform(MakeTransform(memory, component, resolution)) {}

    uint32_t row; // the next one, counted as in the resolution's bounds
    JP2_Block_Input input;
    AnyTransform transform;
};

JP2_Inverse_Wavelet::JP2_Inverse_Wavelet(std::pmr::memory_resource* memory,
                                         const JP2_Tile_Component& component, uint32_t resolution,
                                         JP2_Codeblock_Source& source)
    : m_state(JP2_New<State>(memory, memory, component, resolution, source)) {}

// Needs the complete State, like the constructor.
JP2_Inverse_Wavelet::~JP2_Inverse_Wavelet() = default;

// Counts each row of the resolution, wanted or not: with bounds from 0 and Begin() at 20, the
// first 20 calls give null and decode nothing. Use a row before the next call, which may reuse its
// buffer.
int32_t JP2_Inverse_Wavelet::Pull_Line(void*& row) {
    row = nullptr;
    std::visit(
        [&](auto& transform) {
            if (m_state->row >= transform.Begin() && m_state->row < transform.End())
                row = transform.Pull_Line(m_state->input);
        },
        m_state->transform);
    ++m_state->row;
    return JP2_Success;
}
