// How the encoder cuts a page into components and tells which of them are alike.
#include <gtest/gtest.h>

#include <cstdlib>
#include <deque>
#include <string>
#include <vector>

#include "codecs/jbig2/component.h"
#include "codecs/jbig2/componentgroup.h"
#include "codecs/jbig2/componentmatch.h"

namespace {

using namespace jbig2;
using Shape = std::vector<std::string>;

// Draws shapes as rows of text, with '#' for black, and takes them the way a page goes: lines to
// runs, runs to components. m_memory is declared before m_arrays so that it is destroyed last,
// since the arrays were made with it.
class Components : public testing::Test {
protected:
    JB2_Component_Array Find(const Shape& shape, bool lossless = false) {
        JB2_Run_Array runs(m_memory);
        for (std::uint32_t y = 0; y < shape.size(); ++y) {
            std::vector<std::uint8_t> line(shape[y].size() / 8 + 1);
            // The leftmost pixel is the highest bit: x = 9 sets 0x40 in the second byte.
            for (std::size_t x = 0; x < shape[y].size(); ++x)
                if (shape[y][x] == '#') line[x / 8] |= 0x80 >> x % 8;
            runs.Add_Line(line.data(), static_cast<std::uint32_t>(shape[y].size()), y);
        }
        return JB2_Component_Array(m_memory, runs, lossless);
    }

    // The shape's only component; it lives as long as the test.
    JB2_Component& One(const Shape& shape) {
        m_arrays.push_back(Find(shape));
        EXPECT_EQ(m_arrays.back().Components().size(), 1u);
        return m_arrays.back().Components().front();
    }

