#include "passes/motion/hoist_from_loops.h"

#include "ir/values/access_versions.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

bool OpensLoop(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    return last && last->opcode == LoopStart;
}

bool ClosesLoop(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    return last && (last->opcode == LoopEnd || last->opcode == LoopEndConditional);
}

} // namespace

ErrorCode CHoistFromLoopsPass::IndexBlocks(const CFlowGraph& graph)
{
    blocks_.Clear();
    loops_.Clear();
    ErrorCode status = places_.Resize(graph.BlockNumberLimit());
    for (CBasicBlock& block : graph.Blocks()) {
        if (Ok(status))
            places_[block.number] = blocks_.Size();
        Merge(status, blocks_.PushBack(&block));
    }
    Merge(status, ends_.Resize(blocks_.Size()));
    if (Ok(status))
        std::fill_n(&ends_[0], ends_.Size(), 0);
    return status;
}

// Inner loops come first: what they hand on stands in front of them then, where the loop around them finds
// it.
void CHoistFromLoopsPass::VisitFunction(CIRFunction& function)
{
    const CFlowGraph& graph = *function.flowGraph;
    if (graph.BlockCount() == 0 || !Check(IndexBlocks(graph)))
        return;
    for (uint32_t i = 0; i < blocks_.Size() && Ok(Status()); ++i) {
        if (blocks_[i]->isMarked && !loops_.Empty())
            loops_.Back().isMarked = true;
        if (ClosesLoop(*blocks_[i]) && !loops_.Empty()) {
            const Loop loop = loops_.Back();
            if (!loop.isMarked)
                HoistFrom(loop, i);
            ends_[loop.before] = i;
            loops_.PopBack();
            if (loop.isMarked && !loops_.Empty())
                loops_.Back().isMarked = true;
        }
        if (OpensLoop(*blocks_[i]))
            Check(loops_.PushBack({i}));
    }
}

void CHoistFromLoopsPass::HoistFrom(const Loop& loop, uint32_t last)
{
    for (uint32_t i = loop.before + 1; i <= last && Ok(Status()); ++i) {
        HoistFrom(*blocks_[i], loop, last);
        i = std::max(i, ends_[i]); // past a loop in this one
    }
}

bool CHoistFromLoopsPass::IsInside(const SIRSource& source, const Loop& loop, uint32_t last) const
{
    const CIRInstruction* definition = DefinitionOf(source);
    if (!definition || !definition->block || definition->block->graph != blocks_[0]->graph)
        return false;
    const uint32_t place = places_[definition->block->number];
    return place > loop.before && place <= last;
}

bool CHoistFromLoopsPass::MayHoist(const CIRInstruction& ir, const Loop& loop, uint32_t last) const
{
    if (!ir.IsHoistable() || !ir.IsMovable() || ir.IsPhi() || ir.kind == IRKind::Declaration ||
        ir.BlocksSinkingIntoUse() || ir.AllDestinationCount() == 0 || ir.Has(IRTrait::VariesByPlace))
        return false;
    for (const SIRSource& source : ir.AllSources())
        if (source.IsRegister() && IsInside(source, loop, last))
            return false;
    // Nothing may write in the loop what is read.
    const CAccessVersions* versions = blocks_[0]->graph->function.accessVersions.Get();
    const uint32_t item = versions ? versions->ItemOf(ir) : CAccessVersions::kUntracked;
    return item == CAccessVersions::kUntracked ||
           versions->AtEndOf(*blocks_[loop.before], item) == versions->AtEndOf(*blocks_[last], item);
}

void CHoistFromLoopsPass::HoistFrom(CBasicBlock& block, const Loop& loop, uint32_t last)
{
    CBasicBlock& before = *blocks_[loop.before];
    for (CIRInstruction *ir = block.Instructions().First(), *next; ir && Ok(Status()); ir = next) {
        next = ir->next;
        if (!MayHoist(*ir, loop, last))
            continue;
        uint32_t registers = 0;
        for (const SIRDestination& destination : ir->Destinations())
            registers += destination.span;
        if (loop.registers + registers > spareRegisters_)
            continue;
        if (!Check(before.InsertInstructionBefore(before.Instructions().Last(), block.TakeInstruction(*ir))))
            return;
        CountChange();
        for (uint32_t i = 0; i < loops_.Size(); ++i)
            loops_[i].registers += registers;
    }
}

} // namespace OXA
