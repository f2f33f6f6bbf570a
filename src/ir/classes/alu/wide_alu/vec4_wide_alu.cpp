#include "ir/classes/alu/wide_alu/vec4_wide_alu.h"

#include "ir/classes/alu/emission.h"
#include "ir/operand_layout.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIRSpans kOneValue{kValue};
constexpr SIRSpans kTwoValues = SIRSpans::Same(2, kValue);

constexpr SIROperandLayout kLayouts[] = {
    {Vec4ConditionalMoveF64,
     Vec4ConditionalMoveF64,
     kOneValue,
     SIRSpans::Same(3, kValue),
     PredicateSource::Never,
     {},
     {1}},
    {Vec4SelectF64, Vec4SelectF64, kOneValue, kTwoValues, PredicateSource::Always},
    // Conversions pass through the second destination.
    {Vec4F64ToF32, Vec4S32ToF64, kTwoValues, kOneValue},
};
static_assert(IsOrdered(kLayouts));

constexpr uint8_t Swizzle(uint32_t x, uint32_t y, uint32_t z, uint32_t w)
{
    return static_cast<uint8_t>(x | y << 2 | z << 4 | w << 6);
}
constexpr uint8_t kFirstThenSecond = Swizzle(0, 1, 0, 1);
constexpr uint8_t kEachTwice = Swizzle(0, 0, 1, 1);

// The second swizzle chooses among the components that the first one names.
constexpr uint8_t Chosen(uint8_t swizzle, uint8_t choice)
{
    uint8_t result = 0;
    for (uint32_t c = 0; c < 4; ++c)
        result |= SwizzleComponent(swizzle, SwizzleComponent(choice, c)) << 2 * c;
    return result;
}
NativeOperand Swizzled(NativeOperand operand, uint8_t swizzle)
{
    operand.swizzle = Chosen(operand.swizzle, swizzle);
    return operand;
}

// Operands of the current part. Its channels are components, though a value takes two of them.
NativeOperand InComponents(NativeOperand operand)
{
    operand.element += operand.firstChannel;
    operand.firstChannel = 0;
    return operand;
}
NativeOperand Source(const EmitContext& code, uint32_t index) { return InComponents(code.Source(index)); }
NativeOperand Result(const EmitContext& code)
{
    const NativeOperand result = InComponents(code.Destination(0));
    return result.Masked((result.writeMask & 0b0011 ? 0b0011 : 0) | (result.writeMask & 0b1100 ? 0b1100 : 0));
}
NativeOperand Scratch(const EmitContext& code) { return InComponents(code.Destination(1).Plain()); }

NativeStep WideOp(EmitContext& code, NativeOpcode opcode)
{
    return code.Vec4Op(opcode, NativeType::F64, code.Width() / 2);
}

// The channels of a wide instruction are its values: with both vertices, the first two belong to one of them
// and the last two to the other. Enabled channels and flags are those of components, so where they matter each
// vertex has an instruction of its own.
template <class Body>
void ForEachVertex(EmitContext& code, Body body)
{
    code.ForEachPart(4, body);
}
template <class Body>
void OnValues(EmitContext& code, Body body)
{
    code.ForEachPart(code.ir.IsInBranchOrLoop() ? 4 : 8, body);
}

void EmitWide(EmitContext& code, const AluEmission& row)
{
    OnValues(code, [&] {
        NativeStep step = WideOp(code, row.As<NativeOpcode>());
        step.Dst(Result(code));
        for (uint32_t i = 0; i < code.ir.GetRegularSourceCount(); ++i)
            step.Src(Source(code, i));
    });
}

// The addend comes first in the native instruction.
void EmitWideMultiplyAdd(EmitContext& code, const AluEmission&)
{
    OnValues(code, [&] {
        WideOp(code, NativeOpcode::MultiplyAdd)
            .Dst(Result(code))
            .Src(Source(code, 2))
            .Src(Source(code, 0))
            .Src(Source(code, 1));
    });
}

void EmitWideSelectByValue(EmitContext& code, const AluEmission& row)
{
    OnValues(code, [&] {
        WideOp(code, NativeOpcode::Select)
            .Condition(row.As<ConditionModifier>())
            .Dst(Result(code))
            .Src(Source(code, 0))
            .Src(Source(code, 1));
    });
}

void EmitWideSelectByFlag(EmitContext& code, const AluEmission&)
{
    ForEachVertex(code, [&] {
        WideOp(code, NativeOpcode::Select)
            .Predicated()
            .Dst(Result(code))
            .Src(Source(code, 0))
            .Src(Source(code, 1));
    });
}

void EmitWideConditionalMove(EmitContext& code, const AluEmission&)
{
    const uint32_t flag = code.ir.ExtraDestination(0).reg;
    code.Vec4Op(NativeOpcode::Compare, NativeType::U32)
        .Condition(ConditionModifier::Equal)
        .Dst(code.Null())
        .Src(Swizzled(code.Source(0), kFirstThenSecond))
        .Src(Immediate(0));
    ForEachVertex(code, [&] {
        WideOp(code, NativeOpcode::Select)
            .If(flag)
            .Dst(Result(code))
            .Src(Source(code, 2))
            .Src(Source(code, 1));
    });
}

// Converted values lie as far apart as the wide ones. The first component that is written receives the first of
// them, the others the second.
void EmitNarrowing(EmitContext& code, const AluEmission& row)
{
    OnValues(code, [&] {
        WideOp(code, NativeOpcode::Move).Dst(Scratch(code).As(row.type)).Src(Source(code, 0));
    });
    const uint32_t mask = code.ir.Destination(0).writeMask;
    NativeOperand converted = code.Destination(1).Plain();
    converted.swizzle = 0;
    for (uint32_t c = 1; c < 4; ++c)
        if (mask & ((1u << c) - 1))
            converted.swizzle |= 2 << 2 * c;
    code.Vec4Op(NativeOpcode::Move, row.type).Dst(0).Src(converted);
}

void EmitWidening(EmitContext& code, const AluEmission& row)
{
    code.Vec4Op(NativeOpcode::Move, row.sourceType)
        .NoMask()
        .Dst(code.Destination(1).Plain())
        .Src(Swizzled(code.Source(0), kEachTwice));
    OnValues(code, [&] {
        WideOp(code, NativeOpcode::Move).Dst(Result(code)).Src(Scratch(code).As(row.sourceType));
    });
}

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
    {Vec4F64ToF32, EmitNarrowing, N::Move, F32, F64},
    {Vec4F64ToU32, EmitNarrowing, N::Move, U32, F64},
    {Vec4F64ToS32, EmitNarrowing, N::Move, S32, F64},
    {Vec4F32ToF64, EmitWidening, N::Move, F64, F32},
    {Vec4U32ToF64, EmitWidening, N::Move, F64, U32},
    {Vec4S32ToF64, EmitWidening, N::Move, F64, S32},
};
static_assert(IsSortedByOpcode(kEmissions));

} // namespace

ErrorCode CIRVec4WideAlu::Initialize(const SIRArguments& arguments)
{
    SetPredicated(false);
    return FindRow(kEmissions, opcode) ? LayOutOperands(kLayouts, arguments.registers, false)
                                       : ErrorCode::Failure;
}

bool CIRVec4WideAlu::RequiresDistinctDestination() const
{
    return std::ranges::any_of(Sources(), [](const SIRSource& source) { return source.quadReplicated; });
}

void CIRVec4WideAlu::Emit(EmitContext& code)
{
    const AluEmission& row = *FindRow(kEmissions, opcode);
    WithTiedSourcesVec4(code, [&] { row.emit(code, row); });
}

} // namespace OXA
