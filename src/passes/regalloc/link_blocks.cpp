#include "passes/regalloc/link_blocks.h"

#include "ir/graph/flow_roles.h"
#include "passes/regalloc/renumbering.h"
#include "support/bit_set.h"
#include "support/hash_map.h"

#include <algorithm>

namespace OXA {
namespace {

// Has the place where execution goes on, and that where those wait who jump.
bool LeavesRound(const CIRInstruction* last)
{
    const FlowRole role = RoleOf(last);
    return role == FlowRole::StartsRound || role == FlowRole::LeavesLoop;
}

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
    FindEmptyRuns();
    for (uint32_t waiting = 0; waiting < code_.Size() && Ok(Status()); ++waiting)
        for (uint32_t i = firstBehind_[waiting]; i < waiting; ++i)
            if (code_[i]->controlLevel != kUniform || runsEmpty_[i])
                Link(*code_[i], *code_[waiting]);
    LinkSubroutines();
}

// When all channels of a thread leave a loop or its round, the code between the two places of their jump runs
// for none of them. Its instructions without a mask write all the same.
void CLinkBlocksPass::FindEmptyRuns()
{
    HashMap<uint32_t, uint32_t> places; // by label
    Array<uint32_t> begins, ends;       // of such code, by position
    if (!Check(runsEmpty_.Resize(code_.Size())) || !Check(begins.Resize(code_.Size() + 1)) ||
        !Check(ends.Resize(code_.Size() + 1)))
        return;
    for (uint32_t i = 0; i < code_.Size(); ++i)
        for (const CIRInstruction& ir : code_[i]->Instructions())
            if (ir.kind == IRKind::Label)
                Check(places.Insert(ir.Source(0).Immediate(), i));
    for (const CBasicBlock* block : code_) {
        const CIRInstruction* const jump = block->Instructions().Last();
        if (!LeavesRound(jump))
            continue;
        const uint32_t* const next = places.Find(jump->Source(0).Immediate());
        const uint32_t* const waiting = places.Find(jump->Source(1).Immediate());
        if (next && waiting && *next < *waiting) {
            ++begins[*next];
            ++ends[*waiting];
        }
    }
    for (uint32_t i = 0, runs = 0; i < code_.Size(); ++i) {
        runs += begins[i] - ends[i];
        runsEmpty_[i] = runs != 0;
    }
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
    Check(block.elsewhere.PushBack(&other));
    CountChange();
}

// Who waits for a call to return waits for all that the function does and calls. All blocks of a function
// have the same ones behind their own, which liveness counts on to be fast.
void CLinkBlocksPass::LinkCallees()
{
    Array<CBasicBlock*> blocks;
    ForEachBlock(program, [&](CBasicBlock& block) {
        block.position = blocks.Size();
        Check(blocks.PushBack(&block));
    });
    HashMap<uint64_t, CDynamicBitSet> waiting; // by function: for a call of it
    const auto waitingFor = [&](const CIRFunction& function) {
        return waiting.Find(reinterpret_cast<uintptr_t>(&function));
    };
    Array<CIRFunction*> callers;
    ForEachFunction(program, [&](CIRFunction& function) {
        Check(waiting.Insert(reinterpret_cast<uintptr_t>(&function), {}));
        Check(callers.PushBack(&function));
    });
    while (Ok(Status()) && !callers.Empty()) {
        const CIRFunction& caller = *callers.PopBack();
        for (const CBasicBlock& block : caller.flowGraph->Blocks()) {
            for (const CIRInstruction& ir : block.Instructions()) {
                CIRFunction* const callee = block.holdsCall ? FindCallee(program, ir) : nullptr;
                if (!callee || !Ok(Status()))
                    continue;
                CDynamicBitSet& known = *waitingFor(*callee);
                bool added = false;
                for (const CBasicBlock* other : block.elsewhere)
                    if (!known.Test(other->position))
                        added = Check(known.Set(other->position));
                Check(known.UnionWith(*waitingFor(caller), added));
                if (added)
                    Check(callers.PushBack(callee));
            }
        }
    }

    CDynamicBitSet own; // for a function that calls itself
    ForEachFunction(program, [&](const CIRFunction& function) {
        const CDynamicBitSet* const known = waitingFor(function);
        for (CBasicBlock& block : function.flowGraph->Blocks()) {
            own.ClearAll();
            for (const CBasicBlock* other : block.elsewhere)
                Check(own.Set(other->position));
            for (uint32_t i = known ? known->FindNext(0) : 0; known && i < known->Size() && Ok(Status());
                 i = known->FindNext(i + 1))
                if (!own.Test(i))
                    Check(block.elsewhere.PushBack(blocks[i]));
        }
    });
}

// True when somebody waits for the block who did not before.
bool CLinkBlocksPass::AddWaiting(CBasicBlock& block, const Array<CBasicBlock*>& waiting)
{
    bool added = false;
    for (uint32_t i = 0; i < waiting.Size(); ++i) { // a subroutine that calls itself adds to its own
        if (block.elsewhere.Contains(waiting[i]))
            continue;
        Check(block.elsewhere.PushBack(waiting[i]));
        added = true;
    }
    return added;
}

} // namespace OXA
