/*
 * Decides which operands a one-value-a-channel operation has and which rules bind them. Creation
 * sends opcodes with wide data to another factory; the others go through Initialize, which turns
 * down what the generation or width cannot do and then lays out operands, from the layout rows
 * here or without them. The remaining methods answer questions by opcode: which destinations are
 * scratch, which may share a register with a source, which source holds an old value. Several of
 * them go by opcode ranges, so the order of the opcodes matters.
 */
#include "ir/classes/alu/scalar_alu/scalar_alu.h"

#include "device/products.h"
#include "ir/classes/alu/scalar_alu/emitters.h"
#include "ir/classes/alu/wide_alu/scalar_wide_alu.h"
#include "ir/operand_layout.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIRSpans kOneValue{kValue};
constexpr SIRSpans kTwoValues = SIRSpans::Same(2, kValue);
constexpr SIRSpans kThreeValues = SIRSpans::Same(3, kValue);
constexpr SIRSpans kFourValues = SIRSpans::Same(4, kValue);

// A row gives the opcodes it covers, the destinations, the sources and when a predicate is
// allowed. Initialize hands these rows on only for opcodes whose traits state zero sources.
constexpr SIROperandLayout kLayouts[] = {
    {ScalarLoadImmediate, kOneValue, {kNoRegister}},
    {ScalarLoadRawImmediate, kOneValue, {kNoRegister}, PredicateSource::Never},
    // High half, low half, scratch.
    {{ScalarMultiplyWideS32, ScalarMultiplyWideU32}, kThreeValues, kTwoValues},
    {ScalarMultiplyAddS32, kTwoValues, kThreeValues},
    {ScalarMultiplyAddU32, kTwoValues, kThreeValues},
    {ScalarSelect, kOneValue, kTwoValues, PredicateSource::Always},
    {ScalarRegisterWindowMove, kOneValue, {kValue, kValue, kNoRegister}, PredicateSource::Never},
    {ScalarAddCarryToFlag, kOneValue, kTwoValues, PredicateSource::Never, {}, {1}},
    {ScalarAddCarryFromFlag, kOneValue, kTwoValues, PredicateSource::Always},
    {ScalarSubtractBorrowToFlag, kOneValue, kTwoValues, PredicateSource::Never, {}, {1}},
    {ScalarSubtractBorrowFromFlag, kOneValue, kTwoValues, PredicateSource::Always},
    {{ScalarMaximum, ScalarMinimumU32}, kOneValue, kTwoValues, PredicateSource::Never},
    {ScalarIndexedRead, kOneValue, kTwoValues, PredicateSource::Never},
    {ScalarIndirectRead, kOneValue, {Values(2), kValue}, PredicateSource::Never},
    {{ScalarAddF16Pair, ScalarMultiplyF16Pair}, kOneValue, kTwoValues, PredicateSource::Never},
    {ScalarMultiplyAddF16Pair, kOneValue, kThreeValues, PredicateSource::Never},
    {{ScalarShiftLeftAlternate, ScalarShiftRightSignedAlternate},
     kOneValue,
     kTwoValues,
     PredicateSource::Never},
    {ScalarBitInsert, kOneValue, kFourValues},
    // The sum, what it carries, scratch.
    {{ScalarAddCarry, ScalarSubtractBorrow}, kThreeValues, kTwoValues, PredicateSource::Never},
    {ScalarInsertElement, {1}, {1, kNoRegister, 1}, PredicateSource::Never},
    {ScalarScratchHeader, {1}, {1}, PredicateSource::Never},
    {ScalarPrefixSum, kOneValue, kOneValue, PredicateSource::Never},
    // The last source is a header with a mask.
    {ScalarPrefixSumMasked, kTwoValues, {kValue, kValue, 1}, PredicateSource::Never},
    {ScalarOffsetUpdate, kOneValue, kThreeValues, PredicateSource::Never},
    {{ScalarReadFixedRegister, ScalarReadControlRegister}, kOneValue, {kNoRegister}, PredicateSource::Never},
    {ScalarReadLowNineBits, kOneValue, {1}, PredicateSource::Never},
    {ScalarReadStateField, kOneValue, {kNoRegister}, PredicateSource::Never},
    {ScalarTiledOffset, {1, 1, 1}, {1, 1}, PredicateSource::Never, {}, {1}},
    {ScalarPlane, kOneValue, {1, Values(2)}, PredicateSource::Never},
    {ScalarMacroMultiplyAdd, kOneValue, kThreeValues, PredicateSource::Never},
    {ScalarMacroDivide, kOneValue, kTwoValues, PredicateSource::Never, {}, {1}},
    {ScalarMacroRsqrt, kOneValue, kOneValue, PredicateSource::Never, {}, {1}},
};
// A row put out of order stops the build here.
static_assert(IsOrdered(kLayouts));

