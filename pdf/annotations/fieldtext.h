// The text of fields, laid out in their boxes.
#pragma once

#include "pdf/annotations/apgenerator.h"

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace PDF {

// As a field's entry Q has it.
enum class Quadding : int { Left, Center, Right };

// What a border leaves of the box. The margins of the text make room for the usual one.
[[nodiscard]] CRect GetTextBox(const CRect& box, const CBorderStyle& border);

// Whether a character lies in one of the ranges, which are told by their first and last ones.
[[nodiscard]] bool HasAnyOf(std::u16string_view text, std::span<const std::pair<char16_t, char16_t>> ranges);

// A text in a font that has all its characters. A font size of 0 stands for the largest one that suits the
// box. Draws in a text object of its own, with the fill colour of the content.
class CFieldText {
public:
    // Line breaks are single line feeds, and nothing else is a control character.
    [[nodiscard]] static std::u16string CleanUp(std::u16string_view text);
    // Its characters stand side by side in their order, from left to right.
    [[nodiscard]] static bool CanLayOut(std::u16string_view text);
    CFieldText(ITextFont& font, std::u16string text);

    // On one line, in font sizes.
    [[nodiscard]] double GetTextWidth() const { return MakeLine(0, m_text.size()).width; }

    // In the middle of the box. Lines end only where the text says so.
    void DrawLine(CAPGenerator& content, const CRect& box, double fontSize, Quadding quadding) const;
    // From the top. Lines are broken between words, too. Letters that are made to suit the box leave the
    // headroom above and below them, in font sizes.
    void DrawParagraphs(CAPGenerator& content, const CRect& box, double fontSize, Quadding quadding,
                        double headroom = kHeadroom) const;
    // Each character stands in a cell of its own. There is at least one cell.
    void DrawComb(CAPGenerator& content, const CRect& box, double fontSize, int cells) const;

private:
    static constexpr double kHeadroom = 0.4; // for accents

    struct CLine {
        std::size_t start;
        std::size_t end;
        double width; // for a font size of 1, as all widths here
    };

    [[nodiscard]] std::vector<CLine> BreakLines(double width) const;
    [[nodiscard]] CLine MakeLine(std::size_t start, std::size_t end) const;
    [[nodiscard]] bool DoParagraphsFit(const CRect& box, double fontSize, double headroom) const;
    void Draw(CAPGenerator& content, const CRect& box, const std::vector<CLine>& lines, double fontSize,
              double baseline, double margin, Quadding quadding) const;

    ITextFont& m_font;
    std::u16string m_text;
    std::vector<double> m_widths; // of the characters
};

} // namespace PDF
