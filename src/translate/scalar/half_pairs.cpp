// Pairs of 16-bit floats, each in one register of 32 bits.
#include "ir/opcode_traits.h"
#include "translate/scalar/handlers.h"

namespace OXA {

// Only these instructions know that a sign is one of both halves: a move would change the whole number.
void TranslateHalfPairs(ScalarOperation& op)
{
    const bool compares = TraitsOf(op.row.opcode).Has(IRTrait::Compare);
    const IRTarget result(op.ResultTemporary(), op.il.GetDestinationRegister(0));
    op.Fetch(op.SourceCount());
    {
        ScalarStep step = compares ? op.Op(op.row.opcode) : op.Compute(op.row.opcode);
        for (uint32_t i = 0; i < op.SourceCount(); ++i)
            step.Src(op.Source(i));
        if (compares)
            step.Dst(result).Condition(op.il.GetHeader().comparison).ExtraDst(op.Flag(1));
    }
    op.Store();
}

} // namespace OXA
