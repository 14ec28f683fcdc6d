/*
 * Builds a Type 2 glyph program from absolute points and stem hints. Drawing calls turn points
 * into rounded steps and append them to an outline, where neighbouring lines or curves share an
 * operator as long as they fit one run. Stems aren't written on the way: the places in the outline
 * where the active set changes are noted, and Finish puts the width and the stems in front and
 * splices masks in at those places. A number out of range or a program too large shows only there,
 * as an empty result.
 */
#include "fonts/formats/type2generator.h"

#include "fonts/formats/charstring.h"

#include <cmath>

namespace CFF {

namespace {

constexpr std::size_t kMostOperands = 48;
constexpr std::size_t kMostStems = 96;
constexpr std::size_t kLongestProgram = 65535;

using enum PS::CharStringOperator;
enum : int {
    // Two bytes in one number: Put writes the high one, 12, ahead of the low one, 35.
    kFlex = 12 << 8 | 35,
};

// Lines and curves that take turns between the two directions share one operator.
int GetFollowing(int op) {
    switch (op) {
    case kHLineTo:
        return kVLineTo;
    case kVLineTo:
        return kHLineTo;
    case kHVCurveTo:
        return kVHCurveTo;
    case kVHCurveTo:
        return kHVCurveTo;
    // The operators for general lines and curves just take further sets of operands, so they
    // follow themselves.
    default:
        return op;
    }
}

} // namespace

void CCharStringGenerator::SetWidth(double width) {
    // Only the difference to the nominal width is stored: 650 with a nominal width of 600 gives
    // 50. The default width is left unstated.
    if (width != m_defaultWidth) m_width = MakeNumber(width - m_nominalWidth);
}

void CCharStringGenerator::MoveTo(BSE::CPoint to) {
    // Hints changed before the move take effect ahead of it. The move itself waits for the first
    // line or curve, so of several moves in a row only the last is written.
    ApplyStems();
    m_start = to;
}

void CCharStringGenerator::LineTo(BSE::CPoint to) {
    StartDrawing();
    const auto [dx, dy] = StepTo(to);
    // The test is on the rounded step, so a line that is off by less than the number format can
    // hold still takes the short form.
    if (dy.IsZero()) {
        PutRun(kHLineTo, std::array{dx});
    } else if (dx.IsZero()) {
        PutRun(kVLineTo, std::array{dy});
    } else {
        PutRun(kRLineTo, std::array{dx, dy});
    }
}

void CCharStringGenerator::CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) {
    StartDrawing();
    const auto [dx1, dy1] = StepTo(control1);
    const auto [dx2, dy2] = StepTo(control2);
    const auto [dx3, dy3] = StepTo(to);
    // A curve that leaves vertically and arrives horizontally, or the other way round, needs four
    // operands instead of six.
    if (dx1.IsZero() && dy3.IsZero()) {
        PutRun(kVHCurveTo, std::array{dy1, dx2, dy2, dx3});
    } else if (dy1.IsZero() && dx3.IsZero()) {
        PutRun(kHVCurveTo, std::array{dx1, dx2, dy2, dy3});
    } else {
        PutRun(kRRCurveTo, std::array{dx1, dy1, dx2, dy2, dx3, dy3});
    }
}

void CCharStringGenerator::Flex(const std::array<BSE::CPoint, 6>& points, double depth) {
    StartDrawing();
    std::vector<TNumber> operands;
    for (const BSE::CPoint point : points) {
        const auto step = StepTo(point);
        operands.insert(operands.end(), step.begin(), step.end());
    }
    // Six steps and the depth make 13 operands.
    operands.push_back(MakeNumber(depth));
    Put(kFlex, operands);
}

void CCharStringGenerator::Compose(int base, int accent, BSE::CPoint offset) {
    Put(kEndChar,
        std::array{MakeNumber(offset.x), MakeNumber(offset.y), MakeNumber(base), MakeNumber(accent)});
    // An endchar with four operands has ended the program already, so Finish must not add another.
    m_hasEnded = true;
}

