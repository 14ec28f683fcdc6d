/*
 * Turns the calls of a glyph sink into the bytes of a Type 1 glyph program. The width comes first;
 * stems are gathered and written at the first move. Points arrive as absolute positions and are
 * written as steps from m_point, which holds the place a reader has reached, roundings included.
 * Finish comes last and once, as it gives the program away.
 */
#include "fonts/formats/type1generator.h"

#include "common/checked.h"
#include "fonts/formats/charstring.h"

#include <algorithm>
#include <cmath>

namespace PFB {

namespace {

using enum PS::CharStringOperator;
// The escape byte stands in the upper half and the second byte in the lower; PutOperator writes
// them in that order.
enum : int {
    kSeac = 12 << 8 | 6,
    kDiv = 12 << 8 | 12,
};

} // namespace

void CType1CharStringGenerator::SetWidth(double width) {
    PutNumber(0);
    PutNumber(width);
    PutOperator(kHsbw);
}

void CType1CharStringGenerator::MoveTo(BSE::CPoint to) {
    // By now the stems that hold at the start are known. Later ones are ignored, and m_hasStems
    // keeps further moves from writing these again.
    m_stems.Close();
    if (!m_hasStems) {
        for (const bool isVertical : {false, true}) {
            for (const PS::CStemList::TStem& stem : m_stems.Get(isVertical)) {
                PutNumber(stem.edge);
                PutNumber(stem.width);
                PutOperator(isVertical ? kVStem : kHStem);
            }
        }
        m_hasStems = true;
    }
    PutStep(to, kRMoveTo, kHMoveTo, kVMoveTo);
}

void CType1CharStringGenerator::LineTo(BSE::CPoint to) {
    PutStep(to, kRLineTo, kHLineTo, kVLineTo);
}

void CType1CharStringGenerator::CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) {
    const std::array points{control1, control2, to};
    // A curve that starts along one axis and ends along the other needs four numbers instead of
    // six. From (0, 0) over (0, 50) and (20, 80) to (60, 80) it is 50 20 30 40 with kVHCurveTo.
    const bool startsVertical = control1.x == m_point.x && to.y == control2.y;
    const bool startsHorizontal = control1.y == m_point.y && to.x == control2.x;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const bool isLast = i == 2;
        const bool withoutX = startsVertical ? i == 0 : startsHorizontal && isLast;
        const bool withoutY = startsVertical ? isLast : startsHorizontal && i == 0;
        if (!withoutX) m_point.x += PutNumber(points[i].x - m_point.x);
        if (!withoutY) m_point.y += PutNumber(points[i].y - m_point.y);
    }
    PutOperator(startsVertical ? kVHCurveTo : startsHorizontal ? kHVCurveTo : kRRCurveTo);
}

void CType1CharStringGenerator::ClosePath() {
    PutOperator(kClosePath);
}

void CType1CharStringGenerator::Compose(int base, int accent, BSE::CPoint offset) {
    // The first number is the accent's side bearing, 0 as in the glyphs written here, so the
    // offset needs no correction.
    for (const double value : {0.0, offset.x, offset.y, double(base), double(accent)}) PutNumber(value);
    PutOperator(kSeac);
    // This operator ends the program itself, so Finish adds no other.
    m_hasEnded = true;
}

std::vector<std::uint8_t> CType1CharStringGenerator::Finish() {
    if (!m_hasEnded) PutOperator(kEndChar);
    return std::move(m_program);
}

// The language knows whole numbers only; a fraction is the quotient of two.
double CType1CharStringGenerator::PutNumber(double value) {
    const auto putInteger = [this](std::int32_t integer) {
        if (PS::AppendShortNumber(m_program, integer)) return;
        m_program.push_back(255);
        for (int shift = 24; shift >= 0; shift -= 8)
            m_program.push_back(static_cast<std::uint8_t>(integer >> shift));
    };
    const std::int32_t rounded = common::ToInt32(std::floor(value + 0.5));
    // The divisor is as large as keeps the dividend within 32000: 12.5 becomes 32000 and 2560.
    // Numbers too large for a divisor of 2 are rounded, and 0 is kept out of the division.
    const std::int32_t divisor =
        value == 0 ? 0 : common::ToInt32(std::min(32000 / std::fabs(value), 32000.0));
    if (std::fabs(value - rounded) < 1.0 / 256 || divisor < 2) {
        putInteger(rounded);
        return rounded;
    }
    const std::int32_t dividend = common::ToInt32(divisor * value);
    putInteger(dividend);
    putInteger(divisor);
    PutOperator(kDiv);
    // Callers add this to m_point, not the exact step, so the next step makes up for the rounding
    // and errors don't pile up along the outline.
    return static_cast<double>(dividend) / divisor;
}

void CType1CharStringGenerator::PutStep(BSE::CPoint to, int op, int horizontalOp, int verticalOp) {
    // A step of no length counts as vertical, so one number, 0, is still written for the operator.
    const bool isVertical = to.x == m_point.x;
    const bool isHorizontal = !isVertical && to.y == m_point.y;
    if (!isVertical) m_point.x += PutNumber(to.x - m_point.x);
    if (!isHorizontal) m_point.y += PutNumber(to.y - m_point.y);
    PutOperator(isVertical ? verticalOp : isHorizontal ? horizontalOp : op);
}

void CType1CharStringGenerator::PutOperator(int op) {
    if (op >= 1 << 8) m_program.push_back(static_cast<std::uint8_t>(op >> 8));
    m_program.push_back(static_cast<std::uint8_t>(op));
}

} // namespace PFB
