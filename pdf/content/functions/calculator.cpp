/*
 * Translates the text of a calculator program into a flat list of instructions and runs that list
 * on a stack of fixed size. ParseProcedure calls itself for inner braces, and stores operators as
 * places in a table sorted by name. Run pushes the inputs, lets Execute walk through the list and
 * takes the outputs from the top of the stack. A procedure is pushed as a value and its body
 * skipped, until `if` or `ifelse` hands it to Call. Stack, depth and remaining steps are members,
 * so one object can do one run at a time.
 */
#include "pdf/content/functions/calculator.h"

#include "base/trace.h"
#include "common/checked.h"
#include "common/depthguard.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

namespace PDF {
namespace {

// The programs of real inks have some hundred. Images run them for each of their colours.
constexpr std::size_t kMostInstructions = 1 << 12;
// Bounds the recursion of ParseProcedure as well as that of Execute.
constexpr int kDeepestNesting = 100;
constexpr double kDegree = std::numbers::pi / 180;

// Returns false so that an operator can report and fail in one statement. Those that go on after a
// report ignore the result.
bool Report(std::string_view message) {
    BSE::Trace(BSE::TraceSeverity::Error, "PS Calculator", message);
    return false;
}

// Keeps the lower 32 bits: 2147483647 plus 1 becomes -2147483648.
std::int32_t Wrap(std::int64_t value) {
    return static_cast<std::int32_t>(value);
}

// To the left for positive places, otherwise to the right with the sign kept: -8 by -1 is -4. The
// distance counts modulo 32, so 33 shifts by 1. The negation is done in 64 bits because the lowest
// integer has no positive counterpart in 32.
std::int32_t Shift(std::int32_t value, std::int32_t places) {
    if (places > 0) return Wrap(std::int64_t{value} << (places & 31));
    return value >> (-std::int64_t{places} & 31);
}

} // namespace

// `operands` is the least number of values that must be on the stack, checked by Execute before it
// calls `apply`. A false from `apply` ends the procedure that is running.
struct CCalculator::COperator {
    std::string_view name;
    std::size_t operands;
    bool (*apply)(CCalculator&);

