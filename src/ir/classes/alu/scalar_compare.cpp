/*
 * Compares two values a channel into a flag register and, if asked, into a mask. Initialize fixes
 * the operands: two sources, the optional mask, a scratch register if there is a predicate, then
 * the flag as extra destination and the predicate as extra source. Folding turns constants into
 * immediates and may settle the flag for good. Emission first brings the predicate into the flag's
 * register, since the native compare tests the same register that it sets.
 */
#include "ir/classes/alu/scalar_compare.h"

#include "ir/classes/alu/fold/vec4_constant.h"
#include "ir/constants.h"
#include "ir/emit/emit_flags.h"
#include "ir/operand_layout.h"
#include "ir/type_codes.h"
#include "ir/values/folding.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIROperandLayout kLayouts[] = {
    {ScalarCompareF16Pair, {kValue}, {kValue, kValue}, PredicateSource::Never, {}, {1}},
};
static_assert(IsOrdered(kLayouts));

} // namespace

ErrorCode CIRScalarCompare::Initialize(const SIRArguments& arguments)
{
    if (!IsPlainCompare(opcode)) {
        // The pair compare exists from FamC on. It takes its operands from the row above, not from
        // LayOutCompare.
        if (opcode == ScalarCompareF16Pair && home.generation < Generation::FamC)
            return Refused();
        return LayOutOperands(kLayouts, arguments.registers, false);
    }
    return LayOutCompare(arguments, arguments.registers, arguments.registers);
}

ErrorCode CIRScalarCompare::LayOutCompare(const SIRArguments& arguments, uint32_t valueRegisters,
                                          uint32_t maskRegisters)
{
    // Has to be set first, since the counts of destinations and extra sources below are computed
    // from it.
    predicated_ = arguments.predicated;
    const ErrorCode status =
        InitOperands({.sources = 2,
                      .destinations = static_cast<uint8_t>(arguments.writesRegister + predicated_),
                      .extraSources = predicated_,
                      .extraDestinations = 1});
    // The operands are there to be given spans only after this succeeded.
    if (!Ok(status))
        return status;
    for (SIRSource& source : Sources())
        source.span = static_cast<uint8_t>(valueRegisters);
    // Covers the scratch register as well: with a mask and a predicate, destinations 0 and 1 both
    // get this span.
    for (SIRDestination& destination : Destinations())
        destination.span = static_cast<uint8_t>(maskRegisters);
    return status;
}

bool CIRScalarCompare::IsEquivalentTo(const CIRInstruction& other) const
{
    return GetComparison() == other.GetComparison() && IsPredicated() == other.IsPredicated() &&
           GetPredicateInverse() == other.GetPredicateInverse();
}

bool CIRScalarCompare::IsMovableWhole(bool allowFlagDestination) const
{
    // The second way is for callers that accept a flag moving along. A partial write mask rules it
    // out.
    return CIRInstruction::IsMovableWhole() ||
           (allowFlagDestination && IsCompare() && !HasPartialWriteMask() && IsMovable());
}

bool CIRScalarCompare::IsScratchDestination(uint32_t destination) const
{
    // The scratch register is the last destination: number 1 behind a mask, number 0 without one.
    return predicated_ && destination + 1 == DestinationCount();
}

bool CIRScalarCompare::IsWidthLimited() const
{
    if (home.hardware.Has(Workaround::FlagWritesInHalves))
        return true;
    const bool hasResult = DestinationCount() != 0;
    if (hasResult && !Destination(0).IsPacked() && home.hardware.Has(Workaround::MixedPackingInHalves) &&
        std::ranges::any_of(Sources(), &SIROperand::IsPacked))
        return true;
    // Registers whose elements lie unequally dense: sixteen channels end in different places of them.
    const bool isHalf = hasResult && Destination(0).halfStride;
    // Immediates and single selected elements have no stride that could disagree with the
    // result's. Without a result, isHalf is false, so a source with half stride limits the width.
    return std::ranges::any_of(Sources(), [isHalf](const SIRSource& source) {
        return !source.isImmediate && !source.elementSelected && source.halfStride != isHalf;
    });
}

// Where the flag takes over the predicate's register, nothing has to be copied.
SIRTie CIRScalarCompare::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    // The first number past the destinations is the flag, and the first past the sources is the
    // predicate. The tie tells that the flag starts out with the predicate's value.
    if (predicated_ && destination == DestinationCount())
        return {SIRTie::kOldValue, SourceCount(), offset};
    return CIRInstruction::GetTiedSource(destination, offset);
}

