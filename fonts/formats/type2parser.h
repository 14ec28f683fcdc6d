// Runs Type 2 glyph programs (Adobe Technical Note 5177).
#pragma once

#include "fonts/formats/bytereader.h"
#include "fonts/formats/cff.h"
#include "fonts/formats/glyphpen.h"

#include <unordered_set>

namespace CFF {

// What a program adds to the number of a subroutine, so that small ones are written short.
[[nodiscard]] constexpr std::int32_t GetSubrBias(std::size_t count) {
    return count < 1240 ? 107 : count < 33900 ? 1131 : 32768;
}

// For any number of glyphs of one font, which must stay as it is meanwhile.
class CType2Parser {
public:
    explicit CType2Parser(const CCFF& font) : m_font(font), m_limit(font.steps) {}

    // False when the program can't be followed to its end; the sink has got what came before the fault.
    bool ParseGlyph(std::size_t glyph, PS::CGlyphSink& sink);
    // The advance width; a damaged glyph has that of its dictionary.
    [[nodiscard]] double ParseWidth(std::size_t glyph);
    // Every subroutine called from now on is noted there, by its place in the font.
    void NoteCalls(std::unordered_set<const CData*>& calls) { m_calls = &calls; }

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

    const CCFF& m_font;
    const CDictionary* m_dictionary = nullptr;
    PS::CGlyphSink* m_sink = nullptr;
    TState m_state = TState::Ended;
    std::array<double, 48> m_stack{};
    std::size_t m_count = 0;
    std::array<double, 32> m_transient{};
    PS::CGlyphPen m_pen;
    std::size_t m_stems = 0;
    bool m_hasWidth = false;
    bool m_onlyWidth = false;
    std::unordered_set<const CData*>* m_calls = nullptr;
    int m_depth = 0;
    PS::CStepLimit m_limit;
};

} // namespace CFF