    // By name.
    static const COperator all[];
    [[nodiscard]] static const COperator* Find(std::string_view name);
};

namespace {

// A template because CInstruction is private to the class, while its type can still be deduced
// here. Booleans take part as 0 or 1.
template <typename Value>
std::int32_t ToInteger(const Value& value) {
    return value.kind == decltype(value.kind)::Real ? common::ToInt32(value.real) : value.integer;
}

// The real field counts for reals alone. Operators that change it without looking at the kind rely
// on this.
template <typename Value>
double ToReal(const Value& value) {
    return value.kind == decltype(value.kind)::Real ? value.real : value.integer;
}

} // namespace

// Integers are computed in 64 bits, and the result cut to 32.
template <typename Integer, typename Real>
bool CCalculator::Combine(Integer onIntegers, Real onReals) {
    // The second operand lies on top. It has to be popped before Top() can refer to the first,
    // which the result then replaces. One operand that is no integer makes the result real.
    const CInstruction second = Pop();
    CInstruction& first = Top();
    if (first.kind == TKind::Integer && second.kind == TKind::Integer)
        first.integer = Wrap(onIntegers(std::int64_t{first.integer}, std::int64_t{second.integer}));
    else
        first = {TKind::Real, 0, 0, onReals(ToReal(first), ToReal(second))};
    return true;
}

template <typename Integer>
bool CCalculator::CombineIntegers(Integer operation) {
    // The result is an integer whatever the operands were. With 64 bits even -2147483648 divided
    // by -1 is defined; the quotient is then cut to -2147483648 again.
    const std::int32_t second = ToInteger(Pop());
    Top() = {TKind::Integer, Wrap(operation(std::int64_t{ToInteger(Top())}, std::int64_t{second})), 0, 0};
    return true;
}

// Doubles hold every integer.
template <typename Comparison>
bool CCalculator::Compare(Comparison comparison) {
    // Kinds don't matter in a comparison: the integer 1 equals the real 1.0, and also the boolean
    // true.
    const double second = ToReal(Pop());
    Top() = {TKind::Boolean, comparison(ToReal(Top()), second), 0, 0};
    return true;
}

template <typename Logic>
bool CCalculator::CombineBits(Logic logic) {
    const CInstruction second = Pop();
    CInstruction& first = Top();
    // Two booleans give a boolean, and any other pair an integer: "true 6 and" is 1 & 6, the
    // integer 0. It is determined before `first` is overwritten.
    const bool areBooleans = first.kind == TKind::Boolean && second.kind == TKind::Boolean;
    first = {areBooleans ? TKind::Boolean : TKind::Integer, logic(ToInteger(first), ToInteger(second)), 0, 0};
    return true;
}

template <typename Function>
bool CCalculator::ReplaceReal(Function function) {
    // Makes a real even of an integer, which is why `cvr` needs no more than the identity.
    Top() = {TKind::Real, 0, 0, function(ToReal(Top()))};
    return true;
}

// Must stay sorted by name, since Find searches it by halves. Operators whose need depends on a
// value, such as `copy`, `index` and `roll`, check the rest of the stack themselves.
const CCalculator::COperator CCalculator::COperator::all[] = {
    {"abs", 1,
     [](CCalculator& c) {
         // Both fields are changed, and the kind decides which one is read later. The absolute
         // value is taken in 64 bits because that of -2147483648 doesn't fit in 32.
         c.Top().real = std::fabs(c.Top().real);
         if (c.Top().kind == TKind::Integer) c.Top().integer = Wrap(std::abs(std::int64_t{c.Top().integer}));
         return true;
     }},
    {"add", 2, [](CCalculator& c) { return c.Combine(std::plus(), std::plus()); }},
    {"and", 2, [](CCalculator& c) { return c.CombineBits(std::bit_and()); }},
    {"atan", 2, [](CCalculator& c) { return c.FindAngle(); }},
    {"bitshift", 2, [](CCalculator& c) { return c.CombineIntegers(Shift); }},
    {"ceiling", 1,
     [](CCalculator& c) {
         // Integers pass unchanged, as their real field isn't read; `floor` and `truncate` work in
         // the same way.
         c.Top().real = std::ceil(c.Top().real);
         return true;
     }},
    {"copy", 1, [](CCalculator& c) { return c.Copy(); }},
    {"cos", 1, [](CCalculator& c) { return c.ReplaceReal([](double x) { return std::cos(x * kDegree); }); }},
    {"cvi", 1,
     [](CCalculator& c) {
         c.Top() = {TKind::Integer, ToInteger(c.Top()), 0, 0};
         return true;
     }},
    {"cvr", 1, [](CCalculator& c) { return c.ReplaceReal(std::identity()); }},
    {"div", 2, [](CCalculator& c) { return c.Divide(); }},
    {"dup", 1, [](CCalculator& c) { return c.Push(c.Top()); }},
    {"eq", 2, [](CCalculator& c) { return c.Compare(std::equal_to()); }},
    {"exch", 2,
     [](CCalculator& c) {
         std::swap(c.m_stack[c.m_depth - 1], c.m_stack[c.m_depth - 2]);
         return true;
     }},
    {"exp", 2,
     [](CCalculator& c) {
         // The exponent has to leave the stack first, so that ReplaceReal finds the base on top.
         const double exponent = ToReal(c.Pop());
         return c.ReplaceReal([&](double base) { return std::pow(base, exponent); });
     }},
    {"false", 0, [](CCalculator& c) { return c.Push({TKind::Boolean, 0, 0, 0}); }},
    {"floor", 1,
     [](CCalculator& c) {
         c.Top().real = std::floor(c.Top().real);
         return true;
     }},
    {"ge", 2, [](CCalculator& c) { return c.Compare(std::greater_equal()); }},
    {"gt", 2, [](CCalculator& c) { return c.Compare(std::greater()); }},
    {"idiv", 2,
     [](CCalculator& c) {
         // Tested after the conversion to an integer, as that is the value that would divide. For
         // zero the divisor is dropped and the program goes on with the dividend: "7 0 idiv"
         // leaves 7.
         if (ToInteger(c.Top()) != 0) return c.CombineIntegers(std::divides());
         c.Pop();
         Report("PostScript: Argument of 'idiv' is zero");
         return true;
     }},
    {"if", 2,
     [](CCalculator& c) {
         // The procedure was pushed after the condition, so it comes off first. The condition is
         // popped in either case, and the body finds the stack without both.
         const CInstruction procedure = c.Pop();
         if (ToInteger(c.Pop()) != 0) c.Call(procedure);
         return true;
     }},
    {"ifelse", 3,
     [](CCalculator& c) {
         // The last procedure pushed is the one for false.
         const CInstruction otherwise = c.Pop();
         const CInstruction procedure = c.Pop();
         c.Call(ToInteger(c.Pop()) != 0 ? procedure : otherwise);
         return true;
     }},
    {"index", 1, [](CCalculator& c) { return c.CopyAt(); }},
    {"le", 2, [](CCalculator& c) { return c.Compare(std::less_equal()); }},
    {"ln", 1, [](CCalculator& c) { return c.ReplaceReal([](double x) { return std::log(x); }); }},
    {"log", 1,
     [](CCalculator& c) { return c.ReplaceReal([](double x) { return std::log(x) / std::log(10.0); }); }},
    {"lt", 2, [](CCalculator& c) { return c.Compare(std::less()); }},
    {"mod", 2,
     [](CCalculator& c) {
         // The remainder has the sign of the dividend: "-7 3 mod" is -1. A zero divisor is
         // dropped, as in `idiv`.
         if (ToInteger(c.Top()) != 0) return c.CombineIntegers(std::modulus());
         c.Pop();
         Report("PostScript: Argument of 'mod' is zero");
         return true;
     }},
    {"mul", 2, [](CCalculator& c) { return c.Combine(std::multiplies(), std::multiplies()); }},
    {"ne", 2, [](CCalculator& c) { return c.Compare(std::not_equal_to()); }},
    {"neg", 1,
     [](CCalculator& c) {
         c.Top().real = -c.Top().real;
         if (c.Top().kind == TKind::Integer) c.Top().integer = Wrap(-std::int64_t{c.Top().integer});
         return true;
     }},
    {"not", 1,
     [](CCalculator& c) {
         // At most one of these two lines applies, since the first leaves the kind alone. True
         // becomes false, the integer 5 becomes -6, and a real stays as it is.
         if (c.Top().kind == TKind::Boolean) c.Top().integer = !c.Top().integer;
         if (c.Top().kind == TKind::Integer) c.Top().integer = ~c.Top().integer;
         return true;
     }},
    {"or", 2, [](CCalculator& c) { return c.CombineBits(std::bit_or()); }},
    {"pop", 1,
     [](CCalculator& c) {
         c.Pop();
         return true;
     }},
    {"roll", 2, [](CCalculator& c) { return c.Roll(); }},
    {"round", 1, [](CCalculator& c) { return c.Round(); }},
    {"sin", 1, [](CCalculator& c) { return c.ReplaceReal([](double x) { return std::sin(x * kDegree); }); }},
    {"sqrt", 1,
     [](CCalculator& c) {
         // A negative argument is reported but doesn't end the program: -4 stays -4, now as a
         // real.
         if (ToReal(c.Top()) < 0) Report("PostScript: argument of sqrt is negative");
         return c.ReplaceReal([](double x) { return x < 0 ? x : std::sqrt(x); });
     }},
    {"sub", 2, [](CCalculator& c) { return c.Combine(std::minus(), std::minus()); }},
    {"true", 0, [](CCalculator& c) { return c.Push({TKind::Boolean, 1, 0, 0}); }},
    {"truncate", 1,
     [](CCalculator& c) {
         c.Top().real = std::trunc(c.Top().real);
         return true;
     }},
    {"xor", 2, [](CCalculator& c) { return c.CombineBits(std::bit_xor()); }},
};

const CCalculator::COperator* CCalculator::COperator::Find(std::string_view name) {
    // Gives the first name that isn't less than the wanted one, so equality has to be tested too.
    // Null means that there is no such operator.
    const auto* found = std::ranges::lower_bound(all, name, {}, &COperator::name);
    return found != std::end(all) && found->name == name ? found : nullptr;
}

CCalculator::CCalculator(BSE::CByteStreamPtr program) {
    PS::CScanner scanner(std::move(program));
    // ParseProcedure expects the first token of its body to be current already.
    scanner.NextToken();
    ParseProcedure(scanner);
}

// The first procedure is the whole text, with or without braces of its own. Stops at the brace that ends it.
void CCalculator::ParseProcedure(PS::CScanner& scanner) {
    common::DepthGuard level(m_parseDepth, kDeepestNesting);
    // An index rather than a reference, because the vector may move its elements while the body is
    // appended.
    const std::size_t procedure = m_instructions.size();
    m_instructions.push_back({TKind::Procedure, 0, 0, 0});
    while (!m_isTooLarge) {
        // The current token is still handled after this, then the loops of all open levels stop. A
        // call made in that state adds its own instruction and no body.
        m_isTooLarge = !level.Ok() || m_instructions.size() > kMostInstructions;
        const PS::TTokenType type = scanner.GetType();
        const COperator* operation = nullptr;
        if (type == PS::TTokenType::ProcedureEnd || type == PS::TTokenType::End) break;
        if (type == PS::TTokenType::Integer || type == PS::TTokenType::Real) {
            const TKind kind = type == PS::TTokenType::Integer ? TKind::Integer : TKind::Real;
            // Both values of the scanner are stored, and the kind says which one counts.
            m_instructions.push_back({kind, scanner.GetInteger(), 0, scanner.GetReal()});
        } else if (type == PS::TTokenType::ProcedureBegin) {
            scanner.NextToken();
            ParseProcedure(scanner);
            // Anything but a brace ended all that is open.
            if (scanner.GetType() != PS::TTokenType::ProcedureEnd) break;
        } else if (type == PS::TTokenType::Operator && (operation = COperator::Find(scanner.GetText()))) {
            // The place in the table stands for the operator, so that a run doesn't search for
            // names.
            const auto place = static_cast<std::int32_t>(operation - COperator::all);
            m_instructions.push_back({TKind::Operator, place, 0, 0});
        } else {
            BSE::Trace(BSE::TraceSeverity::Information, "PS Calculator", "Error token");
            break;
        }
        scanner.NextToken();
    }
    // Known only now that the body is complete, also when it broke off. For "{1 {2} if}" the list
    // holds the whole text, the outer procedure, 1, the inner procedure, 2 and `if`, with the
    // counts 5, 4 and 1 for the three procedures.
    m_instructions[procedure].integer = static_cast<std::int32_t>(m_instructions.size() - procedure - 1);
}

bool CCalculator::Run(std::span<const double> in, std::span<double> out) {
    m_depth = 0;
    // One step for each instruction is enough for a program that runs nothing twice. A procedure
    // that is copied and called again uses up the same supply.
    m_stepsLeft = m_instructions.size();
    for (const double value : in)
        if (!Push({TKind::Real, 0, 0, value})) return false;
    // Starts behind the instruction for the whole text. If the program has braces of its own, this
    // pass merely pushes their procedure, and the next lines run it.
    if (!Execute(1, m_instructions.size() - 1)) return false;
    if (m_depth > 0 && Top().kind == TKind::Procedure) {
        const CInstruction program = Pop();
        if (!Execute(program.first, static_cast<std::size_t>(program.integer))) return false;
    }
    // From the last output to the first, as the last lies on top: a stack of 1 2 3 with two
    // outputs gives 2 and 3. Values below these are ignored.
    for (std::size_t i = out.size(); i > 0 && m_depth > 0; --i) out[i - 1] = ToReal(Pop());
    return true;
}

bool CCalculator::Execute(std::size_t first, std::size_t count) {
    common::DepthGuard level(m_callDepth, kDeepestNesting);
    if (!level.Ok()) return false;
    for (std::size_t i = first; i < first + count; ++i) {
        if (m_stepsLeft == 0) return false;
        --m_stepsLeft;
        CInstruction instruction = m_instructions[i];
        if (instruction.kind == TKind::Operator) {
            const COperator& operation = COperator::all[instruction.integer];
            // The operators pop without looking, so this check must come before each call.
            if (m_depth < operation.operands) return Report("PostScript: Stack underflow");
            if (!operation.apply(*this)) return false;
            continue;
        }
        if (instruction.kind == TKind::Procedure) {
            // The copy on the stack learns where its body begins; the stored instruction isn't
            // changed. Then `i` jumps to the end of the body, and the loop goes on behind it.
            instruction.first = static_cast<std::uint32_t>(i + 1);
            i += static_cast<std::size_t>(instruction.integer);
        }
        if (!Push(instruction)) return false;
    }
    return true;
}

bool CCalculator::Push(const CInstruction& value) {
    // Leaves the last place free, so the stack holds at most 199 values. Copy keeps the same
    // limit.
    if (m_depth + 1 >= kStackSize) return Report("PostScript: Stack overflow");
    m_stack[m_depth++] = value;
    return true;
}

// A failure ends the procedure alone.
void CCalculator::Call(const CInstruction& procedure) {
    // What isn't a procedure is passed over without a report. If the steps ran out inside, the
    // caller stops too at its next instruction.
    if (procedure.kind == TKind::Procedure)
        Execute(procedure.first, static_cast<std::size_t>(procedure.integer));
}

bool CCalculator::Divide() {
    const double divisor = ToReal(Pop());
    // The divisor is gone by now and the dividend stays as the result. Otherwise the quotient is a
    // real, even for "6 3 div".
    if (divisor == 0) {
        Report("PostScript: Argument of 'div' is zero");
        return true;
    }
    return ReplaceReal([&](double x) { return x / divisor; });
}

bool CCalculator::FindAngle() {
    const double x = ToReal(Pop());
    const double y = ToReal(Top());
    if (x == 0 && y == 0) {
        Report("PostScript: atan(0/0)");
        return true;
    }
    // The result lies from 0 to 360 degrees, while atan2 gives negative angles for the lower half:
    // "-1 0 atan" yields -90 first and then 270.
    const double angle = std::atan2(y, x) / kDegree;
    return ReplaceReal([&](double) { return angle < 0 ? angle + 360 : angle; });
}

// Half goes away from zero. What fits no integer stays as it is.
bool CCalculator::Round() {
    if (Top().kind != TKind::Real) return true;
    // Adds half away from zero and cuts the rest: 2.5 becomes 3 and -2.5 becomes -3. The limit is
    // tested before the conversion; infinities and NaN fail it and stay reals.
    const double rounded = std::trunc(Top().real + (Top().real < 0 ? -0.5 : 0.5));
    if (std::fabs(rounded) < 2147483648.0) Top() = {TKind::Integer, common::ToInt32(rounded), 0, 0};
    return true;
}

bool CCalculator::Copy() {
    const std::int32_t count = ToInteger(Pop());
    // The count itself has been popped, so m_depth covers just the values that may be copied. With
    // 1 2 3 on the stack and a count of 2, `first` is 1 and the stack becomes 1 2 3 2 3.
    if (count < 0 || static_cast<std::size_t>(count) > m_depth) return Report("PostScript: Stack underflow");
    const std::size_t first = m_depth - static_cast<std::size_t>(count);
    if (m_depth + static_cast<std::size_t>(count) >= kStackSize) return Report("PostScript: Stack overflow");
    std::copy_n(m_stack.begin() + static_cast<std::ptrdiff_t>(first), count,
                m_stack.begin() + static_cast<std::ptrdiff_t>(m_depth));
    m_depth += static_cast<std::size_t>(count);
    return true;
}

bool CCalculator::CopyAt() {
    const std::int32_t place = ToInteger(Pop());
    // Place 0 is the value on top, so "0 index" does the same as `dup`.
    if (place < 0 || static_cast<std::size_t>(place) >= m_depth) return Report("PostScript: Stack underflow");
    return Push(m_stack[m_depth - 1 - static_cast<std::size_t>(place)]);
}

bool CCalculator::Roll() {
    const std::int32_t places = ToInteger(Pop());
    const std::int32_t count = ToInteger(Pop());
    if (count <= 0) return true;
    // Execute has made sure of two operands and no more. This check also keeps `count` small
    // enough for the sum below not to overflow.
    if (static_cast<std::size_t>(count) > m_depth) return Report("PostScript: Stack underflow");
    // Brings the distance into the range from 0 to count - 1, for negative places too. With 1 2 3
    // and a count of 3, 1 place gives 3 1 2; -1 place becomes 2 and gives 2 3 1.
    const std::int32_t toTop = (places % count + count) % count;
    const auto end = m_stack.begin() + static_cast<std::ptrdiff_t>(m_depth);
    std::rotate(end - count, end - toTop, end);
    return true;
}

} // namespace PDF
