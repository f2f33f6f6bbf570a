// The basic blocks of one function, their edges, and the orders and trees that passes walk.
#pragma once

#include "ir/graph/basic_block.h"
#include "ir/graph/flow_tables.h"
#include "ir/graph/region_tree.h"

#include <span>

namespace OXA {

class CIRFunction;

// What a copy of another function's blocks became.
struct SBlockCopy
{
    CBasicBlock* entry = nullptr;
    CBasicBlock* exit = nullptr;
    uint32_t instructions = 0;
};

class CFlowGraph : public RefCounted
{
public:
    CFlowGraph(CIRProgram& program, CIRFunction& function) : program(program), function(function) {}
    ~CFlowGraph() override;

    CIRProgram& program;
    CIRFunction& function;

    CBasicBlock* entry = nullptr;
    CBasicBlock* exit = nullptr;

    bool hasLoops = false;
    bool hasSubroutines = false;
    bool hasWideData = false; // some instruction works on 64-bit channels
    bool hasGotos = false;

    // In the order of the code.
    const LinkedList<CBasicBlock>& Blocks() const { return blocks_; }
    uint32_t BlockCount() const { return blocks_.Count(); }
    // For tables with an entry for each block.
    uint32_t BlockNumberLimit() const { return numberLimit_; }
    void RenumberBlocks(); // by their place in the code
    // That of the first one among the blocks of a program, where an analysis counts them through.
    uint32_t firstPosition = 0;

    // --- Building.
    // CFlowGraphBuilder makes the first blocks.
    // Cuts them again after passes moved and merged code, and resolves the jumps that they left.
    ErrorCode SplitBlocks();
    // A block that can only loop on itself gets a way out to the code behind it.
    ErrorCode LeaveEndlessLoops();
    // Tells every jump to a label which join comes next.
    ErrorCode ResolveJoinTargets();

    // --- Editing. New blocks are null without memory.
    CBasicBlock* CreateBlockBefore(CBasicBlock* place,
                                   const SBlockDepths& depths); // at the end without a place
    // At the end of the code; with a previous block also the edge from it.
    CBasicBlock* CreateBlockAfter(CBasicBlock* previous, const SBlockDepths& depths);
    CBasicBlock* PrependEntryBlock();
    // Copies all blocks of a function, at the end without a place. Edges lead from copy to copy, and
    // labels get numbers of their own.
    ErrorCode CopyBlocksFrom(const CFlowGraph& function, CBasicBlock* place, const SBlockDepths& around,
                             SBlockCopy& copy);
    // The caller takes care of the edges.
    RefPtr<CBasicBlock> RemoveBlock(CBasicBlock& block);

    // An edge stands in both blocks, or in none when memory runs out.
    static ErrorCode Connect(CBasicBlock& from, CBasicBlock& to);
    static ErrorCode Disconnect(CBasicBlock& from, CBasicBlock& to); // Failure when there is no edge
    // Hands the successors of one block to another, which becomes its only one.
    static ErrorCode TakeOverSuccessors(CBasicBlock& block, CBasicBlock& oldBlock);

    ErrorCode EmitNativeCode(CNativeCodeEmitter& emitter) const;

    // --- The order, the trees and the tables of the blocks. They hold until edges change.
    ErrorCode ComputeTrees();
    const SFlowTables& Tables() const { return tables_; }
    // A block stands behind the blocks that lead to it, loops aside.
    std::span<CBasicBlock* const> ForwardOrder() const { return {order_.Data(), order_.Size()}; }
    static bool Dominates(const CBasicBlock& a, const CBasicBlock& b)
    {
        return a.graph == b.graph && a.dominators.Holds(b.dominators);
    }
    static bool PostDominates(const CBasicBlock& a, const CBasicBlock& b)
    {
        return a.graph == b.graph && a.postDominators.Holds(b.postDominators);
    }

    // Built on request: regions.Build(graph).
    CRegionTree regions;

private:
    LinkedList<CBasicBlock> blocks_;
    uint32_t numberLimit_ = 0;
    Array<CBasicBlock*> order_;
    SFlowTables tables_;
};

} // namespace OXA
