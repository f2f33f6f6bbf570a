/*
 * Replaces an operation on sixteen channels by two clones on eight where its neighbours mostly
 * deal in halves anyway. Visit first checks the form of the operation and lets PaysOff count the
 * neighbours. Then SplitFor finds or makes the halves of each source, and HandOver passes the new
 * results to the readers. The original stays until the end, because everything new is inserted in
 * front of it.
 */
#include "passes/transform/split_wide.h"

#include "ir/classes/factories.h"

#include <algorithm>

namespace OXA {
namespace {

bool Spans(const SIROperand& operand, uint32_t registers)
{
    return operand.span == registers && !operand.IsPacked();
}
// Values of 32 bits take two registers for sixteen channels and one for eight. Packed operands are
// left out, since their channels don't fall into registers that way.
bool IsWhole(const SIROperand& operand) { return Spans(operand, 2); }
bool IsHalf(const SIROperand& operand) { return Spans(operand, 1); }

bool IsJoinOfHalves(const CIRInstruction* ir)
{
    return ir && ir->opcode == IROpcode::RegisterJoin && ir->SourceCount() == 2 &&
           std::ranges::all_of(ir->Sources(), IsHalf);
}
bool IsSplitInHalves(const CIRInstruction& ir)
{
    // A half that nobody reads may have no register; HandOver then has nothing to rename.
    const auto isHalfOrNothing = [](const SIRDestination& part) {
        return !part.IsRegister() || IsHalf(part);
    };
    return ir.kind == IRKind::RegisterSplit && ir.DestinationCount() == 2 && IsWhole(ir.Source(0)) &&
           std::ranges::all_of(ir.Destinations(), isHalfOrNothing);
}

// Whether no channel looks at another one, and all operands fall into halves.
bool ConsistsOfHalves(const CIRInstruction& ir)
{
    constexpr IRTrait kLooksAcross[] = {IRTrait::KeepsSources, IRTrait::KeepsWidth, IRTrait::WholeSources,
                                        IRTrait::NeverUniform, IRTrait::AlwaysKept, IRTrait::WideData};
    const auto has = [&](IRTrait trait) { return ir.Has(trait); };
    const auto isWholeOrNothing = [](const SIRDestination& d) { return !d.IsRegister() || IsWhole(d); };
    // A channel group stands for eight channels: the halves of group 2 run as groups 2 and 3.
    // Constants and single elements may be among the sources, as both halves can read them
    // unchanged.
    return ir.width == 16 && ir.channelGroup % 2 == 0 && ir.kind == IRKind::ScalarAlu &&
           ir.ExtraSourceCount() == 0 && ir.ExtraDestinationCount() == 0 && ir.TiedSourceCount() == 0 &&
           !ir.IsPredicated() && ir.IsOrdinaryComputation() && std::ranges::none_of(kLooksAcross, has) &&
           std::ranges::all_of(ir.Destinations(), isWholeOrNothing) &&
           std::ranges::all_of(ir.Sources(), [](const SIRSource& source) {
               return !source.IsRegister() || source.elementSelected || IsWhole(source);
           });
}

} // namespace

// Each join that it reads and each split of its result speaks for halves, every other neighbour against.
bool CSplitWidePass::PaysOff(const CIRInstruction& ir) const
{
    // A tie is not enough. If one reader splits the result and another takes it whole, the count
    // is 0, and a source that comes from a join then tips it to 1.
    int32_t votes = 0;
    for (uint32_t i = ir.DestinationCount(); i-- > 0;) {
        const SIRDestination& result = ir.Destination(i);
        if (!result.IsRegister() || ir.IsScratchDestination(i))
            continue;
        for (const CIRInstruction& user : chains.UsersOf(result.reg))
            votes += IsSplitInHalves(user) ? 1 : -1;
        if (votes > 0)
            return true;
    }
    for (uint32_t i = ir.SourceCount(); i-- > 0;) {
        const SIRSource& source = ir.Source(i);
        if (source.IsRegister() && !source.elementSelected)
            votes += IsJoinOfHalves(DefinitionOf(source)) ? 1 : -1;
        if (votes > 0)
            return true;
    }
    return false;
}

bool CSplitWidePass::Visit(CIRInstruction& ir)
{
    if (!ConsistsOfHalves(ir) || !PaysOff(ir))
        return false;
    // Both clones exist before anything changes, so a failed allocation leaves the instructions as
    // they were.
    const RefPtr<CIRInstruction> halves[] = {ir.Clone(), ir.Clone()};
    if (!Check(SuccessIf(halves[0] && halves[1], ErrorCode::OutOfMemory)))
        return false;
    for (uint32_t half = 0; half < 2; ++half) {
        halves[half]->width = 8;
        halves[half]->channelGroup = static_cast<uint8_t>(ir.channelGroup + half);
        for (SIRDestination& result : halves[half]->Destinations()) {
            if (!result.IsRegister())
                continue;
            result.span = 1;
            // Scratch results get new registers as well, so that the two halves don't write to the
            // same one.
            result.reg = NewRegister();
        }
    }
    for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
        if (!ir.Source(i).IsRegister() || ir.Source(i).elementSelected)
            continue;
        const Halves parts = SplitFor(ir, ir.Source(i));
        for (uint32_t half = 0; half < 2; ++half) {
            // Only register and span change. Type and sign of the source remain as cloned.
            halves[half]->Source(i).reg = parts[half];
            halves[half]->Source(i).span = 1;
        }
    }
    // The splits made by SplitFor already stand in front of ir, so the halves come behind them,
    // and the joins from HandOver behind the halves. Each value is thus defined before it is read.
    for (const RefPtr<CIRInstruction>& half : halves)
        if (!InsertBefore(ir, half))
            return false;
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
        if (ir.Destination(i).IsRegister() && !ir.IsScratchDestination(i))
            HandOver(ir, ir.Destination(i), {halves[0]->Destination(i).reg, halves[1]->Destination(i).reg});
    Remove(ir);
    return true;
}