// All stems stand in front of the outline. Where they change on the way, masks tell which of them hold.
std::optional<std::vector<std::uint8_t>> CCharStringGenerator::Finish() {
    if (!m_hasEnded) Put(kEndChar, {});
    TStems stems;
    for (const TChange& change : m_changes) stems.insert(change.stems.begin(), change.stems.end());
    // With one set of stems for the whole glyph no masks are needed: the stems simply hold
    // throughout.
    const bool areMasked = m_changes.size() > 1 && !stems.empty();
    if (stems.size() > kMostStems) return std::nullopt;

    TProgram program;
    // The width has to be the very first operand, ahead of the first stem or, without stems, the
    // first operator of the outline.
    if (m_width) PutNumber(program, *m_width);
    PutStems(program, stems, areMasked);
    auto copied = m_outline.begin();
    if (areMasked) {
        for (const TChange& change : m_changes) {
            // For changes at 0 and 40 this gives a mask, the first 40 bytes, a second mask and
            // then the rest.
            const auto place = m_outline.begin() + static_cast<std::ptrdiff_t>(change.position);
            program.insert(program.end(), copied, place);
            copied = place;
            PutMask(program, stems, change.stems);
        }
    }
    program.insert(program.end(), copied, m_outline.end());
    if (!m_ok || program.size() > kLongestProgram) return std::nullopt;
    return program;
}

// Rounds to 1/65536. A value outside of -32768 up to just below 32768, or one that is no number,
// clears m_ok, and Finish then gives no program.
CCharStringGenerator::TNumber CCharStringGenerator::MakeNumber(double value) {
    const double fixed = std::floor(value * 65536 + 0.5);
    if (fixed >= -2147483648.0 && fixed < 2147483648.0) return {static_cast<std::int32_t>(fixed)};
    m_ok = false;
    return {0};
}

std::array<CCharStringGenerator::TNumber, 2> CCharStringGenerator::StepTo(BSE::CPoint to) {
    const std::array step{MakeNumber(to.x - m_point.x), MakeNumber(to.y - m_point.y)};
    // The pen advances by the rounded step, not to the exact point, so errors don't add up: for x
    // at 1/3 and 2/3 the steps are 21845 and 21846 units. Points must therefore come in drawing
    // order.
    m_point.x += step[0].fixed / 65536.0;
    m_point.y += step[1].fixed / 65536.0;
    return step;
}

void CCharStringGenerator::AddStem(const TStem& stem) {
    // Stays through EndStems, because the bits of a HintMask count the stems in the order of their
    // declaration.
    m_declared.push_back(stem);
    m_stems.insert(stem);
    m_haveStemsChanged = true;
}

void CCharStringGenerator::EndStems() {
    m_stems.clear();
    m_haveStemsChanged = true;
}

void CCharStringGenerator::HintMask(std::span<const std::uint8_t> mask) {
    EndStems();
    // The highest bit comes first: a mask byte of 0xA0 selects the stems 0 and 2. Stems beyond the
    // end of a short mask stay off.
    for (std::size_t i = 0; i < m_declared.size() && i / 8 < mask.size(); ++i)
        if ((mask[i / 8] << i % 8 & 128) != 0) m_stems.insert(m_declared[i]);
}

void CCharStringGenerator::PutStems(TProgram& to, const TStems& stems, bool areMasked) {
    std::size_t operands = m_width ? 1 : 0;
    double last = 0;
    for (auto stem = stems.begin(); stem != stems.end();) {
        // Edges count from the end of the stem before: 10 to 30 and 50 to 80 are written as 10 20
        // 20 30.
        PutNumber(to, MakeNumber(stem->edge - last));
        PutNumber(to, MakeNumber(stem->width));
        last = stem->edge + stem->width;
        operands += 2;
        const bool isVertical = stem->isVertical;
        ++stem;
        // Goes on while the direction stays and the operands fit. One operator takes 24 stems, or
        // 23 if the width stands in front of them.
        if (stem != stems.end() && stem->isVertical == isVertical && operands + 2 <= kMostOperands) continue;
        const int op = isVertical ? (areMasked ? kVStemHM : kVStem) : (areMasked ? kHStemHM : kHStem);
        to.push_back(static_cast<std::uint8_t>(op));
        operands = 0;
        last = 0;
    }
}

