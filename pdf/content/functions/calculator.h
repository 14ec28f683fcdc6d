// The programs of calculator functions (ISO 32000-1, 7.10.5).
#pragma once

#include "base/streams/stream.h"
#include "pdf/postscript/scanner.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace PDF {

// Translates a program once; running it allocates nothing. Every run ends: an instruction runs at most once,
// as in all programs that the standard allows.
class CCalculator {
public:
    // A program that breaks off, or holds what isn't known, ends there. Without a program the outputs are the
    // last inputs.
    explicit CCalculator(BSE::CByteStreamPtr program);
    // Not all of the program was read: what it would compute is not what it says.
    [[nodiscard]] bool IsTooLarge() const { return m_isTooLarge; }

    // False when the program fails; the outputs are left alone then, and so are those that it doesn't reach.
    bool Run(std::span<const double> in, std::span<double> out);

private:
    static constexpr std::size_t kStackSize = 200;

    enum class TKind : std::uint8_t { Boolean, Integer, Real, Operator, Procedure };
    // Without initial values it is moved in blocks, which programs full of `roll` need.
    struct CInstruction {
        TKind kind;
        // A boolean is 0 or 1; an operator its place in the table; a procedure the number of instructions
        // behind this one that belong to it.
        std::int32_t integer;
        // Of a procedure on the stack: its first instruction.
        std::uint32_t first;
        double real;
    };
    struct COperator;

    void ParseProcedure(PS::CScanner& scanner);
    bool Execute(std::size_t first, std::size_t count);
    bool Push(const CInstruction& value);
    CInstruction Pop() { return m_stack[--m_depth]; }
    [[nodiscard]] CInstruction& Top() { return m_stack[m_depth - 1]; }

    // What most operators have in common: one or two operands give one result in their place.
    template <typename Integer, typename Real>
    bool Combine(Integer onIntegers, Real onReals);
    template <typename Integer>
    bool CombineIntegers(Integer operation);
    template <typename Comparison>
    bool Compare(Comparison comparison);
    template <typename Logic>
    bool CombineBits(Logic logic);
    template <typename Function>
    bool ReplaceReal(Function function);

    bool Divide();
    bool FindAngle();
    bool Round();
    bool Copy();
    bool CopyAt();
    bool Roll();
    void Call(const CInstruction& procedure);

    std::vector<CInstruction> m_instructions;
    bool m_isTooLarge = false;
    std::array<CInstruction, kStackSize> m_stack;
    std::size_t m_depth = 0;
    std::size_t m_stepsLeft = 0;
    int m_parseDepth = 0;
    int m_callDepth = 0;
};

} // namespace PDF
