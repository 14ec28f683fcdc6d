// Runs Type 1 glyph programs (Adobe Type 1 Font Format, chapters 6 and 8).
#pragma once

#include "fonts/formats/bytereader.h"
#include "fonts/formats/glyphpen.h"
#include "fonts/formats/type1.h"

namespace PFB {

// For any number of glyphs of one font, which must stay as it is meanwhile.
class CType1CharStringParser {
public:
    explicit CType1CharStringParser(const CPFB& font) : m_font(font), m_limit(font.steps) {}

    // False when the program can't be followed to its end; the sink has got what came before the fault.
    bool ParseGlyph(const TProgram& program, PS::CGlyphSink& sink);
    // The advance width, 0 for a glyph that states none.
    [[nodiscard]] double ParseWidth(const TProgram& program);

private:
    enum class TState { Running, Ended, Failed };

    void Execute(const TProgram& program);
    void ExecuteOperator(int op, PS::CByteReader& in);
    void ExecuteEscape(int op);
    void CallSubr();
    void CallOtherSubr();
    void Blend(std::size_t results);
    void EndFlex();
    void Fail() { m_state = TState::Failed; }

    void Push(double value);
    // The operands of one operator, the first of them at [0]; null, and the end, when there are too few.
    const double* Take(std::size_t count);
    void SetMetrics(double sbx, double sby, double width);
    void Move(double dx, double dy);
    void HStem(const double* operands);
    void VStem(const double* operands);

    const CPFB& m_font;
    PS::CGlyphSink* m_sink = nullptr;
    TState m_state = TState::Ended;
    std::array<double, 120> m_stack{};
    std::size_t m_count = 0;
    std::vector<double> m_results; // left by other subroutines for pop
    PS::CGlyphPen m_pen;
    BSE::CPoint m_sideBearing;
    std::vector<BSE::CPoint> m_flex; // empty outside of one
    bool m_onlyWidth = false;
    int m_depth = 0;
    PS::CStepLimit m_limit;
};

} // namespace PFB
