#include "passes/motion/share_between_arms.h"

#include "ir/values/value_identity.h"

namespace OXA {
namespace {

// Between an arm and the place in front of it. The way there is looked at again and again.
constexpr uint32_t kMostBlocks = 8;

bool MayMove(const CIRInstruction& ir)
{
    return !ir.IsImmediateLoad() && ir.AllDestinationCount() == 1 && ir.IsHoistable() && ir.IsMovableWhole();
}

} // namespace

// Dominators first: what reads a value comes behind what computes it.
void CShareBetweenArmsPass::VisitFunction(CIRFunction& function)
{
    const CFlowGraph& graph = *function.flowGraph;
    uint32_t instructions = 0;
    for (const CBasicBlock& block : graph.Blocks())
        instructions += block.Instructions().Count();
    if (graph.BlockCount() < 4 || !Check(values_.Reset(instructions)) || !Check(sections_.Compute(graph)))
        return;
    for (CBasicBlock* block = graph.entry; block && Ok(Status()); block = block->NextInDominatorTree())
        VisitBlock(*block);
}

bool CShareBetweenArmsPass::IsInSameLoops(const CBasicBlock& place, const CBasicBlock& block) const
{
    const uint32_t loops = GetBlockLoopDepth(place);
    const CBasicBlock* at = &block;
    // Channels that jump back go on with the next round before others are through with theirs.
    if (loops != 0 && program.features.Has(IRFeature::Goto))
        return false;
    for (uint32_t i = 0; at && i < kMostBlocks && GetBlockLoopDepth(*at) == loops; ++i) {
        if (at == &place)
            return true;
        at = at->ImmediateDominator();
    }
    return false;
}

// The last block that leads to both, where all that they read is known. Null where they can't move there.
CBasicBlock* CShareBetweenArmsPass::FindPlace(const CIRInstruction& earlier, const CIRInstruction& ir) const
{
    CBasicBlock* place = earlier.block;
    for (uint32_t i = 0; place && !CFlowGraph::Dominates(*place, *ir.block); ++i)
        place = i < kMostBlocks ? place->ImmediateDominator() : nullptr;
    const auto reaches = [&](const CBasicBlock& block) {
        return IsInSameLoops(*place, block) && sections_.Reaches(*place, block);
    };
    return place && reaches(*earlier.block) && reaches(*ir.block) ? place : nullptr;
}

// A phi would need a copy of a value that stays alive, which takes as long as to compute it.
bool CShareBetweenArmsPass::FeedsPhi(const CIRInstruction& ir) const
{
    return !chains.AllReads(ir.Destination(0).reg,
                            [](const CIRInstruction& reader, uint32_t) { return !reader.IsPhi(); });
}

bool CShareBetweenArmsPass::Visit(CIRInstruction& ir)
{
    if (!MayMove(ir) || FeedsPhi(ir))
        return false;
    const uint32_t hash = ComputeValueHash(ir);
    CIRInstruction* const earlier = values_.Find(ir, hash, program.features.Has(IRFeature::TypedOperands));
    CBasicBlock* const place = earlier && earlier->block != ir.block ? FindPlace(*earlier, ir) : nullptr;
    const uint32_t registers = place && place != earlier->block ? ir.Destination(0).span : 0;
    if (!place || registers > spareRegisters_) {
        Check(values_.Add(ir, hash));
        return false;
    }
    if (place != earlier->block)
        place->MoveInstructionHere(*earlier, place->FindEndPlace());
    spareRegisters_ -= registers;
    if (Rename(ir.Destination(0).reg, earlier->Destination(0).reg))
        Remove(ir);
    return true;
}

} // namespace OXA
