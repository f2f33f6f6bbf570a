/*
 * Emits 64-bit operations for both the scalar and the vec4 path. A row of the table pairs a vec4
 * opcode with an emitter and its parameters, and FindSharedWideEmission reaches that row from the
 * opcode of either path. The emitters walk the instruction in parts with ForEachWidePart and build
 * each native step from WideStep, WideSource and WideResult, which hide how the two paths count
 * channels and place values. Where a flag picks between two values, the step that uses it is split
 * further on the vec4 path.
 */
#include "ir/classes/alu/wide_alu/emission.h"

#include "ir/opcode_twins.h"

namespace OXA {
namespace {

// The 32-bit condition of each value.
NativeOperand Condition(const EmitContext& code)
{
    NativeOperand condition = code.Source(0);
    // A swizzle has two bits per channel. The selectors of the first two channels are repeated for
    // the last two, so 0b11100100 becomes 0b01000100.
    if (IsVec4(code)) {
        const uint8_t both = condition.swizzle & 0b1111;
        condition.swizzle = static_cast<uint8_t>(both | both << 4);
    }
    return condition;
}

} // namespace

bool HasWideOperation(Generation generation, IROpcode opcode)
{
    // Either side counts, so a conversion between a 64-bit integer and a narrower type needs FamC
    // as well.
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    if (IsInteger64(traits.sourceType) || IsInteger64(traits.resultType))
        return generation >= Generation::FamC;
    return opcode != IROpcode::ScalarLoadImmediate64 || generation >= Generation::FamB;
}

NativeOperand InComponents(NativeOperand operand)
{
    // The channel offset moves into the element. It must be added before it is cleared, or the
    // part would start at the wrong value.
    operand.element += operand.firstChannel;
    operand.firstChannel = 0;
    return operand;
}

NativeOperand HalfOfWide(const NativeOperand& value, uint32_t half)
{
    // A constant has 32 bits and stands for a value whose upper half is 0.
    if (value.file == RegisterFile::Immediate)
        return Immediate(half == 0 ? value.reg : 0);
    if (value.isScalar)
        return value.At(half);
    // Takes every second dword, starting at the wanted half. Four values fill a register, so a
    // part that starts at channel 8 begins two registers further on; the channel is then cleared,
    // as it is already counted.
    NativeOperand operand = value.At(half).Rows(8, 4, 2);
    operand.reg += operand.firstChannel / 4;
    operand.firstChannel = 0;
    return operand;
}

NativeStep WideStep(EmitContext& code, NativeOpcode opcode, NativeType type)
{
    // The vec4 width counts components, two to a value: a part of 8 components is an instruction
    // of 4 channels.
    return IsVec4(code) ? code.Vec4Op(opcode, type, code.Width() / 2) : code.Op(opcode, type);
}

NativeOperand WideSource(const EmitContext& code, uint32_t index, NativeType type)
{
    const NativeOperand source = code.Source(index).As(type);
    return IsVec4(code) ? InComponents(source) : source.As(ImmediateType::U32);
}

NativeOperand WideResult(const EmitContext& code)
{
    const NativeOperand result = code.Destination(0);
    if (!IsVec4(code))
        return result;
    // One enabled component enables its whole pair, since half a value cannot be written: 0b0100
    // becomes 0b1100, and 0b0101 becomes 0b1111.
    const uint8_t mask = result.writeMask;
    return InComponents(result).Masked((mask & 0b0011 ? 0b0011 : 0) | (mask & 0b1100 ? 0b1100 : 0));
}

// The result has the row's type and the sources have its source type, so conversions between two
// 64-bit types can use this emitter too.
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

// The select compares its two sources and takes the first where the condition holds: Less on 3 and
// 5 gives 3, the minimum. Only minimum and maximum use it, so a constant may change places without
// asking whether the operation is commutative.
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
    // The flag is set where the condition is 0, and all halves must be compared before the selects
    // read it.
    const uint32_t flag = code.ir.ExtraDestination(0).reg;
    code.ForEachHalf([&] {
        (IsVec4(code) ? code.Vec4Op(NativeOpcode::Compare, NativeType::U32)
                      : code.Op(NativeOpcode::Compare, NativeType::U32))
            .Condition(ConditionModifier::Equal)
            .Dst(code.Null())
            .Src(Condition(code))
            .Src(Immediate(0));
    });
    ForEachWidePart(
        code,
        [&] {
            // A set flag picks the first operand, hence source 2 goes first: condition 0 gives
            // source 2, condition 7 gives source 1.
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

// Rows stand under their vec4 names only and must stay sorted by opcode.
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

// Null if neither path shares the operation; the caller then has to look elsewhere or refuse.
const AluEmission* FindSharedWideEmission(IROpcode opcode) { return FindRow<kEmissions>(Vec4TwinOf(opcode)); }

} // namespace OXA
