// Comparisons.
#include "translate/scalar/handlers.h"

namespace OXA {

void TranslateCompare(ScalarOperation& op)
{
    op.FetchFor(op.row.opcode, 2);
    const IRValue a = op.SourceFor(op.row.opcode, 0);
    const IRValue b = op.SourceFor(op.row.opcode, 1);
    const ILComparison comparison = op.il.GetHeader().comparison;
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    // Here the flags can be written directly. A predicated instruction may change only some of
    // them, so it takes the way through masks below, as do other destinations.
    if (destination.kind == ILRegister::Predicate && destination.number == 0 &&
        !op.il.GetHeader().hasPredicate) {
        op.Compare(op.row.opcode, comparison, a, b, ScalarOperation::kProgramPredicate);
        return;
    }
    const IRTarget mask(op.ResultTemporary(), kAllComponents, IRDataType::S32);
    op.CompareInto(mask, op.row.opcode, comparison, a, b, 1);
    op.StoreMasks();
}

// Reads of memory answer with a mask already.
void TranslateMappingCheck(ScalarOperation& op)
{
    // Only component x is read, and it is spread over the whole result; no comparison is needed.
    op.FetchSource(0, SShaderWriteMask::X);
    op.Compute(IROpcode::Vec4Move, IRDataType::U32).Src(op.Source(0).Channel(0));
    op.Store();
}

} // namespace OXA
