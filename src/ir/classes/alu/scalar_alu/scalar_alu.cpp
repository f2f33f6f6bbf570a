#include "ir/classes/alu/scalar_alu/scalar_alu.h"

#include "ir/classes/alu/scalar_alu/emitters.h"
#include "ir/classes/alu/wide_alu/scalar_wide_alu.h"
#include "ir/operand_layout.h"

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIRSpans kOneValue{kValue};
constexpr SIRSpans kTwoValues = SIRSpans::Same(2, kValue);
constexpr SIRSpans kThreeValues = SIRSpans::Same(3, kValue);
constexpr SIRSpans kFourValues = SIRSpans::Same(4, kValue);

constexpr SIROperandLayout kLayouts[] = {
    {ScalarLoadImmediate, ScalarLoadImmediate, kOneValue, {kNoRegister}},
    {ScalarLoadRawImmediate, ScalarLoadRawImmediate, kOneValue, {kNoRegister}, PredicateSource::Never},
    // May grow into a multiply-add.
    {ScalarAdd, ScalarAdd, kOneValue, kTwoValues, PredicateSource::WhenPredicated, {}, {}, 1},
    // High half, low half, scratch.
    {ScalarMultiplyWideS32, ScalarMultiplyWideU32, SIRSpans::Same(3, kValue), kTwoValues},
    {ScalarMultiplyAddS32, ScalarMultiplyAddS32, kTwoValues, kThreeValues},
    {ScalarMultiplyAddU32, ScalarMultiplyAddU32, kTwoValues, kThreeValues},
    {ScalarSelect, ScalarSelect, kOneValue, kTwoValues, PredicateSource::Always},
    {ScalarAddCarryToFlag, ScalarAddCarryToFlag, kOneValue, kTwoValues, PredicateSource::Never, {}, {1}},
    {ScalarAddCarryFromFlag, ScalarAddCarryFromFlag, kOneValue, kTwoValues, PredicateSource::Always},
    {ScalarSubtractBorrowToFlag,
     ScalarSubtractBorrowToFlag,
     kOneValue,
     kTwoValues,
     PredicateSource::Never,
     {},
     {1}},
    {ScalarSubtractBorrowFromFlag, ScalarSubtractBorrowFromFlag, kOneValue, kTwoValues,
     PredicateSource::Always},
    {ScalarMaximum, ScalarMinimumU8, kOneValue, kTwoValues, PredicateSource::Never},
    {ScalarIndexedRead, ScalarIndexedRead, kOneValue, kTwoValues, PredicateSource::Never},
    {ScalarIndirectRead, ScalarIndirectRead, kOneValue, {Values(2), kValue}, PredicateSource::Never},
    {ScalarShiftLeftAlternate, ScalarShiftRightSignedAlternate, kOneValue, kTwoValues,
     PredicateSource::Never},
    {ScalarBitInsert, ScalarBitInsert, kOneValue, kFourValues},
    {ScalarBitMask, ScalarBitMask, kOneValue, kTwoValues, PredicateSource::Never},
    {ScalarAddCarry, ScalarSubtractBorrow, kTwoValues, kTwoValues, PredicateSource::Never},
    {ScalarPrefixSum, ScalarPrefixSum, kOneValue, kOneValue, PredicateSource::Never},
    // The last source, or the one before an immediate, is a header with a mask.
    {ScalarPrefixSumMasked, ScalarPrefixSumMasked, kTwoValues, {kValue, kValue, 1}, PredicateSource::Never},
    {ScalarOffsetUpdate, ScalarOffsetUpdate, kOneValue, kThreeValues, PredicateSource::Never},
    {ScalarOffsetUpdateIfFlagged,
     ScalarOffsetUpdateIfFlagged,
     kOneValue,
     kFourValues,
     PredicateSource::Never,
     {},
     {1}},
    {ScalarPrefixSumImmediate, ScalarPrefixSumImmediate, kOneValue, {kNoRegister}, PredicateSource::Never},
    {ScalarPrefixSumImmediateMasked,
     ScalarPrefixSumImmediateMasked,
     kTwoValues,
     {kValue, 1, kNoRegister},
     PredicateSource::Never},
    {ScalarOffsetUpdateIfCounted,
     ScalarOffsetUpdateIfCounted,
     kOneValue,
     kFourValues,
     PredicateSource::Never,
     {},
     {1}},
};
static_assert(IsOrdered(kLayouts));

// Destinations behind the results are for the native sequence.
constexpr uint32_t ResultCountOf(IROpcode opcode)
{
    switch (opcode) {
    case ScalarMultiplyWideS32:
    case ScalarMultiplyWideU32:
    case ScalarAddCarry:
    case ScalarSubtractBorrow:
        return 2;
    default:
        return 1;
    }
}

// Some write single elements or whole registers, whatever channels are enabled.
constexpr bool WritesAllChannels(IROpcode opcode)
{
    switch (opcode) {
    case ScalarConstantVector:
    case ScalarPrefixSum:
    case ScalarPrefixSumMasked:
    case ScalarPrefixSumImmediate:
    case ScalarPrefixSumImmediateMasked:
        return true;
    default:
        return false;
    }
}

} // namespace

ErrorCode CIRScalarAlu::Initialize(const SIRArguments& arguments)
{
    if (!FindScalarEmission(opcode, home.generation))
        return ErrorCode::Failure;
    if (opcode == ScalarConstantVector)
        return InitOperands({.sources = static_cast<uint16_t>(arguments.sources), .destinations = 1});
    return LayOutAlu(kLayouts, arguments);
}

bool CIRScalarAlu::IsScratchDestination(uint32_t destination) const
{
    return destination < DestinationCount() && destination >= ResultCountOf(opcode);
}

uint32_t CIRScalarAlu::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    return WritesAllChannels(opcode) ? Footprint::kWhole
                                     : CIRInstruction::GetDestinationFootprint(destination, part);
}

// The math unit reads packed values in vec4 form, which knows no single elements.
bool CIRScalarAlu::IsOrdinaryComputation() const
{
    return CIRInstruction::IsOrdinaryComputation() && !(IsMathFunction() && HasTypedOperand());
}

RefPtr<CIRInstruction> CreateScalarAlu(const SIRHome& home, IROpcode opcode, uint32_t width,
                                       const SIRArguments& arguments)
{
    return TraitsOf(opcode).Has(IRTrait::WideData)
               ? CreateScalarWideAlu(home, opcode, width, arguments)
               : NewInstruction<CIRScalarAlu>(home, opcode, width, arguments);
}

} // namespace OXA
