/*
 * Interprets Type 1 glyph programs and reports what they draw to a sink. Numbers go onto a stack,
 * operators take them off, and m_pen turns relative steps into points. Subroutines run through
 * Execute again and share the stack, the pen and m_state with their caller. What a PostScript
 * procedure would give back waits in m_results until the program fetches it.
 */
#include "fonts/formats/type1parser.h"

#include "base/trace.h"
#include "common/checked.h"
#include "fonts/formats/charstring.h"

#include <algorithm>

namespace PFB {

namespace {

using enum PS::CharStringOperator;

// Behind an escape.
enum : int {
    kDotSection = 0,
    kVStem3 = 1,
    kHStem3 = 2,
    kSeac = 6,
    kSbw = 7,
    kDiv = 12,
    kCallOtherSubr = 16,
    kPop = 17,
    kSetCurrentPoint = 33,
};

} // namespace

// One parser serves many glyphs, so whatever an earlier program left behind is reset before the
// run.
bool CType1CharStringParser::ParseGlyph(const TProgram& program, PS::CGlyphSink& sink) {
    m_sink = &sink;
    m_state = TState::Running;
    m_count = 0;
    m_results.clear();
    m_pen.Start(sink);
    m_sideBearing = {};
    m_flex.clear();
    m_limit.StartGlyph();
    Execute(program);
    if (m_state == TState::Running) m_pen.Close(); // some fonts leave out the last operator
    return m_state != TState::Failed;
}

double CType1CharStringParser::ParseWidth(const TProgram& program) {
    class CSink final : public PS::CGlyphSink {
    public:
        void SetWidth(double given) override { width = given; }
        double width = 0;
    } sink;
    // Makes SetMetrics end the run as soon as the width is known, and must be cleared again for
    // the next full parse. A program that fails before that gives 0.
    m_onlyWidth = true;
    (void)ParseGlyph(program, sink);
    m_onlyWidth = false;
    return sink.width;
}

void CType1CharStringParser::Execute(const TProgram& program) {
    const auto isRunning = [this] { return m_state == TState::Running; };
    const auto take = [this](int byte, PS::CByteReader& in) {
        // Operators alone use up the limit. Subroutines that call others several times could
        // otherwise multiply the work far beyond the size of the font.
        if (byte < 32 && !m_limit.Take()) return false;
        if (byte < 32)
            ExecuteOperator(byte, in);
        else // unlike in the later language the longest form is a whole number
            Push(byte == 255 ? static_cast<std::int32_t>(in.ReadUInt32()) : PS::ReadNumber(byte, in));
        return true;
    };
    if (!PS::ReadProgram(PS::CByteReader(program), m_depth, isRunning, take)) Fail();
}

void CType1CharStringParser::ExecuteOperator(int op, PS::CByteReader& in) {
    // Points at the first operand on the stack, and holds until the next Push.
    const double* d = nullptr;
    switch (op) {
    case kHStem:
        if ((d = Take(2)) != nullptr) HStem(d);
        break;
    case kVStem:
        if ((d = Take(2)) != nullptr) VStem(d);
        break;
    case kVMoveTo:
        if ((d = Take(1)) != nullptr) Move(0, d[0]);
        break;
    case kRLineTo:
        if ((d = Take(2)) != nullptr) m_pen.Line(d[0], d[1]);
        break;
    case kHLineTo:
        if ((d = Take(1)) != nullptr) m_pen.Line(d[0], 0);
        break;
    case kVLineTo:
        if ((d = Take(1)) != nullptr) m_pen.Line(0, d[0]);
        break;
    case kRRCurveTo:
        if ((d = Take(6)) != nullptr) m_pen.Curve(d[0], d[1], d[2], d[3], d[4], d[5]);
        break;
    case kClosePath:
        m_pen.Close();
        break;
    case kCallSubr:
        CallSubr();
        break;
    case kEscape:
        ExecuteEscape(in.ReadByte());
        break;
    case kHsbw:
        // The short form has no vertical side bearing, hence the 0.
        if ((d = Take(2)) != nullptr) SetMetrics(d[0], 0, d[1]);
        break;
    case kEndChar:
        m_pen.Close();
        m_state = TState::Ended;
        break;
    case kObsolete:
        Take(2);
        break; // nobody knows what it did; other readers skip it too
    case kRMoveTo:
        if ((d = Take(2)) != nullptr) Move(d[0], d[1]);
        break;
    case kHMoveTo:
        if ((d = Take(1)) != nullptr) Move(d[0], 0);
        break;
    case kVHCurveTo:
        // The zeros are the parts that the short forms leave out: 50 20 30 40 here means the steps
        // (0, 50), (20, 30) and (40, 0).
        if ((d = Take(4)) != nullptr) m_pen.Curve(0, d[0], d[1], d[2], d[3], 0);
        break;
    case kHVCurveTo:
        if ((d = Take(4)) != nullptr) m_pen.Curve(d[0], 0, d[1], d[2], 0, d[3]);
        break;
    default:
        BSE::Trace(BSE::TraceSeverity::Information, "PFB", "Unknown operator %d.", op);
        Fail();
    }
}

void CType1CharStringParser::ExecuteEscape(int op) {
    const double* d = nullptr;
    switch (op) {
    case kDotSection:
        break;
    case kVStem3:
        if ((d = Take(6)) != nullptr)
            for (const int i : {0, 2, 4}) VStem(d + i);
        break;
    case kHStem3:
        if ((d = Take(6)) != nullptr)
            for (const int i : {0, 2, 4}) HStem(d + i);
        break;
    case kSeac:
        // With a side bearing of 50, an accent whose own is 30 and a shift of 200, the accent
        // moves by 50 + 200 - 30 = 220.
        if ((d = Take(5)) == nullptr) break;
        // The accent's own side bearing is replaced by that of the composed glyph.
        m_sink->Compose(common::ToInt32(d[3]), common::ToInt32(d[4]),
                        {m_sideBearing.x + d[1] - d[0], m_sideBearing.y + d[2]});
        m_state = TState::Ended;
        break;
    case kSbw:
        // The fourth operand, the vertical advance, is dropped.
        if ((d = Take(4)) != nullptr) SetMetrics(d[0], d[1], d[2]);
        break;
    case kDiv:
        // The quotient is computed before Push overwrites the place that d points to. A division
        // by 0 gives 0 and doesn't end the glyph.
        if ((d = Take(2)) != nullptr) Push(d[1] == 0 ? 0 : d[0] / d[1]);
        break;
    case kCallOtherSubr:
        CallOtherSubr();
        break;
    case kPop:
        // With nothing to fetch the stack stays as it is, and the program goes on.
        if (m_results.empty()) break;
        Push(m_results.back());
        m_results.pop_back();
        break;
    case kSetCurrentPoint:
        // The operands are an absolute position. After a flex they are the two numbers that
        // EndFlex left to be fetched.
        if ((d = Take(2)) != nullptr) m_pen.SetPoint({d[0], d[1]});
        break;
    default:
        BSE::Trace(BSE::TraceSeverity::Information, "PFB", "Unknown operator (12, %d)", op);
        Fail();
    }
}

void CType1CharStringParser::CallSubr() {
    const double* number = Take(1);
    if (number == nullptr) return;
    const std::int32_t index = common::ToInt32(*number);
    // A negative index is ruled out before the cast, which would make it huge.
    if (index < 0 || static_cast<std::size_t>(index) >= m_font.subrs.size()) {
        BSE::Trace(BSE::TraceSeverity::Error, "PFB", "Invalid subr no. %d", index);
        return Fail();
    }
    Execute(m_font.subrs[static_cast<std::size_t>(index)]);
}

// Procedures in PostScript that a glyph may call. Interpreters know them by number: nobody runs the
// procedures.
void CType1CharStringParser::CallOtherSubr() {
    // On top lies the procedure's number, below it the count of arguments, then the arguments: 50
    // 300 700 3 0 calls procedure 0 with three.
    const double* call = Take(2);
    if (call == nullptr) return;
    const std::int32_t number = common::ToInt32(call[1]);
    const std::int32_t count = std::max(common::ToInt32(call[0]), 0);
    const double* arguments = Take(static_cast<std::size_t>(count));
    if (arguments == nullptr) return;
    // Copied at once, as the next Push may overwrite them. Procedures unknown here leave them as
    // results, so the program can fetch them back, the last one first.
    m_results.assign(arguments, arguments + count);
    switch (number) {
    case 0:
        EndFlex();
        break;
    case 1:
        // From now on the list isn't empty, which makes Move step without starting a new outline.
        m_flex = {m_pen.GetPoint()};
        break;
    case 2:
        // Collects the point of reference and the six points of the curves behind the start, 8 in
        // all. Without a start nothing is collected.
        if (!m_flex.empty() && m_flex.size() < 8) m_flex.push_back(m_pen.GetPoint());
        break;
    case 3:
        m_sink->EndStems(); // and gives back the number of the subroutine that holds the new ones
        break;
    case 14:
    case 15:
    case 16:
    case 17:
        // The numbers 14 to 17 blend 1 to 4 values; 18 blends 6.
        Blend(static_cast<std::size_t>(number - 13));
        break;
    case 18:
        Blend(6);
        break;
    default:
        break;
    }
}

// The arguments are the values for the first master, then for each value what the other masters differ by.
void CType1CharStringParser::Blend(std::size_t results) {
    const std::size_t masters = m_font.weights.size();
    // The index below depends on this exact size.
    if (masters == 0 || m_results.size() != results * masters) return Fail();
    std::vector<double> blended(m_results.begin(), m_results.begin() + static_cast<std::ptrdiff_t>(results));
    // With two masters, weights 0.25 and 0.75 and the arguments 100 and 20, the result is 100 +
    // 0.75 * 20 = 115. The first weight isn't used, since the differences are counted from the
    // first master.
    for (std::size_t i = 0; i < results; ++i)
        for (std::size_t master = 1; master < masters; ++master)
            blended[i] += m_font.weights[master] * m_results[results + i * (masters - 1) + master - 1];
    // Stored backwards, because results are fetched from the end: so the first value is pushed
    // first.
    m_results.assign(blended.rbegin(), blended.rend());
}

// Its moves led from the start over a point of reference, which only tells how flat the curves are, to the
// six points of two curves.
void CType1CharStringParser::EndFlex() {
    // The start, the point of reference and six points; the results are the flex height and the
    // end position.
    if (m_flex.size() != 8 || m_results.size() != 3) return Fail();
    std::array<BSE::CPoint, 6> points;
    std::copy(m_flex.begin() + 2, m_flex.end(), points.begin());
    // The steps have carried the pen to the end, so it goes back to the start before the curves
    // are drawn from there.
    m_pen.SetPoint(m_flex[0]);
    m_flex.clear();
    m_pen.Draw();
    m_pen.SetPoint(points[5]);
    m_sink->Flex(points, m_results[0]);
    // x is fetched first, then y, in the order the operator for the current point wants. They are
    // the position reached, not the one the program stated.
    m_results = {points[5].y, points[5].x};
}

void CType1CharStringParser::Push(double value) {
    if (m_count == m_stack.size()) return Fail();
    m_stack[m_count++] = value;
}

// Gives the topmost operands in the order they were pushed and leaves those below: with 10 20 30
// on the stack, Take(2) points at 20. For a count of 0 the result isn't null.
const double* CType1CharStringParser::Take(std::size_t count) {
    if (m_count < count) {
        BSE::Trace(BSE::TraceSeverity::Error, "PFB", "Stack underflow");
        Fail();
        return nullptr;
    }
    m_count -= count;
    return m_stack.data() + m_count;
}

void CType1CharStringParser::SetMetrics(double sbx, double sby, double width) {
    // Must come before stems and moves: stems are measured from this point, and the first move
    // starts from it.
    m_sideBearing = {sbx, sby};
    m_pen.SetPoint(m_sideBearing);
    m_sink->SetWidth(width);
    if (m_onlyWidth) m_state = TState::Ended;
}

void CType1CharStringParser::Move(double dx, double dy) {
    // Within a flex the moves only mark points, and a real move would break the outline apart.
    if (!m_flex.empty()) {
        m_pen.Step(dx, dy);
    } else {
        m_pen.Move(dx, dy);
    }
}

// Programs state stems relative to the side bearing point; the sink gets them in the glyph's own
// coordinates.
void CType1CharStringParser::HStem(const double* operands) {
    m_sink->HStem(m_sideBearing.y + operands[0], operands[1]);
}

void CType1CharStringParser::VStem(const double* operands) {
    m_sink->VStem(m_sideBearing.x + operands[0], operands[1]);
}

} // namespace PFB
