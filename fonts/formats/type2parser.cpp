/*
 * Runs a glyph's charstring on a small stack machine and reports its width, stems and outline to a
 * sink. ParseGlyph resets the state for one glyph, then Execute pushes numbers and hands operators
 * on; a subroutine goes back into Execute and works on the same stack. Path operators pass
 * relative steps to m_pen, while widths, stems, masks and flexes go straight to m_sink. A drawing
 * or hint operator clears the stack when it is done, but arithmetic leaves its result there for
 * the next one. m_state says whether to go on, and a glyph counts as followed only when it is
 * Ended.
 */
#include "fonts/formats/type2parser.h"

#include "base/trace.h"
#include "common/checked.h"
#include "fonts/formats/charstring.h"

#include <algorithm>
#include <cmath>

namespace CFF {

namespace {

using enum PS::CharStringOperator;

// Behind an escape.
enum : int {
    kDotSection = 0, // of old, and without effect
    kAnd = 3,
    kOr = 4,
    kNot = 5,
    kAbs = 9,
    kAdd = 10,
    kSub = 11,
    kDiv = 12,
    kNeg = 14,
    kEq = 15,
    kDrop = 18,
    kPut = 20,
    kGet = 21,
    kIfElse = 22,
    kRandom = 23,
    kMul = 24,
    kSqrt = 26,
    kDup = 27,
    kExch = 28,
    kIndex = 29,
    kRoll = 30,
    kHFlex = 34,
    kFlex = 35,
    kHFlex1 = 36,
    kFlex1 = 37,
};

} // namespace

bool CType2Parser::ParseGlyph(std::size_t glyph, PS::CGlyphSink& sink) {
    // Set before the first return, because ParseWidth reads the default width from it even when
    // this call fails. The glyph number is not checked here and must be below the number of
    // glyphs.
    m_dictionary = &m_font.GetDictionary(glyph);
    if (m_font.top.charstringType != 2) return false;
    m_sink = &sink;
    m_state = TState::Running;
    m_count = 0;
    m_transient.fill(0);
    m_pen.Start(sink);
    m_stems = 0;
    m_hasWidth = false;
    m_limit.StartGlyph();
    Execute(m_font.glyphs[glyph].charstring);
    // Some fonts leave out the last operator.
    if (m_state == TState::Running) EndChar();
    return m_state == TState::Ended;
}

double CType2Parser::ParseWidth(std::size_t glyph) {
    class CSink final : public PS::CGlyphSink {
    public:
        void SetWidth(double given) override { width = given; }
        std::optional<double> width;
    } sink;
    // With this flag TakeWidth ends the run as soon as the width is known, so the outline need not
    // be followed. It must be cleared again, or later calls of ParseGlyph would stop there too.
    m_onlyWidth = true;
    (void)ParseGlyph(glyph, sink);
    m_onlyWidth = false;
    // The sink has no value when the charstring type is refused or a fault comes before the width.
    return sink.width.value_or(m_dictionary->defaultWidthX);
}

void CType2Parser::Execute(CData program) {
    const auto isRunning = [this] { return m_state == TState::Running; };
    const auto take = [this](int byte, PS::CByteReader& in) {
        const bool isNumber = byte >= 32 || byte == kShortInt;
        // Numbers are limited by the 48 places of the stack and operators by the step limit, so a
        // program that keeps calling subroutines comes to an end too.
        if (isNumber ? m_count == m_stack.size() : !m_limit.Take()) return false;
        if (isNumber)
            m_stack[m_count++] = PS::ReadNumber(byte, in);
        else
            ExecuteOperator(byte, in);
        return true;
    };
    if (!PS::ReadProgram(PS::CByteReader(program), m_depth, isRunning, take)) Fail();
}

void CType2Parser::ExecuteOperator(int op, PS::CByteReader& in) {
    // These operators have no place for a width among their operands. If one comes first, the
    // glyph has the default width, and that must reach the sink before the outline does.
    const bool isDrawing = (op >= kRLineTo && op <= kRRCurveTo) || (op >= kRCurveLine && op != kCallGSubr);
    if (isDrawing) TakeWidth(false);
    switch (op) {
    case kCallSubr:
        // Calls and escapes return past the clearing at the end, since a subroutine may take
        // operands its caller pushed and leave others behind for it.
        return Call(m_dictionary->subrs);
    case kCallGSubr:
        return Call(m_font.globalSubrs);
    case kEscape:
        return ExecuteEscape(in.ReadByte());
    case kEndChar:
        return EndChar();
    case kHStem:
    case kHStemHM:
        Stems(false);
        break;
    case kVStem:
    case kVStemHM:
        Stems(true);
        break;
    case kHintMask:
    case kCntrMask:
        Mask(op, in);
        break;
    case kRMoveTo:
        // Operands are taken from the top, so a width at the bottom doesn't disturb them: 30 10 20
        // gives a width of nominalWidthX + 30 and a move by (10, 20).
        TakeWidth(m_count > 2);
        if (m_count >= 2) m_pen.Move(m_stack[m_count - 2], m_stack[m_count - 1]);
        break;
    case kHMoveTo:
        TakeWidth(m_count > 1);
        if (m_count >= 1) m_pen.Move(m_stack[m_count - 1], 0);
        break;
    case kVMoveTo:
        TakeWidth(m_count > 1);
        if (m_count >= 1) m_pen.Move(0, m_stack[m_count - 1]);
        break;
    case kRLineTo:
        Lines(m_count);
        break;
    case kHLineTo:
        AlternatingLines(true);
        break;
    case kVLineTo:
        AlternatingLines(false);
        break;
    case kRRCurveTo:
        Curves(0, m_count);
        break;
    case kRCurveLine:
        // The counts are unsigned, so without this check the subtraction would wrap around and
        // Curves would read far beyond the stack. With 8 operands there is one curve from the
        // first six and a line from the last two.
        if (m_count < 2) break;
        Curves(0, m_count - 2);
        m_pen.Line(m_stack[m_count - 2], m_stack[m_count - 1]);
        break;
    case kRLineCurve:
        if (m_count < 6) break;
        // All but the last six operands are lines: 10 operands give two lines and then one curve.
        Lines(m_count - 6);
        Curves(m_count - 6, 6);
        break;
    case kVVCurveTo:
        // An odd operand in front is the sideways start of the first curve only. With 9 operands i
        // is 1 and then 5, so just the first round sees i == 1; with 8 it is 0 and 4, and no round
        // does.
        for (std::size_t i = m_count % 2; i + 4 <= m_count; i += 4)
            m_pen.Curve(i == 1 ? m_stack[0] : 0, m_stack[i], m_stack[i + 1], m_stack[i + 2], 0,
                        m_stack[i + 3]);
        break;
    case kHHCurveTo:
        for (std::size_t i = m_count % 2; i + 4 <= m_count; i += 4)
            m_pen.Curve(m_stack[i], i == 1 ? m_stack[0] : 0, m_stack[i + 1], m_stack[i + 2], m_stack[i + 3],
                        0);
        break;
    case kVHCurveTo:
        AlternatingCurves(false);
        break;
    case kHVCurveTo:
        AlternatingCurves(true);
        break;
    default:
        BSE::Trace(BSE::TraceSeverity::Information, "CFF", "Operator not supported: %d", op);
    }
    m_count = 0;
}

void CType2Parser::ExecuteEscape(int op) {
    // A calculation returns before the stack is cleared, as its result is an operand of what
    // follows.
    if (Calculate(op)) return;
    if (op >= kHFlex && op <= kFlex1) {
        Flex(op);
    } else if (op != kDotSection) {
        BSE::Trace(BSE::TraceSeverity::Information, "CFF", "Unknown operator: 12 %d", op);
    }
    m_count = 0;
}

void CType2Parser::Call(const CIndex& subrs) {
    if (m_count == 0) return Fail();
    // The number in the program is biased: with 200 subroutines the bias is 107, so -107 calls the
    // first and 92 the last. The sum is made in 64 bits so that an extreme operand can't overflow
    // it.
    const std::int64_t number = std::int64_t{common::ToInt32(m_stack[--m_count])} + GetSubrBias(subrs.size());
    if (number < 0 || number >= static_cast<std::int64_t>(subrs.size())) {
        BSE::Trace(BSE::TraceSeverity::Error, "CFF", "Invalid subr no. %d",
                   static_cast<std::int32_t>(number));
        return Fail();
    }
    const CData& subr = subrs[static_cast<std::size_t>(number)];
    if (m_calls != nullptr) m_calls->insert(&subr);
    Execute(subr);
}

// The first operator that empties the stack may find the width below its own operands.
void CType2Parser::TakeWidth(bool isGiven) {
    // Only the first call for a glyph counts. Later operators call this too, and whatever they
    // find at the bottom of the stack is no width.
    if (m_hasWidth) return;
    m_hasWidth = true;
    // A given width is a difference from nominalWidthX: with 600 there, -20 means 580. The operand
    // stays on the stack, so callers have to step over it themselves.
    m_sink->SetWidth(isGiven ? m_dictionary->nominalWidthX + m_stack[0] : m_dictionary->defaultWidthX);
    if (m_onlyWidth) m_state = TState::Ended;
}

void CType2Parser::Stems(bool vertical) {
    // Stems come in pairs, so an odd count means that a width lies below them. The loop starts
    // behind it.
    TakeWidth(m_count % 2 != 0);
    double edge = 0;
    for (std::size_t i = m_count % 2; i + 2 <= m_count; i += 2, ++m_stems) {
        // Each edge is relative to the end of the stem before. The operands 10 20 30 5 give a stem
        // at 10 of width 20, and one at 10 + 20 + 30 = 60 of width 5.
        edge += m_stack[i];
        if (vertical) {
            m_sink->VStem(edge, m_stack[i + 1]);
        } else {
            m_sink->HStem(edge, m_stack[i + 1]);
        }
        edge += m_stack[i + 1];
    }
}

void CType2Parser::Mask(int op, PS::CByteReader& in) {
    Stems(true); // the operator for them may be left out in front of a mask
    // One bit for each stem declared so far, in both directions, rounded up to bytes: 9 stems take
    // 2. The stems above must be counted first, and the bytes read for kCntrMask too, or mask data
    // would be run as operators.
    const CData mask = in.ReadBytes((m_stems + 7) / 8);
    if (op == kHintMask && in.IsOk()) m_sink->HintMask(mask);
}

void CType2Parser::Lines(std::size_t count) {
    for (std::size_t i = 0; i + 2 <= count; i += 2) m_pen.Line(m_stack[i], m_stack[i + 1]);
}

void CType2Parser::AlternatingLines(bool horizontal) {
    // Each operand is one line, and the direction changes every time: 10 20 30 starting
    // horizontally gives (10, 0), (0, 20) and (30, 0).
    for (std::size_t i = 0; i < m_count; ++i, horizontal = !horizontal)
        m_pen.Line(horizontal ? m_stack[i] : 0, horizontal ? 0 : m_stack[i]);
}

void CType2Parser::Curves(std::size_t first, std::size_t count) {
    const double* d = m_stack.data() + first;
    for (; count >= 6; count -= 6, d += 6) m_pen.Curve(d[0], d[1], d[2], d[3], d[4], d[5]);
}

void CType2Parser::AlternatingCurves(bool horizontal) {
    for (std::size_t i = 0; i + 4 <= m_count; i += 4, horizontal = !horizontal) {
        const double* d = m_stack.data() + i;
        // The last curve may have a fifth operand, for the end that is otherwise straight. With 9
        // operands, 9 are left at the first curve and 5 at the second, so only the second takes
        // it.
        const double last = m_count - i == 5 ? d[4] : 0;
        if (horizontal) {
            m_pen.Curve(d[0], 0, d[1], d[2], last, d[3]);
        } else {
            m_pen.Curve(0, d[0], d[1], d[2], d[3], last);
        }
    }
}

void CType2Parser::Flex(int op) {
    const auto& s = m_stack;
    std::array<double, 12> d{};
    double depth = 50;
    if (op == kHFlex && m_count >= 7) {
        // The short forms are spread out to the six steps of the full one. Here the second curve
        // takes back the height of the first with -s[2], so the flex ends level with its start.
        d = {s[0], 0, s[1], s[2], s[3], 0, s[4], 0, s[5], -s[2], s[6], 0};
    } else if (op == kFlex && m_count >= 13) {
        std::copy_n(s.begin(), 12, d.begin());
        depth = s[12];
    } else if (op == kHFlex1 && m_count >= 9) {
        d = {s[0], s[1], s[2], s[3], s[4], 0, s[5], 0, s[6], s[7], s[8], -(s[1] + s[3] + s[7])};
    } else if (op == kFlex1 && m_count >= 11) {
        std::copy_n(s.begin(), 10, d.begin());
        const double dx = s[0] + s[2] + s[4] + s[6] + s[8];
        const double dy = s[1] + s[3] + s[5] + s[7] + s[9];
        // The last operand goes along the longer direction, and the other coordinate returns to
        // that of the start. If the first five steps add up to (100, 3), the last is (s[10], -3).
        const bool isWide = std::fabs(dx) > std::fabs(dy);
        d[10] = isWide ? s[10] : -dx;
        d[11] = isWide ? -dy : s[10];
    } else {
        return;
    }
    TakeWidth(false);
    m_pen.Draw();
    std::array<BSE::CPoint, 6> points;
    for (std::size_t i = 0; i < points.size(); ++i) points[i] = m_pen.Step(d[2 * i], d[2 * i + 1]);
    m_sink->Flex(points, depth);
}

void CType2Parser::EndChar() {
    // Four operands here ask for a glyph composed of two others, and a fifth below them is the
    // width. With fewer than four, any operand at all counts as the width.
    const bool isComposed = m_count >= 4;
    TakeWidth(isComposed ? m_count > 4 : m_count > 0);
    // TakeWidth may just have ended a run that only wanted the width.
    if (m_state != TState::Running) return;
    m_state = TState::Ended;
    m_pen.Close();
    if (!isComposed) return;
    // From the bottom up these are the x and y of the accent's offset, then the codes of the base
    // and the accent.
    const double* d = m_stack.data() + m_count - 4;
    m_sink->Compose(common::ToInt32(d[2]), common::ToInt32(d[3]), {d[0], d[1]});
}

// The operators that leave a result on the stack; false for all others.
bool CType2Parser::Calculate(int op) {
    // An empty stack marks the glyph as failed but still yields 0, so callers can finish their
    // calculation without a check of their own.
    const auto take = [this] { return m_count > 0 ? m_stack[--m_count] : (Fail(), 0.0); };
    const auto put = [this](double value) {
        if (m_count == m_stack.size()) return Fail();
        m_stack[m_count++] = value;
    };
    const auto unary = [&](auto function) { put(function(take())); };
    const auto binary = [&](auto function) {
        // The second operand lies on top and comes off first: 10 4 with kSub gives 6.
        const double b = take();
        const double a = take();
        put(function(a, b));
    };
    switch (op) {
    case kAnd:
        binary([](double a, double b) { return a != 0 && b != 0; });
        break;
    case kOr:
        binary([](double a, double b) { return a != 0 || b != 0; });
        break;
    case kNot:
        unary([](double a) { return a == 0; });
        break;
    case kAbs:
        unary([](double a) { return std::fabs(a); });
        break;
    case kAdd:
        binary([](double a, double b) { return a + b; });
        break;
    case kSub:
        binary([](double a, double b) { return a - b; });
        break;
    case kDiv:
        binary([](double a, double b) { return b == 0 ? 0 : a / b; });
        break;
    case kNeg:
        unary([](double a) { return -a; });
        break;
    case kEq:
        binary([](double a, double b) { return a == b; });
        break;
    case kMul:
        binary([](double a, double b) { return a * b; });
        break;
    case kSqrt:
        unary([](double a) { return a > 0 ? std::sqrt(a) : 0; });
        break;
    case kDrop:
        take();
        break;
    case kRandom:
        // A constant, so a glyph comes out the same on every run.
        put(0.5);
        break;
    case kPut: {
        const std::int32_t place = common::ToInt32(take());
        const double value = take();
        // True even on failure, because false would make ExecuteEscape go on to treat this as an
        // operator it doesn't know.
        if (place < 0 || place >= static_cast<std::int32_t>(m_transient.size())) return Fail(), true;
        m_transient[static_cast<std::size_t>(place)] = value;
        break;
    }
    case kGet: {
        const std::int32_t place = common::ToInt32(take());
        if (place < 0 || place >= static_cast<std::int32_t>(m_transient.size())) return Fail(), true;
        put(m_transient[static_cast<std::size_t>(place)]);
        break;
    }
    case kIfElse: {
        const double b = take();
        const double a = take();
        const double otherwise = take();
        const double then = take();
        put(a <= b ? then : otherwise);
        break;
    }
    case kDup: {
        const double value = take();
        put(value);
        put(value);
        break;
    }
    case kExch: {
        const double b = take();
        const double a = take();
        put(b);
        put(a);
        break;
    }
    case kIndex: {
        // A negative index counts as 0 and copies the topmost value.
        const std::int32_t above = std::max(common::ToInt32(take()), 0);
        if (static_cast<std::size_t>(above) >= m_count) return Fail(), true;
        put(m_stack[m_count - 1 - static_cast<std::size_t>(above)]);
        break;
    }
    case kRoll: {
        const std::int32_t turns = common::ToInt32(take());
        const std::int32_t count = common::ToInt32(take());
        if (count <= 0 || static_cast<std::size_t>(count) > m_count) return Fail(), true;
        const auto end = m_stack.begin() + static_cast<std::ptrdiff_t>(m_count);
        // The inner sum brings turns into the range from 0 to count - 1, whatever its sign. With a
        // b c and count 3, one turn gives c a b, and -1 becomes 2 and gives b c a.
        std::rotate(end - count, end - (turns % count + count) % count, end);
        break;
    }
    default:
        return false;
    }
    return true;
}

} // namespace CFF
