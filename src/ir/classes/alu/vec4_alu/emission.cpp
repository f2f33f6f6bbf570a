// The operations that are a single native instruction, and the table of all.
#include "ir/classes/alu/vec4_alu/emitters.h"

#include "ir/classes/alu/vec4_alu/vec4_alu.h"
#include "ir/type_codes.h"

#include <algorithm>

namespace OXA {
namespace {

void Predicate(EmitContext& code, NativeStep& step)
{
    step.Predicated(code.ir.HasPlainPredicate() ? PredicateControl::Normal : PredicateControl::AnyComponent);
}

// The result, under the flag if there is one, and all sources in order.
void PutOperands(EmitContext& code, NativeStep& step, const AluEmission& row)
{
    if (code.ir.IsPredicated())
        Predicate(code, step);
    step.Dst(0, row.type);
    for (uint32_t i = 0; i < code.ir.GetRegularSourceCount(); ++i)
        step.Src(i, row.sourceType);
}

void EmitOperation(EmitContext& code, const AluEmission& row)
{
    NativeStep step = code.Vec4Op(row.As<NativeOpcode>(), row.type);
    PutOperands(code, step, row);
}

// The immediate holds four floats of 8 bits, one for each component.
void EmitWithPackedImmediate(EmitContext& code, const AluEmission& row)
{
    NativeStep step = code.Vec4Op(row.As<NativeOpcode>(), row.type);
    if (code.ir.IsPredicated() || code.ir.opcode == IROpcode::Vec4SelectPackedImmediate)
        Predicate(code, step);
    step.Dst(0);
    for (uint32_t i = 0; i < code.ir.GetRegularSourceCount(); ++i)
        step.Src(code.Source(i).As(ImmediateType::PackedFloat8));
}

// The creator of the instruction chose the type.
void EmitTypedMove(EmitContext& code, const AluEmission&)
{
    EmitOperation(
        code, {code.ir.opcode, EmitOperation, NativeOpcode::Move, ToNativeType(code.ir.Destination(0).type)});
}

void EmitSelectByFlag(EmitContext& code, const AluEmission&)
{
    NativeStep step = code.Vec4Op(NativeOpcode::Select, ToNativeType(code.ir.Destination(0).type));
    Predicate(code, step);
    step.Dst(0).Src(0).Src(1);
}

// A select under a condition is a maximum or a minimum; the flag only decides whether to write.
void EmitSelectByValue(EmitContext& code, const AluEmission& row)
{
    NativeStep step = code.Vec4Op(NativeOpcode::Select, row.type);
    step.Condition(row.As<ConditionModifier>());
    PutOperands(code, step, row);
}

void EmitMath(EmitContext& code, const AluEmission& row)
{
    NativeStep step = code.Vec4Math(row.As<MathFunction>(), row.type);
    PutOperands(code, step, row);
    if (code.ir.GetRegularSourceCount() == 1)
        step.Src(code.Null());
}

// The addend comes first in the native instruction.
void EmitMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    code.Vec4Op(NativeOpcode::MultiplyAdd, row.type).Dst(0).Src(2).Src(0).Src(1);
}

void MergeBits(EmitContext& code, const NativeOperand& mask, uint32_t inserted, uint32_t base)
{
    code.Vec4Op(NativeOpcode::BitMerge, NativeType::U32)
        .Dst(0, NativeType::S32)
        .Src(mask)
        .Src(inserted)
        .Src(base);
}

void EmitBitMerge(EmitContext& code, const AluEmission&) { MergeBits(code, code.Source(0), 1, 2); }

void EmitBitInsert(EmitContext& code, const AluEmission& row)
{
    code.Vec4Op(NativeOpcode::BitMask, row.type).Dst(0).Src(0).Src(1);
    MergeBits(code, code.Destination(0).Plain(), 2, 3);
}

using enum IROpcode;
using enum NativeType;
using N = NativeOpcode;
using F = MathFunction;
using C = ConditionModifier;

constexpr AluEmission kEmissions[] = {
    {Vec4LoadPackedImmediate, EmitWithPackedImmediate, N::Move, F32},
    {Vec4F32ToS32, EmitOperation, N::Move, S32, F32},
    {Vec4S32ToF32, EmitOperation, N::Move, F32, S32},
    {Vec4S16ToS32, EmitVec4Widening, N::Move, S32, S16},
    {Vec4S8ToS32, EmitVec4Widening, N::Move, S32, S8},
    {Vec4S8ToF32, EmitVec4Widening, N::Move, F32, S8},
    {Vec4U8ToF32, EmitVec4Widening, N::Move, F32, U8},
    {Vec4U8ToU32, EmitVec4Widening, N::Move, U32, U8},
    {Vec4S16ToF32, EmitVec4Widening, N::Move, F32, S16},
    {Vec4U16ToF32, EmitVec4Widening, N::Move, F32, U16},
    {Vec4F32ToU32, EmitOperation, N::Move, U32, F32},
    {Vec4U32ToF32, EmitOperation, N::Move, F32, U32},
    {Vec4Move, EmitTypedMove, F32},
    {Vec4Cos, EmitMath, F::Cosine, F32},
    {Vec4Exp2, EmitMath, F::Exp2, F32},
    {Vec4Fraction, EmitOperation, N::Fraction, F32},
    {Vec4Log2, EmitMath, F::Log2, F32},
    {Vec4Reciprocal, EmitMath, F::Reciprocal, F32},
    {Vec4ArcCos, EmitVec4ArcCosine, F32},
    {Vec4ArcSin, EmitVec4ArcSine, F32},
    {Vec4ArcTan, EmitVec4ArcTangent, F32},
    {Vec4RoundDown, EmitOperation, N::RoundDown, F32},
    {Vec4RoundEven, EmitOperation, N::RoundToNearestEven, F32},
    {Vec4RoundToZero, EmitOperation, N::RoundToZero, F32},
    {Vec4RoundUp, EmitOperation, N::RoundUp, F32},
    {Vec4Rsqrt, EmitMath, F::ReciprocalSquareRoot, F32},
    {Vec4Sin, EmitMath, F::Sine, F32},
    {Vec4Sqrt, EmitMath, F::SquareRoot, F32},
    {Vec4Not, EmitOperation, N::Not, U32},
    {Vec4LeadingZeros, EmitOperation, N::LeadingZeros, U32},
    {Vec4AddPackedImmediate, EmitWithPackedImmediate, N::Add, F32},
    {Vec4MultiplyPackedImmediate, EmitWithPackedImmediate, N::Multiply, F32},
    {Vec4AddImmediateU32, EmitOperation, N::Add, U32},
    {Vec4MultiplyImmediateS32, EmitOperation, N::Multiply, S32},
    {Vec4MultiplyImmediateU32, EmitOperation, N::Multiply, U32},
    {Vec4And, EmitOperation, N::And, U32},
    {Vec4Or, EmitOperation, N::Or, U32},
    {Vec4ShiftRightSigned, EmitOperation, N::ShiftRightSigned, S32},
    {Vec4ShiftLeft, EmitOperation, N::ShiftLeft, U32},
    {Vec4ShiftRight, EmitOperation, N::ShiftRight, U32},
    {Vec4Xor, EmitOperation, N::Xor, U32},
    {Vec4Add, EmitOperation, N::Add, F32},
    {Vec4Multiply, EmitOperation, N::Multiply, F32},
    {Vec4Power, EmitMath, F::Power, F32},
    {Vec4AddS32, EmitOperation, N::Add, S32},
    {Vec4Dot2, EmitOperation, N::Dot2, F32},
    {Vec4Dot3, EmitOperation, N::Dot3, F32},
    {Vec4Dot4, EmitOperation, N::Dot4, F32},
    {Vec4DotHomogeneous, EmitOperation, N::DotHomogeneous, F32},
    {Vec4MultiplyWideS32, EmitVec4WideMultiply, S32},
    {Vec4MultiplyWideU32, EmitVec4WideMultiply, U32},
    {Vec4QuotientS32, EmitMath, F::Quotient, S32},
    {Vec4RemainderS32, EmitMath, F::Remainder, S32},
    {Vec4QuotientU32, EmitMath, F::Quotient, U32},
    {Vec4RemainderU32, EmitMath, F::Remainder, U32},
    {Vec4MathFunction8, EmitMath, F::Unnamed8, F32},
    {Vec4MultiplyAdd, EmitMultiplyAdd, F32},
    {Vec4MultiplyAddS32, EmitVec4IntegerMultiplyAdd, S32},
    {Vec4MultiplyAddU32, EmitVec4IntegerMultiplyAdd, U32},
    {Vec4Select, EmitSelectByFlag, F32},
    {Vec4SelectPackedImmediate, EmitWithPackedImmediate, N::Select, F32},
    {Vec4Maximum, EmitSelectByValue, C::GreaterEqual, F32},
    {Vec4MaximumS32, EmitSelectByValue, C::GreaterEqual, S32},
    {Vec4MaximumU32, EmitSelectByValue, C::GreaterEqual, U32},
    {Vec4Minimum, EmitSelectByValue, C::Less, F32},
    {Vec4MinimumS32, EmitSelectByValue, C::Less, S32},
    {Vec4MinimumU32, EmitSelectByValue, C::Less, U32},
    {Vec4Interpolate, EmitOperation, N::Interpolate, F32},
    {Vec4ByteExtract, EmitVec4ByteExtract, N::Move, U32, U8},
    {Vec4F32ToF16, EmitOperation, N::F32ToF16, F32},
    {Vec4F16ToF32, EmitOperation, N::F16ToF32, F32},
    {Vec4FirstBitHigh, EmitOperation, N::FirstBitHigh, U32},
    {Vec4FirstBitLow, EmitOperation, N::FirstBitLow, U32},
    {Vec4FirstBitHighSigned, EmitOperation, N::FirstBitHigh, S32},
    {Vec4ShiftLeftAlternate, EmitOperation, N::ShiftLeft, S32},
    {Vec4ShiftRightSignedAlternate, EmitOperation, N::ShiftRightSigned, S32},
    {Vec4BitExtractU32, EmitOperation, N::BitExtract, U32},
    {Vec4BitExtractS32, EmitOperation, N::BitExtract, S32},
    {Vec4CountBits, EmitOperation, N::CountBits, U32},
    {Vec4ReverseBits, EmitOperation, N::ReverseBits, U32},
    {Vec4BitInsert, EmitBitInsert, U32},
    {Vec4BitMask, EmitOperation, N::BitMask, U32},
    {Vec4BitMerge, EmitBitMerge, U32},
    {Vec4AddCarry, EmitVec4WithCarry, N::AddCarry, U32},
    {Vec4SubtractBorrow, EmitVec4WithCarry, N::SubtractBorrow, U32},
    {Vec4Divide, EmitMath, F::Divide, F32},
};
static_assert(IsSortedByOpcode(kEmissions));

} // namespace

void CIRVec4AluFamAB::Emit(EmitContext& code)
{
    const AluEmission* row = FindRow(kEmissions, opcode);
    if (!row)
        return code.Fail();
    WithTiedSourcesVec4(code, [&] {
        if (std::ranges::any_of(Destinations(), [](const SIRDestination& d) { return d.writeMask != 0; }))
            row->emit(code, *row);
    });
}

} // namespace OXA
