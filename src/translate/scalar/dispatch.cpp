// Which handler translates an operation of the input language on the scalar path, and with which values.
#include "ir/program/scalar_contexts.h"
#include "translate/common/operations.h"
#include "translate/scalar/handlers.h"
#include "translate/scalar/sampler_request.h"
#include "translate/scalar/translator.h"

#include <array>
#include <span>

namespace OXA {
namespace {

using Il = ILOpcode;
using Ir = IROpcode;
using enum IRDataType;
// Component masks for the fifth column of a row. The dot product and normalize rows carry neither
// an opcode nor a type, so this mask is what sets Dot2 apart from Dot3 and Dot4 under their one
// handler. Dot4 and DotHomogeneous have the same mask, and only the operation itself still tells
// them apart.
constexpr uint8_t kXY = SShaderWriteMask::XY;
// Columns are filled by position, so a row that needs the sixth but no mask, such as DerivativeY,
// writes 0 in this one.
constexpr uint8_t kXYZ = SShaderWriteMask::XYZ;

// clang-format off
constexpr ScalarRow kEveryGeneration[] = {
    {Il::TypedMoveInt,            TranslateTypedMove, Ir::TypedMove, S32},
    {Il::TypedMoveUInt,           TranslateTypedMove, Ir::TypedMove, U32},
    {Il::TypedMoveFloat,          TranslateTypedMove, Ir::TypedMove, F32},
    {Il::MoveFloatTowardZero,     TranslateRoundedMove, Ir::RoundingModeTowardZero},
    {Il::MoveFloatRoundMode0,     TranslateRoundedMove, Ir::RoundingModeDefault},
    {Il::MoveFloatRoundMode1,     TranslateRoundedMove, Ir::RoundingModeUp},
    {Il::MoveFloatRoundMode2,     TranslateRoundedMove, Ir::RoundingModeDown},
    {Il::FloatToInt8,             TranslateOperation, Ir::ScalarF32ToS8},
    {Il::IntToFloatRoundMode2,    TranslateRoundedConversion, Ir::ScalarS32ToF32RoundDown},
    {Il::IntToFloatRoundMode1,    TranslateRoundedConversion, Ir::ScalarS32ToF32RoundUp},
    {Il::IntToFloatTowardZero,    TranslateRoundedConversion, Ir::ScalarS32ToF32RoundToZero},
    {Il::IntToUInt,               TranslateOperation, Ir::ScalarS32ToU32},
    {Il::UIntToFloatRoundMode2,   TranslateRoundedConversion, Ir::ScalarU32ToF32RoundDown},
    {Il::UIntToFloatRoundMode1,   TranslateRoundedConversion, Ir::ScalarU32ToF32RoundUp},
    {Il::UIntToFloatTowardZero,   TranslateRoundedConversion, Ir::ScalarU32ToF32RoundToZero},
    {Il::UIntToInt,               TranslateOperation, Ir::ScalarU32ToS32},
    {Il::AddUInt,                 TranslateOperation, Ir::ScalarAddU32},
    {Il::SubtractUInt,            TranslateOperation, Ir::ScalarSubtractU32},
    {Il::RgbToYuv,                TranslateColorSpaceConversion},
    {Il::YuvToRgb,                TranslateColorSpaceConversion},

    {Il::CompareFloat,            TranslateCompare, Ir::Vec4Compare},
    {Il::CompareInt,              TranslateCompare, Ir::Vec4CompareS32},
    {Il::CompareUInt,             TranslateCompare, Ir::Vec4CompareU32},

    {Il::Dot2,                    TranslateDotProduct, Ir::None, None, kXY},
    {Il::Dot3,                    TranslateDotProduct, Ir::None, None, kXYZ},
    {Il::Dot4,                    TranslateDotProduct, Ir::None, None, kAllComponents},
    {Il::DotHomogeneous,          TranslateDotProduct, Ir::None, None, kAllComponents},
    {Il::Normalize2,              TranslateNormalize, Ir::None, None, kXY},
    {Il::Normalize3,              TranslateNormalize, Ir::None, None, kXYZ},
    {Il::Normalize4,              TranslateNormalize, Ir::None, None, kAllComponents},
    {Il::Lerp,                    TranslateLerp, Ir::Vec4Interpolate},

    {Il::ArcCosine,               TranslateArcSine},
    {Il::ArcSine,                 TranslateArcSine},
    {Il::ArcTangent,              TranslateArcTangent},

    {Il::DerivativeX,             TranslateDerivative, Ir::ScalarDerivativeXCoarse},
    {Il::DerivativeXCoarse,       TranslateDerivative, Ir::ScalarDerivativeXCoarse},
    {Il::DerivativeXFine,         TranslateDerivative, Ir::ScalarDerivativeXFine},
    {Il::DerivativeY,             TranslateDerivative, Ir::ScalarDerivativeYCoarse, None, 0, LastSource::Negated},
    {Il::DerivativeYCoarse,       TranslateDerivative, Ir::ScalarDerivativeYCoarse, None, 0, LastSource::Negated},
    {Il::DerivativeYFine,         TranslateDerivative, Ir::ScalarDerivativeYFine, None, 0, LastSource::Negated},

    {Il::Kind5FunctionCall,       TranslateSharedCall},
    {Il::Kind5FunctionLabel,      TranslateSharedFunctionEntry},
    {Il::Kind5FunctionReturn,     TranslateSharedFunctionReturn},
    {Il::OrderedAccessBegin,      TranslateNothing}, // the accesses behind it are marked
    {Il::LoadIndexedTemporary,    TranslateAddressedLoad},
    {Il::StoreIndexedTemporary,   TranslateAddressedStore},

    {Il::AtomicFloatFirst,                  TranslateAtomic, Ir::SurfaceAtomicFloatFirstRaw},
    {Il::AtomicFloatSecond,                 TranslateAtomic, Ir::SurfaceAtomicFloatSecondRaw},
    {Il::AtomicFloatCompareStore,           TranslateAtomic, Ir::SurfaceAtomicCompareExchangeSecondRaw},

    {Il::AddInt64,                TranslateWideSum},
    {Il::SubtractUInt64,          TranslateWideSum},
    {Il::CompareInt64,            TranslateWideCompare, Ir::Vec4CompareS32},
    {Il::CompareUInt64,           TranslateWideCompare, Ir::Vec4CompareU32},

    {Il::DoubleToInt16,           TranslateWide, Ir::ScalarF64ToS16},
    {Il::DoubleToUInt16,          TranslateWide, Ir::ScalarF64ToU16},
    {Il::UInt16ToDouble,          TranslateWide, Ir::ScalarU16ToF64},
    {Il::Int16ToDouble,           TranslateWide, Ir::ScalarS16ToF64},
    {Il::DoubleToInt8,            TranslateWide, Ir::ScalarF64ToS8},
    {Il::DoubleToUInt8,           TranslateWide, Ir::ScalarF64ToU8},
    {Il::Int8ToDouble,            TranslateWide, Ir::ScalarS8ToF64},
    {Il::UInt8ToDouble,           TranslateWide, Ir::ScalarU8ToF64},

    {Il::LaneWindow,              TranslateLaneWindow, Ir::ScalarRegisterWindowMove},
    {Il::LaneCount,               TranslateLaneCount},
    {Il::LaneIndex,               TranslateLaneIndex},
    {Il::LaneBallot,              TranslateLaneBallot},
    {Il::LaneRead,                TranslateLaneRead, Ir::ScalarIndexedRead},
    {Il::LaneReadRelative,        TranslateLaneReadRelative, Ir::ScalarIndirectRead},
    {Il::ActiveLaneMask,          TranslateActiveLaneMask},
    {Il::LaneRead16,              TranslateLaneRead, Ir::ScalarIndexedRead},
    {Il::LaneReadRelative16,      TranslateLaneReadRelative, Ir::ScalarIndirectRead},
    {Il::LaneRead8,               TranslateLaneRead, Ir::ScalarIndexedRead},
    {Il::LaneReadRelative8,       TranslateLaneReadRelative, Ir::ScalarIndirectRead},
    {Il::Sample,                  TranslateSample, Ir::Sample},
    {Il::SampleClamp,             TranslateSample, Ir::Sample},
    {Il::SampleBias,              TranslateSample, Ir::SampleBias},
    {Il::SampleBiasClamp,         TranslateSample, Ir::SampleBias},
    {Il::SampleGradientClamp,     TranslateSample, Ir::SampleGradient},
    {Il::SampleProjected,         TranslateSample, Ir::Sample},
    {Il::SampleCompare,           TranslateSample, Ir::SampleCompare},
    {Il::SampleCompareClamp,      TranslateSample, Ir::SampleCompare},
    {Il::SampleCompareBias,       TranslateSample, Ir::SampleCompareBias},
    {Il::SampleCompareProjected,  TranslateSample, Ir::SampleCompare},
    {Il::SampleBiasProjected,     TranslateSample, Ir::SampleBias},
    {Il::SampleCompareBiasProjected, TranslateSample, Ir::SampleCompareBias},
    {Il::LevelOfDetail,           TranslateSample, Ir::SampleQueryLod},
    {Il::LoadTexelUav,            TranslateTexelLoadUav, Ir::SampleLoadUav},

    {Il::ReadFixedRegister,       TranslateRegisterRead, Ir::ScalarReadFixedRegister},
    {Il::ReadFlagRegister,        TranslateRegisterRead, Ir::ScalarReadFlagRegister},
    {Il::ReadControlRegister,     TranslateRegisterRead, Ir::ScalarReadControlRegister},
    {Il::ReadThreadField,         TranslateThreadField, Ir::ScalarReadLowNineBits},
    {Il::ReadStateBits13To14,     TranslateStateField, Ir::ScalarReadStateField},
    {Il::ReadStateBit12,          TranslateStateField, Ir::ScalarReadStateField},
    {Il::ReadStateBits8To11,      TranslateStateField, Ir::ScalarReadStateField},
    {Il::ReadStateBits0To2,       TranslateStateField, Ir::ScalarReadStateField},
};

// Laid over kEveryGeneration, so an operation named in both gets another row from FamC on. There
// are four: AddInt64 and SubtractUInt64 leave TranslateWideSum, CompareInt64 and CompareUInt64
// leave TranslateWideCompare, and TranslateWide takes them with a 64-bit opcode each. Their
// earlier rows must stay for the older generations. The other operations here have no row in
// kEveryGeneration, so before FamC they are found only if the common operations hold them.
constexpr ScalarRow kSinceFamC[] = {
    {Il::Jump,                    TranslateJump},
    {Il::JumpConditional,         TranslateJump},
    {Il::JumpTarget,              TranslateJumpTarget},
    {Il::AddHalfPair,             TranslateHalfPairs, Ir::ScalarAddF16Pair},
    {Il::MultiplyHalfPair,        TranslateHalfPairs, Ir::ScalarMultiplyF16Pair},
    {Il::MultiplyAddHalfPair,     TranslateHalfPairs, Ir::ScalarMultiplyAddF16Pair},
    {Il::CompareHalfPair,         TranslateHalfPairs, Ir::ScalarCompareF16Pair},

    {Il::DivideFloatMacro,         TranslateFloatMacro},
    {Il::SquareRootFloatMacro,     TranslateFloatMacro},
    {Il::SquareRootDouble,         TranslateWideSquareRoot},
    {Il::CompareInt64,             TranslateWide, Ir::ScalarCompareS64},
    {Il::CompareUInt64,            TranslateWide, Ir::ScalarCompareU64},
    {Il::AddInt64,                 TranslateWide, Ir::ScalarAddS64},
    {Il::SubtractUInt64,           TranslateWide, Ir::ScalarSubtractU64},
    {Il::MoveInt64,                TranslateWide, Ir::ScalarMoveS64},
    {Il::MaximumInt64,             TranslateWide, Ir::ScalarMaximumS64},
    {Il::MinimumInt64,             TranslateWide, Ir::ScalarMinimumS64},
    {Il::AddUInt64,                TranslateWide, Ir::ScalarAddU64},
    {Il::MaximumUInt64,            TranslateWide, Ir::ScalarMaximumU64},
    {Il::MinimumUInt64,            TranslateWide, Ir::ScalarMinimumU64},
    {Il::And64,                    TranslateWide, Ir::ScalarAnd64},
    {Il::Not64,                    TranslateWide, Ir::ScalarNot64},
    {Il::Or64,                     TranslateWide, Ir::ScalarOr64},
    {Il::ShiftRightArithmetic64,   TranslateWide, Ir::ScalarShiftRightSigned64},
    {Il::ShiftLeft64,              TranslateWide, Ir::ScalarShiftLeft64},
    {Il::ShiftRightLogical64,      TranslateWide, Ir::ScalarShiftRight64},
    {Il::ExclusiveOr64,            TranslateWide, Ir::ScalarXor64},
    {Il::SelectInt64,              TranslateWideConditionalMove, Ir::ScalarConditionalMoveS64},
    {Il::IntToInt64,               TranslateWide, Ir::ScalarS32ToS64},
    {Il::UIntToInt64,              TranslateWide, Ir::ScalarU32ToS64},
    {Il::IntToUInt64,              TranslateWide, Ir::ScalarS32ToU64},
    {Il::UIntToUInt64,             TranslateWide, Ir::ScalarU32ToU64},
    {Il::Int16ToInt64,             TranslateWide, Ir::ScalarS16ToS64},
    {Il::UInt16ToInt64,            TranslateWide, Ir::ScalarU16ToS64},
    {Il::Int8ToInt64,              TranslateWide, Ir::ScalarS8ToS64},
    {Il::UInt8ToInt64,             TranslateWide, Ir::ScalarU8ToS64},
    {Il::Int16ToUInt64,            TranslateWide, Ir::ScalarS16ToU64},
    {Il::UInt16ToUInt64,           TranslateWide, Ir::ScalarU16ToU64},
    {Il::Int8ToUInt64,             TranslateWide, Ir::ScalarS8ToU64},
    {Il::UInt8ToUInt64,            TranslateWide, Ir::ScalarU8ToU64},
    {Il::Int64ToInt16,             TranslateWide, Ir::ScalarS64ToS16},
    {Il::Int64ToUInt16,            TranslateWide, Ir::ScalarS64ToU16},
    {Il::Int64ToInt8,              TranslateWide, Ir::ScalarS64ToS8},
    {Il::Int64ToUInt8,             TranslateWide, Ir::ScalarS64ToU8},
    {Il::UInt64ToInt16,            TranslateWide, Ir::ScalarU64ToS16},
    {Il::UInt64ToUInt16,           TranslateWide, Ir::ScalarU64ToU16},
    {Il::UInt64ToInt8,             TranslateWide, Ir::ScalarU64ToS8},
    {Il::UInt64ToUInt8,            TranslateWide, Ir::ScalarU64ToU8},
    {Il::Int64ToInt,               TranslateWide, Ir::ScalarS64ToS32},
    {Il::Int64ToUInt,              TranslateWide, Ir::ScalarS64ToU32},
    {Il::UInt64ToInt,              TranslateWide, Ir::ScalarU64ToS32},
    {Il::UInt64ToUInt,             TranslateWide, Ir::ScalarU64ToU32},
    {Il::UInt64ToInt64,            TranslateWide, Ir::ScalarU64ToS64},
    {Il::Int64ToUInt64,            TranslateWide, Ir::ScalarS64ToU64},
    {Il::FloatToInt64,             TranslateWide, Ir::ScalarF32ToS64},
    {Il::FloatToUInt64,            TranslateWide, Ir::ScalarF32ToU64},
    {Il::Int64ToFloat,             TranslateWide, Ir::ScalarS64ToF32},
    {Il::UInt64ToFloat,            TranslateWide, Ir::ScalarU64ToF32},
    {Il::DoubleToInt64,            TranslateWide, Ir::ScalarF64ToS64},
    {Il::DoubleToUInt64,           TranslateWide, Ir::ScalarF64ToU64},
    {Il::Int64ToDouble,            TranslateWide, Ir::ScalarS64ToF64},
    {Il::UInt64ToDouble,           TranslateWide, Ir::ScalarU64ToF64},
};

// Neither operation stands in kEveryGeneration or kSinceFamC. Before FamD a lookup therefore gives
// the row of the common operations, if there is one, and otherwise null. What FamD shares with
// FamC isn't repeated, because famD begins as a copy of famC: Jump is listed once and found for
// both.
constexpr ScalarRow kSinceFamD[] = {
    {Il::CheckFullyMapped,        TranslateMappingCheck},
    {Il::LoadMultisampleExtended, TranslateSampleLoad},
};
// clang-format on

} // namespace

// Gives the row of an operation on one generation, or null where there is none. Three tables with
// a slot for each opcode are filled at compile time, so a call costs a choice among them and one
// index, with no search through rows. The slots point to the constexpr rows themselves, which live
// as long as the program: a caller may keep the pointer but doesn't own it. A new operation needs
// a row only in the list of the oldest generation that has it.
const ScalarRow* FindScalarRow(Generation generation, ILOpcode opcode)
{
    using Table = std::array<const ScalarRow*, kILOpcodeCount>;
    // Takes the table by value, so the one passed in stays as it was: famA still serves the older
    // generations after famC has been made from it. Slots that the rows don't name keep what they
    // had, which is how a later table inherits from an earlier one.
    constexpr auto with = [](Table table, std::span<const ScalarRow> rows) {
        // Bound by reference because the address is kept: that of a copy would be invalid behind
        // the loop. Of two rows for one operation in the same list, the last wins without a
        // message. An operation at or past kILOpcodeCount would index outside the array, which
        // stops the compiler, since these calls are evaluated as constants.
        for (const ScalarRow& row : rows)
            table[static_cast<uint32_t>(row.operation)] = &row;
        return table;
    };
    // The empty braces set the slots to null, the mark of an operation without a row. The inner
    // call enters the common operations, the outer one lays the rows of this path over them. In
    // the opposite order a common row would replace the special one wherever both name an
    // operation.
    static constexpr Table famA = with(with({}, kCommonOperations<ScalarOperation>), kEveryGeneration);
    // For AddInt64, famA points to the row in kEveryGeneration and famC to the one in kSinceFamC.
    // FloatToInt8 has no row in the newer list, so both tables point to the same one.
    static constexpr Table famC = with(famA, kSinceFamC);
    // Must build on famC: from famA, FamD would lose the jumps and half pairs of kSinceFamC and go
    // back to TranslateWideSum for AddInt64.
    static constexpr Table famD = with(famC, kSinceFamD);

    // FamD is a lower bound, so generations ordered behind it use its table, too. FamC is matched
    // exactly, and whatever is left, FamB included, gets famA. The order of the enumerators
    // matters: one put between FamC and FamD would fall through to famA unless it gets a case of
    // its own.
    const Table& table = generation >= Generation::FamD ? famD : generation == Generation::FamC ? famC : famA;
    const auto index = static_cast<uint32_t>(opcode);
    // An opcode value at or past the count gives null instead of a read behind the array; as the
    // index is unsigned, one comparison covers both ends. Null thus means either no such opcode or
    // no row for it on this generation, and a caller has to check for it before reading the row.
    return index < kILOpcodeCount ? table[index] : nullptr;
}

} // namespace OXA
