/*
 * Turns the rows of a bitonal page into runs of black pixels, joins touching runs into components
 * and gives each component a packed bitmap. Rows must be added in ascending order, since the
 * joining step walks neighbouring rows side by side. The component array then draws a box around
 * the runs of each number, sorts the boxes and paints the same runs into one shared block of
 * bytes. White areas are counted by a flood fill, so that two shapes can be compared by their
 * holes.
 */
#include "codecs/jbig2/component.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <tuple>

#include "codecs/jbig2/disjointsets.h"
#include "codecs/jbig2/linescan.h"

namespace jbig2 {

namespace {

// The bounds and black pixel count of one component. The edges start the wrong way round so that
// the first run sets all four; before that, Width and Height mean nothing.
struct Box {
    std::uint32_t left = std::numeric_limits<std::uint32_t>::max();
    std::uint32_t right = 0;
    std::uint32_t top = std::numeric_limits<std::uint32_t>::max();
    std::uint32_t bottom = 0;
    std::uint32_t count = 0;

    std::uint32_t Width() const { return right - left + 1; }
    std::uint32_t Height() const { return bottom - top + 1; }
    // Two spare bytes follow the pixels of each row: 9 pixels take 2 + 2 = 4 bytes.
    std::size_t Stride() const { return (std::size_t{Width()} + 7) / 8 + 2; }

    void Add(const JB2_Run_Array::Run& run) {
        left = std::min(left, run.first);
        right = std::max(right, run.last);
        top = std::min(top, run.row);
        bottom = std::max(bottom, run.row);
        count += run.last - run.first + 1;
    }

    // Sides of exactly 500 and counts of exactly 4 or 1000 are still inside.
    bool Is_Outside_Window() const { return Width() > 500 || Height() > 500 || count < 4 || count > 1000; }
};

// Counts the 4-connected white areas of a bitmap with a white frame around it.
std::uint32_t CountWhiteRegions(JB2_Memory& memory, const std::uint8_t* bitmap, std::uint32_t width,
                                std::uint32_t height, std::size_t stride) {
    // The map has a white frame one cell wide. It joins all white that reaches an edge into one
    // region, so the result is at least 1 even for an all black bitmap.
    const std::size_t mapWidth = std::size_t{width} + 2;
    JB2_Vector<std::uint8_t> taken(mapWidth * (std::size_t{height} + 2), memory);
    for (std::uint32_t y = 0; y < height; ++y) {
        const std::uint8_t* row = bitmap + y * stride;
        std::uint8_t* cells = &taken[mapWidth * (y + 1) + 1];
        for (std::uint32_t x = 0; x < width; ++x) cells[x] = row[x / 8] >> (7 - x % 8) & 1;
    }

    std::uint32_t regions = 0;
    JB2_Vector<std::uint32_t> pending(memory);
    const auto take = [&](std::size_t cell) {
        if (taken[cell] != 0) return;
        // Marked when pushed, not when popped, so no cell gets onto the stack twice.
        taken[cell] = 1;
        pending.push_back(static_cast<std::uint32_t>(cell));
    };
    for (std::size_t start = 0; start < taken.size(); ++start) {
        if (taken[start] != 0) continue;
        ++regions;
        take(start);
        while (!pending.empty()) {
            const std::size_t cell = pending.back();
            pending.pop_back();
            // Row ends need no check: a step right from the last column lands in the first column
            // of the next row, and both are frame cells of the same region. Only the two ends of
            // the map are tested.
            if (cell + 1 < taken.size()) take(cell + 1);
            if (cell > 0) take(cell - 1);
            if (cell + mapWidth < taken.size()) take(cell + mapWidth);
            if (cell >= mapWidth) take(cell - mapWidth);
        }
    }
    return regions;
}

} // namespace

void JB2_Run_Array::Add_Line(const std::uint8_t* line, std::uint32_t width, std::uint32_t row) {
    // The loop ends once one run more than kMostRuns is stored, and that extra run is what makes
    // Is_Too_Fine true.
    for (std::uint32_t x = FindPixel(line, width, 0, true); x < width && !Is_Too_Fine();) {
        const std::uint32_t end = FindPixel(line, width, x, false);
        m_runs.push_back({x, end - 1, row});
        x = FindPixel(line, width, end, true);
    }
}

JB2_Vector<std::uint32_t> JB2_Run_Array::Connect() const {
    JB2_Disjoint_Sets sets(m_runs.size(), m_runs.get_allocator());
    std::uint32_t above = 0; // the first run of the row above that may touch the current one
    // Both positions move through the same list, which must be sorted by row and column. When
    // `above` has passed the previous row it stands on the first run of the current one, so
    // `current` runs on to the next row.
    for (std::uint32_t current = 0; current < m_runs.size();) {
        const Run& run = m_runs[current];
        const Run& upper = m_runs[above];
        if (upper.row == run.row) {
            ++current;
        } else if (upper.row + 1 < run.row) {
            ++above;
        } else {
            // The + 1 lets diagonal neighbours touch: an upper run 3 to 5 joins a run from 6 on,
            // but not one from 7 on.
            if (upper.first <= run.last + 1 && run.first <= upper.last + 1) sets.Join(current, above);
            // The run that ends first can't touch anything further right in the other row, so it
            // is the one to leave behind.
            ++(upper.last < run.last ? above : current);
        }
    }
    return sets.Number();
}

std::uint32_t JB2_Component::White_Regions(JB2_Memory& memory) const {
    // 0 can mean "not counted yet" because a count is at least 1. The number is kept, so the
    // bitmap must be complete before the first call.
    if (m_whiteRegions == 0) m_whiteRegions = CountWhiteRegions(memory, bitmap, width, height, stride);
    return m_whiteRegions;
}

bool JB2_Component_Same_Topology(JB2_Memory& memory, const JB2_Component& first,
                                 const JB2_Component& second) {
    const std::uint32_t regions = first.White_Regions(memory);
    if (regions != second.White_Regions(memory)) return false;

    // The overlay has the size of the first component, and what the second has beyond it is
    // ignored. Two rings with 2 regions each fail if together they fill the hole, which leaves 1
    // region.
    JB2_Vector<std::uint8_t> both(first.bitmap, first.Row(first.height), memory);
    const std::uint32_t stride = std::min(first.stride, second.stride);
    for (std::uint32_t y = 0; y < std::min(first.height, second.height); ++y) {
        std::uint8_t* row = &both[std::size_t{y} * first.stride];
        std::transform(row, row + stride, second.Row(y), row, std::bit_or<std::uint8_t>());
    }
    return CountWhiteRegions(memory, both.data(), first.width, first.height, first.stride) == regions;
}

JB2_Component_Array::JB2_Component_Array(JB2_Memory& memory, const JB2_Run_Array& runs, bool lossless)
    : m_components(memory), m_bitmaps(memory), m_leftOutSome(runs.Is_Too_Fine()) {
    if (runs.Is_Too_Fine()) return;
    const JB2_Vector<std::uint32_t> numbers = runs.Connect();
    JB2_Vector<Box> boxes(memory);
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        // Numbers follow the order of first runs, so an unseen number equals the count of boxes so
        // far.
        if (numbers[i] == boxes.size()) boxes.emplace_back();
        boxes[numbers[i]].Add(runs.Runs()[i]);
    }

