/*
 * Emits the right neighbour minus the left as one add with a negated source.
 */
#include "ir/classes/alu/scalar_alu/derivatives.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {

void EmitPairDifference(EmitContext& code)
{
    if (!code.Require(code.ir.width == 8 || code.ir.width == 16))
        return;
    if (code.ir.IsPredicated())
        MoveTiedSources(code);
    const NativeOperand value = code.Source(0);
    const NativeOperand left = value.Rows(2, 2, 0);
    // Channels 0 and 1 both get value 1 minus value 0; a scalar is subtracted from itself.
    const NativeOperand right = value.isScalar ? left : left.At(1);
    code.Op(NativeOpcode::Add, NativeType::F32).Dst(0).Src(right).Src(-left);
}

} // namespace OXA
