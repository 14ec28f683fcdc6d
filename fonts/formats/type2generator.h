// Writes Type 2 glyph programs (Adobe Technical Note 5177).
#pragma once

#include "fonts/formats/glyphsink.h"
#include "fonts/formats/stemlist.h"

#include <optional>
#include <vector>

namespace CFF {

// One glyph, for a font whose dictionary has these two widths.
class CCharStringGenerator final : public PS::CGlyphSink {
public:
    CCharStringGenerator(double defaultWidthX, double nominalWidthX)
        : m_defaultWidth(defaultWidthX), m_nominalWidth(nominalWidthX) {}

    void SetWidth(double width) override;
    void HStem(double y, double height) override { m_stems.AddHorizontal(y, height); }
    void VStem(double x, double width) override { m_stems.AddVertical(x, width); }
    void HintMask(std::span<const std::uint8_t> mask) override { m_stems.Select(mask); }
    void MoveTo(BSE::CPoint to) override {
        m_start = to;
        m_stems.Close();
    }
    void LineTo(BSE::CPoint to) override;
    void CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) override;
    void Flex(const std::array<BSE::CPoint, 6>& points, double depth) override;
    void Compose(int base, int accent, BSE::CPoint offset) override;

    // The whole program; nothing when a number or the program is too large for the format.
    [[nodiscard]] std::optional<std::vector<std::uint8_t>> Finish();

private:
    struct TNumber {
        std::int32_t fixed; // 16 bits before the point, 16 behind it
        [[nodiscard]] bool IsZero() const { return fixed == 0; }
    };

    [[nodiscard]] TNumber MakeNumber(double value);
    // How far it is to there from what has been written so far, which rounding may have moved.
    [[nodiscard]] std::array<TNumber, 2> StepTo(BSE::CPoint to);
    void StartDrawing();
    void PutStems(bool isVertical);
    void PutNumber(TNumber number);
    void Put(int op, std::span<const TNumber> operands);
    void PutRun(int op, std::span<const TNumber> operands);
    void EndRun();

    double m_defaultWidth;
    double m_nominalWidth;
    std::optional<TNumber> m_width; // below the operands of the first operator
    PS::CStemList m_stems;
    bool m_hasStems = false;
    std::optional<BSE::CPoint> m_start; // of a contour that nothing was drawn of yet
    BSE::CPoint m_point;

    // The operator that waits for more operands, the one that would go on with it, and how many it has.
    int m_op = 0;
    int m_next = 0;
    std::size_t m_operands = 0;

    std::vector<std::uint8_t> m_program;
    bool m_hasEnded = false;
    bool m_ok = true;
};

} // namespace CFF
