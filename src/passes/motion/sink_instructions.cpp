#include "passes/motion/sink_instructions.h"

#include "ir/values/access_versions.h"
#include "ir/values/other_channels.h"

namespace OXA {
namespace {

// Whether the user takes values from channels that may have gone another way.
bool NeedsOtherChannels(const CIRInstruction& user, const SIRSource& source, const CIRInstruction& ir)
{
    return CrossesChannels(source) || (user.noMask && !ir.noMask) || user.Has(IRTrait::WholeFlags) ||
           user.Has(IRTrait::NeverUniform);
}

} // namespace

// Whether the child, which the block dominates, runs on fewer ways than the block, and not in more loops.
bool CSinkInstructionsPass::RunsLess(const CBasicBlock& child, const CBasicBlock& block) const
{
    return GetBlockLoopDepth(child) == GetBlockLoopDepth(block) && !CFlowGraph::PostDominates(child, block);
}

// The next block towards the user in the dominator tree; null where it runs as often.
CBasicBlock* CSinkInstructionsPass::FindTargetFor(const CIRInstruction& ir, const CBasicBlock& user) const
{
    for (CBasicBlock& child : ir.block->Dominated())
        if (CFlowGraph::Dominates(child, user))
            return RunsLess(child, *ir.block) ? &child : nullptr;
    return nullptr;
}

CBasicBlock* CSinkInstructionsPass::FindTarget(const CIRInstruction& ir) const
{
    CBasicBlock* target = nullptr;
    const auto isBehind = [&](const CBasicBlock* block) {
        if (!block || block == ir.block || block->graph != ir.block->graph)
            return false;
        if (!target)
            target = FindTargetFor(ir, *block);
        return target && CFlowGraph::Dominates(*target, *block);
    };
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        const SIRDestination& destination = ir.Destination(i);
        if (!destination.IsRegister())
            continue;
        const bool isSinking = chains.AllReads(destination.reg, [&](const CIRInstruction& user, uint32_t s) {
            // Some users read the values of other channels, which may go another way.
            if (user.BlocksSinkingIntoUse() || NeedsOtherChannels(user, user.Source(s), ir))
                return false;
            // A phi reads its source where the predecessor ends; those at a function's start, where it is
            // called.
            if (!user.IsPhi())
                return isBehind(user.block);
            const BlockEdges& ways = user.block->predecessors;
            const auto& phi = As<CIRPhi>(user);
            bool areBehind = true;
            for (uint32_t way = phi.FirstWayOf(s); way < phi.PastWaysOf(s) && areBehind; ++way)
                areBehind = isBehind(way < ways.Size() ? ways[way] : nullptr);
            return areBehind;
        });
        if (!isSinking)
            return nullptr;
    }
    return target;
}

void CSinkInstructionsPass::VisitBlock(CBasicBlock& block)
{
    bool hasTargets = false;
    for (const CBasicBlock& child : block.Dominated())
        hasTargets |= RunsLess(child, block);
    if (!hasTargets)
        return;
    const CAccessVersions* versions = block.graph->function.accessVersions.Get();
    for (CIRInstruction& ir : block.Instructions().Reversed()) {
        // The last block of a loop may run when all channels have left it: then there is no first one.
        if (ir.opcode == IROpcode::FirstEnabledChannel)
            continue;
        if (!ir.IsMovable() || ir.BlocksSinkingIntoUse() || ir.Has(IRTrait::WholeFlags) ||
            ir.kind == IRKind::Declaration || ir.AllDestinationCount() == 0)
            continue;
        CBasicBlock* target = FindTarget(ir);
        const uint32_t item = target && versions ? versions->ItemOf(ir) : CAccessVersions::kUntracked;
        const bool mayRead = item == CAccessVersions::kUntracked ||
                             (versions->AtEndOf(block, item) == ir.GetAccessVersion() &&
                              versions->AtEndOf(*target, item) == ir.GetAccessVersion());
        if (!target || !mayRead)
            continue;
        target->MoveInstructionHere(ir, target->FindFirstNonLeadingInstruction(true));
        CountChange();
    }
}

} // namespace OXA
