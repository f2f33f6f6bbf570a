// Integer operations with two results.
#include "il_instruction.h"
#include "translate/vec4/translator.h"

namespace OXA {

// Computes both results in one step, the second being an additional destination. The temporaries
// keep the program's registers unchanged until StorePair, so a destination may also be a source.
void CVec4Translator::TranslateTwoResultIntegerOp(IL il, IR ir, Operation operation)
{
    FetchPairOperands(il, ir, 2);
    const IRValue a = SourceFor(operation.opcode, il, ir, 0);
    const IRValue b = SourceFor(operation.opcode, il, ir, 1);
    const bool isBorrow = operation.opcode == IROpcode::Vec4SubtractBorrow;
    const bool hasCarry = isBorrow || operation.opcode == IROpcode::Vec4AddCarry;
    // The low 32 bits do not depend on the carry: 3 - 5 is 0xFFFFFFFE as a subtraction with borrow
    // and as 3 + (-5).
    if (hasCarry && !IsWanted(il.GetDestinationRegister(1))) // no need of the accumulator
        ComputeInto(PairTarget(il, 0), il, ir, IROpcode::Vec4AddS32).Src(a).Src(isBorrow ? -b : b);
    else
        ComputeInto(PairTarget(il, 0), il, ir, operation.opcode).Dst(PairTarget(il, 1)).Src(a).Src(b);
    StorePair(il, ir);
}

void CVec4Translator::TranslateIntegerDivide(IL il, IR ir, Operation operation)
{
    FetchPairOperands(il, ir, 2);
    const IRValue a = SourceFor(operation.opcode, il, ir, 0);
    const IRValue b = SourceFor(operation.opcode, il, ir, 1);
    // The remainder must have the signedness of the quotient.
    const IROpcode remainder = operation.opcode == IROpcode::Vec4QuotientS32 ? IROpcode::Vec4RemainderS32
                                                                             : IROpcode::Vec4RemainderU32;
    ComputeInto(PairTarget(il, 0), il, ir, operation.opcode).Src(a).Src(b);
    // A second step on the same operands, which the first left intact because it wrote a result
    // temporary: 7 and 2 give 3 and then 1.
    ComputeInto(PairTarget(il, 1), il, ir, remainder).Src(a).Src(b);
    StorePair(il, ir);
}

} // namespace OXA
