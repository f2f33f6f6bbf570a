#include "passes/transform/single_lane_sums.h"

#include "ir/classes/message/surface_access.h"

namespace OXA {
namespace {

using enum IROpcode;

bool IsOperation(const SurfaceForm& form, AtomicOperation operation)
{
    return form.operation == static_cast<uint8_t>(operation);
}

} // namespace

bool CSingleLaneSumsPass::Visit(CIRInstruction& ir)
{
    if (ir.kind != IRKind::SurfaceRead && ir.kind != IRKind::SurfaceWrite)
        return false;
    auto& access = static_cast<CIRSurfaceAccess&>(ir);
    const SurfaceForm& form = access.Form();
    const bool isCounter = form.action == SurfaceAction::CounterMessage;
    const bool isSum = form.action == SurfaceAction::Atomic && IsOperation(form, AtomicOperation::Add) &&
                       form.address != SurfaceAddress::Address64 && HasOnePlace(access);
    if (access.access.isSingleLane || access.access.isPredicated || !(isCounter || isSum))
        return false;

    const uint32_t data = isCounter ? 0 : access.FirstDataSource();
    const SIRSource added = access.Source(data);
    ReadPlaceInOneChannel(access);
    const SIRSource sum = SumUp(access, data);
    if (form.returns)
        TellChannels(access, sum, added);
    access.access.isSingleLane = true;
    access.noMask = true;
    return true;
}

bool CSingleLaneSumsPass::HasOnePlace(const CIRSurfaceAccess& access) const
{
    const auto isSame = [&](const SIRSource& source) {
        if (source.isImmediate || source.elementSelected)
            return true;
        const CIRInstruction* definition = DefinitionOf(source);
        // What channels agree on for a while, they do until the block ends.
        return definition && (definition->uniformity == kUniform ||
                              (definition->uniformity > kUniform && definition->block == access.block));
    };
    return std::ranges::all_of(access.Sources().first(access.FirstDataSource()), isSame);
}

RefPtr<CIRInstruction> CSingleLaneSumsPass::Create(const CIRSurfaceAccess& access, IROpcode opcode,
                                                   size_t sources)
{
    RefPtr<CIRInstruction> ir = CreateInstruction(
        access.home, opcode, access.width,
        {.registers = access.RegistersPerValue(), .sources = static_cast<uint32_t>(sources)});
    if (!Check(ir ? ErrorCode::Success : ErrorCode::OutOfMemory))
        return {};
    ir->channelGroup = access.channelGroup;
    ir->sourceIndex = access.sourceIndex;
    return ir;
}

SIRSource CSingleLaneSumsPass::Compute(CIRSurfaceAccess& access, IROpcode opcode,
                                       std::initializer_list<SIRSource> sources, bool noMask)
{
    SIRSource result;
    RefPtr<CIRInstruction> ir = Create(access, opcode, sources.size());
    if (!ir)
        return result;
    ir->noMask |= noMask;
    std::ranges::copy(sources, ir->AllSources().begin());
    for (SIRDestination& destination : ir->Destinations())
        destination.reg = NewRegister(destination.span);
    static_cast<SIROperand&>(result) = ir->Destination(0);
    InsertBefore(access, std::move(ir));
    return result;
}

// The lane that speaks for all may be disabled, and then knows no place.
void CSingleLaneSumsPass::ReadPlaceInOneChannel(CIRSurfaceAccess& access)
{
    if (!access.HasPixels() && !access.IsInBranchOrLoop())
        return;
    SIRSource first;
    for (uint32_t i = 0; i < access.FirstDataSource(); ++i) {
        if (access.Source(i).isImmediate || access.Source(i).elementSelected)
            continue;
        if (!first.IsRegister())
            first = Compute(access, FirstEnabledChannel, {});
        SIRSource place = Compute(access, ChannelRead, {access.Source(i), first});
        place.elementSelected = true;
        SetSource(access, i, place);
    }
}

// Of each channel and those before it, so that the last one has it all. Pixels that only help their
// neighbours add nothing.
SIRSource CSingleLaneSumsPass::SumUp(CIRSurfaceAccess& access, uint32_t data)
{
    const SIRSource added = access.Source(data);
    const SIRSource sum =
        access.HasPixels()
            ? Compute(access, ScalarPrefixSumMasked,
                      {added, Compute(access, ChannelIndex, {}), access.Source(access.SourceCount() - 1)},
                      true)
            : Compute(access, ScalarPrefixSum, {added}, true);
    SetSource(access, data, sum);
    return sum;
}

// What memory held, and what the channels before have added.
void CSingleLaneSumsPass::TellChannels(CIRSurfaceAccess& access, const SIRSource& sum, const SIRSource& data)
{
    const bool subtracts = IsOperation(access.Form(), AtomicOperation::Subtract);
    const SIRDestination told = access.Destination(0);
    SIRDestination before = told;
    before.reg = NewRegister(told.span);
    SetDestination(access, 0, before);

    SIRSource answer;
    static_cast<SIROperand&>(answer) = before;
    SIRSource change = sum;
    change.negate = subtracts;
    RefPtr<CIRInstruction> update = Create(access, ScalarOffsetUpdate, 3);
    if (!update)
        return;
    update->Destination(0) = told;
    update->Source(0) = change;
    update->Source(1) = answer;
    // A counter that goes down returns what it is behind the step.
    update->Source(2) = subtracts ? ImmediateSource(0) : data;
    InsertAfter(access, std::move(update));
}

} // namespace OXA
