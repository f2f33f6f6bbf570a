#include "passes/late/partial_writes.h"

#include "ir/values/operand_queries.h"

#include <algorithm>

namespace OXA {
namespace {

bool Fits(uint32_t components, uint32_t within) { return (components & ~within) == 0; }

bool IsBroadcast(uint8_t swizzle) { return swizzle == ReplicateSwizzle(SwizzleComponent(swizzle, 0)); }

// Writes some components of one register and knows where the others come from.
bool IsPartialWrite(const CIRInstruction* ir)
{
    return ir && ir->AllDestinationCount() == 1 && ir->TiedSourceCount() == 1 &&
           ir->TiedExtraSourceCount() == 0 && !ir->IsPredicated() &&
           ir->Destination(0).writeMask != kAllComponents;
}

// The components that a partial write does not compute. Without an old register they have no value.
uint32_t HandedOn(const CIRInstruction& write)
{
    const SIRSource& old = write.TiedSource(0);
    return old.IsRegister() ? old.TiedMask() : ~write.Destination(0).writeMask & kAllComponents;
}

bool IsUndefined(const CIRInstruction* definition)
{
    return definition && definition->opcode == IROpcode::DeclareRegister;
}

} // namespace

bool CBypassPartialWritesPass::Visit(CIRInstruction& ir)
{
    bool changed = false;
    while (ir.kind == IRKind::Vec4Alu && Ok(Status()) && BypassOnce(ir))
        changed = true;
    return changed;
}

bool CBypassPartialWritesPass::BypassOnce(CIRInstruction& ir)
{
    const bool changedSources = BypassSources(ir);
    return BypassOldValue(ir) || changedSources;
}

bool CBypassPartialWritesPass::BypassSources(CIRInstruction& ir)
{
    bool changed = false;
    for (uint32_t i = 0; ir.DestinationCount() == 1 && i < ir.GetRegularSourceCount(); ++i) {
        const CIRInstruction* write = DefinitionOf(ir.Source(i));
        if (!IsPartialWrite(write) || !write->TiedSource(0).IsRegister() ||
            !Fits(GetSourceChannelsRead(ir, i), HandedOn(*write)))
            continue;
        changed = SetSourceRegister(ir, i, write->TiedSource(0).reg);
    }
    return changed;
}

bool CBypassPartialWritesPass::BypassOldValue(CIRInstruction& ir)
{
    if (ir.TiedSourceCount() != 1 || !ir.TiedSource(0).IsRegister())
        return false;
    const SIRSource& old = ir.TiedSource(0);
    const CIRInstruction* write = chains.Definition(old.reg);
    const uint32_t tied = ir.GetRegularSourceCount();
    if (IsUndefined(write) && !ir.IsPredicated()) {
        DropSource(ir, tied);
        return true;
    }
    if (write == &ir || !IsPartialWrite(write) || !Fits(old.TiedMask(), HandedOn(*write)))
        return false;
    const SIRSource& older = write->TiedSource(0);
    if (!older.IsRegister()) {
        DropSource(ir, tied);
        return true;
    }
    if (older.span != old.span || older.reg == old.reg)
        return false;
    return SetSourceRegister(ir, tied, older.reg);
}

void CForwardPartialWritesPass::VisitBlock(CBasicBlock& block)
{
    uint32_t position = 0;
    for (CIRInstruction& ir : block.Instructions())
        ir.position = position++;
    CPass::VisitBlock(block);
}

bool CForwardPartialWritesPass::Visit(CIRInstruction& ir)
{
    // A value with more users than this lives on anyway.
    constexpr uint32_t kMostUsers = 32;
    using enum IROpcode;
    bool changed = false;
    if (IsPartialWrite(&ir) && ir.TiedSource(0).IsRegister() &&
        ir.TiedSource(0).span == ir.Destination(0).span) {
        const uint32_t oldRegister = ir.TiedSource(0).reg;
        if (IsUndefined(chains.Definition(oldRegister))) {
            DropSource(ir, ir.GetRegularSourceCount());
            changed = true;
        } else if (!chains.HasMoreUsesThan(oldRegister, kMostUsers)) {
            for (CIRInstruction& user : chains.UsersOf(oldRegister))
                changed |= ForwardTo(ir, user) != 0;
        }
    }
    if (ir.opcode == BoundPairedOffsetReadVec4 || ir.opcode == AddressPairedOffsetReadVec4)
        changed |= WidenBroadcast(ir);
    return changed;
}

// Lets a user of the old register that comes after the write read the new one.
uint32_t CForwardPartialWritesPass::ForwardTo(CIRInstruction& write, CIRInstruction& user)
{
    const bool isBehind = user.block == write.block ? user.position > write.position
                                                    : CFlowGraph::Dominates(*write.block, *user.block);
    if (!isBehind || user.DestinationCount() != 1 || user.IsPhi())
        return 0;
    const uint32_t oldRegister = write.TiedSource(0).reg;
    uint32_t changes = 0;
    for (uint32_t i = 0; i < user.SourceCount() && Ok(Status()); ++i) {
        if (!user.Source(i).IsRegister(oldRegister) || !Fits(GetSourceChannelsRead(user, i), HandedOn(write)))
            continue;
        SetSourceRegister(user, i, write.Destination(0).reg);
        ++changes;
    }
    return changes;
}

// Paired offset reads take as many components as their offset has. An offset that is the same in all
// components comes from an instruction that may as well compute all of them.
bool CForwardPartialWritesPass::WidenBroadcast(CIRInstruction& read)
{
    SIRSource& offset = read.Source(0);
    CIRInstruction* definition = offset.IsRegister() ? chains.Definition(offset.reg) : nullptr;
    if (!definition || !IsBroadcast(offset.swizzle) || offset.swizzle == kIdentitySwizzle ||
        chains.OnlyUser(offset.reg) != &read || definition->opcode == IROpcode::DeclarePayloadRegister ||
        definition->TiedSourceCount() != 0 || definition->ExtraSourceCount() != 0)
        return false;
    const uint32_t index = definition->FindRegisterOperand(offset.reg);
    const auto isSameInAll = [](const SIRSource& s) { return !s.IsRegister() || IsBroadcast(s.swizzle); };
    if (index >= definition->DestinationCount() || !definition->UsesWriteMask(index, false) ||
        !std::ranges::all_of(definition->Sources(), isSameInAll))
        return false;
    SIRDestination& destination = definition->Destination(index);
    if (!(destination.writeMask >> SwizzleComponent(offset.swizzle, 0) & 1))
        return false;
    destination.writeMask = kAllComponents;
    offset.swizzle = kIdentitySwizzle;
    return true;
}

} // namespace OXA
