// The connected components of a page: sets of black pixels that touch each other, diagonals included.
// They are what the encoder compares, sorts into classes and turns into symbols.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/jbig2/bitmap.h"

namespace jbig2 {

struct JB2_Symbol;

// The black runs of a page, added row by row from row 0. Of a page that is finer than any writing the rest is
// left out: its symbols aren't worth the memory that it takes to find them.
class JB2_Run_Array {
public:
    static constexpr std::size_t kMostRuns = std::size_t{1} << 24;

    struct Run {
        std::uint32_t first;
        std::uint32_t last; // inclusive
        std::uint32_t row;
    };

    explicit JB2_Run_Array(JB2_Memory& memory) : m_runs(memory) {}

    void Add_Line(const std::uint8_t* line, std::uint32_t width, std::uint32_t row);
    // The component of each run. Components are numbered from 0 by their first runs in reading order.
    JB2_Vector<std::uint32_t> Connect() const;

    const JB2_Vector<Run>& Runs() const { return m_runs; }
    bool Is_Too_Fine() const { return m_runs.size() > kMostRuns; }

private:
    JB2_Vector<Run> m_runs;
};

// One component with a bitmap of its own, whose column 0 is the component's left column.
// The bitmap belongs to the component array.
struct JB2_Component {
    std::uint32_t left = 0;
    std::uint32_t top = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t count = 0; // black pixels
    std::uint32_t stride = 0;
    const std::uint8_t* bitmap = nullptr;
    JB2_Symbol* symbol = nullptr; // the symbol that codes the component, once there is one
    // The rows by which the symbol lies lower than the component; only lossy coding shifts.
    std::int32_t verticalShift = 0;

    const std::uint8_t* Row(std::uint32_t row) const { return bitmap + std::size_t{row} * stride; }

    JB2_Bitmap_View View() const { return {width, height, bitmap, stride}; }

    // Enclosed holes plus one for the surroundings. Counted on first use.
    std::uint32_t White_Regions(JB2_Memory& memory) const;

private:
    mutable std::uint32_t m_whiteRegions = 0;
};

// Whether laying the second component over the first, top left corners together, gives a shape with as many
// holes as either has.
bool JB2_Component_Same_Topology(JB2_Memory& memory, const JB2_Component& first, const JB2_Component& second);

// The components of a page, by ascending height, then width.
class JB2_Component_Array {
public:
    // At least so many bytes may be read past the last row of a bitmap, so that comparisons can take whole
    // words.
    static constexpr std::size_t kBitmapPadding = 8;

    // `lossless` leaves out specks, large shapes and pictures: they cost more as symbols than in place. Of a
    // page that is too fine all is left out.
    JB2_Component_Array(JB2_Memory& memory, const JB2_Run_Array& runs, bool lossless);

    std::span<JB2_Component> Components() { return m_components; }
    bool Left_Out_Some() const { return m_leftOutSome; }

private:
    JB2_Vector<JB2_Component> m_components;
    JB2_Vector<std::uint8_t> m_bitmaps;
    bool m_leftOutSome = false;
};

} // namespace jbig2
