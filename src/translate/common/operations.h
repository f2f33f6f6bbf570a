// Operations of the input language that both paths translate in the same way, under the names that opcodes
// have on the vec4 path.
#pragma once

#include "translate/common/atomics.h"
#include "translate/common/bit_fields.h"
#include "translate/common/flow_control.h"
#include "translate/common/math.h"
#include "translate/common/resource_info.h"
#include "translate/common/sampling.h"
#include "translate/common/select.h"
#include "translate/common/synchronise.h"
#include "translate/common/wide_division.h"
#include "translate/profiling.h"

namespace OXA {

// Pairs each opcode of the input language with the handler that translates it, once for both
// paths, since the table is a template over the operation's class. A row may also give the handler
// an IR opcode, a data type and a change to the last source, so one handler serves many opcodes.
// SubtractUInt, for example, is Vec4AddS32 with its last source negated: 7 - 3 becomes 7 + (-3) =
// 4. Rows without an IR opcode leave the choice to the handler, which can look at the opcode in
// op.il, as TranslateResourceInfo does. The two small functions before the table give rows a
// handler that takes just the operation.
template <class Operation>
void TranslateProfiling(Operation& op)
{
    // With four arguments this picks the overload that translate/profiling.h brings in, not this
    // template, which takes one, so the call does not recurse. The one-argument form exists
    // because a row's handler is given the operation as a whole. Which of the profiling opcodes it
    // is has to be read from op.il, as their rows carry nothing else.
    TranslateProfiling(op.setup, op.stage, op.il, op.ir);
}

// Stands in the row of EndProgram: the opcode has a handler like the others, but it adds no
// instruction to the IR and leaves the operation as it was. The parameter has no name because
// nothing is read from it.
template <class Operation>
void TranslateNothing(Operation&)
{
}

// clang-format off
template <class Operation>
constexpr OperationRow<Operation> kCommonOperations[] = {
    // Moves and conversions
    {ILOpcode::Move,             TranslateMove, IROpcode::Vec4Move},
    {ILOpcode::MoveInt,          TranslateMove, IROpcode::Vec4Move, IRDataType::S32},
    {ILOpcode::MoveUInt,         TranslateMove, IROpcode::Vec4Move, IRDataType::U32},
    {ILOpcode::MoveFloat,        TranslateMove, IROpcode::Vec4Move, IRDataType::F32},
    {ILOpcode::NegateInt,        TranslateOperation, IROpcode::Vec4Move, IRDataType::S32, 0, LastSource::Negated},
    {ILOpcode::FloatToInt,       TranslateOperation, IROpcode::Vec4F32ToS32},
    {ILOpcode::FloatToUInt,      TranslateOperation, IROpcode::Vec4F32ToU32},
    {ILOpcode::IntToFloat,       TranslateOperation, IROpcode::Vec4S32ToF32},
    {ILOpcode::UIntToFloat,      TranslateOperation, IROpcode::Vec4U32ToF32},
    {ILOpcode::FloatToHalf,      TranslateOperation, IROpcode::Vec4F32ToF16},
    {ILOpcode::HalfToFloat,      TranslateOperation, IROpcode::Vec4F16ToF32},
    {ILOpcode::FloatToHalfTowardZero, TranslateHalfConversion, IROpcode::RoundingModeTowardZero},
    {ILOpcode::FloatToHalfRoundMode1, TranslateHalfConversion, IROpcode::RoundingModeUp},
    {ILOpcode::FloatToHalfRoundMode2, TranslateHalfConversion, IROpcode::RoundingModeDown},
    {ILOpcode::RoundNearestEven, TranslateOperation, IROpcode::Vec4RoundEven},
    {ILOpcode::RoundDown,        TranslateOperation, IROpcode::Vec4RoundDown},
    {ILOpcode::RoundUp,          TranslateOperation, IROpcode::Vec4RoundUp},
    {ILOpcode::RoundTowardZero,  TranslateOperation, IROpcode::Vec4RoundToZero},
    {ILOpcode::Fraction,         TranslateFraction, IROpcode::Vec4Fraction},

    // Bits
    {ILOpcode::Not,                TranslateOperation, IROpcode::Vec4Not},
    {ILOpcode::FirstBitHigh,       TranslateOperation, IROpcode::Vec4FirstBitHigh},
    {ILOpcode::FirstBitLow,        TranslateOperation, IROpcode::Vec4FirstBitLow},
    {ILOpcode::FirstBitHighSigned, TranslateOperation, IROpcode::Vec4FirstBitHighSigned},
    {ILOpcode::BitCount,           TranslateOperation, IROpcode::Vec4CountBits},
    {ILOpcode::BitReverse,         TranslateOperation, IROpcode::Vec4ReverseBits},
    {ILOpcode::LeadingZeroCount,   TranslateOperation, IROpcode::Vec4LeadingZeros, IRDataType::U32},
    {ILOpcode::TrailingZeroCount,  TranslateTrailingZeroCount},
    {ILOpcode::BitFieldExtractUInt, TranslateBitFieldExtract, IROpcode::Vec4BitExtractU32, IRDataType::U32},
    {ILOpcode::BitFieldExtractInt, TranslateBitFieldExtract, IROpcode::Vec4BitExtractS32, IRDataType::S32},
    {ILOpcode::BitFieldInsert,     TranslateBitFieldInsert, IROpcode::Vec4BitInsert, IRDataType::U32},
    {ILOpcode::MaskedByteDifferenceSum, TranslateMaskedSad},

    // Two sources
    {ILOpcode::AddFloat,             TranslateOperation, IROpcode::Vec4Add},
    {ILOpcode::MultiplyFloat,        TranslateOperation, IROpcode::Vec4Multiply},
    {ILOpcode::AddInt,               TranslateOperation, IROpcode::Vec4AddS32},
    {ILOpcode::SubtractUInt,         TranslateOperation, IROpcode::Vec4AddS32, IRDataType::None, 0, LastSource::Negated},
    {ILOpcode::And,                  TranslateOperation, IROpcode::Vec4And},
    {ILOpcode::Or,                   TranslateOperation, IROpcode::Vec4Or},
    {ILOpcode::ExclusiveOr,          TranslateOperation, IROpcode::Vec4Xor},
    {ILOpcode::ShiftLeft,            TranslateOperation, IROpcode::Vec4ShiftLeft},
    {ILOpcode::ShiftRightLogical,    TranslateOperation, IROpcode::Vec4ShiftRight},
    {ILOpcode::ShiftRightArithmetic, TranslateOperation, IROpcode::Vec4ShiftRightSigned},
    {ILOpcode::ShiftLeftInt,         TranslateOperation, IROpcode::Vec4ShiftLeftAlternate},
    {ILOpcode::ShiftRightInt,        TranslateOperation, IROpcode::Vec4ShiftRightSignedAlternate},
    {ILOpcode::MaximumFloat,         TranslateMaximumMinimum, IROpcode::Vec4Maximum, IRDataType::F32},
    {ILOpcode::MinimumFloat,         TranslateMaximumMinimum, IROpcode::Vec4Minimum, IRDataType::F32},
    {ILOpcode::MaximumInt,           TranslateMaximumMinimum, IROpcode::Vec4MaximumS32, IRDataType::S32},
    {ILOpcode::MinimumInt,           TranslateMaximumMinimum, IROpcode::Vec4MinimumS32, IRDataType::S32},
    {ILOpcode::MaximumUInt,          TranslateMaximumMinimum, IROpcode::Vec4MaximumU32, IRDataType::U32},
    {ILOpcode::MinimumUInt,          TranslateMaximumMinimum, IROpcode::Vec4MinimumU32, IRDataType::U32},

    // Selection
    {ILOpcode::SignFloat,          TranslateSign},
    {ILOpcode::ClampFloat,         TranslateClamp, IROpcode::Vec4Maximum, IRDataType::F32},
    {ILOpcode::ClampInt,           TranslateClamp, IROpcode::Vec4MaximumS32, IRDataType::S32},
    {ILOpcode::ClampUInt,          TranslateClamp, IROpcode::Vec4MaximumU32, IRDataType::U32},
    {ILOpcode::ConditionalMove,    TranslateConditionalMove},
    {ILOpcode::SwapConditional,    TranslateSwapConditional},
    {ILOpcode::PackComponents,     TranslateComponentGather},
    {ILOpcode::CompareSelectFloat, TranslateCompareSelect, IROpcode::Vec4Compare},
    {ILOpcode::CompareSelectInt,   TranslateCompareSelect, IROpcode::Vec4CompareS32},
    {ILOpcode::CompareSelectUInt,  TranslateCompareSelect, IROpcode::Vec4CompareU32},

    {ILOpcode::MultiplyAddFloat, TranslateOperation, IROpcode::Vec4MultiplyAdd},
    {ILOpcode::MultiplyAddInt,   TranslateOperation, IROpcode::Vec4MultiplyAddS32},
    {ILOpcode::MultiplyAddUInt,  TranslateOperation, IROpcode::Vec4MultiplyAddU32},
    {ILOpcode::Lerp,             TranslateOperation, IROpcode::Vec4Interpolate},

    {ILOpcode::CrossProduct,     TranslateCrossProduct},

    // Two results
    {ILOpcode::MultiplyInt,        TranslateTwoResultIntegerOp, IROpcode::Vec4MultiplyWideS32},
    {ILOpcode::MultiplyUInt,       TranslateTwoResultIntegerOp, IROpcode::Vec4MultiplyWideU32},
    {ILOpcode::AddCarryUInt,       TranslateTwoResultIntegerOp, IROpcode::Vec4AddCarry},
    {ILOpcode::SubtractBorrowUInt, TranslateTwoResultIntegerOp, IROpcode::Vec4SubtractBorrow},
    {ILOpcode::DivideInt,          TranslateIntegerDivide, IROpcode::Vec4QuotientS32},
    {ILOpcode::DivideUInt,         TranslateIntegerDivide, IROpcode::Vec4QuotientU32},

    // 64-bit floats
    {ILOpcode::MoveDouble, TranslateWide, IROpcode::Vec4MoveF64},
    {ILOpcode::AddDouble, TranslateWide, IROpcode::Vec4AddF64},
    {ILOpcode::MultiplyDouble, TranslateWide, IROpcode::Vec4MultiplyF64},
    {ILOpcode::MultiplyAddDouble, TranslateWide, IROpcode::Vec4MultiplyAddF64},
    {ILOpcode::MinimumDouble, TranslateWide, IROpcode::Vec4MinimumF64},
    {ILOpcode::MaximumDouble, TranslateWide, IROpcode::Vec4MaximumF64},
    {ILOpcode::FloatToDouble, TranslateWide, IROpcode::Vec4F32ToF64},
    {ILOpcode::UIntToDouble, TranslateWide, IROpcode::Vec4U32ToF64},
    {ILOpcode::IntToDouble, TranslateWide, IROpcode::Vec4S32ToF64},
    {ILOpcode::DoubleToFloat, TranslateWide, IROpcode::Vec4F64ToF32},
    {ILOpcode::DoubleToUInt, TranslateWide, IROpcode::Vec4F64ToU32},
    {ILOpcode::DoubleToInt, TranslateWide, IROpcode::Vec4F64ToS32},
    {ILOpcode::CompareDouble, TranslateWide, IROpcode::Vec4CompareF64},
    {ILOpcode::DivideDouble, TranslateWideDivide},
    {ILOpcode::ReciprocalDouble, TranslateWideDivide},
    {ILOpcode::ConditionalMoveDouble, TranslateWideConditionalMove, IROpcode::Vec4ConditionalMoveF64},

    // Memory. Of atomic operations a row names the one on a raw buffer.
    {ILOpcode::LoadRaw, TranslateBufferLoad},
    {ILOpcode::LoadStructured, TranslateBufferLoad},
    {ILOpcode::StoreRaw, TranslateBufferStore},
    {ILOpcode::StoreStructured, TranslateBufferStore},
    {ILOpcode::LoadUavTyped, TranslateTexelLoad},
    {ILOpcode::LoadUavMultisample, TranslateTexelLoad},
    {ILOpcode::StoreUavTyped, TranslateTexelStore},
    {ILOpcode::StoreUavMultisample, TranslateTexelStore},
    {ILOpcode::StoreUavTypedExtended, TranslateTexelStore},

    {ILOpcode::AtomicAnd, TranslateAtomic, IROpcode::SurfaceAtomicAndRaw},
    {ILOpcode::AtomicOr, TranslateAtomic, IROpcode::SurfaceAtomicOrRaw},
    {ILOpcode::AtomicExclusiveOr, TranslateAtomic, IROpcode::SurfaceAtomicXorRaw},
    {ILOpcode::AtomicCompareStore, TranslateAtomic, IROpcode::SurfaceAtomicCompareExchangeRaw},
    {ILOpcode::AtomicAdd, TranslateAtomic, IROpcode::SurfaceAtomicAddRaw},
    {ILOpcode::AtomicMaximumInt, TranslateAtomic, IROpcode::SurfaceAtomicMaxSignedRaw},
    {ILOpcode::AtomicMinimumInt, TranslateAtomic, IROpcode::SurfaceAtomicMinSignedRaw},
    {ILOpcode::AtomicMaximumUInt, TranslateAtomic, IROpcode::SurfaceAtomicMaxUnsignedRaw},
    {ILOpcode::AtomicMinimumUInt, TranslateAtomic, IROpcode::SurfaceAtomicMinUnsignedRaw},
    {ILOpcode::CounterIncrement, TranslateCounter},
    {ILOpcode::CounterDecrement, TranslateCounter},
    {ILOpcode::AtomicReturnAdd, TranslateAtomic, IROpcode::SurfaceAtomicAddReturnRaw},
    {ILOpcode::AtomicReturnDecrement, TranslateAtomic, IROpcode::SurfaceAtomicAddReturnRaw},
    {ILOpcode::AtomicReturnAnd, TranslateAtomic, IROpcode::SurfaceAtomicAndReturnRaw},
    {ILOpcode::AtomicReturnOr, TranslateAtomic, IROpcode::SurfaceAtomicOrReturnRaw},
    {ILOpcode::AtomicReturnExclusiveOr, TranslateAtomic, IROpcode::SurfaceAtomicXorReturnRaw},
    {ILOpcode::AtomicReturnExchange, TranslateAtomic, IROpcode::SurfaceAtomicExchangeReturnRaw},
    {ILOpcode::AtomicReturnCompareExchange, TranslateAtomic, IROpcode::SurfaceAtomicCompareExchangeReturnRaw},
    {ILOpcode::AtomicReturnMaximumInt, TranslateAtomic, IROpcode::SurfaceAtomicMaxSignedReturnRaw},
    {ILOpcode::AtomicReturnMinimumInt, TranslateAtomic, IROpcode::SurfaceAtomicMinSignedReturnRaw},
    {ILOpcode::AtomicReturnMaximumUInt, TranslateAtomic, IROpcode::SurfaceAtomicMaxUnsignedReturnRaw},
    {ILOpcode::AtomicReturnMinimumUInt, TranslateAtomic, IROpcode::SurfaceAtomicMinUnsignedReturnRaw},
    {ILOpcode::AtomicMultisampleAnd, TranslateAtomic, IROpcode::SurfaceAtomicAndReturnRaw},
    {ILOpcode::AtomicMultisampleOr, TranslateAtomic, IROpcode::SurfaceAtomicOrReturnRaw},
    {ILOpcode::AtomicMultisampleExclusiveOr, TranslateAtomic, IROpcode::SurfaceAtomicXorReturnRaw},
    {ILOpcode::AtomicMultisampleCompareExchange, TranslateAtomic, IROpcode::SurfaceAtomicCompareExchangeReturnRaw},
    {ILOpcode::AtomicMultisampleAdd, TranslateAtomic, IROpcode::SurfaceAtomicAddReturnRaw},
    {ILOpcode::AtomicMultisampleMaximumInt, TranslateAtomic, IROpcode::SurfaceAtomicMaxSignedReturnRaw},
    {ILOpcode::AtomicMultisampleMinimumInt, TranslateAtomic, IROpcode::SurfaceAtomicMinSignedReturnRaw},
    {ILOpcode::AtomicMultisampleMaximumUInt, TranslateAtomic, IROpcode::SurfaceAtomicMaxUnsignedReturnRaw},
    {ILOpcode::AtomicMultisampleMinimumUInt, TranslateAtomic, IROpcode::SurfaceAtomicMinUnsignedReturnRaw},
    {ILOpcode::AtomicMultisampleExchange, TranslateAtomic, IROpcode::SurfaceAtomicExchangeReturnRaw},
    {ILOpcode::Synchronise, TranslateMemoryFence},

    // Textures
    {ILOpcode::LoadTexel,               TranslateSample, IROpcode::Vec4LoadTexel},
    {ILOpcode::LoadMultisample,         TranslateSampleLoad, IROpcode::Vec4LoadTexelMultisample},
    {ILOpcode::SampleLevel,             TranslateSample, IROpcode::Vec4SampleLod},
    {ILOpcode::SampleLevelProjected,    TranslateSample, IROpcode::Vec4SampleLod},
    {ILOpcode::SampleGradient,          TranslateSample, IROpcode::Vec4SampleGradient},
    {ILOpcode::SampleCompareLevel,      TranslateSample, IROpcode::Vec4SampleCompareLod},
    {ILOpcode::SampleCompareLevelZero,  TranslateSample, IROpcode::Vec4SampleCompareLod},
    {ILOpcode::SampleCompareLevelProjected, TranslateSample, IROpcode::Vec4SampleCompareLod},
    {ILOpcode::SampleCompareGradient,   TranslateSample, IROpcode::Vec4SampleGradientCompare},
    {ILOpcode::Gather,                  TranslateSample, IROpcode::Vec4Gather},
    {ILOpcode::GatherCompare,           TranslateSample, IROpcode::Vec4GatherCompare},
    {ILOpcode::GatherOffset,            TranslateSample, IROpcode::Vec4GatherOffset},
    {ILOpcode::GatherOffsetCompare,     TranslateSample, IROpcode::Vec4GatherOffsetCompare},
    {ILOpcode::ResourceInfoFloat,       TranslateResourceInfo},
    {ILOpcode::ResourceInfoUInt,        TranslateResourceInfo},
    {ILOpcode::ResourceInfoReciprocal,  TranslateResourceInfo},
    {ILOpcode::ResourceInfoMultisample, TranslateResourceInfo},
    {ILOpcode::BufferInfo,              TranslateResourceInfo},
    {ILOpcode::SampleInfoFloat,         TranslateSampleCount},
    {ILOpcode::SampleInfoUInt,          TranslateSampleCount},
    {ILOpcode::SamplePosition,          TranslateSamplePosition},

    // Functions of the math unit
    {ILOpcode::Cosine,              TranslateWave, IROpcode::Vec4Cos},
    {ILOpcode::Sine,                TranslateWave, IROpcode::Vec4Sin},
    {ILOpcode::ExponentBase2,       TranslateOperation, IROpcode::Vec4Exp2},
    {ILOpcode::ExponentNatural,     TranslateExponentNatural},
    {ILOpcode::LogarithmBase2,      TranslateOperation, IROpcode::Vec4Log2},
    {ILOpcode::LogarithmNatural,    TranslateLogarithmNatural},
    {ILOpcode::ReciprocalFloat,     TranslateOperation, IROpcode::Vec4Reciprocal},
    {ILOpcode::ReciprocalSquareRootFloat, TranslateOperation, IROpcode::Vec4Rsqrt},
    {ILOpcode::SquareRootFloat,     TranslateOperation, IROpcode::Vec4Sqrt},
    {ILOpcode::SineCosine,          TranslateSinCos},
    {ILOpcode::SineCosineLegacy,    TranslateSinCosXY},
    {ILOpcode::Tangent,             TranslateTangent},
    {ILOpcode::DivideFloat,         TranslateDivide, IROpcode::Vec4Divide},
    {ILOpcode::Power,               TranslatePower, IROpcode::Vec4Power},

    // Control flow
    {ILOpcode::If, TranslateConditionalBranch},
    {ILOpcode::IfCompareFloat, TranslateCompareBranch, IROpcode::Vec4Compare},
    {ILOpcode::IfCompareInt,   TranslateCompareBranch, IROpcode::Vec4CompareS32},
    {ILOpcode::IfCompareUInt,  TranslateCompareBranch, IROpcode::Vec4CompareU32},
    {ILOpcode::Else, TranslateElse},
    {ILOpcode::EndIf, TranslateEndIf},
    {ILOpcode::Loop, TranslateLoop},
    {ILOpcode::RepeatLoop, TranslateLoop},
    {ILOpcode::EndLoop, TranslateEndLoop},
    {ILOpcode::EndRepeatLoop, TranslateConditionalLoopEnd},
    {ILOpcode::WhileLoop, TranslateWhileLoopBegin},
    {ILOpcode::EndWhileLoop, TranslateEndLoop},
    {ILOpcode::CountedLoop, TranslateCountedLoopBegin},
    {ILOpcode::EndCountedLoop, TranslateEndLoop},
    {ILOpcode::Break,               TranslateBreak},
    {ILOpcode::BreakConditional,    TranslateConditionalBranch},
    {ILOpcode::BreakCompareFloat,   TranslateCompareBranch, IROpcode::Vec4Compare},
    {ILOpcode::Continue,            TranslateContinue},
    {ILOpcode::ContinueConditional, TranslateConditionalBranch},
    {ILOpcode::Call,                TranslateCall},
    {ILOpcode::Label,               TranslateFunctionEntry},
    {ILOpcode::Return,              TranslateReturn},
    {ILOpcode::InterfaceCall,       TranslateInterfaceCall},
    {ILOpcode::InterfaceBodyLabel,  TranslateLabeledMarker},
    {ILOpcode::InterfaceBodyReturn, TranslateInterfaceReturn},

    {ILOpcode::EndProgram,            TranslateNothing},
    {ILOpcode::ProfileStoreTime,      TranslateProfiling},
    {ILOpcode::ProfileAccumulateTime, TranslateProfiling},
    {ILOpcode::ProfileTimeEnd,        TranslateProfiling},
    {ILOpcode::ProfileStoreChannelMask, TranslateProfiling},
    {ILOpcode::ProfileCount,          TranslateProfiling},
};
// clang-format on

} // namespace OXA
