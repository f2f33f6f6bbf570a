// Which operations run on sixteen channels as two halves, because the hardware does not take them whole.
#include "ir/classes/alu/scalar_alu/scalar_alu.h"

#include "device/products.h"

#include <algorithm>
#include <array>

namespace OXA {
namespace {

using enum IROpcode;

enum Reason : uint8_t
{
    // The result lies twice as dense as a source.
    kDenseResult = 1,
    // Narrow sources become a result of 32 bits a channel.
    kPackedSources = 2,
    // FamA and FamB: the result spans two registers, the source only one.
    kShortSource = 4,
    // Some products: an operand names a part of a channel's 32 bits.
    kPartOfDword = 8,
    // FamA and FamB: values of 8 or 16 bits.
    kNarrowMove = 16,
    // Any operand is packed: the math unit then works in vec4 form.
    kPackedMath = 32,
    // Three sources: not on FamA, and nowhere with operands of unequal density.
    kThreeSources = 64,
    // Of the reasons in a row, those from the packing concern floats only.
    kPackedFloatsOnly = 128,
    kAlways = 0xFF,
};

struct HalvesRow
{
    IROpcode first;
    IROpcode last;
    uint8_t reasons;
};

constexpr uint8_t kMove =
    kPackedFloatsOnly | kDenseResult | kPackedSources | kShortSource | kPartOfDword | kNarrowMove;
constexpr uint8_t kLogic = kDenseResult | kPackedSources | kShortSource | kPartOfDword;
constexpr uint8_t kMath = kPackedMath | kShortSource;

constexpr HalvesRow kRows[] = {
    {ScalarLoadImmediate, ScalarLeadingZeros, kMove},
    {ScalarMove, ScalarMove, kMove},
    {ScalarCos, ScalarExp2, kMath},
    {ScalarFraction, ScalarFraction, kMove},
    {ScalarLog2, ScalarReciprocal, kMath},
    {ScalarRoundEven, ScalarRoundEven, kShortSource},
    {ScalarRoundDown, ScalarRoundDown, kMove},
    {ScalarRoundUp, ScalarRoundToZero, kShortSource},
    {ScalarRsqrt, ScalarSqrt, kMath},
    {ScalarNot, ScalarNot, kMove},
    {ScalarAnd, ScalarXor, kLogic},
    {ScalarAdd, ScalarMultiply, kDenseResult | kShortSource},
    {ScalarPower, ScalarPower, kMath},
    {ScalarAddS32, ScalarSubtractU32, kLogic},
    {ScalarQuotientS32, ScalarRemainderU32, kAlways},
    {ScalarMultiplyAdd, ScalarMultiplyAdd, kThreeSources},
    {ScalarSelect, ScalarSelect, kDenseResult | kPackedSources | kPackedFloatsOnly | kPartOfDword},
    {ScalarDivide, ScalarDivide, kMath},
    {ScalarMaximum, ScalarMaximum, kDenseResult | kPackedSources | kShortSource},
    {ScalarMaximumS32, ScalarMaximumU32, kDenseResult | kShortSource | kPartOfDword},
    {ScalarMinimum, ScalarMinimum, kDenseResult | kPackedSources | kShortSource},
    {ScalarMinimumS32, ScalarMinimumU32, kDenseResult | kShortSource | kPartOfDword},
    {ScalarInterpolate, ScalarInterpolate, kThreeSources},
    {ScalarShiftLeftAlternate, ScalarShiftRightSignedAlternate, kLogic},
    {ScalarBitExtractU32, ScalarCountBits, kAlways},
    {ScalarSelectByZeroCompare, ScalarSelectByZeroCompare, kThreeSources},
};

// By opcode. Operations without a row run whole.
constexpr auto kReasons = [] {
    std::array<uint8_t, kIROpcodeCount> reasons{};
    for (const HalvesRow& row : kRows)
        std::fill(&reasons[static_cast<size_t>(row.first)], &reasons[static_cast<size_t>(row.last)] + 1,
                  row.reasons);
    return reasons;
}();

// Conversions between numbers, of which integers of 8 and 16 bits never run whole.
uint8_t ReasonsOfConversion(const SIROpcodeTraits& traits)
{
    if (IsFloat(traits.resultType))
        return kDenseResult | kPackedSources | kPartOfDword;
    return GetDataTypeBytes(traits.sourceType) == 4 ? kDenseResult : kAlways;
}

uint8_t ReasonsOf(IROpcode opcode)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    if (opcode >= ScalarF32ToS32 && opcode <= ScalarU32ToU8)
        return ReasonsOfConversion(traits);
    // Headers and vectors have a size of their own.
    const bool isNarrow = !IsFloat(traits.sourceType) && GetDataTypeBytes(traits.sourceType) < 4;
    if (isNarrow && !traits.Has(IRTrait::KeepsWidth))
        return kAlways;
    return kReasons[static_cast<size_t>(opcode)];
}

bool SplitsThreeSources(const CIRInstruction& ir)
{
    const SIRDestination& result = ir.Destination(0);
    const auto isLikeResult = [&](const SIRSource& source) { return source.packing == result.packing; };
    if (ir.home.generation == Generation::FamA || ir.home.hardware.Has(Workaround::ThreeSourcesInHalves))
        return true;
    const bool splitsMixed =
        result.halfStride || (ir.home.hardware.Has(Workaround::MixedPackingInHalves) && !result.IsPacked());
    return splitsMixed && !std::ranges::all_of(ir.Sources().first(ir.GetRegularSourceCount()), isLikeResult);
}

} // namespace

bool CIRScalarAlu::IsWidthLimited() const
{
    if ((writesAccumulator_ || accumulatorSources_ != 0) &&
        home.hardware.Has(Workaround::AccumulatorInHalves))
        return true;
    if (opcode == ScalarBitInsert)
        return home.hardware.Has(Workaround::BitFieldInsertInHalves);
    if (opcode == ScalarF16ToF32 && Destination(0).halfStride)
        return false; // moves 16 bits of each channel
    const uint8_t reasons = ReasonsOf(opcode);
    if (reasons == 0 || reasons == kAlways)
        return reasons != 0;
    if (reasons == kThreeSources)
        return SplitsThreeSources(*this);
    const std::span sources = Sources().first(GetRegularSourceCount());
    const SIRDestination& result = Destination(0);
    const bool isEarly = home.generation <= Generation::FamB;
    const bool isDenseOrPacked = !(reasons & kPackedFloatsOnly) || result.type == IRDataType::F32;
    const auto applies = [&](Reason reason, bool holds) { return (reasons & reason) != 0 && holds; };

    return applies(kPackedMath, HasTypedOperand()) ||
           applies(kDenseResult, isDenseOrPacked && result.halfStride &&
                                     !std::ranges::all_of(sources, &SIROperand::IsPacked)) ||
           applies(kPackedSources, isDenseOrPacked && home.hardware.Has(Workaround::MixedPackingInHalves) &&
                                       !result.IsPacked() &&
                                       std::ranges::any_of(sources, &SIROperand::IsPacked)) ||
           applies(kShortSource,
                   isEarly && result.span == 2 && Source(0).span == 1 && !Source(0).elementSelected) ||
           applies(kNarrowMove, isEarly && GetDataTypeBytes(result.type) < 4) ||
           applies(kPartOfDword,
                   (isEarly || HalvesPartsOfDwords(home.platform)) && !result.IsPacked() &&
                       std::ranges::any_of(sources, [](const SIRSource& s) { return s.elementScaled; }));
}

} // namespace OXA