// Destinations behind the results are for the native sequence.
constexpr uint32_t ResultCountOf(IROpcode opcode)
{
    // Counts from the front: ScalarAddCarry has three destinations, of which 0 and 1 are results
    // and 2 is scratch. An operation that gets a second result has to be listed, or that result
    // passes for scratch.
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
    // The default leaves an operation to the general rule for footprints, so a new one that writes
    // past its enabled channels needs a case here.
    switch (opcode) {
    case ScalarRegisterWindowMove:
    case ScalarAddF16Pair:
    case ScalarMultiplyF16Pair:
    case ScalarMultiplyAddF16Pair:
    case ScalarInsertElement:
    case ScalarConstantVector:
    case ScalarScratchHeader:
    case ScalarPrefixSum:
    case ScalarPrefixSumMasked:
    case ScalarTiledOffset:
        return true;
    default:
        return false;
    }
}

} // namespace

ErrorCode CIRScalarAlu::Initialize(const SIRArguments& arguments)
{
    // Comes before any operand is laid out, so a refused instruction has none.
    if (!FindScalarEmission(opcode, home.generation))
        return Refused();
    // The exact parts of values have room for eight channels.
    const bool isMacroStep = opcode >= ScalarMacroMultiplyAdd && opcode <= ScalarMacroRsqrt;
    // The step is recognized by its place between two opcodes, so an opcode inserted among them
    // falls under the same limit. Width 16 is refused, 8 passes.
    if (isMacroStep && width > 8)
        return Refused();
    // The caller decides how many sources there are, which no fixed row could state.
    if (opcode == ScalarConstantVector)
        return InitOperands({.sources = static_cast<uint16_t>(arguments.sources), .destinations = 1});
    // Of most the table of opcodes tells all, so that nobody has to look for a row here.
    const bool hasLayout = TraitsOf(opcode).sources == 0;
    // Zero sources in the traits is the mark that sends an opcode to kLayouts; the others get an
    // empty span.
    return LayOutAlu(hasLayout ? std::span<const SIROperandLayout>(kLayouts)
                               : std::span<const SIROperandLayout>(),
                     arguments);
}

bool CIRScalarAlu::IsScratchDestination(uint32_t destination) const
{
    // Both bounds matter. With three destinations and two results only index 2 is scratch; index 3
    // is already an extra destination, such as a flag, and holds something that is read later.
    return destination < DestinationCount() && destination >= ResultCountOf(opcode);
}

bool CIRScalarAlu::IsEquivalentTo(const CIRInstruction& other) const
{
    const auto& same = As<CIRScalarAlu>(other);
    // Two additions with equal operands still differ if one of them leaves its sum in the
    // accumulator or takes a source from there, so neither can stand in for the other.
    return CIRAlu::IsEquivalentTo(other) && details == same.details &&
           writesAccumulator_ == same.writesAccumulator_ && accumulatorSources_ == same.accumulatorSources_;
}

bool CIRScalarAlu::RequiresDistinctDestination() const
{
    if (CIRInstruction::RequiresDistinctDestination())
        return true;
    // The upper half of a dense result lies where the source still has values of the lower one.
    if (DestinationCount() != 0 && Destination(0).halfStride &&
        std::ranges::any_of(Sources(),
                            [](const SIRSource& source) { return source.packing == Packing::Dword; }))
        return true;
    // What is left depends on the opcode. An answer of true keeps the result out of the registers
    // of the sources.
    switch (opcode) {
    case ScalarMove:
    case ScalarNot:
        // Concerns a value that grows from one register to two, and only up to FamB. A single
        // selected element is exempt.
        return home.generation <= Generation::FamB && Destination(0).span == 2 && Source(0).span == 1 &&
               !Source(0).elementSelected;
    case ScalarFraction:
    case ScalarRoundDown:
    case ScalarRoundToZero:
        return width != 8;
    case ScalarMaximumS32:
    case ScalarMaximumU32:
        return HasPartialWriteMask();
    case ScalarMultiplyWideU32: // copies a packed factor in front of the product
        return Source(1).IsPacked();
    default:
        return false;
    }
}

