/*
 * Narrows the write mask of each destination to the components its users read. A destination may
 * be tied to a source with its old value, which supplies components the instruction doesn't write,
 * so that source is narrowed or dropped along with the mask. Blocks are visited backward, which
 * lets a narrowed reader lower the demand on the instructions before it. Phis take a path of their
 * own, which removes those that merge a value with nothing.
 */
#include "passes/late/trim_write_masks.h"

#include "ir/values/operand_queries.h"

#include <algorithm>

namespace OXA {

SIRSource* CTrimWriteMasksPass::OldValueOf(CIRInstruction& ir, uint32_t destination)
{
    if (destination < ir.DestinationCount())
        return destination < ir.TiedSourceCount() ? &ir.TiedSource(destination) : nullptr;
    // Tied extra sources stand at the end of the extra ones. With three extra sources, two of them
    // tied, first is 1 and the second extra destination belongs to extra source 2.
    const uint32_t extra = destination - ir.DestinationCount();
    const uint32_t first = ir.ExtraSourceCount() - ir.TiedExtraSourceCount();
    return extra < ir.TiedExtraSourceCount() ? &ir.ExtraSource(first + extra) : nullptr;
}

uint32_t CTrimWriteMasksPass::ComponentsRead(const SIRDestination& destination, bool isExtra) const
{
    uint32_t read = 0;
    for (const CIRInstruction& user : chains.UsersOf(destination.reg)) {
        // Moves and phis count as readers of the whole register, whatever becomes of their own
        // results.
        if (user.IsMove() || user.IsPhi())
            return kAllComponents;
        const uint32_t first = isExtra ? user.SourceCount() : 0;
        const uint32_t end = isExtra ? user.AllSourceCount() : user.SourceCount();
        for (uint32_t i = first; i < end; ++i)
            if (user.Source(i).IsRegister(destination.reg))
                read |=
                    isExtra ? GetExtraSourceChannelsRead(user, i - first) : GetSourceChannelsRead(user, i);
        if (read == kAllComponents)
            break;
    }
    return read;
}

// Nothing reads what the instruction wrote to the register: its users read the old value instead. False when
// there is none, and something still reads the register.
bool CTrimWriteMasksPass::ReplaceByOldValue(const SIRDestination& destination, const SIRSource* old)
{
    // With an old value at hand, even real readers can be served, since they only want components
    // the instruction never supplied.
    if (old && old->IsRegister())
        return Rename(destination.reg, old->reg);
    // Otherwise only users that take the register as their own old value can do without it. Any
    // other reader makes the call fail.
    for (CIRInstruction& user : chains.UsersOf(destination.reg))
        for (uint32_t i = 0; i < user.AllDestinationCount(); ++i)
            if (SIRSource* tied = OldValueOf(user, i); tied && tied->IsRegister(destination.reg))
                DropOldValue(user, *tied);
    return !chains.HasUses(destination.reg);
}

bool CTrimWriteMasksPass::TrimDestination(CIRInstruction& ir, uint32_t index)
{
    SIRDestination& destination = ir.Destination(index);
    const bool isExtra = index >= ir.DestinationCount();
    if (!destination.IsRegister() || (!isExtra && ir.IsScratchDestination(index)))
        return false;
    const uint32_t written = destination.writeMask;
    const uint32_t read = ComponentsRead(destination, isExtra);
    // Some instructions can't write fewer components. They keep their full mask, though their old
    // value may still be narrowed.
    const bool isNarrowed = (written & ~read) != 0 && ir.AllowsWriteMaskNarrowing(index, isExtra);
    const uint32_t needed = isNarrowed ? written & read : written;
    SIRSource* old = OldValueOf(ir, index);
    // If x and y are written (0b0011), x and w are read (0b1001) and the old value supplies z and
    // w (0b1100), needed is 0b0001 and handedOn 0b1000. It uses the mask before narrowing, so a
    // component that is no longer written isn't fetched from the old value.
    const uint32_t handedOn = old ? old->TiedMask() & ~written & read : 0;
    if (needed == 0 && !ReplaceByOldValue(destination, old))
        return false;

    destination.writeMask = needed & kAllComponents;
    if (old && old->IsRegister()) {
        old->swizzle = static_cast<uint8_t>(handedOn);
        // With nothing left to write, the readers already use the old register directly, so the
        // instruction needn't read it.
        if (handedOn == 0 || needed == 0)
            DropOldValue(ir, *old);
    }
    return needed != written;
}

bool CTrimWriteMasksPass::Visit(CIRInstruction& ir)
{
    if (ir.IsPhi())
        return RemoveUndefinedMerge(ir);
    if (ir.IsPredicated() || ir.MustKeep())
        return false;
    bool changed = false;
    // Old values are found by position, so the walk goes down from the last destination: a source
    // dropped on the way leaves the places of the earlier ones alone.
    for (uint32_t i = ir.AllDestinationCount(); i-- > 0 && Check(Status());)
        changed |= TrimDestination(ir, i);
    // An instruction with more destinations stays even if one of them has an empty mask.
    if (changed && ir.AllDestinationCount() == 1 && ir.Destination(0).writeMask == 0)
        Remove(ir);
    return changed;
}

// A loop that completes a value round by round, starting from nothing:
//
//     r2 = phi(undefined, r3)
//     r3.x = ..., old r2.yzw
//
// The other components never get a value, so that the phi is not needed.
bool CTrimWriteMasksPass::RemoveUndefinedMerge(CIRInstruction& merge)
{
    if (merge.AllSourceCount() != 2 || merge.AllDestinationCount() != 1)
        return false;
    const uint32_t reg = merge.Destination(0).reg;
    // The phi's result must be read exactly once, as an old value. A second read, even by the same
    // instruction, would lose its source when the phi goes.
    CIRInstruction* user = chains.OnlyUser(reg);
    // Channels that a predicate switches off keep what earlier rounds gave them.
    if (!user || user->IsPredicated() || std::ranges::count_if(user->AllSources(), [reg](const SIRSource& s) {
                                             return s.IsRegister(reg);
                                         }) != 1)
        return false;
    for (uint32_t i = 0; i < user->AllDestinationCount(); ++i) {
        SIRSource* old = OldValueOf(*user, i);
        if (!old || !old->IsRegister(reg) || !user->Destination(i).IsRegister())
            continue;
        // In the example above, r3 is source 1 of the phi, so source 0 must be the undefined one.
        // A phi that doesn't take the user's result back is no such loop.
        const uint32_t fromUser = merge.Source(0).IsRegister(user->Destination(i).reg) ? 0 : 1;
        if (!merge.Source(fromUser).IsRegister(user->Destination(i).reg))
            return false;
        const CIRInstruction* other = chains.Definition(merge.Source(1 - fromUser).reg);
        const bool isUndefined = other && other->Has(IRTrait::Undefined);
        if (!isUndefined)
            return false;
        // The user lets go of the phi's result first, so that nothing reads it when the phi is
        // removed.
        DropOldValue(*user, *old);
        Remove(merge);
        return true;
    }
    return false;
}

} // namespace OXA
