#include "ir/classes/alu/wide_alu/emission.h"

#include "ir/opcode_twins.h"

namespace OXA {
namespace {

// The 32-bit condition of each value.
NativeOperand Condition(const EmitContext& code)
{
    NativeOperand condition = code.Source(0);
    if (code.ir.kind == IRKind::Vec4Alu) {
        const uint8_t both = condition.swizzle & 0b1111;
        condition.swizzle = static_cast<uint8_t>(both | both << 4);
    }
    return condition;
}

} // namespace

NativeOperand InComponents(NativeOperand operand)
{
    operand.element += operand.firstChannel;
    operand.firstChannel = 0;
    return operand;
}

NativeStep WideStep(EmitContext& code, NativeOpcode opcode, NativeType type)
{
    return code.ir.kind == IRKind::Vec4Alu ? code.Vec4Op(opcode, type, code.Width() / 2)
                                           : code.Op(opcode, type);
}

// Constants have no upper half.
NativeOperand WideSource(const EmitContext& code, uint32_t index, NativeType type)
{
    const NativeOperand source = code.Source(index).As(type);
    return code.ir.kind == IRKind::Vec4Alu ? InComponents(source) : source.As(ImmediateType::U32);
}

NativeOperand WideResult(const EmitContext& code)
{
    const NativeOperand result = code.Destination(0);
    if (code.ir.kind != IRKind::Vec4Alu)
        return result;
    const uint8_t mask = result.writeMask;
    return InComponents(result).Masked((mask & 0b0011 ? 0b0011 : 0) | (mask & 0b1100 ? 0b1100 : 0));
}

void EmitWide(EmitContext& code, const AluEmission& row)
{
    const uint32_t sources = code.ir.GetRegularSourceCount();
    // A native instruction has its immediate last.
    const bool swaps = sources == 2 && code.ir.Source(0).isImmediate && code.ir.IsCommutative();
    ForEachWidePart(code, [&] {
        NativeStep step = WideStep(code, row.As<NativeOpcode>(), row.type);
        step.Dst(WideResult(code));
        for (uint32_t i = 0; i < sources; ++i)
            step.Src(WideSource(code, swaps ? 1 - i : i, row.sourceType));
    });
}

void EmitWideSelectByValue(EmitContext& code, const AluEmission& row)
{
    const bool swaps = code.ir.Source(0).isImmediate;
    ForEachWidePart(code, [&] {
        WideStep(code, NativeOpcode::Select, row.type)
            .Condition(row.As<ConditionModifier>())
            .Dst(WideResult(code))
            .Src(WideSource(code, swaps, row.type))
            .Src(WideSource(code, !swaps, row.type));
    });
}

void EmitWideConditionalMove(EmitContext& code, const AluEmission& row)
{
    const uint32_t flag = code.ir.ExtraDestination(0).reg;
    const bool isVec4 = code.ir.kind == IRKind::Vec4Alu;
    code.ForEachHalf([&] {
        (isVec4 ? code.Vec4Op(NativeOpcode::Compare, NativeType::U32)
                : code.Op(NativeOpcode::Compare, NativeType::U32))
            .Condition(ConditionModifier::Equal)
            .Dst(code.Null())
            .Src(Condition(code))
            .Src(Immediate(0));
    });
    ForEachWidePart(
        code,
        [&] {
            WideStep(code, NativeOpcode::Select, row.type)
                .If(flag)
                .Dst(WideResult(code))
                .Src(WideSource(code, 2, row.type))
                .Src(WideSource(code, 1, row.type));
        },
        true);
}

namespace {

// The addend comes first in the native instruction.
void EmitWideMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    ForEachWidePart(code, [&] {
        WideStep(code, NativeOpcode::MultiplyAdd, row.type)
            .Dst(WideResult(code))
            .Src(WideSource(code, 2, row.type))
            .Src(WideSource(code, 0, row.type))
            .Src(WideSource(code, 1, row.type));
    });
}

void EmitWideSelectByFlag(EmitContext& code, const AluEmission& row)
{
    ForEachWidePart(
        code,
        [&] {
            WideStep(code, NativeOpcode::Select, row.type)
                .Predicated()
                .Dst(WideResult(code))
                .Src(WideSource(code, 0, row.type))
                .Src(WideSource(code, 1, row.type));
        },
        true);
}

using enum IROpcode;
using enum NativeType;
using N = NativeOpcode;
using C = ConditionModifier;

constexpr AluEmission kEmissions[] = {
    {Vec4MoveF64, EmitWide, N::Move, F64},
    {Vec4ConditionalMoveF64, EmitWideConditionalMove, F64},
    {Vec4AddF64, EmitWide, N::Add, F64},
    {Vec4MultiplyF64, EmitWide, N::Multiply, F64},
    {Vec4MultiplyAddF64, EmitWideMultiplyAdd, F64},
    {Vec4MinimumF64, EmitWideSelectByValue, C::Less, F64},
    {Vec4MaximumF64, EmitWideSelectByValue, C::GreaterEqual, F64},
    {Vec4SelectF64, EmitWideSelectByFlag, F64},
};
static_assert(IsSortedByOpcode(kEmissions));

} // namespace

const AluEmission* FindSharedWideEmission(IROpcode opcode) { return FindRow(kEmissions, Vec4TwinOf(opcode)); }

} // namespace OXA
