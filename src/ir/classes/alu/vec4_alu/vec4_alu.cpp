#include "ir/classes/alu/vec4_alu/vec4_alu.h"

#include "device/products.h"
#include "ir/classes/alu/wide_alu/double_macros.h"
#include "ir/operand_layout.h"
#include "native/encoder.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIRSpans kOneValue{kValue};
constexpr SIRSpans kTwoValues = SIRSpans::Same(2, kValue);
constexpr SIRSpans kThreeValues = SIRSpans::Same(3, kValue);
constexpr SIRSpans kValueAndImmediate{kValue, kNoRegister};

constexpr SIROperandLayout kLayouts[] = {
    {Vec4LoadPackedImmediate, kOneValue, {kNoRegister}},
    {{Vec4S16ToS32, Vec4U16ToF32}, kOneValue, kOneValue, PredicateSource::Never},
    // The sequences work in a block of registers and set a flag.
    {{Vec4ArcCos, Vec4ArcSin}, {kValue, 8}, kOneValue, PredicateSource::WhenPredicated, {}, {1}},
    {Vec4ArcTan, {kValue, 7}, kOneValue, PredicateSource::WhenPredicated, {}, {1}},
    {{Vec4AddPackedImmediate, Vec4MultiplyImmediateU32}, kOneValue, kValueAndImmediate},
    {{Vec4MultiplyWideS32, Vec4MultiplyWideU32}, kTwoValues, kTwoValues},
    {Vec4Select, kOneValue, kTwoValues, PredicateSource::Always},
    {Vec4SelectPackedImmediate, kOneValue, kValueAndImmediate, PredicateSource::Always},
    {Vec4BitInsert, kOneValue, SIRSpans::Same(4, kValue)},
    {{Vec4AddCarry, Vec4SubtractBorrow}, kTwoValues, kTwoValues},
};
static_assert(IsOrdered(kLayouts));

// Four channels fill half a register, and a result may not come from the other half of the
// accumulator: two registers more, so that one of them has the half that is needed.
constexpr SIRSpans kResultsAndBounce{kValue, kValue, 2};
constexpr SIROperandLayout kHalfRegisterLayouts[] = {
    {{Vec4MultiplyWideS32, Vec4MultiplyWideU32}, kResultsAndBounce, kTwoValues},
    {{Vec4AddCarry, Vec4SubtractBorrow}, kResultsAndBounce, kTwoValues},
};
static_assert(IsOrdered(kHalfRegisterLayouts));

constexpr bool HasTwoResults(IROpcode opcode)
{
    return opcode == Vec4MultiplyWideS32 || opcode == Vec4MultiplyWideU32 || opcode == Vec4AddCarry ||
           opcode == Vec4SubtractBorrow;
}

} // namespace

bool CIRVec4Alu::IsOrdinaryComputation() const
{
    // Three sources can repeat one element of a register, but not four.
    if (opcode == Vec4MultiplyAdd)
        return std::ranges::any_of(Sources().first(3),
                                   [](const SIRSource& s) { return IsReplicatedSwizzle(s.swizzle); });
    return CIRInstruction::IsOrdinaryComputation();
}

bool CIRVec4Alu::IsScratchDestination(uint32_t destination) const
{
    return destination < DestinationCount() && destination > (HasTwoResults(opcode) ? 1u : 0u);
}

// The halves of a product come from one run through the accumulator.
bool CIRVec4Alu::AllowsWriteMaskNarrowing(uint32_t destination, bool force) const
{
    return opcode != Vec4MultiplyWideS32 && opcode != Vec4MultiplyWideU32 &&
           UsesWriteMask(destination, force);
}

uint32_t CIRVec4Alu::GetDestinationFootprint(uint32_t destination, uint32_t) const
{
    return noMask || IsScratchDestination(destination) ? Footprint::kWhole : Footprint::kQuarter;
}

ErrorCode CIRVec4AluFamAB::Initialize(const SIRArguments& arguments)
{
    const bool fillsHalfRegisters = width == 4 && FindLayout(kHalfRegisterLayouts, opcode);
    const std::span<const SIROperandLayout> layouts =
        fillsHalfRegisters ? std::span<const SIROperandLayout>(kHalfRegisterLayouts) : kLayouts;
    return LayOutAlu(layouts, arguments);
}

namespace {

// The last two registers are for copies of the factors.
constexpr SIROperandLayout kLayoutsOfFamC[] = {
    {{Vec4MultiplyWideS32, Vec4MultiplyWideU32}, SIRSpans::Same(4, kValue), kTwoValues},
    {{Vec4MultiplyAddS32, Vec4MultiplyAddU32}, kThreeValues, kThreeValues},
};
static_assert(IsOrdered(kLayoutsOfFamC));
constexpr SIROperandLayout kHalfRegisterLayoutsOfFamC[] = {
    {{Vec4MultiplyWideS32, Vec4MultiplyWideU32}, {kValue, kValue, 2, kValue, kValue}, kTwoValues},
    {{Vec4MultiplyAddS32, Vec4MultiplyAddU32}, kThreeValues, kThreeValues},
};
static_assert(IsOrdered(kHalfRegisterLayoutsOfFamC));

constexpr SIROperandLayout kConversionsInCopy[] = {
    {{Vec4F32ToF16, Vec4F16ToF32}, kTwoValues, kOneValue},
};

} // namespace

ErrorCode CIRVec4AluFamC::Initialize(const SIRArguments& arguments)
{
    const bool hasPackedHalves = HasPackedHalves(home.platform) ||
                                 (opcode == Vec4F32ToF16 && home.hardware.Has(Workaround::FloatToHalfAlign1));
    if (hasPackedHalves && FindLayout(kConversionsInCopy, opcode))
        return LayOutAlu(kConversionsInCopy, arguments);
    if (!FindLayout(kLayoutsOfFamC, opcode))
        return CIRVec4AluFamAB::Initialize(arguments);
    const std::span<const SIROperandLayout> layouts =
        width == 4 ? std::span<const SIROperandLayout>(kHalfRegisterLayoutsOfFamC) : kLayoutsOfFamC;
    return LayOutAlu(layouts, arguments);
}

// The copy is written before the sources are read.
bool CIRVec4AluFamC::RequiresDistinctDestination() const
{
    return FindLayout(kLayoutsOfFamC, opcode) || FindLayout(kConversionsInCopy, opcode) ||
           CIRVec4AluFamAB::RequiresDistinctDestination();
}

RefPtr<CIRInstruction> CreateVec4Alu(const SIRHome& home, IROpcode opcode, uint32_t width,
                                     const SIRArguments& arguments)
{
    using AB = CIRVec4AluFamAB;
    using CD = CIRVec4AluFamC;
    using Macro = CIRVec4DoubleMacro;
    if (opcode == Vec4MacroDivideF64 || opcode == Vec4MacroSqrtF64)
        return NewForGeneration<NoClass, NoClass, Macro, Macro>(home, opcode, width, arguments);
    if (TraitsOf(opcode).Has(IRTrait::WideData))
        return NewInstruction<CIRVec4WideAlu>(home, opcode, width, arguments);
    return NewForGeneration<AB, AB, CD, CD>(home, opcode, width, arguments);
}

} // namespace OXA
