/*
 * Splits the rows of a tile component into wavelet subbands as they arrive, with a ring buffer of
 * eight rows for each level. Once enough rows are there, the vertical lifting steps finish a high
 * and a low row, which are then split horizontally. Three of the four halves go to the subband
 * encoders; the low half of a low row becomes the next row of the level below, down to the lowest
 * band. The caller alternates Next_Line and Line_Written, once for each row of the component, and
 * the last row flushes what the buffers still hold.
 */
#include "codecs/jpeg2000/lifting.h"
#include "codecs/jpeg2000/subbandencoder.h"
#include "codecs/jpeg2000/synthesisscale.h"
#include "codecs/jpeg2000/wavelet.h"

#include <utility>
#include <variant>

namespace {

// Vertical lifting comes before horizontal here and after it in the inverse. Integer filters
// round, so only this exact reversal gives the same samples back.
template <typename Filter>
class ForwardTransform {
public:
    using Sample = typename Filter::Sample;

    ForwardTransform(std::pmr::memory_resource* memory, const JP2_Tile_Component& component)
        : m_levels(memory), m_bands(memory) {
        const uint32_t levels = component.coding.levels;
        // Both are reserved to their final length. The order of filling matters: the bands of
        // level i are looked up at 3 * i to 3 * i + 2, the lowest one at the back.
        m_levels.reserve(levels);
        m_bands.reserve(3 * levels + 1);
        for (uint32_t r = levels; r > 0; --r) {
            const JP2_Resolution& resolution = component.resolutions[r];
            m_levels.emplace_back(memory, resolution.bounds);
            for (const JP2_Band& band : resolution.bands)
                m_bands.emplace_back(memory, band, JP2_Synthesis_Scale(component, levels, band));
        }
        const JP2_Band& lowest = component.resolutions[0].bands[0];
        m_bands.emplace_back(memory, lowest, JP2_Synthesis_Scale(component, levels, lowest));
    }

    Sample* Next_Row() { return Next_Row(0); }
    int32_t Row_Written(JP2_Block_Output& output) { return Row_Written(0, output); }

private:
    // Rows of a level are numbered as in its bounds, so that their parity tells low from high.
    struct Level {
        // With four steps, the arrival of even row e reaches back to e - 5, so six rows are in use
        // at once.
        static constexpr uint32_t slots = 8; // at least the steps plus two, and a power of two

        Level(std::pmr::memory_resource* memory, const JP2_Rect& area)
            : bounds(area), next(area.y0), rows(std::size_t{slots} * area.Width(), memory) {}

        // Rows that lie 8 apart share a slot: 3, 11 and 19 all use slot 3.
        Sample* Row(int64_t row) { return rows.data() + (row % slots) * bounds.Width(); }
        bool Has(int64_t row) const { return row >= bounds.y0 && row < bounds.y1; }

        JP2_Rect bounds;
        uint32_t next;
        JP2_Vector<Sample> rows;
    };

    // The level behind the last one is the strip of the lowest band.
    Sample* Next_Row(std::size_t level) {
        return level == m_levels.size() ? m_bands.back().Next_Row()
                                        : m_levels[level].Row(m_levels[level].next);
    }

    int32_t Row_Written(std::size_t index, JP2_Block_Output& output) {
        if (index == m_levels.size()) return m_bands.back().Row_Written(output);
        Level& level = m_levels[index];
        // Below a level of a single odd column, such as x from 1 to 2, the rows have no width and
        // end here.
        if (level.bounds.Empty()) return JP2_Success;
        if (level.bounds.Height() == 1) return Split_Single_Row(index, output);
        const uint32_t row = level.next++;
        // An odd row only waits: it can't be lifted before the even row below it is there.
        int32_t result = row % 2 == 0 ? Advance(index, row, output) : JP2_Success;
        // Only the last row goes on from here. With two steps and rows 0 to 4, row 4 has just
        // finished rows 3 and 2; an Advance for the absent row 6 finishes row 4, and 8 ends the
        // loop, as 8 - 2 is past the end.
        if (level.next < level.bounds.y1) return result;
        // Run the pipeline dry.
        for (int64_t even = row + 2 - row % 2;
             result == JP2_Success && even - Filter::steps < level.bounds.y1; even += 2)
            result = Advance(index, even, output);
        return result;
    }

