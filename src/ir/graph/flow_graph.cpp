/*
 * Edits the block list of one function and the edges between its blocks, and prepares the tables
 * from which FindDominators builds orders and trees. An edge is kept at both ends, as a successor
 * and as a predecessor, so the editing methods change the two together. Block numbers may have
 * gaps after a removal; ComputeTrees closes them first, because the tables are indexed by number.
 */
#include "ir/graph/flow_graph.h"

#include "ir/graph/dominators.h"
#include "ir/program/ir_program.h"

namespace OXA {

CFlowGraph::~CFlowGraph() = default;

void CFlowGraph::RenumberBlocks()
{
    numberLimit_ = 0;
    for (CBasicBlock& block : blocks_)
        block.number = numberLimit_++;
}

CBasicBlock* CFlowGraph::CreateBlockBefore(CBasicBlock* place, const SBlockDepths& depths)
{
    RefPtr<CBasicBlock> block = MakePooled<CBasicBlock>(program.pool, *this, numberLimit_, depths);
    CBasicBlock* created = block.Get();
    if (created) {
        ++numberLimit_;
        // The list takes over the reference here, which is why the plain pointer was fetched
        // before.
        blocks_.InsertBefore(place, std::move(block));
    }
    return created;
}

CBasicBlock* CFlowGraph::CreateBlockAfter(CBasicBlock* previous, const SBlockDepths& depths)
{
    CBasicBlock* block = CreateBlockBefore(nullptr, depths);
    if (block && previous && !Ok(Connect(*previous, *block)))
        return nullptr;
    return block;
}

CBasicBlock* CFlowGraph::PrependEntryBlock()
{
    CBasicBlock* block = CreateBlockBefore(entry, {});
    if (!block || !Ok(Connect(*block, *entry)))
        return nullptr;
    entry = block;
    return block;
}

RefPtr<CBasicBlock> CFlowGraph::RemoveBlock(CBasicBlock& block)
{
    for (CIRInstruction& instruction : block.Instructions())
        program.chains.Unregister(instruction);
    return blocks_.Remove(block);
}

ErrorCode CFlowGraph::Connect(CBasicBlock& from, CBasicBlock& to)
{
    ErrorCode status = from.successors.PushBack(&to);
    // Takes the successor back if the predecessor cannot be stored, so that no half edge remains.
    if (Ok(status) && !Ok(status = to.predecessors.PushBack(&from)))
        from.successors.PopBack();
    return status;
}

ErrorCode CFlowGraph::Disconnect(CBasicBlock& from, CBasicBlock& to)
{
    const ErrorCode status = from.RemoveSuccessor(to);
    return Ok(status) ? to.RemovePredecessor(from) : status;
}

ErrorCode CFlowGraph::TakeOverSuccessors(CBasicBlock& block, CBasicBlock& oldBlock)
{
    // With room for all successors reserved first, running out of memory here leaves the edges
    // untouched.
    ErrorCode status = block.successors.Reserve(block.successors.Size() + oldBlock.successors.Size());
    if (!Ok(status))
        return status;
    for (CBasicBlock* successor : oldBlock.successors) {
        Merge(status, block.successors.PushBack(successor));
        Merge(status, successor->ReplacePredecessor(oldBlock, block));
    }
    // If the old block led to A and B, the new one now does, and both name it as predecessor.
    // Clearing comes before connecting, so the old block keeps just the edge to the new one.
    oldBlock.successors.Clear();
    Merge(status, Connect(oldBlock, block));
    return status;
}

ErrorCode CFlowGraph::LeaveEndlessLoops()
{
    if (!hasLoops)
        return ErrorCode::Success;
    for (CBasicBlock& block : blocks_) {
        // Only a block whose single successor is itself qualifies, and only if the next block lies
        // in fewer loops: depth 2 before depth 1 gets an edge, depth 2 before depth 2 does not.
        if (block.successors.Size() != 1 || block.successors[0] != &block || !block.next ||
            block.next->depths.loop >= block.depths.loop)
            continue;
        if (!Ok(Connect(block, *block.next)))
            return ErrorCode::OutOfMemory;
    }
    return ErrorCode::Success;
}

ErrorCode CFlowGraph::ComputeTrees()
{
    tables_.code.Clear();
    const ErrorCode status = tables_.code.Reserve(blocks_.Count());
    if (!Ok(status))
        return status;
    // Numbers must match positions in tables_.code, since FindDominators uses the number of a root
    // as an index into it.
    RenumberBlocks();
    for (CBasicBlock& block : blocks_)
        (void)tables_.code.PushBack(&block);
    return FindDominators(tables_, *entry, *exit, order_);
}

} // namespace OXA
