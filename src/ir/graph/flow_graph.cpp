#include "ir/graph/flow_graph.h"

#include "ir/graph/dominators.h"
#include "ir/program/ir_program.h"

#include <algorithm>

namespace OXA {
namespace {

// Blocks inserted after the trees were built have no numbers; their own links lead up to older ones.
bool DominatesIn(SDominance CBasicBlock::*tree, const CBasicBlock& a, const CBasicBlock& b)
{
    if (a.graph != b.graph) // each function has numbers of its own
        return false;
    const SDominance& above = a.*tree;
    for (const CBasicBlock* at = &b; at; at = (at->*tree).immediate) {
        const SDominance& node = at->*tree;
        if (at == &a)
            return true;
        if (node.first != node.last && above.first != above.last)
            return node.first >= above.first && node.first < above.last;
        if (node.immediate == at)
            return false;
    }
    return false;
}

void UnlinkFromParent(SDominance CBasicBlock::*tree, CBasicBlock& block)
{
    CBasicBlock* parent = (block.*tree).immediate;
    if (!parent || parent == &block)
        return;
    CBasicBlock** link = &(parent->*tree).firstChild;
    while (*link != &block)
        link = &((*link)->*tree).nextSibling;
    *link = (block.*tree).nextSibling;
}

void LinkToParent(SDominance CBasicBlock::*tree, CBasicBlock& block, CBasicBlock& parent)
{
    (block.*tree).immediate = &parent;
    (block.*tree).nextSibling = std::exchange((parent.*tree).firstChild, &block);
}

// What a block dominated falls to the one above it.
void LeaveTree(SDominance CBasicBlock::*tree, CBasicBlock& block)
{
    SDominance& node = block.*tree;
    UnlinkFromParent(tree, block);
    while (CBasicBlock* child = node.firstChild) {
        node.firstChild = (child->*tree).nextSibling;
        if (node.immediate && node.immediate != &block)
            LinkToParent(tree, *child, *node.immediate);
        else
            (child->*tree).immediate = nullptr;
    }
}

void LeaveOrder(Array<CBasicBlock*>& order, const CBasicBlock& block)
{
    if (std::remove(order.begin(), order.end(), &block) != order.end())
        order.PopBack();
}

} // namespace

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
        created->isTemporary = hasSavedEdges_;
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
    LeaveTree(&CBasicBlock::dominators, block);
    LeaveTree(&CBasicBlock::postDominators, block);
    LeaveOrder(forward_, block);
    LeaveOrder(backward_, block);
    return blocks_.Remove(block);
}

ErrorCode CFlowGraph::SaveEdges()
{
    ErrorCode status = ErrorCode::Success;
    const auto save = [&status](Array<CBasicBlock*>& saved, const Array<CBasicBlock*>& blocks) {
        saved.Clear();
        for (CBasicBlock* block : blocks)
            Merge(status, saved.PushBack(block));
    };
    for (CBasicBlock& block : blocks_) {
        save(block.savedPredecessors, block.predecessors);
        save(block.savedSuccessors, block.successors);
    }
    hasSavedEdges_ = Ok(status);
    return status;
}

void CFlowGraph::RestoreEdges()
{
    if (!std::exchange(hasSavedEdges_, false))
        return;
    for (CBasicBlock& block : blocks_) {
        block.predecessors.Swap(block.savedPredecessors);
        block.successors.Swap(block.savedSuccessors);
        if (block.isTemporary)
            RemoveBlock(block);
    }
}

ErrorCode CFlowGraph::Connect(CBasicBlock& from, CBasicBlock& to)
{
    ErrorCode status = from.successors.PushBack(&to);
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
    ErrorCode status = block.successors.Reserve(block.successors.Size() + oldBlock.successors.Size());
    if (!Ok(status))
        return status;
    for (CBasicBlock* successor : oldBlock.successors) {
        Merge(status, block.successors.PushBack(successor));
        Merge(status, successor->ReplacePredecessor(oldBlock, block));
    }
    oldBlock.successors.Clear();
    Merge(status, Connect(oldBlock, block));
    return status;
}

ErrorCode CFlowGraph::ComputeBlockOrders()
{
    // A block that can only loop on itself gets a way out to the code behind it.
    for (CBasicBlock& block : blocks_) {
        if (block.successors.Size() != 1 || block.successors[0] != &block || !block.next ||
            block.next->depths.loop >= block.depths.loop)
            continue;
        if (!Ok(Connect(block, *block.next)))
            return ErrorCode::OutOfMemory;
    }
    ErrorCode status = OrderBlocks(blocks_, numberLimit_, *entry, kForward, forward_);
    Merge(status, OrderBlocks(blocks_, numberLimit_, *exit, kBackward, backward_));
    return status;
}

ErrorCode CFlowGraph::ComputeDominatorTree()
{
    return BuildDominatorTree(blocks_, numberLimit_, *entry, kForward);
}

ErrorCode CFlowGraph::ComputePostDominatorTree()
{
    return BuildDominatorTree(blocks_, numberLimit_, *exit, kBackward);
}

void CFlowGraph::ClearDominators()
{
    for (CBasicBlock& block : blocks_) {
        block.dominators = {.order = block.dominators.order};
        block.postDominators = {.order = block.postDominators.order};
    }
}

bool CFlowGraph::Dominates(const CBasicBlock& a, const CBasicBlock& b)
{
    return a.graph == b.graph && DominatesIn(&CBasicBlock::dominators, a, b);
}

bool CFlowGraph::PostDominates(const CBasicBlock& a, const CBasicBlock& b)
{
    return a.graph == b.graph && DominatesIn(&CBasicBlock::postDominators, a, b);
}

} // namespace OXA
