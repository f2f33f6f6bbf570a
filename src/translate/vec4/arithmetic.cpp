// Arithmetic that only whole vectors have.
#include "translate/common/arithmetic.h"
#include "translate/vec4/handlers.h"

namespace OXA {

// Gives a whole register another type. What the program does with single components comes behind it.
void TranslateTypedMove(Vec4Operation& op)
{
    op.Fetch(1);
    const uint32_t typed = op.ResultTemporary(CopiesWhole(op) ? 0 : 1);
    op.Op(op.row.opcode).Dst({typed, kAllComponents, op.row.type}).Src(op.SourceTemporary(0));
    if (!CopiesWhole(op))
        op.Compute(IROpcode::Vec4Move, op.row.type).Src({typed, op.il.GetSourceRegister(0)});
    op.Store();
}

// Their native sequences need a flag.
void TranslateArcFunction(Vec4Operation& op)
{
    op.Fetch(1);
    op.Compute(op.row.opcode).Src(op.Source(0)).ExtraDst(op.Flag(1));
    op.Store();
}

} // namespace OXA