    // The even row arrived, or would have if the level went on. Every lifting step runs one row behind the
    // one before it, and the last two leave a finished row each.
    int32_t Advance(std::size_t index, int64_t even, JP2_Block_Output& output) {
        // With four steps and even = 8, step 1 lifts row 7, step 2 row 6, step 3 row 5 and step 4
        // row 4; after that rows 5 and 4 are done.
        Level& level = m_levels[index];
        // A part of the columns goes through all steps while it is in the fastest cache.
        constexpr uint32_t columns = 512;
        // Vertical lifting never mixes columns, so the parts may run one after another. Within a
        // part the steps must keep their order, as each reads what the one before it wrote.
        for (uint32_t x = 0; x < level.bounds.Width(); x += columns)
            [&]<int... Step>(std::integer_sequence<int, Step...>) {
                const uint32_t count = std::min(columns, level.bounds.Width() - x);
                (Lift_Row<Step + 1>(level, even - Step - 1, x, count), ...);
            }
        (std::make_integer_sequence<int, Filter::steps>());
        // Splitting must leave the high row as it is: the last step reads it once more in the next
        // Advance, for the low row below it.
        const int64_t high = even - Filter::steps + 1, low = high - 1;
        int32_t result = JP2_Success;
        if (level.Has(high)) result = Split_High_Row(index, level.Row(high), output);
        if (result == JP2_Success && level.Has(low)) result = Split_Low_Row(index, level.Row(low), output);
        return result;
    }

    template <int Step>
    static void Lift_Row(Level& level, int64_t row, uint32_t x, uint32_t count) {
        if (!level.Has(row)) return;
        // At an edge the one neighbour counts twice (symmetric extension). That takes at least two
        // rows, so a level of one row must not get here.
        const Sample* above = level.Row(level.Has(row - 1) ? row - 1 : row + 1);
        const Sample* below = level.Row(level.Has(row + 1) ? row + 1 : row - 1);
        JP2_Lift<Filter, Step, false>(level.Row(row) + x, above + x, below + x, count);
    }

    int32_t Split_Single_Row(std::size_t index, JP2_Block_Output& output) {
        Level& level = m_levels[index];
        Sample* row = level.Row(level.next);
        // A lone row at an even position is low as it stands; at an odd one it is high and
        // doubled, which the inverse halves again.
        if (level.bounds.y0 % 2 == 0) return Split_Low_Row(index, row, output);
        for (uint32_t x = 0; x < level.bounds.Width(); ++x) row[x] = Filter::Double(row[x]);
        return Split_High_Row(index, row, output);
    }

    int32_t Split_Low_Row(std::size_t index, const Sample* row, JP2_Block_Output& output) {
        JP2_Subband_Encoder<Sample>& hl = m_bands[3 * index];
        // The low half is written straight into the buffer of the level below and reported there
        // afterwards, which may set off that level's own lifting, and so on down to the lowest
        // band within one call.
        Split(m_levels[index].bounds, row, Next_Row(index + 1), hl.Next_Row());
        const int32_t result = hl.Row_Written(output);
        return result == JP2_Success ? Row_Written(index + 1, output) : result;
    }

    int32_t Split_High_Row(std::size_t index, const Sample* row, JP2_Block_Output& output) {
        JP2_Subband_Encoder<Sample>& lh = m_bands[3 * index + 1];
        JP2_Subband_Encoder<Sample>& hh = m_bands[3 * index + 2];
        Split(m_levels[index].bounds, row, lh.Next_Row(), hh.Next_Row());
        const int32_t result = lh.Row_Written(output);
        return result == JP2_Success ? hh.Row_Written(output) : result;
    }

