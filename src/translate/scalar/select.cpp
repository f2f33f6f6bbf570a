// Comparisons.
#include "ir/opcode_twins.h"
#include "translate/scalar/handlers.h"

namespace OXA {
namespace {

// The predicate register of the program. A predicated comparison must leave the old value in excluded
// channels, and no instruction chooses between flags, but masks can be chosen.
void CompareIntoPredicate(ScalarOperation& op, const IRValue& a, const IRValue& b)
{
    constexpr uint32_t kPredicate = ScalarOperation::kProgramPredicate;
    const ILComparison comparison = op.il.GetHeader().comparison;
    if (op.il.GetDestinationRegister(0).number != 0)
        return op.Refuse();
    if (!op.il.GetHeader().hasPredicate) {
        op.Compare(op.row.opcode, comparison, a, b, kPredicate);
        return;
    }
    const IRTarget mask(op.ResultTemporary(), kAllComponents, IRDataType::S32);
    const IRTarget compared(op.ResultTemporary(1), kAllComponents, IRDataType::S32);
    op.Op(IROpcode::Vec4Move).Dst(mask).Src(IRValue::Immediate(~0u));
    op.Select(mask, mask.reg, IRValue::Immediate(0u), kPredicate);
    op.CompareInto(compared, op.row.opcode, comparison, a, b, 1);
    op.MoveIfPassed(mask).Src(compared.reg);
    op.Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, mask.reg, IRValue::Immediate(0u),
               kPredicate);
}

} // namespace

void TranslateCompare(ScalarOperation& op)
{
    op.FetchFor(op.row.opcode, 2);
    const IRValue a = op.SourceFor(op.row.opcode, 0);
    const IRValue b = op.SourceFor(op.row.opcode, 1);
    if (op.il.GetDestinationRegister(0).kind == ILRegister::Predicate)
        return CompareIntoPredicate(op, a, b);
    const IRTarget mask(op.ResultTemporary(), kAllComponents, IRDataType::S32);
    op.CompareInto(mask, op.row.opcode, op.il.GetHeader().comparison, a, b, 1);
    op.Store();
}

// Reads of memory answer with a mask already.
void TranslateMappingCheck(ScalarOperation& op)
{
    op.FetchSource(0, SShaderWriteMask::X);
    op.Compute(IROpcode::Vec4Move, IRDataType::U32).Src(op.Source(0).Channel(0));
    op.Store();
}

} // namespace OXA