// A header or vector differs from its old value in one element.
bool CIRScalarAlu::NeedsTiedSources() const
{
    return opcode == ScalarInsertElement || CIRInstruction::NeedsTiedSources();
}

SIRTie CIRScalarAlu::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    // The element goes into a copy of source 0, so each register of the destination is tied to the
    // one at the same offset there. An immediate has no register to tie, and the general rule
    // answers.
    return opcode == ScalarInsertElement && Source(0).IsRegister()
               ? SIRTie{SIRTie::kOldValue, 0, offset}
               : CIRInstruction::GetTiedSource(destination, offset);
}

uint32_t CIRScalarAlu::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    return WritesAllChannels(opcode) ? Footprint::kWhole
                                     : CIRInstruction::GetDestinationFootprint(destination, part);
}

// Vec4 form, in which the math unit reads packed floats, knows no single elements. Nor has a part of a dword
// any.
bool CIRScalarAlu::IsOrdinaryComputation() const
{
    // Multiply-add counts only on platforms that lack halves in three sources. Even then it stays
    // ordinary as long as no operand has a type of its own.
    const bool mayBeInVec4Form =
        IsMathFunction() || (opcode == ScalarMultiplyAdd && LacksHalvesInThreeSources(home.platform));
    return CIRInstruction::IsOrdinaryComputation() && !(mayBeInVec4Form && HasTypedOperand()) &&
           std::ranges::none_of(Sources(), [](const SIRSource& source) { return source.elementScaled; });
}

bool CIRScalarAlu::CanCompareResult(Comparison comparison) const
{
    // Bits are only compared for being equal.
    struct Range
    {
        // Both ends belong to the range, and the values in between count too. An opcode added
        // inside a range therefore becomes comparable without any change here.
        IROpcode first, last;
        bool isNumber = true;
    };
    constexpr Range kRanges[] = {
        {ScalarF32ToS32, ScalarS32ToF32},
        {ScalarF32ToU32, ScalarU32ToF32},
        {ScalarS16ToF32, ScalarMove},
        {ScalarFraction, ScalarFraction},
        {ScalarNot, ScalarNot, false},
        {ScalarAnd, ScalarAnd, false},
        {ScalarOr, ScalarOr, false},
        {ScalarShiftLeft, ScalarXor, false},
        {ScalarAdd, ScalarMultiply},
        {ScalarAddS32, ScalarSubtractU32},
        {ScalarMultiplyAdd, ScalarMultiplyAdd},
        {ScalarInterpolate, ScalarInterpolate},
        {ScalarPlane, ScalarPlane},
    };
    const bool isEquality = comparison == Comparison::Equal || comparison == Comparison::NotEqual;
    // ScalarAnd matches a row with isNumber false: NotEqual is accepted, an ordering such as
    // less-than is not. ScalarAdd accepts either. A predicate rules out all of them, as it would
    // need the one flag register itself.
    return !IsPredicated() && std::ranges::any_of(kRanges, [&](const Range& range) {
        return opcode >= range.first && opcode <= range.last && (range.isNumber || isEquality);
    });
}

bool CanCompareResult(const CIRInstruction& ir, Comparison comparison)
{
    // Kind and wide data are tested before the cast, because wide operations come from a factory
    // of their own.
    return ir.kind == IRKind::ScalarAlu && !ir.Has(IRTrait::WideData) &&
           As<CIRScalarAlu>(ir).CanCompareResult(comparison);
}

void ReadAccumulator(CIRInstruction& ir, uint32_t source)
{
    // Sets the bit that IsSourceMarked reads: source 1 gives 1 << 1 = 2. The field has four bits,
    // so the source must be 0 to 3.
    As<CIRScalarAlu>(ir).ReadAccumulator(source);
    // With no span the source no longer takes up registers, as its value comes from the
    // accumulator.
    ir.Source(source).span = 0;
}

RefPtr<CIRInstruction> CreateScalarAlu(const SIRHome& home, IROpcode opcode, uint32_t width,
                                       const SIRArguments& arguments)
{
    return TraitsOf(opcode).Has(IRTrait::WideData)
               ? CreateScalarWideAlu(home, opcode, width, arguments)
               : NewInstruction<CIRScalarAlu>(home, opcode, width, arguments);
}

} // namespace OXA
