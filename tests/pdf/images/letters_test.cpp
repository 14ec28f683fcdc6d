/*
 * Compares pairs of small drawings row by row and counts what a reader would notice: white parts
 * that open or close, and marks that vanish. Compare pads each drawing with paper, feeds both to
 * one CLetterComparison and finishes it, and the two counting helpers read the lists of changes or
 * of lost marks from the result. The tables hold real changes next to harmless ones such as bolder
 * strokes, shifts and dust. Long pages repeat a drawing a thousand times to show that the counts
 * only multiply.
 */
#include "pdf/images/letters.h"

#include <gtest/gtest.h>
#include <string>
#include <string_view>
#include <vector>

using namespace PDF;

namespace {

// Rows of pixels; those beyond are paper.
using CDrawing = std::vector<std::string_view>;

// The eight encloses two white parts, the six one, the three and the filled block none. The
// expected numbers of changes are the differences between these.
const CDrawing kEight = {"#####", "#...#", "#...#", "#...#", "#####", "#...#", "#...#", "#...#", "#####"};
const CDrawing kThree = {"#####", "....#", "....#", "....#", "#####", "....#", "....#", "....#", "#####"};
const CDrawing kSix = {"#####", "#....", "#....", "#....", "#####", "#...#", "#...#", "#...#", "#####"};
const CDrawing kFilled(9, "#####");

// Has to hold the widest drawing and the blank column before it: the rule of 110 pixels takes 111.
// Anything beyond would be cut off by the resize in Compare.
constexpr int kWidth = 120;

// Draws both again and again, one below the other. A pixel is a tenth of a millimetre.
CLetterComparison Compare(const CDrawing& before, const CDrawing& after, int times = 1) {
    CLetterComparison comparison(kWidth, 0.1, 0.1, '#');
    // Row 0 and column 0 are always paper, so that no drawing touches the upper or left edge. A
    // row past the end of a drawing is paper too, which lets the two drawings differ in height.
    const auto getRow = [](const CDrawing& drawing, std::size_t row) {
        std::string pixels(1, '.');
        if (row > 0 && row <= drawing.size()) pixels += drawing[row - 1];
        pixels.resize(kWidth, '.');
        return pixels;
    };
    // The earlier drawing sets the height: nine rows take eleven, with one of paper above and one
    // below. The later drawing may be one row taller at most, or its end is never compared.
    for (int i = 0; i < times; ++i)
        for (std::size_t row = 0; row < before.size() + 2; ++row) {
            const std::string one = getRow(before, row), other = getRow(after, row);
            comparison.AddRow(reinterpret_cast<const unsigned char*>(one.data()),
                              reinterpret_cast<const unsigned char*>(other.data()));
        }
    // The last row has to be in before this, and both counting helpers read their lists only after
    // it.
    comparison.Finish();
    return comparison;
}

std::size_t CountChanges(const CDrawing& before, const CDrawing& after, int times = 1) {
    return Compare(before, after, times).GetChanges().size();
}

std::size_t CountLostMarks(const CDrawing& before, const CDrawing& after, int times = 1) {
    return Compare(before, after, times).GetLostMarks().size();
}

} // namespace

