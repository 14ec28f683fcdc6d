// Writes Type 1 glyph programs (Adobe Type 1 Font Format, chapter 6).
#pragma once

#include "fonts/formats/glyphsink.h"
#include "fonts/formats/stemlist.h"

#include <vector>

namespace PFB {

// One glyph, with its side bearing point at the origin.
class CType1CharStringGenerator final : public PS::CGlyphSink {
public:
    void SetWidth(double width) override;
    void HStem(double y, double height) override { m_stems.AddHorizontal(y, height); }
    void VStem(double x, double width) override { m_stems.AddVertical(x, width); }
    void HintMask(std::span<const std::uint8_t> mask) override { m_stems.Select(mask); }
    void MoveTo(BSE::CPoint to) override;
    void LineTo(BSE::CPoint to) override;
    void CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) override;
    void ClosePath() override;
    void Compose(int base, int accent, BSE::CPoint offset) override;

    [[nodiscard]] std::vector<std::uint8_t> Finish();

private:
    // Writes a number and gives back what a reader makes of it.
    double PutNumber(double value);
    void PutStep(BSE::CPoint to, int op, int horizontalOp, int verticalOp);
    void PutOperator(int op);

    PS::CStemList m_stems;
    BSE::CPoint m_point;
    bool m_hasStems = false;
    bool m_hasEnded = false;
    std::vector<std::uint8_t> m_program;
};

} // namespace PFB
