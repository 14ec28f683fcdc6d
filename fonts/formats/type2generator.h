// Writes Type 2 glyph programs (Adobe Technical Note 5177).
#pragma once

#include "fonts/formats/glyphsink.h"

#include <optional>
#include <set>
#include <vector>

namespace CFF {

// One glyph, for a font whose dictionary has these two widths.
class CCharStringGenerator final : public PS::CGlyphSink {
public:
    CCharStringGenerator(double defaultWidthX, double nominalWidthX)
        : m_defaultWidth(defaultWidthX), m_nominalWidth(nominalWidthX) {}

    void SetWidth(double width) override;
    void HStem(double y, double height) override { AddStem({false, y, height}); }
    void VStem(double x, double width) override { AddStem({true, x, width}); }
    void EndStems() override;
    void HintMask(std::span<const std::uint8_t> mask) override;
    void MoveTo(BSE::CPoint to) override;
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
    struct TStem {
        bool isVertical;
        double edge;
        double width;
        // Also the order in which a program declares them.
        auto operator<=>(const TStem&) const = default;
    };
    using TStems = std::set<TStem>;
    // From this place in the outline on these stems hold.
    struct TChange {
        std::size_t position;
        TStems stems;
    };
    using TProgram = std::vector<std::uint8_t>;

    [[nodiscard]] TNumber MakeNumber(double value);
    // How far it is to there from what has been written so far, which rounding may have moved.
    [[nodiscard]] std::array<TNumber, 2> StepTo(BSE::CPoint to);

    void AddStem(const TStem& stem);
    void PutStems(TProgram& to, const TStems& stems, bool areMasked);
    static void PutMask(TProgram& to, const TStems& stems, const TStems& active);

    void ApplyStems();
    void StartDrawing();
    void PutMove();
    static void PutNumber(TProgram& to, TNumber number);
    void Put(int op, std::span<const TNumber> operands);
    void PutRun(int op, std::span<const TNumber> operands);
    void EndRun();

    double m_defaultWidth;
    double m_nominalWidth;
    std::optional<TNumber> m_width; // stands below the operands of the first operator

    std::vector<TStem> m_declared;
    TStems m_stems;
    bool m_haveStemsChanged = true;
    std::vector<TChange> m_changes;

    std::optional<BSE::CPoint> m_start; // of a contour that nothing was drawn of yet
    BSE::CPoint m_point;
    // The operator that waits for more operands, the one that would go on with it, and how many it has.
    int m_op = 0;
    int m_next = 0;
    std::size_t m_operands = 0;
    TProgram m_outline;

    bool m_hasEnded = false;
    bool m_ok = true;
};

} // namespace CFF