    static void Split(const JP2_Rect& bounds, const Sample* row, Sample* low, Sample* high) {
        const uint32_t width = bounds.Width(), odd = bounds.x0 % 2;
        // A single column follows the same rule as a single row.
        if (width == 1) {
            if (odd)
                high[0] = Filter::Double(row[0]);
            else
                low[0] = row[0];
            return;
        }
        // 5 columns from an even x0 give 3 low and 2 high ones, from an odd x0 2 low and 3 high.
        const uint32_t lowCount = (width + 1 - odd) / 2, highCount = width - lowCount;
        for (uint32_t i = 0; i < lowCount; ++i) low[i] = row[2 * i + odd];
        for (uint32_t i = 0; i < highCount; ++i) high[i] = row[2 * i + 1 - odd];
        // The offset leads to the left neighbour: with an even x0, high[i] lies between low[i] and
        // low[i + 1], but low[i] between high[i - 1] and high[i]. An odd x0 swaps the two cases.
        const int oddOffset = odd ? -1 : 0, evenOffset = odd ? 0 : -1;
        JP2_Lift_Along<Filter, 1, false>(high, highCount, low, lowCount, oddOffset);
        JP2_Lift_Along<Filter, 2, false>(low, lowCount, high, highCount, evenOffset);
        if constexpr (Filter::steps == 4) {
            JP2_Lift_Along<Filter, 3, false>(high, highCount, low, lowCount, oddOffset);
            JP2_Lift_Along<Filter, 4, false>(low, lowCount, high, highCount, evenOffset);
        }
    }

    JP2_Vector<Level> m_levels;                      // the full size first
    JP2_Vector<JP2_Subband_Encoder<Sample>> m_bands; // HL, LH and HH of each level, and LL at the end
};

using AnyTransform =
    std::variant<ForwardTransform<JP2_Filter_53<int16_t>>, ForwardTransform<JP2_Filter_53<int32_t>>,
                 ForwardTransform<JP2_Filter_97_Fixed>, ForwardTransform<JP2_Filter_97_Float>>;

// The choice also fixes the sample type behind the untyped rows of Next_Line, so whoever fills
// them must go by the same two flags.
AnyTransform MakeTransform(std::pmr::memory_resource* memory, const JP2_Tile_Component& component) {
    using std::in_place_type;
    if (component.coding.reversible) {
        if (component.wide) return ForwardTransform<JP2_Filter_53<int32_t>>(memory, component);
        return ForwardTransform<JP2_Filter_53<int16_t>>(memory, component);
    }
    if (component.wide) return ForwardTransform<JP2_Filter_97_Float>(memory, component);
    return ForwardTransform<JP2_Filter_97_Fixed>(memory, component);
}

} // namespace

struct JP2_Forward_Wavelet::State {
    State(std::pmr::memory_resource* memory, const JP2_Tile_Component& component,
          const JP2_T1_Distortion_Tables* distortion, JP2_Block_Encoder& coder, JP2_Codeblock_Sink& sink)
        : output{component, distortion, sink, coder}, transform(MakeTransform(memory, component)) {}

    JP2_Block_Output output;
    AnyTransform transform;
};

JP2_Forward_Wavelet::JP2_Forward_Wavelet(std::pmr::memory_resource* memory,
                                         const JP2_Tile_Component& component,
                                         const JP2_T1_Distortion_Tables* distortion, JP2_Block_Encoder& coder,
                                         JP2_Codeblock_Sink& sink)
    : m_state(JP2_New<State>(memory, memory, component, distortion, coder, sink)) {}

// Defaulted here because State is complete only in this file.
JP2_Forward_Wavelet::~JP2_Forward_Wavelet() = default;

void* JP2_Forward_Wavelet::Next_Line() {
    return std::visit([](auto& transform) -> void* { return transform.Next_Row(); }, m_state->transform);
}

// The levels count these calls to recognise their last row, so there must be exactly one for each
// row, from top to bottom. A failure in a band is returned at once, and what is left of the row
// isn't delivered.
int32_t JP2_Forward_Wavelet::Line_Written() {
    return std::visit([this](auto& transform) { return transform.Row_Written(m_state->output); },
                      m_state->transform);
}