// --- Folding

// A constant becomes the immediate of source 1, and with two of them the flag is known.
ErrorCode CIRScalarCompare::Fold(SIRFolding& folding)
{
    if (!IsPlainCompare(opcode))
        return ErrorCode::Success;
    const IRDataType type = GetSourceDataType(0);
    // Only a constant that is the same in all channels counts; otherwise the source is treated as
    // unknown.
    const auto find = [&](uint32_t source) -> std::optional<uint32_t> {
        const auto constant = FindScalarConstant(*this, source, folding.constants);
        return constant ? constant->Uniform() : std::nullopt;
    };
    const std::optional<uint32_t> first = find(0), second = find(1);
    const Comparison comparison = GetComparison(); // before the sources change places
    // Source 1 is preferred, as nothing has to change places there. If source 0 is already
    // immediate, the first branch is left out.
    if (second && !Source(0).isImmediate)
        CompareWithImmediate(1, *second, folding);
    else if (first && comparison != Comparison::Unnamed7)
        CompareWithImmediate(0, *first, folding);

    const bool isKnown = first && second && GetDataTypeBytes(type) == 4;
    if (!isKnown)
        return ErrorCode::Success;
    const std::optional<bool> holds = DecideComparison(type, *first, *second, comparison);
    // Under a predicate the flag is known only if the comparison overrules it. Without inversion
    // the flag means both, so a comparison that fails settles it as false, while one that holds
    // leaves the predicate's value. With inversion it is the other way round.
    if (!holds || (IsPredicated() && *holds != predicateInverse_))
        return ErrorCode::Success;
    ++folding.constantCompares;
    return folding.constants.Insert(ExtraDestination(0).reg, {*holds});
}

// --- Native code

void CIRScalarCompare::Emit(EmitContext& code)
{
    opcode == ScalarCompareF16Pair ? EmitHalfPairs(code) : EmitCompare(code);
}

// A native instruction names one flag register: a predicated compare tests the one that it sets. So the
// predicate has to be there first.
void CIRScalarCompare::EmitCompare(EmitContext& code)
{
    const Form form = GetForm();
    // Masks have 32 bits, however narrow the values are.
    const NativeType resultType = form.type == NativeType::F32 ? form.type : NativeType::U32;
    // Where compares with no result but the flag switch threads, the scratch register takes one.
    const bool needsResult = home.hardware.Has(Workaround::SwitchAfterFlagCompare);
    // With a predicate and no mask the only destination is scratch: 1 > 1 is false and the result
    // goes to null, but with the workaround 1 > 0 lets the scratch register take it.
    const bool hasResult = DestinationCount() > (predicated_ && !needsResult);
    MoveTiedSources(code);
    code.ForEachPart(IsWidthLimited() ? 8 : 16, [&](uint32_t part) {
        // Finds the flag register of a part. For part 1 a width of 16 gives 1, the next register;
        // a width of 8 gives 0, as both parts share one.
        const uint32_t further = part * code.Width() / 16;
        const uint32_t flag = ExtraDestination(0).reg + further;
        if (predicated_) {
            const uint32_t predicate = ExtraSource(0).reg + further;
            // Nothing is copied where both already share a register, which is what the tie in
            // GetTiedSource aims for.
            if (predicate != flag)
                CopyFlagsOfChannels(code, flag, predicate, code.Destination(DestinationCount() - 1).Plain());
        }
        NativeStep step = code.Op(NativeOpcode::Compare, form.type);
        if (predicated_)
            step.If(flag, predicateInverse_);
        step.Condition(form.condition, flag)
            .Dst((hasResult ? code.Destination(0) : code.Null()).As(resultType))
            .Src(0)
            .Src(1);
    });
}

// Each half of a dword gets its own result. The flag tells that of the upper one.
void CIRScalarCompare::EmitHalfPairs(EmitContext& code)
{
    code.ForEachPart(IsWidthLimited() ? 8 : 16, [&] {
        // The lower half goes first, so that the upper one has the last word in the flag.
        for (const uint32_t half : {0, 1})
            code.Op(NativeOpcode::Compare, NativeType::F16)
                .Condition(GetForm().condition)
                .Dst(PartOf(code.Destination(0), NativeType::F16, half))
                .Src(PartOf(code.Source(0), NativeType::F16, half))
                .Src(PartOf(code.Source(1), NativeType::F16, half));
    });
}

} // namespace OXA
