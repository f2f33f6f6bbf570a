#include "passes/late/fold_compares.h"

#include "ir/classes/alu/scalar_alu/scalar_alu.h"
#include "ir/classes/alu/scalar_compare.h"
#include "ir/type_codes.h"
#include "ir/values/replacement.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

// Computed for eight channels although the program runs on more, because all have the same value.
bool IsNarrowed(const CIRInstruction& ir)
{
    return ir.noMask && ir.uniformity == kUniform && ir.narrowingClass == kNarrowedToOneRun;
}

// Whether the flag tells of the result as it is stored. It is set before packing, which may turn a small
// number into zero, unless the operation computes with nothing but halves.
bool ComparesAsStored(const CIRInstruction& producer, const SIRDestination& result)
{
    const auto isHalf = [](const SIRSource& s) { return !s.IsRegister() || s.packing == Packing::Word; };
    return !result.IsPacked() || (IsFloat(result.type) && std::ranges::all_of(producer.Sources(), isHalf));
}

} // namespace

std::optional<ZeroTest> FindZeroTest(const CPass& pass, const CIRInstruction& compare)
{
    const bool isCompare = IsPlainCompare(compare.opcode);
    if (!isCompare || compare.IsPredicated() || compare.ExtraDestinationCount() != 1 ||
        (compare.DestinationCount() != 0 && compare.Destination(0).IsRegister() &&
         pass.chains.HasUses(compare.Destination(0).reg)))
        return {};
    const uint32_t zero = pass.GetConstantSourceValue(compare, 0) == 0u ? 0 : 1;
    if (pass.GetConstantSourceValue(compare, zero) != 0u || !compare.Source(1 - zero).IsRegister())
        return {};

    ZeroTest test{compare.Source(1 - zero), compare.GetComparison()};
    if (test.value.HasModifier() && !AsksForEquality(test.comparison)) {
        if (test.value.absolute || compare.GetSourceDataType(0) != IRDataType::F32)
            return {};
        test.comparison = SwapComparisonOperands(test.comparison);
    }
    if (zero == 0)
        test.comparison = SwapComparisonOperands(test.comparison);
    return test;
}

bool CFoldComparesPass::MayCompare(const CIRInstruction& producer, const CIRInstruction& compare,
                                   const ZeroTest& test) const
{
    // Denormals count as zeros for a compare, but moves keep them.
    if (producer.IsImmediateLoad() ||
        (producer.opcode == ScalarMove && IsFloat(compare.GetSourceDataType(0))))
        return false;
    if (producer.IsPredicated() || producer.ExtraDestinationCount() != 0 ||
        producer.GetComparison() != Comparison::None || test.value.elementScaled ||
        !CanCompareResult(producer, test.comparison))
        return false;
    if (test.value.elementSelected) {
        const auto isUniform = [](const SIRSource& s) { return s.isImmediate || s.elementSelected; };
        if (!IsNarrowed(producer) || compare.channelGroup != 0 || sparesRegisters_ ||
            !std::ranges::all_of(producer.AllSources(), isUniform))
            return false;
    }
    const SIRDestination& result = producer.Destination(producer.FindRegisterOperand(test.value.reg));
    const IRDataType compared = compare.GetSourceDataType(0);
    const bool isUntyped = result.type == IRDataType::None || result.type == IRDataType::Bits32;
    const bool isInteger = compared == IRDataType::S32 || compared == IRDataType::U32;
    return !result.saturate && result.packing == test.value.packing && ComparesAsStored(producer, result) &&
           (result.type == compared || (AsksForEquality(test.comparison) && isUntyped && isInteger));
}

// Gives the first half of a widened result its old register, which others still read.
bool CFoldComparesPass::SplitWidened(CIRInstruction& producer, uint32_t span)
{
    const uint32_t old = producer.Destination(0).reg;
    RefPtr<CIRInstruction> split = CreateInstruction(producer.home, RegisterSplitHalves, producer.width,
                                                     {.registers = span, .parts = 2});
    SIRDestination whole = producer.Destination(0);
    whole.reg = NewRegister(whole.span);
    if (split) {
        RunLike(*split, producer);
        split->uniformity = producer.uniformity;
        split->narrowingClass = kNarrowedToOneRun;
        static_cast<SIROperand&>(split->Source(0)) = whole;
        split->Destination(0).reg = old;
        split->Destination(1).reg = NewRegister(span);
    }
    return SetDestination(producer, 0, whole) && InsertAfter(producer, std::move(split));
}

// Lets a value that was computed for one run of channels be computed for those of the compare.
bool CFoldComparesPass::RunOnChannelsOf(CIRInstruction& producer, const CIRInstruction& compare)
{
    const bool mayWiden = IsNarrowed(producer) && !compare.noMask && compare.channelGroup == 0;
    if (!mayWiden)
        return producer.noMask == compare.noMask && producer.width == compare.width &&
               producer.channelGroup == compare.channelGroup;
    const uint32_t span = producer.Destination(0).span;
    if (producer.width != compare.width) {
        const bool isOnlyUser =
            producer.DestinationCount() == 1 && chains.HasUseCount(producer.Destination(0).reg, 1);
        if (producer.DestinationCount() != 1)
            return false;
        producer.width = compare.width;
        producer.Destination(0).span = static_cast<uint8_t>(2 * span);
        if (!isOnlyUser && !SplitWidened(producer, span))
            return false;
    }
    producer.channelGroup = compare.channelGroup;
    return true;
}

bool CFoldComparesPass::Visit(CIRInstruction& compare)
{
    const std::optional<ZeroTest> test = FindZeroTest(*this, compare);
    CIRInstruction* producer = test ? DefinitionOf(test->value) : nullptr;
    if (!producer || !MayCompare(*producer, compare, *test) || !RunOnChannelsOf(*producer, compare))
        return false;
    const SIRDestination flag = compare.ExtraDestination(0);
    Remove(compare);
    if (!Check(producer->AppendExtraDestination()))
        return false;
    producer->ExtraDestination(0) = flag;
    producer->SetComparison(test->comparison);
    return Check(chains.SetDefinition(flag.reg, producer));
}

} // namespace OXA