void CCharStringGenerator::PutMask(TProgram& to, const TStems& stems, const TStems& active) {
    to.push_back(kHintMask);
    std::size_t bit = 0;
    // Must go through the same set as PutStems, since the order there gives the bits their
    // meaning. Ten stems take two bytes, and the third one is the bit 128 >> 2 = 32 of the first.
    for (const TStem& stem : stems) {
        if (bit % 8 == 0) to.push_back(0);
        if (active.contains(stem)) to.back() |= static_cast<std::uint8_t>(128 >> bit % 8);
        ++bit;
    }
}

void CCharStringGenerator::ApplyStems() {
    if (!m_haveStemsChanged) return;
    m_haveStemsChanged = false;
    if (!m_changes.empty() && m_changes.back().stems == m_stems) return;
    // A mask can't stand between operands and their operator, so the open run is closed before the
    // position is taken.
    EndRun();
    // A second change at the same place replaces the first instead of adding another mask.
    if (m_changes.empty() || m_changes.back().position != m_outline.size())
        m_changes.push_back({m_outline.size(), {}});
    m_changes.back().stems = m_stems;
}

void CCharStringGenerator::StartDrawing() {
    // The move goes first, so that stems declared after MoveTo get their mask behind it.
    if (m_start) PutMove();
    ApplyStems();
}

void CCharStringGenerator::PutMove() {
    const auto [dx, dy] = StepTo(*m_start);
    m_start.reset();
    if (dy.IsZero()) {
        Put(kHMoveTo, std::array{dx});
    } else if (dx.IsZero()) {
        Put(kVMoveTo, std::array{dy});
    } else {
        Put(kRMoveTo, std::array{dx, dy});
    }
}

void CCharStringGenerator::PutNumber(TProgram& to, TNumber number) {
    const std::int32_t integer = number.fixed >> 16;
    const bool isInteger = (number.fixed & 0xFFFF) == 0;
    if (isInteger && PS::AppendShortNumber(to, integer)) return;
    // Used when the short form won't do: 28 with two bytes for whole numbers, 255 with four bytes
    // for fractions. 0.5 is 32768 units and becomes 255 0 0 128 0.
    to.push_back(isInteger ? 28 : 255);
    const std::int32_t value = isInteger ? integer : number.fixed;
    for (int shift = isInteger ? 8 : 24; shift >= 0; shift -= 8)
        to.push_back(static_cast<std::uint8_t>(value >> shift));
}

void CCharStringGenerator::Put(int op, std::span<const TNumber> operands) {
    // An open run still lacks its operator, which would otherwise end up behind the operands of
    // this one.
    EndRun();
    for (const TNumber number : operands) PutNumber(m_outline, number);
    if (op >= 1 << 8) m_outline.push_back(static_cast<std::uint8_t>(op >> 8));
    m_outline.push_back(static_cast<std::uint8_t>(op));
}

void CCharStringGenerator::PutRun(int op, std::span<const TNumber> operands) {
    // Lines of 10 across, 20 up and 30 across become 10 20 30 hlineto: operands are written at
    // once, and only the operator of the first line follows, when the run ends. The limit keeps
    // the operand stack from overflowing.
    if (m_op == 0 || op != m_next || m_operands + operands.size() > kMostOperands) {
        EndRun();
        m_op = op;
        m_operands = 0;
    }
    m_next = GetFollowing(op);
    m_operands += operands.size();
    for (const TNumber number : operands) PutNumber(m_outline, number);
}

void CCharStringGenerator::EndRun() {
    if (m_op != 0) m_outline.push_back(static_cast<std::uint8_t>(m_op));
    // Zero means that no run is open, so a second call writes nothing.
    m_op = 0;
}

} // namespace CFF