    // The freeing callback must return a number, so the comma expression frees the block and then
    // yields 0.
    JB2_Memory m_memory{[](std::uint32_t size, void*) { return std::malloc(size); }, nullptr,
                        [](void* block, void*) { return std::free(block), std::int32_t{0}; }, nullptr};
    // A deque doesn't move its elements when it grows at the end, so references handed out by One
    // stay valid; a vector could break them.
    std::deque<JB2_Component_Array> m_arrays;
};

Shape Block(std::size_t width, std::size_t height, std::initializer_list<std::pair<int, int>> holes = {}) {
    Shape shape(height, std::string(width, '#'));
    for (const auto& [x, y] : holes) shape[static_cast<std::size_t>(y)][static_cast<std::size_t>(x)] = '.';
    return shape;
}

// Each pixel of a fine pattern would be a run, of which a page of a few kilobytes has billions.
TEST_F(Components, ArentSoughtInPatternsFinerThanWriting) {
    constexpr std::uint32_t width = JB2_Run_Array::kMostRuns / 4;
    const std::vector<std::uint8_t> line(width / 8, 0xAA);
    JB2_Run_Array runs(m_memory);
    for (std::uint32_t y = 0; y < 20; ++y) runs.Add_Line(line.data(), width, y);
    // 0xAA gives a run for every second pixel, kMostRuns / 8 a line, so 20 lines hold two and a
    // half times the limit. Collecting stops one run above it, and from such an array no
    // components are made.
    EXPECT_EQ(runs.Runs().size(), JB2_Run_Array::kMostRuns + 1);
    JB2_Component_Array components(m_memory, runs, true);
    EXPECT_TRUE(components.Components().empty());
    EXPECT_TRUE(components.Left_Out_Some());
}

TEST_F(Components, HangTogetherThroughCornersToo) {
    // Columns 2 and 3 touch at a corner; with one more white column between them, as in the next
    // case, they don't.
    EXPECT_EQ(Find({"###...", "...###"}).Components().size(), 1u);
    EXPECT_EQ(Find({"###....", "....###"}).Components().size(), 2u);
    EXPECT_EQ(Find({"#.#.#", "#.#.#", "#####"}).Components().size(), 1u);
    EXPECT_EQ(Find({"###", "...", "###"}).Components().size(), 2u);

    // Sorted by height, then width.
    JB2_Component_Array sorted = Find({"##.#.###", "...#....", "...#...."});
    // From left to right the shapes start at columns 0, 3 and 5; the one at 3 is three lines high
    // and so comes last.
    ASSERT_EQ(sorted.Components().size(), 3u);
    EXPECT_EQ(sorted.Components()[0].width, 2u);
    EXPECT_EQ(sorted.Components()[1].left, 5u);
    EXPECT_EQ(sorted.Components()[2].height, 3u);
}

TEST_F(Components, LeaveOutWhatCostsMoreAsSymbols) {
    struct Case {
        Shape shape;
        bool stays;
    };
    // The pairs sit on either side of a limit: 3 and 4 pixels, 25 and 26 lines at 40 columns, 500
    // and 501 columns. Without lossless, all of them stay.
    const Case cases[] = {{Block(3, 1), false},   {Block(4, 1), true},   {Block(40, 25), true},
                          {Block(40, 26), false}, {Block(500, 1), true}, {Block(501, 1), false}};
    for (const Case& item : cases) {
        JB2_Component_Array lossless = Find(item.shape, true);
        EXPECT_EQ(lossless.Components().size(), item.stays ? 1u : 0u);
        EXPECT_EQ(lossless.Left_Out_Some(), !item.stays);
        EXPECT_EQ(Find(item.shape).Components().size(), 1u);
    }
}

TEST_F(Components, KnowTheirHoles) {
    // The surroundings count as one region, and notches open to the edge belong to them, so a
    // closed ring has 2.
    EXPECT_EQ(One({"#..", "#..", "###"}).White_Regions(m_memory), 1u);
    EXPECT_EQ(One({"#.#", "#.#", "###"}).White_Regions(m_memory), 1u);
    EXPECT_EQ(One({"###", "#.#", "###"}).White_Regions(m_memory), 2u);
    EXPECT_EQ(One({"###", "#.#", "###", "#.#", "###"}).White_Regions(m_memory), 3u);
    EXPECT_EQ(One({".#.", "#.#", ".#."}).White_Regions(m_memory), 2u); // white doesn't pass corners
}

TEST_F(Components, ScoreClusteredDifferencesHigher) {
    struct Case {
        const char* name;
        Shape reference, candidate;
        std::uint32_t lossless, lossy;
    };
    // The scores add up, for each differing pixel, the differing pixels in the 3 by 3 square
    // around it: three in a corner give 3 * 3 = 9, two touching at a corner 2 * 2 = 4, a column of
    // six 2 + 4 * 3 + 2 = 16. Lossy matching accepts 4 but refuses 9. An additional hole rules a
    // match out, though only one pixel differs.
    const Case cases[] = {
        {"equal", Block(70, 3), Block(70, 3), 0, 0},
        {"two pixels apart", Block(10, 6), Block(10, 6, {{0, 0}, {9, 5}}), 2, 2},
        {"three in one corner", Block(10, 6), Block(10, 6, {{0, 0}, {0, 1}, {1, 0}}), 9, JB2_SCORE_NONE},
        {"across a word", Block(65, 2), Block(65, 2, {{63, 0}, {64, 1}}), 4, 4},
        {"one column wider", Block(10, 6), Block(11, 6), 16, JB2_SCORE_NONE},
        {"another hole", Block(10, 6), Block(10, 6, {{5, 3}}), JB2_SCORE_NONE, JB2_SCORE_NONE},
        {"too far apart", Block(10, 10), Block(10, 7), JB2_SCORE_NONE, JB2_SCORE_COUNTS},
    };
    JB2_Component_Match match(m_memory);
    for (const Case& item : cases) {
        match.Reset(One(item.reference));
        EXPECT_EQ(match.Score(One(item.candidate), 0, false), item.lossless) << item.name;
        EXPECT_EQ(match.Score(One(item.candidate), 0, true), item.lossy) << item.name;
    }
}

// The first shape has an equal and a similar one, which has a similar one in turn.
TEST_F(Components, FormTreesAroundTheBestConnected) {
    Shape row(8);
    // Three white columns keep the shapes apart and put them at columns 0, 11, 22 and 33.
    for (const Shape& shape :
         {Block(8, 8), Block(8, 8, {{0, 0}}), Block(8, 8, {{0, 0}, {7, 7}}), Block(8, 8)})
        for (std::size_t y = 0; y < 8; ++y) row[y] += shape[y] + "...";
    JB2_Component_Array page = Find(row, true);
    JB2_Component_Group group(m_memory, page.Components(), true, 0);
    const auto classes = group.Classes();
    ASSERT_EQ(classes.size(), 1u);
    const auto& tree = classes.front().tree;
    ASSERT_EQ(tree.size(), 4u);
    struct Expected {
        std::uint32_t left, parentLeft, degree, score;
    };
    // The root is its own parent and has no score. The equal shape at 33 comes before the one at
    // 11, which differs by one pixel. The one at 22 differs from the root by two pixels but from
    // 11 by one, so it hangs there. The degree counts links in the tree, to parent and children
    // alike.
    const Expected expected[] = {{0, 0, 2, JB2_SCORE_NONE}, {33, 0, 1, 0}, {11, 0, 2, 1}, {22, 11, 1, 1}};
    for (std::size_t i = 0; i < tree.size(); ++i) {
        EXPECT_EQ(tree[i].component->left, expected[i].left);
        EXPECT_EQ(tree[i].parent->left, expected[i].parentLeft);
        EXPECT_EQ(tree[i].degree, expected[i].degree);
        EXPECT_EQ(tree[i].score, expected[i].score);
    }
}

} // namespace
