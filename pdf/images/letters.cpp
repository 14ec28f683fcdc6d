#include "pdf/images/letters.h"

#include "common/disjointsets.h"

#include <algorithm>
#include <string_view>

namespace PDF {
namespace {

// Millimetres. Smaller pieces of ink have no white parts that tell letters apart. Larger ones may be any
// number of letters that touch each other, or the line below them.
constexpr double kLeastHeight = 0.8, kLeastWidth = 0.3;
// What a letter encloses, in square millimetres. Less is dust, more is a cell of a table, or the ground.
constexpr double kLeastHole = 0.03, kMostHole = 4;
// The smallest mark, in square millimetres: three pixels at 300 dpi, as small print has them for a decimal
// point. Less is dust.
constexpr double kLeastMark = 0.02;
// The height of the tallest such part or mark, in millimetres.
constexpr double kMostHeight = 8;

// The height of a band, in such parts. The next one begins so early that it has all of each that this one
// cuts.
constexpr int kPartsInBand = 4;
// Runs of a band. Only dithered pictures have more, and no letters.
constexpr std::size_t kMostRuns = 1 << 21;
// Rows, where a file claims a resolution that no scanner has.
constexpr double kMostRows = 1 << 16;

} // namespace

// What has become of a hole, from what speaks least to what speaks most.
enum class CLetterComparison::CFate { NoHole, Filled, Kept, Open };

// A piece of ink, or of the paper around and within it.
struct CLetterComparison::CPart {
    std::size_t firstRun; // from the top, then from the left
    int left, right, top, bottom;
    std::int64_t pixels = 0;
};

// What hangs together in a band: ink also at its corners, and paper doesn't.
class CLetterComparison::CParts {
public:
    explicit CParts(const CBand& band) : m_band(band) {
        common::CDisjointSets sets(band.runs.size());
        for (std::size_t row = 1; row + 1 < band.rows.size(); ++row) JoinToRowAbove(row, sets);
        m_numbers = sets.Number();
        for (std::size_t row = 0; row + 1 < band.rows.size(); ++row) AddRow(row);
    }

    [[nodiscard]] const CBand& GetBand() const { return m_band; }
    [[nodiscard]] const std::vector<CPart>& Get() const { return m_parts; }
    [[nodiscard]] bool IsCut(const CPart& part) const {
        return part.top == 0 || part.bottom == m_band.CountRows();
    }
    [[nodiscard]] std::uint32_t GetNumber(std::size_t run) const { return m_numbers[run]; }

private:
    void JoinToRowAbove(std::size_t row, common::CDisjointSets<>& sets) const {
        std::size_t above = m_band.rows[row - 1];
        for (std::size_t i = m_band.rows[row]; i < m_band.rows[row + 1]; ++i) {
            const CRun& run = m_band.runs[i];
            const int reach = run.isInk ? 1 : 0;
            while (m_band.runs[above].right < run.left) ++above;
            for (std::size_t k = above; k < m_band.rows[row] && m_band.runs[k].left < run.right + reach; ++k)
                if (m_band.runs[k].isInk == run.isInk && m_band.runs[k].right + reach > run.left)
                    sets.Join(static_cast<std::uint32_t>(k), static_cast<std::uint32_t>(i));
        }
    }

    // Parts are numbered in the order of their first runs.
    void AddRow(std::size_t row) {
        const auto y = static_cast<int>(row);
        for (std::size_t i = m_band.rows[row]; i < m_band.rows[row + 1]; ++i) {
            const auto& [left, right, isInk] = m_band.runs[i];
            if (m_numbers[i] == m_parts.size()) m_parts.push_back({i, left, right, y, y + 1});
            CPart& part = m_parts[m_numbers[i]];
            part = {part.firstRun, std::min(part.left, left), std::max(part.right, right), part.top,
                    y + 1,         part.pixels + right - left};
        }
    }

