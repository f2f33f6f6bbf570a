// What only the scalar path has, or does in its own way.
#include "ir/classes/alu/scalar_alu/emitters.h"

#include "ir/classes/alu/scalar_alu/scalar_alu.h"
#include "ir/type_codes.h"
#include "ir/values/operand_edits.h"

#include <bit>

namespace OXA {
namespace {

// A move from one type to the other.
void EmitConversion(EmitContext& code, const AluEmission& row)
{
    // The table rows for conversions hold just the opcode, so the types come from its traits and a
    // complete row is built for EmitOperation.
    const SIROpcodeTraits& traits = TraitsOf(row.opcode);
    EmitOperation(code, {row.opcode, EmitConversion, NativeOpcode::Move, ToNativeType(traits.resultType),
                         ToNativeType(traits.sourceType)});
}

// The creator of the instruction chose the type. Where there is none, only floats have a sign or a range.
void EmitMove(EmitContext& code, const AluEmission& row)
{
    const SIRDestination& result = code.ir.Destination(0);
    const SIRSource& source = code.ir.Source(0);
    NativeType type = ToNativeType(result.type);
    if (GetDataTypeClass(result.type) == DataTypeClass::Untyped && (result.saturate || source.HasModifier()))
        type = NativeType::F32;
    // A constant arrives as it is, denormals included.
    const bool isPacked = code.ir.HasTypedOperand();
    // Moving the bits as U32 is possible only while nothing has to look at the value: a clamp, a
    // typed operand or a comparison needs it as a float.
    if (source.isImmediate && !result.saturate && !isPacked && type == NativeType::F32 &&
        code.ir.GetComparison() == Comparison::None)
        type = NativeType::U32;
    EmitOperation(code, {row.opcode, EmitMove, NativeOpcode::Move, type});
}

// A sum is exact before it is clamped or leaves a carry, so a negative value must have all its bits: this one
// goes down to -2^31.
constexpr uint32_t kLowest = 0x80000000;

void EmitSubtract(EmitContext& code, const AluEmission& row)
{
    NativeOperand subtrahend = code.Source(1);
    const bool isImmediate = subtrahend.file == RegisterFile::Immediate;
    // Bits above the operand's size must not count in the comparison with kLowest. For two bytes
    // the mask is 0xFFFF, for four the shift is 0 and the mask keeps everything. The size has to
    // be 1 to 4, as a shift by 32 is undefined.
    if (isImmediate)
        subtrahend.reg &= 0xFFFFFFFF >> (32 - 8 * GetDataTypeSize(row.type, 1));
    // An immediate above 2^31 has no negative counterpart in 32 bits, so it is taken off in two
    // steps: for 0x80000005 the first add takes off 2^31 and the second takes 5 from that result.
    const bool takesTwo = isImmediate && subtrahend.reg > kLowest;
    const auto add = [&](const NativeOperand& first, const NativeOperand& second, bool isLast) {
        NativeStep step = code.Op(NativeOpcode::Add, row.type);
        // The condition belongs to the final result. After the first of two adds it would judge an
        // intermediate value.
        if (isLast)
            PutCondition(code, step);
        step.Dst(0).Src(first).Src(second);
    };
    add(code.Source(0), Negative(takesTwo ? Immediate(kLowest) : subtrahend), !takesTwo);
    if (takesTwo)
        add(code.Destination(0).Plain(), Negative(Immediate(subtrahend.reg - kLowest)), true);
}

// The flag receives what does not fit.
void EmitCarryToFlag(EmitContext& code, const AluEmission& row)
{
    NativeOperand term = code.Source(1);
    if (code.ir.opcode == IROpcode::ScalarSubtractBorrowToFlag) {
        // An immediate this large cannot be negated as a number either. Loaded into the
        // destination first, it becomes a register operand, which Negative marks with a minus sign
        // instead of changing its bits.
        if (term.file == RegisterFile::Immediate && term.reg > kLowest) {
            code.Op(NativeOpcode::Move, row.type).Dst(0).Src(term);
            term = code.Destination(0).Plain();
        }
        term = Negative(term);
    }
    NativeStep step = code.Op(NativeOpcode::Add, row.type);
    // Without a register for the flag the add goes out with no condition, and just the sum is
    // kept.
    if (code.ir.ExtraDestination(0).IsRegister())
        step.Condition(ConditionModifier::Overflow);
    step.Dst(0).Src(0).Src(term);
}

void EmitCarryFromFlag(EmitContext& code, const AluEmission& row)
{
    const bool subtracts = code.ir.opcode == IROpcode::ScalarSubtractBorrowFromFlag;
    const NativeOperand term = code.Source(1);
    code.Op(NativeOpcode::Add, row.type).Dst(0).Src(0).Src(subtracts ? Negative(term) : term);
    // Corrects the first result in the channels whose flag is set: 5 + 7 with a carry becomes 13,
    // and 7 - 5 with a borrow becomes 1. Read as S32, 0xFFFFFFFF is -1, so both cases are an add.
    code.Op(NativeOpcode::Add, row.type)
        .Predicated()
        .Dst(0)
        .Src(code.Destination(0).Plain())
        .Src(Immediate(subtracts ? 0xFFFFFFFF : 1).As(ImmediateType::S32));
}

// FamC and FamD convert by moves, which leave the upper half of the dword as it was. What is a half already
// only gets zeros there.
void EmitToHalfByMove(EmitContext& code, const AluEmission&)
{
    // With no modifier and no clamp the bits of the half can pass unchanged, so one dword move
    // does.
    if (code.ir.Source(0).halfStride && !HasSourceModifiers(code.ir) && !code.ir.Destination(0).saturate) {
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(0);
        return;
    }
    code.Op(NativeOpcode::Move, NativeType::F32).Dst(0, NativeType::F16).Src(0);
    // Clears what the move left in the upper half: 0xABCD3C00 becomes 0x00003C00. The clamp was
    // done by the move on the float. Here the value is a bit pattern, so saturation is switched
    // off.
    code.Op(NativeOpcode::And, NativeType::U32)
        .Dst(0)
        .Saturate(false)
        .Src(code.Destination(0).Plain())
        .Src(Immediate(0xFFFF));
}

using enum IROpcode;
using enum NativeType;
using N = NativeOpcode;
using C = ConditionModifier;

// A new row goes where its opcode stands in the order of the enum, or the assertion below stops
// the build. Rows without a type leave the choice to their emitter: EmitConversion asks the
// traits, EmitMove the operands.
constexpr AluEmission kEmissions[] = {
    {ScalarLoadImmediate, EmitOperation, N::Move, U32},
    {ScalarLoadRawImmediate, EmitOperation, N::Move, U32},
    {ScalarS32ToF32RoundDown, EmitConversion},
    {ScalarS32ToF32RoundUp, EmitConversion},
    {ScalarS32ToF32RoundToZero, EmitConversion},
    {ScalarU32ToF32RoundUp, EmitConversion},
    {ScalarU32ToF32RoundDown, EmitConversion},
    {ScalarU32ToF32RoundToZero, EmitConversion},
    {ScalarS16ToF32, EmitConversion},
    {ScalarF32ToS8, EmitConversion},
    {ScalarS8ToF32, EmitConversion},
    {ScalarU16ToF32, EmitConversion},
    {ScalarU8ToF32, EmitConversion},
    {ScalarU32ToS32, EmitConversion},
    {ScalarS32ToU32, EmitConversion},
    {ScalarU32ToS16, EmitConversion},
    {ScalarU32ToS8, EmitConversion},
    {ScalarS32ToU16, EmitConversion},
    {ScalarS32ToU8, EmitConversion},
    {ScalarU8ToS32, EmitConversion},
    {ScalarS16ToS32, EmitConversion},
    {ScalarS32ToS16, EmitConversion},
    {ScalarS8ToS32, EmitConversion},
    {ScalarS32ToS8, EmitConversion},
    {ScalarU16ToU32, EmitConversion},
    {ScalarU32ToU16, EmitConversion},
    {ScalarU8ToU32, EmitConversion},
    {ScalarU32ToU8, EmitConversion},
    {ScalarMove, EmitMove},
    {ScalarDerivativeXCoarse, EmitDerivativeXCoarse},
    {ScalarDerivativeYCoarse, EmitDerivativeYCoarse},
    {ScalarAddU32, EmitOperation, N::Add, U32},
    {ScalarSubtractU32, EmitSubtract, U32},
    {ScalarMultiplyWideS32, EmitScalarWideMultiply, S32},
    {ScalarMultiplyWideU32, EmitScalarWideMultiply, U32},
    {ScalarMultiplyAddS32, EmitScalarMultiplyAdd, S32},
    {ScalarMultiplyAddS32ByS16, EmitNarrowMultiplyAdd, N::Multiply, S32, S16},
    {ScalarMultiplyAddU32, EmitScalarMultiplyAdd, U32},
    {ScalarRegisterWindowMove, EmitRegisterWindowMove, U32},
    {ScalarAddCarryToFlag, EmitCarryToFlag, U32},
    {ScalarAddCarryFromFlag, EmitCarryFromFlag, U32},
    {ScalarSubtractBorrowToFlag, EmitCarryToFlag, U32},
    {ScalarSubtractBorrowFromFlag, EmitCarryFromFlag, U32},
    {ScalarIndexedRead, EmitIndexedRead, U32},
    {ScalarIndirectRead, EmitIndexedRead, U32},
    {ScalarF32ToF16, EmitOperation, N::F32ToF16, U32, F32},
    {ScalarF16ToF32, EmitOperation, N::F16ToF32, F32, S16},
    {ScalarDerivativeXFine, EmitDerivativeXFine},
    {ScalarDerivativeYFine, EmitDerivativeYFine},
    {ScalarInsertElement, EmitInsertElement},
    {ScalarConstantVector, EmitConstantVector, U32},
    {ScalarScratchHeader, EmitScratchHeader},
    {ScalarPrefixSum, EmitPrefixSum, U32},
    {ScalarPrefixSumMasked, EmitMaskedPrefixSum, U32},
    {ScalarOffsetUpdate, EmitOffsetUpdate, S32},
    {ScalarReadFixedRegister, EmitReadFixedRegister},
    {ScalarReadFlagRegister, EmitReadFlagRegister},
    {ScalarReadControlRegister, EmitReadControlRegister},
    {ScalarReadLowNineBits, EmitReadLowNineBits},
    {ScalarReadStateField, EmitReadStateField},
    {ScalarTiledOffset, EmitTiledOffset},
    {ScalarPlane, EmitPlane, F32},
};
static_assert(IsSortedByOpcode(kEmissions));

// What FamC and FamD have besides, or do in another way.
constexpr AluEmission kEmissionsOfFamC[] = {
    {ScalarAddF16Pair, EmitOnHalfPairs, N::Add, F16},
    {ScalarMultiplyF16Pair, EmitOnHalfPairs, N::Multiply, F16},
    {ScalarMultiplyAddF16Pair, EmitOnHalfPairs, N::MultiplyAdd, F16},
    {ScalarF32ToF16, EmitToHalfByMove},
    {ScalarF16ToF32, EmitOperation, N::Move, F32, F16},
    {ScalarSelectByZeroCompare, EmitOperation, N::SelectByZeroCompare, F32},
    {ScalarPlane, EmitPlaneInSteps, F32},
    {ScalarMacroMultiplyAdd, EmitMacroMultiplyAdd, F32},
    {ScalarMacroDivide, EmitMathMacro, MathFunction::DivideMacro, F32},
    {ScalarMacroRsqrt, EmitMathMacro, MathFunction::ReciprocalSquareRootMacro, F32},
};
// The order is checked for each table by itself, because FindRow searches them one at a time. An
// opcode may stand in both, as ScalarPlane does, and the row here then wins from FamC on.
static_assert(IsSortedByOpcode(kEmissionsOfFamC));

} // namespace

// An immediate is negated by wrapping around: 5 becomes 0xFFFFFFFB, which is -5 as S32. Above 2^31
// the result would turn positive, as 0x80000001 becomes 0x7FFFFFFF, so EmitSubtract and
// EmitCarryToFlag deal with such values beforehand. Other operands get a minus sign.
NativeOperand Negative(const NativeOperand& term)
{
    return term.file == RegisterFile::Immediate ? Immediate(0 - term.reg).As(ImmediateType::S32) : -term;
}

// Searches from the particular to the general: the table for FamC and later, the scalar table,
// then the emissions shared with others. ScalarPlane thus finds EmitPlaneInSteps from FamC on and
// EmitPlane before. Emit treats a null result as a failure.
const AluEmission* FindScalarEmission(IROpcode opcode, Generation generation)
{
    const AluEmission* row = generation >= Generation::FamC ? FindRow<kEmissionsOfFamC>(opcode) : nullptr;
    if (!row)
        row = FindRow<kEmissions>(opcode);
    return row ? row : FindSharedEmission(opcode);
}

void CIRScalarAlu::Emit(EmitContext& code)
{
    const AluEmission* row = FindScalarEmission(opcode, home.generation);
    if (!row || !code.Require(width <= 16))
        return code.Fail();
    // Runs once, ahead of the parts, because the emitters read their operands on the assumption
    // that tied sources are in place.
    MoveTiedSources(code);
    // An instruction wider than eight channels is cut into parts of eight if its width is limited,
    // so sixteen channels run the emitter twice. Emitters therefore fetch their operands from code
    // inside the call, for the part at hand, and must not keep them from one part to the next.
    code.ForEachPart(width > 8 && IsWidthLimited() ? 8 : 16, [&] { row->emit(code, *row); });
}

} // namespace OXA
