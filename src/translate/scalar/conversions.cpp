// Conversions that round in a mode of their own. The mode is one of the thread.
#include "translate/scalar/handlers.h"
#include "translate/scalar/operation.h"

#include <algorithm>

namespace OXA {
namespace {

struct RoundedConversion
{
    IROpcode opcode;
    IROpcode mode;
};

constexpr RoundedConversion kRounded[] = {
    {IROpcode::ScalarS32ToF32RoundDown, IROpcode::RoundingModeDown},
    {IROpcode::ScalarS32ToF32RoundUp, IROpcode::RoundingModeUp},
    {IROpcode::ScalarS32ToF32RoundToZero, IROpcode::RoundingModeTowardZero},
    {IROpcode::ScalarU32ToF32RoundDown, IROpcode::RoundingModeDown},
    {IROpcode::ScalarU32ToF32RoundUp, IROpcode::RoundingModeUp},
    {IROpcode::ScalarU32ToF32RoundToZero, IROpcode::RoundingModeTowardZero},
};

// To the precision that the program declares for the destination.
void Round(ScalarOperation& op, IROpcode mode, IROpcode opcode)
{
    op.ir.Op(mode);
    op.FetchFor(opcode, 1);
    const IRValue source = op.SourceFor(opcode, 0);
    IRTarget rounded(op.ResultTemporary(), op.il.GetDestinationRegister(0), IRDataType::F32);
    rounded.isHalf = rounded.mayBeHalf;
    op.ComputeInto(rounded, opcode).Src(source).Precise(true);
    op.Store();
    op.ir.Op(IROpcode::RoundingModeDefault);
}

} // namespace

void TranslateRoundedConversion(ScalarOperation& op)
{
    const RoundedConversion* rounded = std::ranges::find(kRounded, op.row.opcode, &RoundedConversion::opcode);
    if (rounded == std::end(kRounded))
        return op.Refuse();
    Round(op, rounded->mode, op.row.opcode);
}

// The row names the mode.
void TranslateRoundedMove(ScalarOperation& op) { Round(op, op.row.opcode, IROpcode::Vec4Move); }

// Gives a register another type; what the program does with its value comes behind that.
void TranslateTypedMove(ScalarOperation& op)
{
    op.Fetch(1);
    const IRValue source = op.Source(0);
    const IRTarget typed(op.ResultTemporary(1), kAllComponents, op.row.type);
    op.Op(op.row.opcode).Dst(typed).Src({source.reg, source.swizzle});
    IRValue value = typed.reg;
    value.negate = source.negate;
    value.absolute = source.absolute;
    op.Compute(IROpcode::Vec4Move, op.row.type).Src(value);
    op.Store();
}

} // namespace OXA
