// Runs Type 2 glyph programs (Adobe Technical Note 5177).
#pragma once

#include "fonts/formats/bytereader.h"
#include "fonts/formats/cff.h"
#include "fonts/formats/glyphsink.h"

namespace CFF {

// For any number of glyphs of one font, which must stay as it is meanwhile.
class CType2Parser {
public:
    explicit CType2Parser(const CCFF& font) : m_font(font) {}

    // False when the program can't be followed to its end; the sink has got what came before the fault.
    bool ParseGlyph(std::size_t glyph, PS::CGlyphSink& sink);
    // The advance width; a damaged glyph has that of its dictionary.
    [[nodiscard]] double ParseWidth(std::size_t glyph);

private:
    enum class TState { Running, Ended, Failed };

    void Execute(CData program);
    void ExecuteOperator(int op, PS::CByteReader& in);
    void ExecuteEscape(int op);
    void Call(const CIndex& subrs);
    void Fail() { m_state = TState::Failed; }

    void TakeWidth(bool isGiven);
    void Stems(bool vertical);
    void Mask(int op, PS::CByteReader& in);
    void Lines(std::size_t count);
    void AlternatingLines(bool horizontal);
    void Curves(std::size_t first, std::size_t count);
    void AlternatingCurves(bool horizontal);
    void Flex(int op);
    void EndChar();
    [[nodiscard]] bool Calculate(int op);

    void Move(double dx, double dy);
    void Line(double dx, double dy);
    void Curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3);
    void OpenPath();
    void ClosePath();
    BSE::CPoint Step(double dx, double dy);

    const CCFF& m_font;
    const CDictionary* m_dictionary = nullptr;
    PS::CGlyphSink* m_sink = nullptr;
    TState m_state = TState::Ended;
    std::array<double, 48> m_stack;
    std::size_t m_count = 0;
    std::array<double, 32> m_transient;
    BSE::CPoint m_point;
    std::size_t m_stems = 0;
    bool m_hasWidth = false;
    bool m_onlyWidth = false;
    bool m_hasMoved = false;
    bool m_isPathOpen = false;
    int m_depth = 0;
    // Programs that call others over and over could run for ages.
    std::uint32_t m_glyphSteps = 0;
    std::uint64_t m_allSteps = 0;
};

} // namespace CFF
