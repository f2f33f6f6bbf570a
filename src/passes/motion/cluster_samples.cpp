#include "passes/motion/cluster_samples.h"

#include "passes/analysis/number_accesses.h"

#include <algorithm>

namespace OXA {

bool CClusterSamplesPass::IsMember(const CIRInstruction& ir) const
{
    const CIRInstruction* sample =
        ir.opcode == IROpcode::RegisterSplit && ir.IsReorderable() ? DefinitionOf(ir.Source(0)) : nullptr;
    return sample && sample->IsClusterSource();
}

// Whether nothing was written where it reads since the cluster's last sample.
bool CClusterSamplesPass::FindsSameBehind(const CIRInstruction& ir, const CIRInstruction& last) const
{
    const CAccessVersions* const versions = ir.block->graph->function.accessVersions.Get();
    const uint32_t item = versions->ItemOf(ir);
    if (item == CAccessVersions::kUntracked)
        return !ir.IsScratchArrayRead();
    const CIRInstruction& sample = *DefinitionOf(last.Source(0));
    return versions->AtStartOf(*ir.block, item) == ir.GetAccessVersion() ||
           (versions->ItemOf(sample) == item && sample.GetAccessVersion() == ir.GetAccessVersion());
}

// Moves a member behind the last one of the cluster, and with it what it needs and the block computes later.
// False where one of these instructions must stay.
bool CClusterSamplesPass::MoveWithSources(CIRInstruction& member, CIRInstruction& last)
{
    constexpr uint32_t kMostMoved = 64;
    if (!program.valid.accessVersions && !Check(RunPass<CNumberAccessesPass>(program)))
        return false;
    moved_.Clear();
    if (!Check(moved_.PushBack(&member)))
        return false;
    // An instruction is found before those that it reads, so the last one found moves first.
    uint32_t left = 4 * kMostMoved; // steps, for some instructions are visited again
    for (uint32_t i = 0; i < moved_.Size(); ++i) {
        const CIRInstruction& ir = *moved_[i];
        // A declaration stands behind the call whose result it names.
        if (ir.kind == IRKind::Declaration || ir.MustKeep() || ir.IsFlowBoundary() ||
            ir.Has(IRTrait::VariesByPlace) || !FindsSameBehind(ir, last) || moved_.Size() > kMostMoved ||
            --left == 0)
            return false;
        for (const SIRSource& source : ir.AllSources()) {
            CIRInstruction* definition = DefinitionOf(source);
            if (!definition || definition->block != member.block || definition->IsPhi() ||
                ahead_.Test(source.reg))
                continue;
            // One that was found before has to precede this reader, too: it is visited again as the last.
            if (const auto known = std::ranges::find(moved_, definition); known != moved_.end()) {
                i -= static_cast<uint32_t>(known - moved_.begin()) <= i;
                std::rotate(known, known + 1, moved_.end());
            } else if (!Check(moved_.PushBack(definition))) {
                return false;
            }
        }
    }
    CIRInstruction* place = last.next;
    for (uint32_t i = moved_.Size(); i-- > 0;) {
        CIRInstruction& ir = *moved_[i];
        for (const SIRDestination& destination : ir.AllDestinations())
            if (destination.IsRegister())
                Check(ahead_.Set(destination.reg));
        if (&ir == place) {
            place = place->next;
            continue;
        }
        ir.block->MoveInstructionHere(ir, place);
        CountChange();
    }
    return true;
}

void CClusterSamplesPass::VisitBlock(CBasicBlock& block)
{
    constexpr uint32_t kMostMembers = 4;
    constexpr uint32_t kFarthest = 256; // from the first one
    CIRInstruction* last = nullptr;
    uint32_t members = 0, distance = 0;
    ahead_.ClearAll();
    behind_.Clear();
    for (CIRInstruction *ir = block.Instructions().First(), *next; ir && Ok(Status());
         ir = next, ++distance) {
        next = ir->next;
        const bool isMember = IsMember(*ir);
        const bool joins = isMember && last && members < kMostMembers && distance < kFarthest;
        if (joins && MoveWithSources(*ir, *last)) {
            last = ir;
            ++members;
            continue;
        }
        for (const SIRDestination& destination : ir->AllDestinations())
            if (destination.IsRegister())
                Check(behind_.PushBack(destination.reg));
        if (!isMember)
            continue;
        last = ir;
        members = 1;
        distance = 0;
        for (const uint32_t reg : behind_)
            Check(ahead_.Set(reg));
        behind_.Clear();
    }
}

} // namespace OXA
