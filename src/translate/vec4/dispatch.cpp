// Which handler translates an operation of the input language, and with which values.
#include "il_instruction.h"
#include "ir/flat_list.h"
#include "translate/profiling.h"
#include "translate/vec4/translator.h"

#include <array>

namespace OXA {

struct SVec4Dispatch
{
    using T = CVec4Translator;
    using Handler = void (*)(T&, const CShaderInstruction&, CIRBuilder&, const SVec4Operation&);

    struct Row
    {
        ILOpcode opcode;
        Handler handler;
        SVec4Operation operation = {};
        Vec4Construct opens = Vec4Construct::None;
        Vec4Construct closes = Vec4Construct::None;
        bool branches = false; // its IR has a conditional of its own
    };

    // A row's handler is a member function, with or without the row's values.
    template <auto Member>
    static void To(T& translator, const CShaderInstruction& il, CIRBuilder& ir,
                   const SVec4Operation& operation)
    {
        if constexpr (std::is_invocable_v<decltype(Member), T&, const CShaderInstruction&, CIRBuilder&>)
            (translator.*Member)(il, ir);
        else
            (translator.*Member)(il, ir, operation);
    }
    static constexpr Row Opens(Vec4Construct construct, Row row)
    {
        row.opens = construct;
        return row;
    }
    static constexpr Row Closes(Vec4Construct construct, Row row)
    {
        row.closes = construct;
        return row;
    }
    static constexpr Row Branches(Row row)
    {
        row.branches = true;
        return row;
    }

    static const Row kEveryGeneration[];
    static const Row kSinceFamB[];
    static const Row kSinceFamC[];

