#include "passes/base/pass.h"

#include "ir/classes/factories.h"
#include "ir/flat_list.h"
#include "ir/opcode_traits.h"
#include "ir/values/replacement.h"

#include <algorithm>
#include <ranges>

namespace OXA {

CPass::CPass(CIRProgram& program) : program(program), chains(program.chains)
{
    program.features.Set(IRFeature::Changed, false);
}

void CPass::ReportChanged()
{
    if (changes_ > 0)
        program.features.Set(IRFeature::Changed);
}

ErrorCode CPass::Run()
{
    VisitProgram();
    if (changes_ > 0)
        program.valid.KeepOnly(Keeps());
    return status_;
}

void CPass::VisitProgram()
{
    for (uint32_t i = program.functions.Size(); i-- > 0 && Ok(status_);)
        if (CIRFunction* function = program.functions[i].Get(); function && function->flowGraph)
            VisitFunction(*function);
}

void CPass::VisitFunction(CIRFunction& function)
{
    const CFlowGraph& graph = *function.flowGraph;
    const auto visit = [this](const auto& blocks) {
        for (CBasicBlock& block : blocks) {
            if (!Ok(status_))
                return;
            VisitBlock(block);
        }
    };
    switch (Order()) {
    case BlockOrder::Code:
        return visit(graph.Blocks());
    case BlockOrder::CodeFromEnd:
        return visit(graph.Blocks().Reversed());
    case BlockOrder::Forward:
        return visit(graph.ForwardOrder() |
                     std::views::transform([](CBasicBlock* b) -> CBasicBlock& { return *b; }));
    case BlockOrder::Backward:
        return visit(graph.ForwardOrder() | std::views::reverse |
                     std::views::transform([](CBasicBlock* b) -> CBasicBlock& { return *b; }));
    }
}

void CPass::VisitBlock(CBasicBlock& block)
{
    if (!block.kinds.HasAnyOf(visitedKinds_))
        return;
    const bool startsAtEnd = Order() == BlockOrder::Backward || Order() == BlockOrder::CodeFromEnd;
    link_ = startsAtEnd ? &CIRInstruction::previous : &CIRInstruction::next;
    next_ = startsAtEnd ? block.Instructions().Last() : block.Instructions().First();
    block_ = &block;
    const ptrdiff_t ahead = startsAtEnd ? -CIRInstruction::kBytesAhead : CIRInstruction::kBytesAhead;
    assert(!program.visited);
    while (next_ && Ok(status_)) {
        CIRInstruction& ir = *next_;
        FetchAhead(&ir, ahead);
        next_ = ir.*link_;
        if (!visitedKinds_.Has(ir.kind))
            continue;
        // No RefPtr: its count would make every instruction wait to be written back to memory.
        program.visited = &ir;
        changes_ += Visit(ir);
        if (program.removedWhileVisited)
            program.removedWhileVisited.Reset();
    }
    program.visited = nullptr;
    block_ = nullptr;
}

// --- Changes

bool CPass::Insert(CBasicBlock& block, CIRInstruction* place, RefPtr<CIRInstruction> added)
{
    CIRInstruction* const instruction = added.Get();
    if (!Check(block.InsertInstructionBefore(place, std::move(added))))
        return false;
    if (&block == block_ && instruction->*link_ == next_)
        next_ = instruction;
    CountChange();
    return true;
}

bool CPass::InsertBefore(CIRInstruction& place, RefPtr<CIRInstruction> added)
{
    return Insert(*place.block, &place, std::move(added));
}

bool CPass::InsertAfter(CIRInstruction& place, RefPtr<CIRInstruction> added)
{
    return Insert(*place.block, place.next, std::move(added));
}

bool CPass::InsertBehindPhis(CBasicBlock& block, RefPtr<CIRInstruction> added)
{
    return Insert(block, block.FindFirstNonLeadingInstruction(true), std::move(added));
}

bool CPass::InsertBehindPhis(CBasicBlock& block, CIRBlock& code)
{
    return Insert(block, block.FindFirstNonLeadingInstruction(true), code);
}

bool CPass::InsertAtEntry(RefPtr<CIRInstruction> added)
{
    return Insert(*program.functions[0]->flowGraph->entry, FindEntryPlace(), std::move(added));
}

bool CPass::Insert(CBasicBlock& block, CIRInstruction* place, CIRBlock& code)
{
    while (CIRInstruction* const first = code.instructions.First()) {
        for (uint32_t i = 0; i < first->DestinationCount(); ++i)
            if (first->IsScratchDestination(i))
                first->Destination(i).reg = NewRegister(first->Destination(i).span);
        if (place)
            first->sourceIndex = place->sourceIndex;
        if (!Insert(block, place, code.instructions.Remove(*first)))
            return false;
    }
    return true;
}

void CPass::Remove(CIRInstruction& ir)
{
    if (&ir == next_)
        next_ = ir.*link_;
    ir.block->RemoveInstruction(ir);
    CountChange();
}

bool CPass::Replace(CIRInstruction& ir, RefPtr<CIRInstruction> replacement)
{
    if (!InsertAfter(ir, std::move(replacement)))
        return false;
    Remove(ir);
    return true;
}

bool CPass::Replace(CIRInstruction& ir, IROpcode opcode, std::initializer_list<SIRSource> sources)
{
    RefPtr<CIRInstruction> replacement = CreateReplacement(ir, opcode);
    if (replacement) {
        std::ranges::copy(sources, replacement->AllSources().begin());
        if (TraitsOf(opcode).Has(IRTrait::LikeResult))
            replacement->Destination(0).type = ir.Destination(0).type;
    }
    return Replace(ir, std::move(replacement));
}

SIRSource CPass::ComputeFor(CIRInstruction& reader, IROpcode opcode, std::initializer_list<SIRSource> sources)
{
    SIRSource result;
    SIRDestination destination = reader.Destination(0);
    RefPtr<CIRInstruction> operation =
        CreateInstruction(reader.home, opcode, reader.width, {.registers = destination.span});
    if (operation) {
        RunLike(*operation, reader);
        std::ranges::copy(sources, operation->AllSources().begin());
        if (!TraitsOf(opcode).Has(IRTrait::LikeResult))
            destination.type = operation->Destination(0).type;
        destination.reg = NewRegister(destination.span);
        destination.saturate = false;
        operation->Destination(0) = destination;
        static_cast<SIROperand&>(result) = destination;
    }
    InsertBefore(reader, std::move(operation));
    return result;
}

bool CPass::SetSource(CIRInstruction& ir, uint32_t index, const SIRSource& source)
{
    const SIRSource read = source; // a copy, for the source may be one of those that go
    chains.EndUseOfSource(ir, index);
    ir.Source(index) = read;
    CountChange();
    return !read.IsRegister() || Check(chains.AddUse(read.reg, ir, index));
}

bool CPass::SetSourceRegister(CIRInstruction& ir, uint32_t index, uint32_t reg)
{
    SIRSource source = ir.Source(index);
    source.reg = reg;
    return SetSource(ir, index, source);
}

void CPass::DropSource(CIRInstruction& ir, uint32_t index)
{
    chains.EndUseOfSource(ir, index);
    SIRSource& source = ir.Source(index);
    source.reg = 0;
    source.span = 0;
    source.swizzle = 0;
    CountChange();
}

bool CPass::SetDestination(CIRInstruction& ir, uint32_t index, const SIRDestination& destination)
{
    chains.ClearDefinitionOf(ir, index);
    ir.Destination(index) = destination;
    CountChange();
    return !destination.IsRegister() || Check(chains.SetDefinition(destination.reg, &ir));
}

bool CPass::Rename(uint32_t oldRegister, uint32_t newRegister)
{
    CountChange();
    return Check(chains.ReplaceRegister(oldRegister, newRegister));
}

} // namespace OXA