    const CBand& m_band;
    std::vector<std::uint32_t> m_numbers; // the part of each run
    std::vector<CPart> m_parts;
};

CLetterComparison::CLetterComparison(int width, double pixelWidth, double pixelHeight, unsigned char ink)
    : m_width(width), m_pixelWidth(pixelWidth), m_pixelHeight(pixelHeight), m_ink(ink),
      m_mostRows(static_cast<int>(std::min(kMostHeight / pixelHeight, kMostRows)) + 2) {}

void CLetterComparison::AddRow(const unsigned char* before, const unsigned char* after) {
    m_before.AddRow(before, m_width, m_ink);
    m_after.AddRow(after, m_width, m_ink);
    const int rows = m_before.CountRows();
    if (m_before.runs.size() + m_after.runs.size() > kMostRuns) return RemoveRows(rows);
    if (rows < kPartsInBand * m_mostRows) return;
    CompareBands(rows - m_mostRows);
    RemoveRows(rows - m_mostRows);
}

void CLetterComparison::Finish() {
    CompareBands(m_before.CountRows());
    RemoveRows(m_before.CountRows());
}

void CLetterComparison::CBand::AddRow(const unsigned char* row, int width, unsigned char ink) {
    const std::string_view pixels(reinterpret_cast<const char*>(row), static_cast<std::size_t>(width));
    const auto color = static_cast<char>(ink);
    for (std::size_t left = 0; left < pixels.size();) {
        const bool isInk = row[left] == ink;
        const std::size_t end = isInk ? pixels.find_first_not_of(color, left) : pixels.find(color, left);
        const std::size_t right = std::min(end, pixels.size());
        runs.push_back({static_cast<int>(left), static_cast<int>(right), isInk});
        left = right;
    }
    rows.push_back(runs.size());
}

void CLetterComparison::CBand::RemoveRows(int count) {
    const std::size_t removed = rows[static_cast<std::size_t>(count)];
    runs.erase(runs.begin(), runs.begin() + static_cast<std::ptrdiff_t>(removed));
    rows.erase(rows.begin(), rows.begin() + count);
    for (std::size_t& first : rows) first -= removed;
}

template <typename Predicate>
bool CLetterComparison::CBand::HasInkAt(int row, const CRun& pixels, Predicate isMeant) const {
    for (int y = std::max(row - 1, 0); y < std::min(row + 2, CountRows()); ++y) {
        const std::size_t end = rows[static_cast<std::size_t>(y) + 1];
        const auto first = std::partition_point(
            runs.begin() + static_cast<std::ptrdiff_t>(rows[static_cast<std::size_t>(y)]),
            runs.begin() + static_cast<std::ptrdiff_t>(end),
            [&](const CRun& run) { return run.right < pixels.left; });
        for (auto i = static_cast<std::size_t>(first - runs.begin()); i < end && runs[i].left <= pixels.right;
             ++i)
            if (runs[i].isInk && isMeant(y, i)) return true;
    }
    return false;
}

void CLetterComparison::RemoveRows(int count) {
    m_before.RemoveRows(count);
    m_after.RemoveRows(count);
    m_top += count;
}

void CLetterComparison::CompareBands(int lastTop) {
    const CParts before(m_before), after(m_after);
    FindChanges(before, after, lastTop); // holes that are gone
    FindChanges(after, before, lastTop); // holes that are new
    FindLostMarks(before, lastTop);
}

// Of one version's letters, whose holes have become ink or ground in the other one.
void CLetterComparison::FindChanges(const CParts& parts, const CParts& others, int lastTop) {
    std::vector<CFate> fates;
    for (const CPart& part : parts.Get())
        fates.push_back(IsHoleOfLetter(parts, part, lastTop) ? CFate::Filled : CFate::NoHole);
    const CBand &band = parts.GetBand(), &other = others.GetBand();
    for (std::size_t row = 0; row + 1 < band.rows.size(); ++row) {
        std::size_t first = other.rows[row];
        for (std::size_t i = band.rows[row]; i < band.rows[row + 1]; ++i) {
            CFate& fate = fates[parts.GetNumber(i)];
            if (fate == CFate::NoHole) continue;
            while (other.runs[first].right <= band.runs[i].left) ++first;
            for (std::size_t k = first; k < other.rows[row + 1] && other.runs[k].left < band.runs[i].right;
                 ++k)
                if (!other.runs[k].isInk)
                    fate = std::max(fate, IsGround(others, others.Get()[others.GetNumber(k)]) ? CFate::Open
                                                                                              : CFate::Kept);
        }
    }
    for (std::size_t i = 0; i < fates.size(); ++i)
        if (fates[i] == CFate::Filled || fates[i] == CFate::Open)
            m_changes.push_back(GetPlace(parts.Get()[i]));
}

// One that begins in the band's first row has more above it, and was judged with that.
bool CLetterComparison::IsHoleOfLetter(const CParts& parts, const CPart& part, int lastTop) const {
    const bool isHole = !parts.GetBand().runs[part.firstRun].isInk && !IsGround(parts, part) &&
                        part.left > 0 && part.right < m_width && GetArea(part) > kLeastHole;
    if (!isHole || part.top > lastTop || (part.bottom - part.top) * m_pixelHeight >= kMostHeight)
        return false;
    const CPart& ink = parts.Get()[parts.GetNumber(part.firstRun - 1)]; // before its first pixel
    return parts.IsCut(ink) || ((ink.right - ink.left) * m_pixelWidth > kLeastWidth &&
                                (ink.bottom - ink.top) * m_pixelHeight > kLeastHeight);
}

// What the band cuts is larger than it seems.
bool CLetterComparison::IsGround(const CParts& parts, const CPart& part) const {
    return parts.IsCut(part) || GetArea(part) >= kMostHole;
}

void CLetterComparison::FindLostMarks(const CParts& before, int lastTop) {
    std::vector<bool> areLost;
    for (const CPart& part : before.Get()) areLost.push_back(IsMark(before, part, lastTop));
    for (int row = 0; row < m_before.CountRows(); ++row)
        for (std::size_t i = m_before.rows[row]; i < m_before.rows[row + 1]; ++i)
            if (areLost[before.GetNumber(i)] && LeavesInk(before, row, i))
                areLost[before.GetNumber(i)] = false;
    for (std::size_t i = 0; i < areLost.size(); ++i)
        if (areLost[i]) m_lostMarks.push_back(GetPlace(before.Get()[i]));
}

// A mark may move by a pixel. Ink that also touches a neighbour's is the neighbour, which has grown.
bool CLetterComparison::LeavesInk(const CParts& before, int row, std::size_t run) const {
    const CRun& pixels = m_before.runs[run];
    return m_after.HasInkAt(row, pixels, [&](int y, std::size_t i) {
        const CRun& ink = m_after.runs[i];
        const bool isOnIt = y == row && ink.left < pixels.right && ink.right > pixels.left;
        return isOnIt || !m_before.HasInkAt(y, ink, [&](int, std::size_t other) {
            return before.GetNumber(other) != before.GetNumber(run);
        });
    });
}

bool CLetterComparison::IsMark(const CParts& parts, const CPart& part, int lastTop) const {
    const bool isWhole = m_top == 0 || part.top > 0; // else it was judged with what lies above
    return isWhole && part.top <= lastTop && parts.GetBand().runs[part.firstRun].isInk &&
           GetArea(part) >= kLeastMark && (part.bottom - part.top) * m_pixelHeight < kMostHeight;
}

double CLetterComparison::GetArea(const CPart& part) const {
    return static_cast<double>(part.pixels) * m_pixelWidth * m_pixelHeight;
}

CLetterComparison::CPlace CLetterComparison::GetPlace(const CPart& part) const {
    return {part.left, m_top + part.top, part.right, m_top + part.bottom};
}

} // namespace PDF
