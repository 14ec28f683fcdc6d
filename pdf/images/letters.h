// What makes a letter another one: its white parts, and the marks beside it. A 3 whose openings close reads
// as an 8, a 5 as a 6, and an 8 that breaks open as a 3; without its point a number is a hundred times as
// large. Whoever codes a page anew asks here whether its letters are still the same.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace PDF {

// Compares two versions of a page whose pixels lie on each other, row by row from the top. Gaps that close
// between letters, and the cells of tables, tell nothing. Holds a band of the page only.
class CLetterComparison {
public:
    // Right and bottom lie just outside.
    struct CPlace {
        int left, top, right, bottom;
    };

    // Lengths of a pixel are in millimetres on the page. Pixels of this value are ink, all others paper.
    CLetterComparison(int width, double pixelWidth, double pixelHeight, unsigned char ink);

    void AddRow(const unsigned char* before, const unsigned char* after);
    // After the last row: before it, some changes aren't known yet.
    void Finish();

    // The white parts that changed, in no order.
    [[nodiscard]] const std::vector<CPlace>& GetChanges() const { return m_changes; }
    // The pieces of ink that left none at their places, nor moved by a pixel: minus signs, decimal points,
    // the dots of letters, and coarse dust, which nobody can tell from them. Tall strokes aren't looked for.
    [[nodiscard]] const std::vector<CPlace>& GetLostMarks() const { return m_lostMarks; }

private:
    // Pixels of one colour in a row.
    struct CRun {
        int left, right;
        bool isInk;
    };
    // Of one version.
    struct CBand {
        std::vector<CRun> runs;
        std::vector<std::size_t> rows = {0}; // the first run of each, and the end of the last one

        [[nodiscard]] int CountRows() const { return static_cast<int>(rows.size()) - 1; }
        void AddRow(const unsigned char* row, int width, unsigned char ink);
        void RemoveRows(int count);
        // On these pixels of a row, or touching them. The predicate gets the row and the run of it.
        template <typename Predicate>
        [[nodiscard]] bool HasInkAt(int row, const CRun& pixels, Predicate isMeant) const;
    };
    enum class CFate;
    struct CPart;
    class CParts;

    // Judges the parts that begin no lower than this row.
    void CompareBands(int lastTop);
    void FindChanges(const CParts& parts, const CParts& others, int lastTop);
    void FindLostMarks(const CParts& before, int lastTop);
    [[nodiscard]] bool IsMark(const CParts& parts, const CPart& part, int lastTop) const;
    [[nodiscard]] bool LeavesInk(const CParts& before, int row, std::size_t run) const;
    [[nodiscard]] bool IsHoleOfLetter(const CParts& parts, const CPart& part, int lastTop) const;
    [[nodiscard]] bool IsGround(const CParts& parts, const CPart& part) const;
    [[nodiscard]] double GetArea(const CPart& part) const;
    [[nodiscard]] CPlace GetPlace(const CPart& part) const;
    void RemoveRows(int count);

    const int m_width;
    const double m_pixelWidth, m_pixelHeight;
    const unsigned char m_ink;
    const int m_mostRows; // of a letter's white part or a mark, with one above and one below it
    CBand m_before, m_after;
    int m_top = 0; // the first row of the bands
    std::vector<CPlace> m_changes, m_lostMarks;
};

} // namespace PDF
