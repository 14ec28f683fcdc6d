#include "fonts/formats/type2generator.h"

#include "fonts/formats/charstring.h"

#include <cmath>

namespace CFF {

namespace {

constexpr std::size_t kMostOperands = 48;
constexpr std::size_t kLongestProgram = 65535;

enum : int {
    kHStem = 1,
    kVStem = 3,
    kVMoveTo = 4,
    kRLineTo = 5,
    kHLineTo = 6,
    kVLineTo = 7,
    kRRCurveTo = 8,
    kEndChar = 14,
    kRMoveTo = 21,
    kHMoveTo = 22,
    kVHCurveTo = 30,
    kHVCurveTo = 31,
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
    default:
        return op;
    }
}

} // namespace

void CCharStringGenerator::SetWidth(double width) {
    if (width != m_defaultWidth) m_width = MakeNumber(width - m_nominalWidth);
}

void CCharStringGenerator::LineTo(BSE::CPoint to) {
    StartDrawing();
    const auto [dx, dy] = StepTo(to);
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
    operands.push_back(MakeNumber(depth));
    Put(kFlex, operands);
}

void CCharStringGenerator::Compose(int base, int accent, BSE::CPoint offset) {
    Put(kEndChar,
        std::array{MakeNumber(offset.x), MakeNumber(offset.y), MakeNumber(base), MakeNumber(accent)});
    m_hasEnded = true;
}

std::optional<std::vector<std::uint8_t>> CCharStringGenerator::Finish() {
    if (!m_hasEnded) Put(kEndChar, {});
    if (!m_ok || m_program.size() > kLongestProgram) return std::nullopt;
    return std::move(m_program);
}

CCharStringGenerator::TNumber CCharStringGenerator::MakeNumber(double value) {
    const double fixed = std::floor(value * 65536 + 0.5);
    if (fixed >= -2147483648.0 && fixed < 2147483648.0) return {static_cast<std::int32_t>(fixed)};
    m_ok = false;
    return {0};
}

std::array<CCharStringGenerator::TNumber, 2> CCharStringGenerator::StepTo(BSE::CPoint to) {
    const std::array step{MakeNumber(to.x - m_point.x), MakeNumber(to.y - m_point.y)};
    m_point.x += step[0].fixed / 65536.0;
    m_point.y += step[1].fixed / 65536.0;
    return step;
}

void CCharStringGenerator::StartDrawing() {
    if (!m_start) return;
    if (!m_hasStems) {
        PutStems(false);
        PutStems(true);
        m_hasStems = true;
    }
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

void CCharStringGenerator::PutStems(bool isVertical) {
    std::vector<TNumber> operands;
    double last = 0;
    for (const PS::CStemList::TStem& stem : m_stems.Get(isVertical)) {
        if (operands.size() + 3 > kMostOperands) break; // the width may be there too
        operands.push_back(MakeNumber(stem.edge - last));
        operands.push_back(MakeNumber(stem.width));
        last = stem.edge + stem.width;
    }
    if (!operands.empty()) Put(isVertical ? kVStem : kHStem, operands);
}

void CCharStringGenerator::PutNumber(TNumber number) {
    const std::int32_t integer = number.fixed >> 16;
    const bool isInteger = (number.fixed & 0xFFFF) == 0;
    if (isInteger && PS::AppendShortNumber(m_program, integer)) return;
    m_program.push_back(isInteger ? 28 : 255);
    const std::int32_t value = isInteger ? integer : number.fixed;
    for (int shift = isInteger ? 8 : 24; shift >= 0; shift -= 8)
        m_program.push_back(static_cast<std::uint8_t>(value >> shift));
}

void CCharStringGenerator::Put(int op, std::span<const TNumber> operands) {
    EndRun();
    if (m_width) PutNumber(*m_width);
    m_width.reset();
    for (const TNumber number : operands) PutNumber(number);
    if (op >= 1 << 8) m_program.push_back(static_cast<std::uint8_t>(op >> 8));
    m_program.push_back(static_cast<std::uint8_t>(op));
}

void CCharStringGenerator::PutRun(int op, std::span<const TNumber> operands) {
    if (m_op == 0 || op != m_next || m_operands + operands.size() > kMostOperands) {
        EndRun();
        m_op = op;
        m_operands = 0;
    }
    m_next = GetFollowing(op);
    m_operands += operands.size();
    for (const TNumber number : operands) PutNumber(number);
}

void CCharStringGenerator::EndRun() {
    if (m_op != 0) m_program.push_back(static_cast<std::uint8_t>(m_op));
    m_op = 0;
}

} // namespace CFF
