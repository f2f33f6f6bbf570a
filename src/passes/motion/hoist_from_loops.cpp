#include "passes/motion/hoist_from_loops.h"

#include "ir/graph/flow_roles.h"
#include "ir/values/access_versions.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"
#include "passes/analysis/remove_dead_code.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

// Loops that run once, as switches do, don't count: what one case computes would only take registers in all.
bool OpensLoop(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    return last && last->opcode == LoopStart && !last->singlePass;
}

bool ClosesLoop(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    return OXA::ClosesLoop(last) && !last->singlePass;
}

// Whether all that the copy writes is the unchanged value of another register.
bool IsWholeCopy(const CIRInstruction& ir)
{
    if (!ir.IsMove() || ir.IsPredicated() || ir.AllSourceCount() != 1 || ir.AllDestinationCount() != 1)
        return false;
    const SIRSource& source = ir.Source(0);
    const SIRDestination& copy = ir.Destination(0);
    return ReadsPlainRegister(source) && source.span == copy.span && source.packing == copy.packing &&
           source.halfStride == copy.halfStride && !copy.saturate;
}

} // namespace

// Copies in a loop may have served only instructions that were hoisted.
void CHoistFromLoopsPass::VisitProgram()
{
    CPass::VisitProgram();
    if (Changes() != 0 && Ok(Status()))
        Check(RunPass<CRemoveDeadCodePass>(program));
}

// Inner loops come first: what is hoisted from them stands in front of them then, where the loop around them
// finds it.
void CHoistFromLoopsPass::VisitFunction(CIRFunction& function)
{
    const Array<CBasicBlock*>& code = function.flowGraph->Tables().code;
    blocks_ = {code.Data(), code.Size()};
    loops_.Clear();
    ends_.Clear();
    if (!Check(ends_.Resize(code.Size())))
        return;
    for (uint32_t i = 0; i < blocks_.size() && Ok(Status()); ++i) {
        if (blocks_[i]->isMarked && !loops_.Empty())
            loops_.Back().isMarked = true;
        if (ClosesLoop(*blocks_[i]) && !loops_.Empty()) {
            const Loop& loop = loops_.Back(); // HoistFrom counts its registers meanwhile
            const bool isMarked = loop.isMarked;
            if (!isMarked)
                HoistFrom(loop, i);
            ends_[loop.before] = i;
            loops_.PopBack();
            if (isMarked && !loops_.Empty())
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

const CIRInstruction* CHoistFromLoopsPass::DefinitionInside(uint32_t reg, const Loop& loop,
                                                            uint32_t last) const
{
    const CIRInstruction* definition = chains.Definition(reg);
    if (!definition || !definition->block || definition->block->graph != blocks_[0]->graph)
        return nullptr;
    const uint32_t place = definition->block->number;
    return place > loop.before && place <= last ? definition : nullptr;
}

// What to read in front of the loop: for a copy, its original. None where the loop computes the value.
std::optional<uint32_t> CHoistFromLoopsPass::FindInFront(const CIRInstruction& reader, uint32_t reg,
                                                         const Loop& loop, uint32_t last) const
{
    constexpr uint32_t kMostCopies = 16;
    for (uint32_t copies = 0; copies <= kMostCopies; ++copies) {
        const CIRInstruction* copy = DefinitionInside(reg, loop, last);
        if (!copy)
            return reg;
        if (!IsWholeCopy(*copy) || !MayShareChannels(*copy, reader))
            return {};
        reg = copy->Source(0).reg;
    }
    return {};
}

// Whether only phis read the result. Without the instruction they would need a copy, which takes as long.
bool CHoistFromLoopsPass::OnlyFeedsMerges(const CIRInstruction& ir) const
{
    if (ir.kind != IRKind::ScalarAlu || ir.DestinationCount() != 1)
        return false;
    for (const CIRInstruction& user : chains.UsersOf(ir.Destination(0).reg))
        if (!user.IsPhi())
            return false;
    return true;
}

bool CHoistFromLoopsPass::MayHoist(const CIRInstruction& ir, const Loop& loop, uint32_t last) const
{
    if (!ir.IsHoistable() || !ir.IsMovable() || ir.IsPhi() || ir.kind == IRKind::Declaration ||
        ir.BlocksSinkingIntoUse() || ir.AllDestinationCount() == 0 || ir.Has(IRTrait::VariesByPlace) ||
        OnlyFeedsMerges(ir))
        return false;
    for (const SIRSource& source : ir.AllSources())
        if (source.IsRegister() && !FindInFront(ir, source.reg, loop, last))
            return false;
    // The loop must not write memory that is read: neither for the next round nor, on a way out, in this one.
    const CAccessVersions* versions = blocks_[0]->graph->function.accessVersions.Get();
    const uint32_t item = versions ? versions->ItemOf(ir) : CAccessVersions::kUntracked;
    if (item == CAccessVersions::kUntracked)
        return true;
    const uint32_t before = versions->AtEndOf(*blocks_[loop.before], item);
    return ir.GetAccessVersion() == before && versions->AtEndOf(*blocks_[last], item) == before;
}

// How many more registers the loop needs when the instruction is hoisted. Sources that nothing else reads
// free theirs, and results that were hoisted from an inner loop are counted already.
uint32_t CHoistFromLoopsPass::CountAdded(const CIRInstruction& ir, const Loop& loop, uint32_t last) const
{
    uint32_t results = 0, freed = 0;
    for (const SIRDestination& destination : ir.Destinations()) {
        if (hoisted_.Test(destination.reg))
            return 0;
        results += destination.span;
    }
    for (const SIRSource& source : ir.Sources())
        if (source.IsRegister() && chains.OnlyUser(source.reg) == &ir &&
            !DefinitionInside(source.reg, loop, last))
            freed += source.span;
    return results - std::min(results, freed);
}

void CHoistFromLoopsPass::HoistFrom(CBasicBlock& block, const Loop& loop, uint32_t last)
{
    CBasicBlock& before = *blocks_[loop.before];
    for (CIRInstruction *ir = block.Instructions().First(), *next; ir && Ok(Status()); ir = next) {
        next = ir->next;
        if (!MayHoist(*ir, loop, last))
            continue;
        const uint32_t registers = CountAdded(*ir, loop, last);
        if (loop.registers + registers > spareRegisters_)
            continue;
        for (uint32_t i = 0; i < ir->AllSourceCount(); ++i)
            if (const SIRSource& source = ir->Source(i); source.IsRegister())
                if (const uint32_t reg = *FindInFront(*ir, source.reg, loop, last); reg != source.reg)
                    SetSourceRegister(*ir, i, reg);
        before.MoveInstructionHere(*ir, before.Instructions().Last());
        CountChange();
        for (uint32_t i = 0; i < ir->DestinationCount(); ++i)
            if (const SIRDestination& destination = ir->Destination(i);
                destination.IsRegister() && !hoisted_.Test(destination.reg))
                NumberAnew(*ir, i);
        for (uint32_t i = 0; i < loops_.Size(); ++i)
            loops_[i].registers += registers;
    }
}

// Results that are alive in the whole loop get neighbouring numbers, for all of its blocks keep them in sets.
void CHoistFromLoopsPass::NumberAnew(CIRInstruction& ir, uint32_t index)
{
    SIRDestination result = ir.Destination(index);
    const uint32_t old = result.reg;
    result.reg = NewRegister(result.span);
    if (Rename(old, result.reg) && SetDestination(ir, index, result))
        Check(hoisted_.Set(result.reg));
}

} // namespace OXA