TEST(LetterComparison, CountsTheWhitePartsThatMakeAnotherLetter) {
    // Three millimetres each way.
    const std::string line(30, '#'), sides = line.front() + std::string(28, '.') + line.back();
    // Drawings hold views, not text, so line, sides and rule have to outlive them. The open cell
    // loses its right side in all rows but the first and last. Its white part is 28 pixels or 2.8
    // mm each way, too large for a letter, and must not count.
    CDrawing cell(30, sides), openCell(30, std::string_view(sides).substr(0, 29));
    cell.front() = cell.back() = openCell.front() = openCell.back() = line;
    const std::string rule(110, '#'); // touches the letter above it
    const auto underline = [&](CDrawing drawing) {
        // The rule takes the place of the letter's bottom row, which joins both into one shape 11
        // mm wide. The two openings that close above it must still be found.
        drawing.back() = rule;
        return drawing;
    };
    const struct {
        std::string_view name;
        CDrawing before, after;
        std::size_t changes;
    } cases[] = {
        {"the same", kEight, kEight, 0},
        {"openings close", kThree, kEight, 2},
        {"holes break open", kEight, kThree, 2},
        {"one opening closes", kSix, kEight, 1},
        {"holes fill", kEight, kFilled, 2},
        {"bolder, and moved",
         kEight,
         {"", "######", "##..##", "##..##", "######", "######", "##..##", "##..##", "######"},
         0},
        {"ends meet at their corners",
         {"#####", "#...#", "#...#", "#...#", "#....", "#...#", "#...#", "#...#", "#####"},
         {"#####", "#...#", "#...#", "#...#", "#....", "#..#.", "#..#.", "#..#.", "#####"},
         0},
        {"letters run together",
         CDrawing(9, "##.##"),
         {"##.##", "##.##", "##.##", "##.##", "#####", "##.##", "##.##", "##.##", "##.##"},
         0},
        {"dust in a letter",
         {"#####", "#####", "##.##", "#####", "#####", "#####", "#####", "#####", "#####"},
         kFilled,
         0},
        {"a cell of a table", cell, openCell, 0},
        {"letters on a line", underline(kThree), underline(kEight), 2},
    };
    for (const auto& item : cases)
        EXPECT_EQ(CountChanges(item.before, item.after), item.changes) << item.name;
}

TEST(LetterComparison, CountsTheMarksThatLeaveNothingAtTheirPlace) {
    const CDrawing nothing(9, "");
    // Touching at a corner is enough to stay: a mark in columns 0 to 2 that reappears one row
    // lower from column 3 isn't lost, from column 4 it is. Ink that reaches the spot from a grown
    // letter doesn't replace the mark. Two joined pixels make a mark, a single one is dust.
    const struct {
        std::string_view name;
        CDrawing before, after;
        std::size_t marks;
    } cases[] = {
        {"a minus sign", {"", "###", ""}, nothing, 1},
        {"its end stays", {"", "###", ""}, {"", "..#", ""}, 0},
        {"it moves to where it touched", {"", "###", ""}, {"", "", "...###"}, 0},
        {"or upwards", {"", "###", ""}, {"...###", "", ""}, 0},
        {"it moves further", {"", "###", ""}, {"", "", "....###"}, 1},
        {"a dot above a letter", {"##", "", "##", "##"}, {"", "", "##", "##"}, 1},
        {"the letter below it has grown", {"##", "", "######"}, {"", "######", "######"}, 1},
        {"two dots", {"##.##"}, {"", ""}, 2},
        {"one whose pixels meet at a corner", {"#", ".#"}, {"", ""}, 1},
        {"dust", {"#.#", "", "#.#"}, nothing, 0},
        {"new dust", nothing, {"", "###", ""}, 0},
    };
    for (const auto& item : cases)
        EXPECT_EQ(CountLostMarks(item.before, item.after), item.marks) << item.name;
}

TEST(LetterComparison, CountsMarksAtTheEdgesOfThePage) {
    std::string corners(kWidth, '.'), paper = corners;
    // Two pixels in each corner make four marks, each large enough not to be dust. Compare can't
    // draw them, as it keeps a margin of paper.
    corners[0] = corners[1] = corners[kWidth - 2] = corners[kWidth - 1] = '#';
    CLetterComparison comparison(kWidth, 0.1, 0.1, '#');
    for (const std::string_view row : {corners, paper, corners})
        comparison.AddRow(reinterpret_cast<const unsigned char*>(row.data()),
                          reinterpret_cast<const unsigned char*>(paper.data()));
    comparison.Finish();
    EXPECT_EQ(comparison.GetLostMarks().size(), 4u);
}

// However long the page is, and wherever it is divided.
TEST(LetterComparison, FindsEachChangeOnce) {
    // A thousand copies make 11000 rows. Two openings in each give 2000 changes, so one that was
    // missed or found twice where the page is divided would show in the sum.
    EXPECT_EQ(CountChanges(kEight, kThree, 1000), 2000u);
    EXPECT_EQ(CountChanges(kSix, kEight, 1000), 1000u);
    EXPECT_EQ(CountLostMarks(kThree, CDrawing(9, ""), 1000), 1000u);
    // One pixel left of the bottom row is enough to keep the whole three, since all its strokes
    // are joined.
    EXPECT_EQ(CountLostMarks(kThree, {"", "", "", "", "", "", "", "", "#"}, 1000), 0u);
}