    static const Row* Find(Generation generation, ILOpcode opcode);
};

namespace {

using Il = ILOpcode;
using Ir = IROpcode;
using enum IRDataType;
using Construct = Vec4Construct;
constexpr bool kNegatesLast = true;
constexpr uint8_t kXY = SShaderWriteMask::XY;
constexpr uint8_t kXYZ = SShaderWriteMask::XYZ;

} // namespace

// clang-format off
constexpr SVec4Dispatch::Row SVec4Dispatch::kEveryGeneration[] = {
    // Moves and conversions
    {Il::Move,             To<&T::TranslateMove>, {Ir::Vec4Move}},
    {Il::MoveInt,          To<&T::TranslateMove>, {Ir::Vec4Move, S32}},
    {Il::MoveUInt,         To<&T::TranslateMove>, {Ir::Vec4Move, U32}},
    {Il::MoveFloat,        To<&T::TranslateMove>, {Ir::Vec4Move, F32}},
    {Il::NegateInt,        To<&T::TranslateOperation>, {Ir::Vec4Move, S32, 1, 0, kNegatesLast}},
    {Il::FloatToInt,       To<&T::TranslateOperation>, {Ir::Vec4F32ToS32}},
    {Il::FloatToUInt,      To<&T::TranslateOperation>, {Ir::Vec4F32ToU32}},
    {Il::IntToFloat,       To<&T::TranslateOperation>, {Ir::Vec4S32ToF32}},
    {Il::UIntToFloat,      To<&T::TranslateOperation>, {Ir::Vec4U32ToF32}},
    {Il::FloatToHalf,      To<&T::TranslateOperation>, {Ir::Vec4F32ToF16}},
    {Il::HalfToFloat,      To<&T::TranslateOperation>, {Ir::Vec4F16ToF32}},
    {Il::FloatToHalfTowardZero, To<&T::TranslateHalfConversion>, {Ir::RoundingModeTowardZero}},
    {Il::FloatToHalfRoundMode1, To<&T::TranslateHalfConversion>, {Ir::RoundingModeUp}},
    {Il::FloatToHalfRoundMode2, To<&T::TranslateHalfConversion>, {Ir::RoundingModeDown}},
    {Il::TypedMoveInt,     To<&T::TranslateTypedMove>, {Ir::TypedMove, S32}},
    {Il::TypedMoveUInt,    To<&T::TranslateTypedMove>, {Ir::TypedMove, U32}},
    {Il::TypedMoveFloat,   To<&T::TranslateTypedMove>, {Ir::TypedMove, F32}},
    {Il::RoundNearestEven, To<&T::TranslateOperation>, {Ir::Vec4RoundEven}},
    {Il::RoundDown,        To<&T::TranslateOperation>, {Ir::Vec4RoundDown}},
    {Il::RoundUp,          To<&T::TranslateOperation>, {Ir::Vec4RoundUp}},
    {Il::RoundTowardZero,  To<&T::TranslateOperation>, {Ir::Vec4RoundToZero}},
    {Il::Fraction,         To<&T::TranslateFraction>, {Ir::Vec4Fraction}},

    // Bits
    {Il::Not,                To<&T::TranslateOperation>, {Ir::Vec4Not}},
    {Il::FirstBitHigh,       To<&T::TranslateOperation>, {Ir::Vec4FirstBitHigh}},
    {Il::FirstBitLow,        To<&T::TranslateOperation>, {Ir::Vec4FirstBitLow}},
    {Il::FirstBitHighSigned, To<&T::TranslateOperation>, {Ir::Vec4FirstBitHighSigned}},
    {Il::BitCount,           To<&T::TranslateOperation>, {Ir::Vec4CountBits}},
    {Il::BitReverse,         To<&T::TranslateOperation>, {Ir::Vec4ReverseBits}},
    {Il::LeadingZeroCount,   To<&T::TranslateOperation>, {Ir::Vec4LeadingZeros, U32}},
    {Il::TrailingZeroCount,  To<&T::TranslateTrailingZeroCount>},
    {Il::BitFieldExtractUInt, To<&T::TranslateBitFieldExtract>, {Ir::Vec4BitExtractU32, U32, 3}},
    {Il::BitFieldExtractInt, To<&T::TranslateBitFieldExtract>, {Ir::Vec4BitExtractS32, S32, 3}},
    {Il::BitFieldInsert,     To<&T::TranslateBitFieldInsert>, {Ir::Vec4BitInsert, U32, 4}},
    {Il::MaskedByteDifferenceSum, To<&T::TranslateMaskedSad>},
    {Il::RgbToYuv,           To<&T::TranslateColorSpaceConversion>},
    {Il::YuvToRgb,           To<&T::TranslateColorSpaceConversion>},

    // Two sources
    {Il::AddFloat,             To<&T::TranslateOperation>, {Ir::Vec4Add, None, 2}},
    {Il::MultiplyFloat,        To<&T::TranslateOperation>, {Ir::Vec4Multiply, None, 2}},
    {Il::AddInt,               To<&T::TranslateOperation>, {Ir::Vec4AddS32, None, 2}},
    {Il::SubtractUInt,         To<&T::TranslateOperation>, {Ir::Vec4AddS32, None, 2, 0, kNegatesLast}},
    {Il::And,                  To<&T::TranslateOperation>, {Ir::Vec4And, None, 2}},
    {Il::Or,                   To<&T::TranslateOperation>, {Ir::Vec4Or, None, 2}},
    {Il::ExclusiveOr,          To<&T::TranslateOperation>, {Ir::Vec4Xor, None, 2}},
    {Il::ShiftLeft,            To<&T::TranslateOperation>, {Ir::Vec4ShiftLeft, None, 2}},
    {Il::ShiftRightLogical,    To<&T::TranslateOperation>, {Ir::Vec4ShiftRight, None, 2}},
    {Il::ShiftRightArithmetic, To<&T::TranslateOperation>, {Ir::Vec4ShiftRightSigned, None, 2}},
    {Il::ShiftLeftInt,         To<&T::TranslateOperation>, {Ir::Vec4ShiftLeftAlternate, None, 2}},
    {Il::ShiftRightInt,        To<&T::TranslateOperation>, {Ir::Vec4ShiftRightSignedAlternate, None, 2}},
    {Il::MaximumFloat,         To<&T::TranslateMaximumMinimum>, {Ir::Vec4Maximum, F32}},
    {Il::MinimumFloat,         To<&T::TranslateMaximumMinimum>, {Ir::Vec4Minimum, F32}},
    {Il::MaximumInt,           To<&T::TranslateMaximumMinimum>, {Ir::Vec4MaximumS32, S32}},
    {Il::MinimumInt,           To<&T::TranslateMaximumMinimum>, {Ir::Vec4MinimumS32, S32}},
    {Il::MaximumUInt,          To<&T::TranslateMaximumMinimum>, {Ir::Vec4MaximumU32, U32}},
    {Il::MinimumUInt,          To<&T::TranslateMaximumMinimum>, {Ir::Vec4MinimumU32, U32}},

    // Selection
    {Il::CompareFloat,       To<&T::TranslateCompare>, {Ir::Vec4Compare}},
    {Il::CompareInt,         To<&T::TranslateCompare>, {Ir::Vec4CompareS32}},
    {Il::CompareUInt,        To<&T::TranslateCompare>, {Ir::Vec4CompareU32}},
    {Il::SignFloat,          To<&T::TranslateSign>},
    {Il::ClampFloat,         To<&T::TranslateClamp>, {Ir::Vec4Compare, F32}},
    {Il::ClampInt,           To<&T::TranslateClamp>, {Ir::Vec4CompareS32, S32}},
    {Il::ClampUInt,          To<&T::TranslateClamp>, {Ir::Vec4CompareU32, U32}},
    {Il::ConditionalMove,    To<&T::TranslateConditionalMove>},
    {Il::SwapConditional,    To<&T::TranslateSwapConditional>},
    {Il::PackComponents,     To<&T::TranslateComponentGather>},
    {Il::CompareSelectFloat, To<&T::TranslateCompareSelect>, {Ir::Vec4Compare}},
    {Il::CompareSelectInt,   To<&T::TranslateCompareSelect>, {Ir::Vec4CompareS32}},
    {Il::CompareSelectUInt,  To<&T::TranslateCompareSelect>, {Ir::Vec4CompareU32}},

    // Sums of products
    {Il::MultiplyAddFloat, To<&T::TranslateOperation>, {Ir::Vec4MultiplyAdd, None, 3}},
    {Il::MultiplyAddInt,   To<&T::TranslateOperation>, {Ir::Vec4MultiplyAddS32, None, 3}},
    {Il::MultiplyAddUInt,  To<&T::TranslateOperation>, {Ir::Vec4MultiplyAddU32, None, 3}},
    {Il::Lerp,             To<&T::TranslateOperation>, {Ir::Vec4Interpolate, None, 3}},
    {Il::Dot2,             To<&T::TranslateDot2>, {Ir::Vec4Dot2, None, 2, kXY}},
    {Il::Dot3,             To<&T::TranslateOperation>, {Ir::Vec4Dot3, None, 2, kXYZ}},
    {Il::Dot4,             To<&T::TranslateOperation>, {Ir::Vec4Dot4, None, 2, kAllComponents}},
    {Il::DotHomogeneous,   To<&T::TranslateOperation>, {Ir::Vec4DotHomogeneous, None, 2, kAllComponents}},
    {Il::CrossProduct,     To<&T::TranslateCrossProduct>},
    {Il::Normalize2,       To<&T::TranslateNormalize>, {Ir::Vec4Dot2, None, 1, kXY}},
    {Il::Normalize3,       To<&T::TranslateNormalize>, {Ir::Vec4Dot3, None, 1, kXYZ}},
    {Il::Normalize4,       To<&T::TranslateNormalize>, {Ir::Vec4Dot4, None, 1, kAllComponents}},

    // Two results
    {Il::MultiplyInt,        To<&T::TranslateTwoResultIntegerOp>, {Ir::Vec4MultiplyWideS32}},
    {Il::MultiplyUInt,       To<&T::TranslateTwoResultIntegerOp>, {Ir::Vec4MultiplyWideU32}},
    {Il::AddCarryUInt,       To<&T::TranslateTwoResultIntegerOp>, {Ir::Vec4AddCarry}},
    {Il::SubtractBorrowUInt, To<&T::TranslateTwoResultIntegerOp>, {Ir::Vec4SubtractBorrow}},
    {Il::DivideInt,          To<&T::TranslateIntegerDivide>, {Ir::Vec4QuotientS32}},
    {Il::DivideUInt,         To<&T::TranslateIntegerDivide>, {Ir::Vec4QuotientU32}},

    // Functions of the math unit
    {Il::Cosine,              To<&T::TranslateWave>, {Ir::Vec4Cos}},
    {Il::Sine,                To<&T::TranslateWave>, {Ir::Vec4Sin}},
    {Il::ExponentBase2,       To<&T::TranslateOperation>, {Ir::Vec4Exp2}},
    {Il::ExponentNatural,     To<&T::TranslateExponentNatural>},
    {Il::LogarithmBase2,      To<&T::TranslateOperation>, {Ir::Vec4Log2}},
    {Il::LogarithmNatural,    To<&T::TranslateLogarithmNatural>},
    {Il::ReciprocalFloat,     To<&T::TranslateOperation>, {Ir::Vec4Reciprocal}},
    {Il::ReciprocalSquareRootFloat, To<&T::TranslateOperation>, {Ir::Vec4Rsqrt}},
    {Il::SquareRootFloat,     To<&T::TranslateOperation>, {Ir::Vec4Sqrt}},
    {Il::SineCosine,          To<&T::TranslateSinCos>},
    {Il::SineCosineLegacy,    To<&T::TranslateSinCosXY>},
    {Il::Tangent,             To<&T::TranslateTangent>},
    {Il::ArcCosine,           To<&T::TranslateArcFunction>, {Ir::Vec4ArcCos}},
    {Il::ArcSine,             To<&T::TranslateArcFunction>, {Ir::Vec4ArcSin}},
    {Il::ArcTangent,          To<&T::TranslateArcFunction>, {Ir::Vec4ArcTan}},
    {Il::DivideFloat,         To<&T::TranslateDivide>, {Ir::Vec4Divide, None, 2}},
    {Il::Power,               To<&T::TranslatePower>, {Ir::Vec4Power, None, 2}},

    // 64-bit floats
    {Il::MoveDouble,            To<&T::TranslateDoubleArithmetic>, {Ir::Vec4MoveF64, None, 1}},
    {Il::AddDouble,             To<&T::TranslateDoubleArithmetic>, {Ir::Vec4AddF64, None, 2}},
    {Il::MultiplyDouble,        To<&T::TranslateDoubleArithmetic>, {Ir::Vec4MultiplyF64, None, 2}},
    {Il::MultiplyAddDouble,     To<&T::TranslateDoubleArithmetic>, {Ir::Vec4MultiplyAddF64, None, 3}},
    {Il::MinimumDouble,         To<&T::TranslateDoubleArithmetic>, {Ir::Vec4MinimumF64, None, 2}},
    {Il::MaximumDouble,         To<&T::TranslateDoubleArithmetic>, {Ir::Vec4MaximumF64, None, 2}},
    {Il::FloatToDouble,         To<&T::TranslateDoubleArithmetic>, {Ir::Vec4F32ToF64, None, 1}},
    {Il::UIntToDouble,          To<&T::TranslateDoubleArithmetic>, {Ir::Vec4U32ToF64, None, 1}},
    {Il::IntToDouble,           To<&T::TranslateDoubleArithmetic>, {Ir::Vec4S32ToF64, None, 1}},
    {Il::ConditionalMoveDouble, To<&T::TranslateDoubleConditionalMove>},
    {Il::DoubleToFloat,         To<&T::TranslateDoubleToSingle>, {Ir::Vec4F64ToF32}},
    {Il::DoubleToUInt,          To<&T::TranslateDoubleToSingle>, {Ir::Vec4F64ToU32}},
    {Il::DoubleToInt,           To<&T::TranslateDoubleToSingle>, {Ir::Vec4F64ToS32}},
    {Il::CompareDouble,         To<&T::TranslateDoubleCompare>},
    {Il::DivideDouble,          To<&T::TranslateDoubleDivide>, {Ir::Vec4DivideF64}},
    {Il::ReciprocalDouble,      To<&T::TranslateDoubleDivide>, {Ir::Vec4ReciprocalF64}},

    // Control flow
    Opens(Construct::If, {Il::If, To<&T::TranslateConditionalBranch>}),
    Opens(Construct::If, {Il::IfCompareFloat, To<&T::TranslateCompareBranch>, {Ir::Vec4Compare}}),
    Opens(Construct::If, {Il::IfCompareInt,   To<&T::TranslateCompareBranch>, {Ir::Vec4CompareS32}}),
    Opens(Construct::If, {Il::IfCompareUInt,  To<&T::TranslateCompareBranch>, {Ir::Vec4CompareU32}}),
    {Il::Else, To<&T::TranslateElse>},
    Closes(Construct::If, {Il::EndIf, To<&T::TranslateEndIf>}),
    Opens(Construct::Loop, {Il::Loop, To<&T::TranslateLoop>}),
    Opens(Construct::Loop, {Il::RepeatLoop, To<&T::TranslateLoop>}),
    Closes(Construct::Loop, {Il::EndLoop, To<&T::TranslateEndLoop>}),
    Closes(Construct::Loop, {Il::EndRepeatLoop, To<&T::TranslateConditionalLoopEnd>}),
    Opens(Construct::WhileLoop, {Il::WhileLoop, To<&T::TranslateWhileLoopBegin>}),
    Closes(Construct::WhileLoop, {Il::EndWhileLoop, To<&T::TranslateEndLoop>}),
    Opens(Construct::CountedLoop, {Il::CountedLoop, To<&T::TranslateCountedLoopBegin>}),
    Closes(Construct::CountedLoop, {Il::EndCountedLoop, To<&T::TranslateEndLoop>}),
    {Il::Break,               To<&T::TranslateBreak>},
    {Il::BreakConditional,    To<&T::TranslateConditionalBranch>},
    {Il::BreakCompareFloat,   To<&T::TranslateCompareBranch>, {Ir::Vec4Compare}},
    {Il::Continue,            To<&T::TranslateContinue>},
    {Il::ContinueConditional, To<&T::TranslateConditionalBranch>},
    {Il::Call,                To<&T::TranslateCall>},
    {Il::Label,               To<&T::TranslateFunctionEntry>},
    {Il::Return,              To<&T::TranslateReturn>},
    {Il::InterfaceCall,       To<&T::TranslateInterfaceCall>},
    {Il::InterfaceBodyLabel,  To<&T::TranslateLabeledMarker>},
    {Il::InterfaceBodyReturn, To<&T::TranslateInterfaceReturn>},

    // Resources
    {Il::LoadTexel,                   To<&T::TranslateSample>},
    {Il::LoadMultisample,             To<&T::TranslateSample>},
    {Il::SampleLevel,                 To<&T::TranslateSample>},
    {Il::SampleLevelProjected,        To<&T::TranslateSample>},
    {Il::SampleCompareLevel,          To<&T::TranslateSample>},
    {Il::SampleCompareLevelZero,      To<&T::TranslateSample>},
    {Il::SampleCompareLevelProjected, To<&T::TranslateSample>},
    Branches({Il::SampleGradient,        To<&T::TranslateSampleGradient>}),
    Branches({Il::SampleCompareGradient, To<&T::TranslateSampleGradient>}),
    {Il::Gather,                      To<&T::TranslateGather>},
    {Il::GatherCompare,               To<&T::TranslateGather>},
    {Il::GatherOffset,                To<&T::TranslateGather>},
    {Il::GatherOffsetCompare,         To<&T::TranslateGather>},
    {Il::ResourceInfoFloat,           To<&T::TranslateResourceInfo>},
    {Il::ResourceInfoUInt,            To<&T::TranslateResourceInfo>},
    {Il::ResourceInfoReciprocal,      To<&T::TranslateResourceInfo>},
    {Il::ResourceInfoMultisample,     To<&T::TranslateResourceInfo>},
    {Il::BufferInfo,                  To<&T::TranslateResourceInfo>},
    {Il::SampleInfoFloat,             To<&T::TranslateSampleInfo>},
    {Il::SampleInfoUInt,              To<&T::TranslateSampleInfo>},
    {Il::SamplePosition,              To<&T::TranslateSamplePosition>},
    {Il::LoadRaw,                     To<&T::TranslateRawStructuredLoadFamA>},
    {Il::LoadStructured,              To<&T::TranslateRawStructuredLoadFamA>},
    {Il::LoadIndexedTemporary,        To<&T::TranslateAddressedLoad>},
    {Il::StoreIndexedTemporary,       To<&T::TranslateAddressedStore>},

    {Il::EndProgram,            To<&T::TranslateNothing>},
    {Il::ProfileStoreTime,      To<&T::TranslateProfiling>},
    {Il::ProfileAccumulateTime, To<&T::TranslateProfiling>},
    {Il::ProfileTimeEnd,        To<&T::TranslateProfiling>},
};

// Unordered access views
constexpr SVec4Dispatch::Row SVec4Dispatch::kSinceFamB[] = {
    {Il::LoadRaw,             To<&T::TranslateRawStructuredLoad>},
    {Il::LoadStructured,      To<&T::TranslateRawStructuredLoad>},
    {Il::StoreRaw,            To<&T::TranslateRawStore>},
    {Il::StoreStructured,     To<&T::TranslateRawStore>},
    {Il::LoadUavTyped,        To<&T::TranslateTypedUavLoad>},
    {Il::LoadUavMultisample,  To<&T::TranslateTypedUavLoad>},
    {Il::StoreUavTyped,       To<&T::TranslateTypedUavStore>},
    {Il::StoreUavMultisample, To<&T::TranslateTypedUavStore>},
    {Il::LoadTexelUav,        To<&T::TranslateSample>},
    {Il::Synchronise,         To<&T::TranslateSync>},

    {Il::AtomicAnd,          To<&T::TranslateAtomic>},
    {Il::AtomicOr,           To<&T::TranslateAtomic>},
    {Il::AtomicExclusiveOr,  To<&T::TranslateAtomic>},
    {Il::AtomicCompareStore, To<&T::TranslateAtomic>},
    {Il::AtomicAdd,          To<&T::TranslateAtomic>},
    {Il::AtomicMaximumInt,   To<&T::TranslateAtomic>},
    {Il::AtomicMinimumInt,   To<&T::TranslateAtomic>},
    {Il::AtomicMaximumUInt,  To<&T::TranslateAtomic>},
    {Il::AtomicMinimumUInt,  To<&T::TranslateAtomic>},
    {Il::CounterIncrement,   To<&T::TranslateAtomicCounter>},
    {Il::CounterDecrement,   To<&T::TranslateAtomicCounter>},

    {Il::AtomicReturnAdd,             To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnDecrement,       To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnAnd,             To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnOr,              To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnExclusiveOr,     To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnExchange,        To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnCompareExchange, To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnMaximumInt,      To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnMinimumInt,      To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnMaximumUInt,     To<&T::TranslateImmediateAtomic>},
    {Il::AtomicReturnMinimumUInt,     To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleAnd,             To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleOr,              To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleExclusiveOr,     To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleCompareExchange, To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleAdd,             To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleMaximumInt,      To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleMinimumInt,      To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleMaximumUInt,     To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleMinimumUInt,     To<&T::TranslateImmediateAtomic>},
    {Il::AtomicMultisampleExchange,        To<&T::TranslateImmediateAtomic>},
};

constexpr SVec4Dispatch::Row SVec4Dispatch::kSinceFamC[] = {
    {Il::DivideDouble,     To<&T::TranslateDoubleMacro>, {Ir::Vec4MacroDivideF64}},
    {Il::ReciprocalDouble, To<&T::TranslateDoubleMacro>, {Ir::Vec4MacroDivideF64}},
    {Il::SquareRootDouble, To<&T::TranslateDoubleMacro>, {Ir::Vec4MacroSqrtF64}},
    {Il::AddInt64,         To<&T::TranslateWideInteger>, {Ir::Vec4AddS64}},
    {Il::AddUInt64,        To<&T::TranslateWideInteger>, {Ir::Vec4AddU64}},
    {Il::UIntToInt64,      To<&T::TranslateWideInteger>, {Ir::Vec4U32ToS64}},
    {Il::UIntToUInt64,     To<&T::TranslateWideInteger>, {Ir::Vec4U32ToU64}},
    {Il::SamplePosition,   To<&T::TranslateSamplePositionFamC>},
};
// clang-format on

const SVec4Dispatch::Row* SVec4Dispatch::Find(Generation generation, ILOpcode opcode)
{
    using Table = std::array<const Row*, kILOpcodeCount>;
    constexpr auto with = [](Table table, std::span<const Row> rows) {
        for (const Row& row : rows)
            table[static_cast<uint32_t>(row.opcode)] = &row;
        return table;
    };
    static constexpr Table famA = with({}, kEveryGeneration);
    static constexpr Table famB = with(famA, kSinceFamB);
    static constexpr Table famC = with(famB, kSinceFamC);

    const Table& table = generation >= Generation::FamC ? famC : generation == Generation::FamB ? famB : famA;
    const auto index = static_cast<uint32_t>(opcode);
    return index < kILOpcodeCount ? table[index] : nullptr;
}

ErrorCode CVec4Translator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    const auto* row = SVec4Dispatch::Find(setup.generation, il.GetHeader().opcode);
    if (!row)
        return ErrorCode::Failure;

    CIRBuilder ir(block, setup.simdMode);
    if (row->opens != Vec4Construct::None)
        OpenConstruct(ir, row->opens);
    if (row->closes != Vec4Construct::None)
        CloseConstruct(ir, row->closes);
    if (row->branches)
        stage.counters.NoteIfDepth(ifDepth_ + 1);
    if (ir)
        row->handler(*this, il, ir, row->operation);
    return ir.Status();
}

void CVec4Translator::TranslateProfiling(IL il, IR ir) { OXA::TranslateProfiling(setup, stage, il, ir); }

void CVec4Translator::OpenConstruct(CIRBuilder& ir, Vec4Construct construct)
{
    ir.Check(constructs_.Push(construct));
    if (construct == Vec4Construct::If)
        stage.counters.NoteIfDepth(++ifDepth_);
    else if (construct >= Vec4Construct::Loop)
        stage.counters.NoteLoopDepth(++loopDepth_);
}

void CVec4Translator::CloseConstruct(CIRBuilder& ir, Vec4Construct construct)
{
    if (constructs_.Top() != construct) {
        ir.Refuse();
        return;
    }
    constructs_.Pop();
    --(construct == Vec4Construct::If ? ifDepth_ : loopDepth_);
}

} // namespace OXA
