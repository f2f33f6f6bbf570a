// Comparisons, and values that are chosen by one. Flag 0 has the program's predicate, so these take
// flag 1.
#include "ir/classes/alu/vec4_compare.h"
#include "translate/vec4/handlers.h"

namespace OXA {

namespace {

using enum IRDataType;

// Of sources 0 and 1, as the program says.
CIRStep CompareSources(Vec4Operation& op, IROpcode opcode, const IRTarget& flag, bool writesRegister = false)
{
    const IRValue a = op.SourceFor(opcode, 0);
    const IRValue b = op.SourceFor(opcode, 1);
    CIRStep step = op.Op(opcode, {.writesRegister = writesRegister});
    step.Set(&CIRVec4Compare::SetComparison, static_cast<Comparison>(op.il.GetHeader().comparison));
    step.Src(a).Src(b).ExtraDst(flag);
    return step;
}

void TranslateSetPredicate(Vec4Operation& op)
{
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    const bool hasPredicate = op.il.GetHeader().hasPredicate;
    for (uint32_t i = 0; i < 2; ++i)
        op.FetchSource(i, destination.writeMask);
    if (!hasPredicate) {
        if (destination.writeMask != kAllComponents)
            op.LoadOldPredicate();
        CompareSources(op, op.row.opcode, {op.Flag(), destination.WriteMask()});
        return op.Store();
    }
    const uint32_t compared = op.ResultTemporary(1);
    op.LoadPredicate();
    CompareSources(op, op.row.opcode, op.Flag(1), true).Dst(compared);
    op.StorePredicate(compared);
}

} // namespace

// The result is a mask for each component, or the program's predicate register.
void TranslateCompare(Vec4Operation& op)
{
    if (op.il.GetDestinationRegister(0).kind == ILRegister::Predicate) {
        TranslateSetPredicate(op);
        return;
    }
    op.Fetch(2);
    // Written for every component that is compared, so the write mask has to wait.
    const IRTarget mask(op.ResultTemporary(1), kAllComponents, S32);
    CompareSources(op, op.row.opcode, op.Flag(1), true).Dst(mask);
    op.StoreFrom(mask);
}

} // namespace OXA
