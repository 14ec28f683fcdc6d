/*
 * Breaks the text of a field into lines, chooses a font size where none is given and writes the
 * text into an appearance. The constructor measures each character once, in units of the font
 * size, and the drawing methods work from these widths without changing them. DrawLine and
 * DrawParagraphs get their lines from BreakLines, work out the first baseline and leave the output
 * to Draw. DrawComb needs no lines, as it gives each character a cell.
 */
#include "pdf/annotations/fieldtext.h"

#include "pdf/annotations/shapebox.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

namespace PDF {
namespace {

// In font sizes.
constexpr double kLeading = 1.15;
// The height that a line is taken to have above its baseline.
constexpr double kAscent = 0.75;

// Sizes chosen here don't go below this, even if the text then doesn't fit its box. The largest
// size holds for paragraphs alone.
constexpr double kLeastSize = 4;
constexpr double kLargestParagraphSize = 12;

double GetWidth(const CRect& box) {
    return box.x2 - box.x1;
}

double GetHeight(const CRect& box) {
    return box.y2 - box.y1;
}

double GetSideMargin(double fontSize) {
    return 0.025 * fontSize + 1.7;
}

// With a font size of 1 this is the factor by which a height is divided to get the size that fills
// it: 1.42 for one line, 2.57 for two.
double GetLineHeight(std::size_t lines, double fontSize) {
    return (kLeading * static_cast<double>(lines) + 0.27) * fontSize;
}

double GetTopMargin(double fontSize, double headroom) {
    return headroom * fontSize + 2;
}

// Of the first line. Its margin gives way in a box that is too low for all the lines that it could hold.
double GetFirstBaseline(const CRect& box, std::size_t lines, double fontSize, double margin) {
    const double leading = kLeading * fontSize;
    // The lines below the first, as far as the box can hold them. It is -1 in a box lower than one
    // line, hence the maximum with 0 below.
    const double others = std::min(std::floor(GetHeight(box) / leading), static_cast<double>(lines)) - 1;
    const double height = kAscent * fontSize + std::max(0.0, others) * leading;
    // At size 12 one line takes 9 above its baseline. A box 14 high leaves (14 - 9) / 2 = 2.5, so
    // a margin of 3.84 shrinks to 2.5 and the baseline lies 11.5 below the top.
    return box.y2 - kAscent * fontSize - std::min(margin, (GetHeight(box) - height) / 2);
}

} // namespace

CRect GetTextBox(const CRect& box, const CBorderStyle& border) {
    // A border of up to 1 takes no room from the text; one of 3 shrinks the box by 2.
    return Grow(box, -std::max(0.0, border.width - 1));
}

std::u16string CFieldText::CleanUp(std::u16string_view text) {
    std::u16string clean;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // The line feed that follows will stand for both. A lone carriage return becomes a line
        // feed, and other control characters become blanks: "a\r\nb\tc" turns into "a\nb c".
        if (text[i] == u'\r' && i + 1 < text.size() && text[i + 1] == u'\n') continue;
        const bool isBreak = text[i] == u'\r' || text[i] == u'\n';
        clean += isBreak ? u'\n' : std::max(text[i], u' ');
    }
    return clean;
}

// Scripts from right to left, those whose letters join or change places, and marks that turn text round.
bool CFieldText::CanLayOut(std::u16string_view text) {
    constexpr std::pair<char16_t, char16_t> scripts[] = {
        {0x0590, 0x0DFF}, {0x0F00, 0x109F}, {0x1700, 0x18AF}, {0x1900, 0x194F}, {0x1A00, 0x1C4F},
        {0x1CD0, 0x1CFF}, {0x200F, 0x200F}, {0x202A, 0x202E}, {0x2066, 0x2069}, {0xA800, 0xAAFF},
        {0xABC0, 0xABFF}, {0xD7B0, 0xD7FF}, {0xFB1D, 0xFDFF}, {0xFE70, 0xFEFE},
    };
    return !HasAnyOf(text, scripts);
}

