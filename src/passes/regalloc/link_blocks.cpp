#include "passes/regalloc/link_blocks.h"

#include "passes/regalloc/renumbering.h"

#include <algorithm>

namespace OXA {
namespace {

// Where a subroutine is called, or returns.
bool LeavesOrder(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    return last && (last->opcode == IROpcode::SubroutineCall || last->opcode == IROpcode::SubroutineReturn);
}

} // namespace

void CLinkBlocksPass::VisitProgram()
{
    CPass::VisitProgram();
    if (program.functions.Size() > 1)
        LinkCallees();
}

void CLinkBlocksPass::VisitFunction(CIRFunction& function)
{
    CFlowGraph& graph = *function.flowGraph;
    code_.Clear();
    if (!Check(positions_.Resize(graph.BlockNumberLimit())) ||
        !Check(firstBehind_.Resize(graph.BlockCount())))
        return;
    for (CBasicBlock& block : graph.Blocks()) {
        block.elsewhere.Clear();
        positions_[block.number] = code_.Size();
        firstBehind_[code_.Size()] = code_.Size();
        Check(code_.PushBack(&block));
    }
    if (!Ok(Status()))
        return;

    for (uint32_t i = 0; i < code_.Size(); ++i) {
        if (LeavesOrder(*code_[i]))
            continue;
        for (const CBasicBlock* successor : code_[i]->successors) {
            const uint32_t target = positions_[successor->number];
            NoteJump(i, *successor, i + 1);
            // Who leaves a loop waits behind it while the others go round.
            for (uint32_t body = target; body <= i; ++body)
                for (const CBasicBlock* exit : code_[body]->successors)
                    NoteJump(i, *exit, target);
        }
    }
    for (uint32_t waiting = 0; waiting < code_.Size(); ++waiting)
        for (uint32_t i = firstBehind_[waiting]; i < waiting; ++i)
            Link(*code_[i], *code_[waiting]);
    LinkSubroutines();
}

// Their code stands behind the rest, and runs in place of the call.
void CLinkBlocksPass::LinkSubroutines()
{
    Array<CBasicBlock*> callers;
    for (CBasicBlock* block : code_)
        if (block->holdsSubroutineCall)
            Check(callers.PushBack(block));
    while (Ok(Status()) && !callers.Empty()) {
        const CBasicBlock& caller = *callers.PopBack();
        for (CBasicBlock* entry : caller.successors) {
            if (!entry->isSubroutineEntry)
                continue;
            AddWaiting(*entry, caller.elsewhere);
            for (CBasicBlock* block : entry->subroutineBlocks)
                if (AddWaiting(*block, caller.elsewhere) && block->holdsSubroutineCall)
                    Check(callers.PushBack(block));
        }
    }
}

// The blocks from the first one on run while others wait at the target, if it lies behind them.
void CLinkBlocksPass::NoteJump(uint32_t from, const CBasicBlock& to, uint32_t firstOvertaken)
{
    const uint32_t target = positions_[to.number];
    if (target > from)
        firstBehind_[target] = std::min(firstBehind_[target], firstOvertaken);
}

void CLinkBlocksPass::Link(CBasicBlock& block, CBasicBlock& other)
{
    if (block.controlLevel == kUniform)
        return;
    Check(block.elsewhere.PushBack(&other));
    CountChange();
}

// Who waits for a call to return waits for all that the function does and calls.
void CLinkBlocksPass::LinkCallees()
{
    Array<CIRFunction*> callers;
    ForEachFunction(program, [&](CIRFunction& function) { Check(callers.PushBack(&function)); });
    while (Ok(Status()) && !callers.Empty()) {
        for (const CBasicBlock& block : callers.PopBack()->flowGraph->Blocks()) {
            for (const CIRInstruction& ir : block.Instructions())
                if (CIRFunction* callee = FindCallee(program, ir);
                    callee && AddWaiting(*callee, block.elsewhere))
                    Check(callers.PushBack(callee));
        }
    }
}

bool CLinkBlocksPass::AddWaiting(const CIRFunction& callee, const Array<CBasicBlock*>& waiting)
{
    bool added = false;
    for (CBasicBlock& block : callee.flowGraph->Blocks())
        added |= AddWaiting(block, waiting);
    return added;
}

bool CLinkBlocksPass::AddWaiting(CBasicBlock& block, const Array<CBasicBlock*>& waiting)
{
    bool added = false;
    for (uint32_t i = 0; i < waiting.Size(); ++i) { // a function that calls itself adds to its own
        if (block.elsewhere.Contains(waiting[i]))
            continue;
        Check(block.elsewhere.PushBack(waiting[i]));
        added = true;
    }
    return added;
}

} // namespace OXA