    // Sorted by number in the end, so that the same page always gives the same order.
    JB2_Vector<std::uint32_t> order(memory);
    for (std::uint32_t i = 0; i < boxes.size(); ++i)
        if (!lossless || !boxes[i].Is_Outside_Window()) order.push_back(i);
    m_leftOutSome = order.size() < boxes.size();
    std::sort(order.begin(), order.end(), [&boxes](std::uint32_t a, std::uint32_t b) {
        return std::tuple(boxes[a].Height(), boxes[a].Width(), a) <
               std::tuple(boxes[b].Height(), boxes[b].Width(), b);
    });

    constexpr std::size_t kNone = std::numeric_limits<std::size_t>::max();
    JB2_Vector<std::size_t> offsets(boxes.size(), kNone, memory);
    std::size_t size = 0;
    m_components.reserve(order.size());
    for (const std::uint32_t i : order) {
        JB2_Component& component = m_components.emplace_back();
        component.left = boxes[i].left;
        component.top = boxes[i].top;
        component.width = boxes[i].Width();
        component.height = boxes[i].Height();
        component.count = boxes[i].count;
        component.stride = static_cast<std::uint32_t>(boxes[i].Stride());
        offsets[i] = size;
        size += std::size_t{component.stride} * component.height;
    }

    m_bitmaps.resize(size + kBitmapPadding);
    // Pointers are taken only after the block has its final size, as resizing may move the bytes.
    for (std::size_t i = 0; i < order.size(); ++i) m_components[i].bitmap = &m_bitmaps[offsets[order[i]]];
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        const std::size_t offset = offsets[numbers[i]];
        if (offset == kNone) continue;
        const JB2_Run_Array::Run& run = runs.Runs()[i];
        const Box& box = boxes[numbers[i]];
        // Positions are relative to the box: with left 10 and a stride of 4, a run from column 12
        // in the box's third row starts at pixel 2 of the row at offset + 8.
        JB2_Line_Set_Bits(&m_bitmaps[offset + (run.row - box.top) * box.Stride()], run.first - box.left,
                          run.last - run.first + 1);
    }
}

} // namespace jbig2
