// The operations that both paths have, each a single native instruction or little more.
#include "ir/classes/alu/emission.h"

#include "device/products.h"
#include "ir/opcode_twins.h"
#include "ir/type_codes.h"
#include "support/opcode_table.h"

#include <algorithm>

namespace OXA {

namespace {

// Tells whether a scalar add or multiply with a half-stride result mixes operand sizes and so has
// to take the vec4 form. One source that is neither packed nor immediate is enough: packed plus
// unpacked gives true, packed plus immediate gives false.
bool NeedsVec4Form(const CIRInstruction& ir)
{
    using enum IROpcode;
    if (!MixesSizesInVec4Form(ir.home.platform) || (ir.opcode != ScalarAdd && ir.opcode != ScalarMultiply) ||
        !ir.Destination(0).halfStride || ir.HasImplicitDestination())
        return false;
    bool areAllShort = true;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i) {
        const SIRSource& source = ir.Source(i);
        // Such a source rules the form out, whatever the others are.
        if (source.elementSelected || ir.IsSourceMarked(i) || (source.IsPacked() && !source.halfStride))
            return false;
        areAllShort &= source.IsPacked() || source.isImmediate;
    }
    return !areAllShort;
}

} // namespace

// The instruction, not the row, decides on the form, so one row can serve both paths.
NativeStep AluStep(EmitContext& code, NativeOpcode opcode, NativeType type)
{
    return code.ir.kind == IRKind::Vec4Alu || NeedsVec4Form(code.ir) ? code.Vec4Op(opcode, type)
                                                                     : code.Op(opcode, type);
}

void PutCondition(EmitContext& code, NativeStep& step)
{
    if (const Comparison comparison = code.ir.GetComparison(); comparison != Comparison::None)
        step.Condition(ToNativeConditionModifier(comparison));
}

// Conversions rest on the two types of the row: Vec4F32ToS32 is a move that reads F32 and writes
// S32. Sources beyond the regular ones get no operand here.
void PutOperands(EmitContext& code, NativeStep& step, const AluEmission& row)
{
    PutCondition(code, step);
    if (code.ir.IsPredicated())
        step.Predicated();
    step.Dst(0, row.type);
    for (uint32_t i = 0; i < code.ir.GetRegularSourceCount(); ++i)
        step.Src(i, row.sourceType);
}

void EmitOperation(EmitContext& code, const AluEmission& row)
{
    NativeStep step = AluStep(code, row.As<NativeOpcode>(), row.type);
    PutOperands(code, step, row);
}

// The math unit reads packed floats in vec4 form, which knows no single elements.
void EmitMath(EmitContext& code, const AluEmission& row)
{
    const auto function = row.As<MathFunction>();
    // A scalar instruction takes the packed form if the row is F32, an operand is typed and no
    // source selects an element. A single selected element sends it back to the plain form.
    const bool isPacked = row.type == NativeType::F32 && code.ir.HasTypedOperand() &&
                          std::ranges::none_of(code.ir.Sources(), [](const SIRSource& source) {
                              return source.elementSelected;
                          });
    NativeStep step = code.ir.kind == IRKind::Vec4Alu || isPacked ? code.Vec4Math(function, row.type)
                                                                  : code.Math(function, row.type);
    PutOperands(code, step, row);
    // Cosine reads one value, so null follows as the second source, in the format of the first.
    // Power brings both sources itself.
    if (code.ir.GetRegularSourceCount() == 1)
        step.Src(code.Null().In(code.Source(0).format));
}

// A select goes by a flag or by its condition, never by both. So a predicate decides where the value goes
// from the accumulator. Only vec4 operations have one here: their eight channels fit there.
void EmitSelectByValue(EmitContext& code, const AluEmission& row)
{
    // Without a predicate the value is the result itself and one select does. With one, the
    // accumulator stands in with the same element, format and write mask, so that the move below
    // finds each component in its place.
    const bool isPredicated = code.ir.IsPredicated();
    const NativeOperand result = code.Destination(0);
    NativeOperand value = isPredicated ? code.Accumulator().At(result.element).In(result.format) : result;
    value.writeMask = result.writeMask;
    // Source 0 is taken where the condition holds: the minimum of 3 and 7 tests 3 < 7 and yields
    // 3, the maximum tests 3 >= 7 and yields 7.
    AluStep(code, NativeOpcode::Select, row.type)
        .Condition(row.As<ConditionModifier>())
        .Dst(value)
        .Src(0, row.sourceType)
        .Src(1, row.sourceType);
    // Where the predicate does not hold, the destination keeps its old value.
    if (isPredicated)
        AluStep(code, NativeOpcode::Move, row.type).Dst(0).Src(value);
}

