#include "ir/opcode_twins.h"

#include "support/opcode_table.h"

#include <array>

namespace OXA {
namespace {

using enum IROpcode;

struct Twins
{
    IROpcode opcode;
    IROpcode scalar;
};

constexpr Twins kTwins[] = {
    {Vec4F32ToS32, ScalarF32ToS32},
    {Vec4S32ToF32, ScalarS32ToF32},
    {Vec4S16ToS32, ScalarS16ToS32},
    {Vec4S8ToS32, ScalarS8ToS32},
    {Vec4S8ToF32, ScalarS8ToF32},
    {Vec4U8ToF32, ScalarU8ToF32},
    {Vec4U8ToU32, ScalarU8ToU32},
    {Vec4S16ToF32, ScalarS16ToF32},
    {Vec4U16ToF32, ScalarU16ToF32},
    {Vec4F32ToU32, ScalarF32ToU32},
    {Vec4U32ToF32, ScalarU32ToF32},
    {Vec4Move, ScalarMove},
    {Vec4Cos, ScalarCos},
    {Vec4Exp2, ScalarExp2},
    {Vec4Fraction, ScalarFraction},
    {Vec4Log2, ScalarLog2},
    {Vec4Reciprocal, ScalarReciprocal},
    {Vec4RoundDown, ScalarRoundDown},
    {Vec4RoundEven, ScalarRoundEven},
    {Vec4RoundToZero, ScalarRoundToZero},
    {Vec4RoundUp, ScalarRoundUp},
    {Vec4Rsqrt, ScalarRsqrt},
    {Vec4Sin, ScalarSin},
    {Vec4Sqrt, ScalarSqrt},
    {Vec4Not, ScalarNot},
    {Vec4LeadingZeros, ScalarLeadingZeros},
    {Vec4Compare, ScalarCompare},
    {Vec4CompareS32, ScalarCompareS32},
    {Vec4CompareU32, ScalarCompareU32},
    {Vec4And, ScalarAnd},
    {Vec4Or, ScalarOr},
    {Vec4ShiftRightSigned, ScalarShiftRightSigned},
    {Vec4ShiftLeft, ScalarShiftLeft},
    {Vec4ShiftRight, ScalarShiftRight},
    {Vec4Xor, ScalarXor},
    {Vec4Add, ScalarAdd},
    {Vec4Multiply, ScalarMultiply},
    {Vec4Power, ScalarPower},
    {Vec4AddS32, ScalarAddS32},
    {Vec4Dot3, ScalarDot3},
    {Vec4Dot4, ScalarDot4},
    {Vec4MultiplyWideS32, ScalarMultiplyWideS32},
    {Vec4MultiplyWideU32, ScalarMultiplyWideU32},
    {Vec4QuotientS32, ScalarQuotientS32},
    {Vec4RemainderS32, ScalarRemainderS32},
    {Vec4QuotientU32, ScalarQuotientU32},
    {Vec4RemainderU32, ScalarRemainderU32},
    {Vec4MultiplyAdd, ScalarMultiplyAdd},
    {Vec4MultiplyAddS32, ScalarMultiplyAddS32},
    {Vec4MultiplyAddU32, ScalarMultiplyAddU32},
    {Vec4Select, ScalarSelect},
    {Vec4Maximum, ScalarMaximum},
    {Vec4MaximumS32, ScalarMaximumS32},
    {Vec4MaximumU32, ScalarMaximumU32},
    {Vec4Minimum, ScalarMinimum},
    {Vec4MinimumS32, ScalarMinimumS32},
    {Vec4MinimumU32, ScalarMinimumU32},
    {Vec4LoadTexel, SampleLoad},
    {Vec4SampleLod, SampleLod},
    {Vec4SampleGradient, SampleGradient},
    {Vec4ResourceSize, SampleResourceSize},
    {Vec4LoadTexelMultisample, SampleLoadMultisample},
    {Vec4SampleLayout, SampleResourceInfo},
    {Vec4SampleCompareLod, SampleCompareLod},
    {Vec4Gather, SampleGather},
    {Vec4Interpolate, ScalarInterpolate},
    {Vec4GatherCompare, SampleGatherCompare},
    {Vec4GatherOffset, SampleGatherOffset},
    {Vec4GatherOffsetCompare, SampleGatherOffsetCompare},
    {Vec4SampleGradientCompare, SampleGradientCompare},
    {Vec4MoveF64, ScalarMoveF64},
    {Vec4ConditionalMoveF64, ScalarConditionalMoveF64},
    {Vec4AddF64, ScalarAddF64},
    {Vec4MultiplyF64, ScalarMultiplyF64},
    {Vec4MultiplyAddF64, ScalarMultiplyAddF64},
    {Vec4DivideF64, ScalarDivideF64},
    {Vec4ReciprocalF64, ScalarReciprocalF64},
    {Vec4MinimumF64, ScalarMinimumF64},
    {Vec4MaximumF64, ScalarMaximumF64},
    {Vec4CompareF64, ScalarCompareF64},
    {Vec4SelectF64, ScalarSelectF64},
    {Vec4F64ToF32, ScalarF64ToF32},
    {Vec4F64ToU32, ScalarF64ToU32},
    {Vec4F64ToS32, ScalarF64ToS32},
    {Vec4F32ToF64, ScalarF32ToF64},
    {Vec4U32ToF64, ScalarU32ToF64},
    {Vec4S32ToF64, ScalarS32ToF64},
    {Vec4F32ToF16, ScalarF32ToF16},
    {Vec4F16ToF32, ScalarF16ToF32},
    {Vec4FirstBitHigh, ScalarFirstBitHigh},
    {Vec4FirstBitLow, ScalarFirstBitLow},
    {Vec4FirstBitHighSigned, ScalarFirstBitHighSigned},
    {Vec4ShiftLeftAlternate, ScalarShiftLeftAlternate},
    {Vec4ShiftRightSignedAlternate, ScalarShiftRightSignedAlternate},
    {Vec4BitExtractU32, ScalarBitExtractU32},
    {Vec4BitExtractS32, ScalarBitExtractS32},
    {Vec4CountBits, ScalarCountBits},
    {Vec4ReverseBits, ScalarReverseBits},
    {Vec4BitInsert, ScalarBitInsert},
    {Vec4BitMerge, ScalarBitMerge},
    {Vec4AddCarry, ScalarAddCarry},
    {Vec4SubtractBorrow, ScalarSubtractBorrow},
    {Vec4MultisampleControlRead, SampleMultisampleControl},
    {Vec4Divide, ScalarDivide},
    {Vec4MacroDivideF64, ScalarMacroDivideF64},
    {Vec4MacroSqrtF64, ScalarMacroSqrtF64},
    {Vec4AddS64, ScalarAddS64},
    {Vec4AddU64, ScalarAddU64},
    {Vec4U32ToS64, ScalarU32ToS64},
    {Vec4U32ToU64, ScalarU32ToU64},
};
static_assert(IsSortedByOpcode(kTwins));

constexpr auto kVec4TwinOf = [] {
    std::array<IROpcode, kIROpcodeCount> table{};
    for (const Twins& twins : kTwins)
        table[static_cast<uint32_t>(twins.scalar)] = twins.opcode;
    return table;
}();

} // namespace

IROpcode ScalarTwinOf(IROpcode opcode)
{
    const Twins* twins = FindRow<kTwins>(opcode);
    return twins ? twins->scalar : opcode;
}

IROpcode Vec4TwinOf(IROpcode opcode)
{
    const IROpcode twin = kVec4TwinOf[static_cast<uint32_t>(opcode)];
    return twin != IROpcode{} ? twin : opcode;
}

} // namespace OXA