bool HasAnyOf(std::u16string_view text, std::span<const std::pair<char16_t, char16_t>> ranges) {
    return std::ranges::any_of(text, [&](char16_t character) {
        return std::ranges::any_of(
            ranges, [&](const auto& range) { return character >= range.first && character <= range.second; });
    });
}

CFieldText::CFieldText(ITextFont& font, std::u16string text) : m_font(font), m_text(std::move(text)) {
    // One width for each element of m_text, so that the same index serves both. FindCode's result
    // isn't checked here: the font must have all the characters, as those from
    // CDefaultAppearance::FindFont do.
    m_widths.reserve(m_text.size());
    for (const char16_t character : m_text)
        m_widths.push_back(character == u'\n' ? 0 : m_font.GetWidth(m_font.FindCode(character)));
}

void CFieldText::DrawLine(CAPGenerator& content, const CRect& box, double fontSize, Quadding quadding) const {
    // With no limit to the width only line feeds break.
    const std::vector<CLine> lines = BreakLines(std::numeric_limits<double>::infinity());
    if (lines.empty()) return;
    if (fontSize <= 0) {
        // The largest size that fits both ways. 3.4 and 0.05 are the two side margins of
        // GetSideMargin, solved for the size: a width of 103.4 and a widest line of 4.95 give 100
        // / 5 = 20.
        const double widest = std::ranges::max(lines, {}, &CLine::width).width;
        fontSize = std::max({kLeastSize, std::min(GetHeight(box) / GetLineHeight(lines.size(), 1),
                                                  (GetWidth(box) - 3.4) / (widest + 0.05))});
    }
    // Half of the height left over moves the lines down to the middle. Text that is too high stays
    // at the top.
    const double spare = std::max(0.0, GetHeight(box) - GetLineHeight(lines.size(), fontSize));
    const double baseline = GetFirstBaseline(box, lines.size(), fontSize, 0.32 * fontSize) - spare / 2;
    Draw(content, box, lines, fontSize, baseline, GetSideMargin(fontSize), quadding);
}

void CFieldText::DrawParagraphs(CAPGenerator& content, const CRect& box, double fontSize, Quadding quadding,
                                double headroom) const {
    if (fontSize <= 0) {
        fontSize = kLargestParagraphSize;
        // Halves the step from 4 down to about 0.016. If 12 fits, the search goes to 16 and can't
        // come back below 12, so the clamp gives 12; if nothing fits it ends just above 4.
        for (double step = (kLargestParagraphSize - kLeastSize) / 2; step > 0.01; step /= 2)
            fontSize += DoParagraphsFit(box, fontSize, headroom) ? step : -step;
        fontSize = std::clamp(fontSize, kLeastSize, kLargestParagraphSize);
    }
    double margin = GetSideMargin(fontSize);
    // Divided by the font size, because BreakLines measures in the units of m_widths.
    std::vector<CLine> lines = BreakLines((GetWidth(box) - 2 * margin) / fontSize);
    if (static_cast<double>(lines.size()) * kLeading * fontSize > GetHeight(box)) {
        // The last lines would be lost. Many boxes are just as wide as their text.
        std::vector<CLine> widerLines = BreakLines(GetWidth(box) / fontSize);
        // Giving up the margins is worth it only if it saves a line.
        if (widerLines.size() < lines.size()) {
            lines = std::move(widerLines);
            margin = 0;
        }
    }
    Draw(content, box, lines, fontSize,
         GetFirstBaseline(box, lines.size(), fontSize, GetTopMargin(fontSize, kHeadroom)), margin, quadding);
}