namespace {

void EmitSelectByFlag(EmitContext& code, const AluEmission&)
{
    // The type is that of the destination, not the row's F32. The flag is put on without asking
    // IsPredicated, because the choice between the sources depends on it.
    NativeStep step = AluStep(code, NativeOpcode::Select, ToNativeType(code.ir.Destination(0).type));
    step.Predicated();
    step.Dst(0).Src(0).Src(1);
}

// The addend comes first in the native instruction.
void EmitMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    // For s0 * s1 + s2 the sources go out as s2, s0, s1.
    NativeStep step = AluStep(code, NativeOpcode::MultiplyAdd, row.type);
    PutCondition(code, step);
    step.Dst(0).Src(2).Src(0).Src(1);
}

// Sixteen channels take two instructions, as three sources of integers do.
void EmitBitMerge(EmitContext& code, const AluEmission&)
{
    code.ForEachHalf([&] {
        AluStep(code, NativeOpcode::BitMerge, NativeType::U32).Dst(0, NativeType::S32).Src(0).Src(1).Src(2);
    });
}

// Two steps meet in destination 0: sources 0 and 1 give a mask there, and the merge reads it back
// together with sources 2 and 3. The destination must not share a register with those two, or the
// mask would overwrite them before they are read.
void EmitBitInsert(EmitContext& code, const AluEmission& row)
{
    AluStep(code, NativeOpcode::BitMask, row.type).Dst(0).Src(0).Src(1);
    code.ForEachHalf([&] {
        AluStep(code, NativeOpcode::BitMerge, NativeType::U32)
            .Dst(0, NativeType::S32)
            .Src(code.Destination(0).Plain())
            .Src(2)
            .Src(3);
    });
}

using enum IROpcode;
using enum NativeType;
using N = NativeOpcode;
using F = MathFunction;
using C = ConditionModifier;

// Rows carry vec4 names and stand in opcode order, which the assertion below enforces for new
// ones. A single type holds for the sources too. Signedness alone can separate two rows, as with
// FirstBitHigh in U32 and in S32.
constexpr AluEmission kEmissions[] = {
    {Vec4F32ToS32, EmitOperation, N::Move, S32, F32},
    {Vec4S32ToF32, EmitOperation, N::Move, F32, S32},
    {Vec4F32ToU32, EmitOperation, N::Move, U32, F32},
    {Vec4U32ToF32, EmitOperation, N::Move, F32, U32},
    {Vec4Cos, EmitMath, F::Cosine, F32},
    {Vec4Exp2, EmitMath, F::Exp2, F32},
    {Vec4Fraction, EmitOperation, N::Fraction, F32},
    {Vec4Log2, EmitMath, F::Log2, F32},
    {Vec4Reciprocal, EmitMath, F::Reciprocal, F32},
    {Vec4RoundDown, EmitOperation, N::RoundDown, F32},
    {Vec4RoundEven, EmitOperation, N::RoundToNearestEven, F32},
    {Vec4RoundToZero, EmitOperation, N::RoundToZero, F32},
    {Vec4RoundUp, EmitOperation, N::RoundUp, F32},
    {Vec4Rsqrt, EmitMath, F::ReciprocalSquareRoot, F32},
    {Vec4Sin, EmitMath, F::Sine, F32},
    {Vec4Sqrt, EmitMath, F::SquareRoot, F32},
    {Vec4Not, EmitOperation, N::Not, U32},
    {Vec4LeadingZeros, EmitOperation, N::LeadingZeros, U32},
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
    {Vec4QuotientS32, EmitMath, F::Quotient, S32},
    {Vec4RemainderS32, EmitMath, F::Remainder, S32},
    {Vec4QuotientU32, EmitMath, F::Quotient, U32},
    {Vec4RemainderU32, EmitMath, F::Remainder, U32},
    {Vec4MultiplyAdd, EmitMultiplyAdd, F32},
    {Vec4Select, EmitSelectByFlag, F32},
    {Vec4Maximum, EmitSelectByValue, C::GreaterEqual, F32},
    {Vec4MaximumS32, EmitSelectByValue, C::GreaterEqual, S32},
    {Vec4MaximumU32, EmitSelectByValue, C::GreaterEqual, U32},
    {Vec4Minimum, EmitSelectByValue, C::Less, F32},
    {Vec4MinimumS32, EmitSelectByValue, C::Less, S32},
    {Vec4MinimumU32, EmitSelectByValue, C::Less, U32},
    {Vec4Interpolate, EmitOperation, N::Interpolate, F32},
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
    {Vec4BitMerge, EmitBitMerge, U32},
    {Vec4AddCarry, EmitWithCarry, N::AddCarry, U32},
    {Vec4SubtractBorrow, EmitWithCarry, N::SubtractBorrow, U32},
    {Vec4Divide, EmitMath, F::Divide, F32},
};
static_assert(IsSortedByOpcode(kEmissions));

} // namespace

// A scalar name is first turned into its vec4 twin, so the table needs no scalar rows. The
// emitters still see the instruction's own opcode and kind.
const AluEmission* FindSharedEmission(IROpcode opcode) { return FindRow<kEmissions>(Vec4TwinOf(opcode)); }

} // namespace OXA