CSplitWidePass::Halves CSplitWidePass::SplitFor(CIRInstruction& reader, const SIRSource& value)
{
    // Reading what went into the join bypasses it, and it has one reader less.
    if (const CIRInstruction* join = DefinitionOf(value); IsJoinOfHalves(join))
        return {join->Source(0).reg, join->Source(1).reg};
    const Halves halves = {NewRegister(), NewRegister()};
    RefPtr<CIRInstruction> split =
        CreateInstruction(reader.home, IROpcode::RegisterSplitHalves, reader.width, {.parts = 2});
    // Nothing defines these registers then, but Visit needs some to go on with, and the status is
    // already an error.
    if (!Check(SuccessIf(static_cast<bool>(split), ErrorCode::OutOfMemory)))
        return halves;
    split->Source(0).reg = value.reg;
    for (uint32_t half = 0; half < 2; ++half)
        split->Destination(half).reg = halves[half];
    // The split has to cover the same channels as its reader, under the same mask.
    split->noMask = reader.noMask;
    split->channelGroup = reader.channelGroup;
    split->sourceIndex = reader.sourceIndex;
    InsertBefore(reader, std::move(split));
    return halves;
}

void CSplitWidePass::HandOver(CIRInstruction& ir, const SIRDestination& result, const Halves& halves)
{
    for (CIRInstruction& user : chains.UsersOf(result.reg)) {
        if (!IsSplitInHalves(user))
            continue;
        // Readers of the split's parts now read the registers of the clones, so the split itself
        // can go.
        for (uint32_t half = 0; half < 2; ++half)
            if (user.Destination(half).IsRegister())
                Rename(user.Destination(half).reg, halves[half]);
        Remove(user);
    }
    // If all readers were splits, no whole value is needed any more.
    if (!chains.HasUses(result.reg))
        return;
    RefPtr<CIRInstruction> join = CreateInstruction(ir.home, IROpcode::RegisterJoin, ir.width, {.parts = 2});
    if (!Check(SuccessIf(static_cast<bool>(join), ErrorCode::OutOfMemory)))
        return;
    // The join takes over the old register, so the remaining readers need no change. Until Visit
    // removes ir, both define it.
    join->Destination(0) = result;
    // The clones have saturated their results already, and the join only puts them side by side.
    join->Destination(0).saturate = false;
    for (uint32_t half = 0; half < 2; ++half)
        join->Source(half).reg = halves[half];
    join->noMask = ir.noMask;
    join->channelGroup = ir.channelGroup;
    join->sourceIndex = ir.sourceIndex;
    InsertBefore(ir, std::move(join));
}

} // namespace OXA