void CFieldText::DrawComb(CAPGenerator& content, const CRect& box, double fontSize, int cells) const {
    const double cellWidth = GetWidth(box) / cells;
    if (fontSize <= 0)
        fontSize = std::max(kLeastSize, std::min(0.7 * cellWidth, GetHeight(box) / GetLineHeight(1, 1)));
    // Centres the height above the baseline: in a box 20 high at size 12 the baseline is 14.5
    // below the top, with 5.5 free above and below the letters.
    const double baseline = box.y2 - (kAscent * fontSize + GetHeight(box)) / 2;
    content.SetFont(m_font, fontSize);
    content.BeginText();
    for (std::size_t i = 0; i < m_text.size(); ++i) {
        // Blanks and line feeds draw nothing but still use up their cell. With cells 20 wide the
        // third character is centred at 50.
        if (m_text[i] <= u' ') continue;
        const double middle = box.x1 + (static_cast<double>(i) + 0.5) * cellWidth;
        content.SetTextPosition(middle - m_widths[i] * fontSize / 2, baseline);
        content.ShowText(m_text.substr(i, 1));
    }
    content.EndText();
}

std::vector<CFieldText::CLine> CFieldText::BreakLines(double width) const {
    constexpr double kRounding = 1e-6;
    std::vector<CLine> lines;
    std::size_t start = 0;
    std::size_t blank = 0; // the last one of the line, unless that begins with it
    double used = 0;
    const auto breakLine = [&](std::size_t end, std::size_t next) {
        lines.push_back(MakeLine(start, end));
        start = blank = next;
        used = 0;
    };
    for (std::size_t i = 0; i < m_text.size(); ++i) {
        if (m_text[i] == u'\n') {
            breakLine(i, i + 1);
            continue;
        }
        used += m_widths[i];
        if (m_text[i] == u' ') {
            // A blank is noted but never breaks a line itself, so it may hang over the edge. The
            // test below also wants i > start, which leaves at least one character on each line
            // and keeps the loop moving in a box of no width.
            blank = i;
        } else if (used > width + kRounding && i > start) {
            // Behind the last word that fits; a word that is too long breaks anywhere.
            blank > start ? breakLine(blank, blank + 1) : breakLine(i, i);
            // Goes back to measure the new line from its start, which the loop's increment
            // restores. In "aa bb" with room for four characters the second b is too much: the
            // line ends at the blank, and counting resumes at the first b.
            i = start - 1;
        }
    }
    // A line feed at the very end adds no empty line, and an empty text has no lines at all.
    if (start < m_text.size()) breakLine(m_text.size(), m_text.size());
    return lines;
}

// Blanks at the end neither count nor show.
CFieldText::CLine CFieldText::MakeLine(std::size_t start, std::size_t end) const {
    while (end > start && m_text[end - 1] == u' ') --end;
    const double* const widths = m_widths.data();
    return {start, end, std::accumulate(widths + start, widths + end, 0.0)};
}

bool CFieldText::DoParagraphsFit(const CRect& box, double fontSize, double headroom) const {
    const std::vector<CLine> lines = BreakLines((GetWidth(box) - 2 * GetSideMargin(fontSize)) / fontSize);
    const double height = static_cast<double>(lines.size()) * kLeading * fontSize;
    return height + 2 * GetTopMargin(fontSize, headroom) <= GetHeight(box);
}

void CFieldText::Draw(CAPGenerator& content, const CRect& box, const std::vector<CLine>& lines,
                      double fontSize, double baseline, double margin, Quadding quadding) const {
    const double left = box.x1 + margin;
    content.SetFont(m_font, fontSize);
    content.BeginText();
    for (const CLine& line : lines) {
        const double spare = GetWidth(box) - line.width * fontSize;
        double x = left;
        // A line wider than the box starts at the left margin and runs over on the right. With a
        // width of 100, a line of 50 and a margin of 2, centred text starts at 25 and
        // right-aligned text at 48.
        if (quadding == Quadding::Center) x = std::max(left, box.x1 + spare / 2);
        if (quadding == Quadding::Right) x = std::max(left, box.x1 + spare - margin);
        if (line.end > line.start) {
            content.SetTextPosition(x, baseline);
            content.ShowText(std::u16string_view(m_text).substr(line.start, line.end - line.start));
        }
        // Empty lines move the baseline as well, so blank lines of the text keep their room.
        baseline -= kLeading * fontSize;
    }
    content.EndText();
}

} // namespace PDF
