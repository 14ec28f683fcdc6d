// The operands and operators of content streams.
#pragma once

#include "pdf/core/scanner.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace PDF {

// One token: an array or dictionary is the run of operands from its opening bracket to its closing one.
struct COperand {
    TTokenType type = TTokenType::Null; // up to DictionaryEnd
    // Of a closing bracket: the number of operands in the run, both brackets included.
    std::uint32_t span = 0;
    double real = 0;
    std::int64_t integer = 0; // of the type Integer, for what must be written as it was
    // A string's or a name's bytes, escapes resolved. Valid until the operator has been executed.
    std::string_view text;

    [[nodiscard]] bool IsNumber() const { return type == TTokenType::Integer || type == TTokenType::Real; }
};
using COperands = std::span<const COperand>;

// As they are spelt, a star written out.
enum class TOperator : std::uint8_t {
    Opw,
    OpJ,
    Opj,
    OpM,
    Opd,
    Opri,
    Opi,
    Opgs,
    Opq,
    OpQ,
    Opcm,
    Opm,
    Opl,
    Opc,
    Opv,
    Opy,
    Oph,
    Opre,
    OpS,
    Ops,
    Opf,
    OpF,
    OpfStar,
    OpB,
    OpBStar,
    Opb,
    OpbStar,
    Opn,
    OpW,
    OpWStar,
    OpBT,
    OpET,
    OpTc,
    OpTw,
    OpTz,
    OpTL,
    OpTf,
    OpTr,
    OpTs,
    OpTd,
    OpTD,
    OpTm,
    OpTStar,
    OpTj,
    OpTJ,
    OpQuote,
    OpDoubleQuote,
    Opd0,
    Opd1,
    OpCS,
    Opcs,
    OpSC,
    Opsc,
    OpSCN,
    Opscn,
    OpG,
    Opg,
    OpRG,
    Oprg,
    OpK,
    Opk,
    Opsh,
    OpDo,
    OpBI,
    OpMP,
    OpDP,
    OpBMC,
    OpBDC,
    OpEMC,
    OpBX,
    OpEX,
};

// ISO 32000-1, table 51.
enum class TOperatorCategory : std::uint8_t {
    GeneralState,
    SpecialState,
    PathConstruction,
    PathPainting,
    Clipping,
    TextObject,
    TextState,
    TextPositioning,
    TextShowing,
    Type3,
    Color,
    Shading,
    InlineImage,
    XObject,
    MarkedContent,
    Compatibility,
};

struct COperator {
    std::string_view text;
    TOperator type = TOperator::Opn;
    TOperatorCategory category = TOperatorCategory::Compatibility;
    // One letter an operand: n a number, N a name, S a string, A an array, P a name or a dictionary.
    // Surplus operands in front of them don't count.
    std::string_view operands;
};

// Null for a word that is no operator.
[[nodiscard]] const COperator* FindOperator(std::string_view word);

} // namespace PDF
