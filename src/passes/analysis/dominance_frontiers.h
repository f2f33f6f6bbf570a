// Where the influence of each block ends: the joins that it reaches without dominating them.
#pragma once

#include "ir/graph/flow_graph.h"

namespace OXA {

// Which way to look: from the entry along successors, or from the exit along predecessors.
struct SFlowDirection
{
    CEdgeTable SFlowTables::*back;
    Array<uint32_t> SFlowTables::*immediate;
    SDominance CBasicBlock::*tree;
};

constexpr SFlowDirection kForward = {&SFlowTables::predecessors, &SFlowTables::dominators,
                                     &CBasicBlock::dominators};
constexpr SFlowDirection kBackward = {&SFlowTables::successors, &SFlowTables::postDominators,
                                      &CBasicBlock::postDominators};

class CDominanceFrontiers
{
public:
    // Needs the trees. Against the edges, the frontier of a block are the branches that decide whether it
    // runs. Frontiers that reach the given size are cut there: in a loop with many continues, each decides
    // about all blocks before it, which would take the square of their number.
    ErrorCode Find(const CFlowGraph& graph, const SFlowDirection& direction, uint32_t cutAt = UINT32_MAX);

    bool IsCut(const CBasicBlock& block) const { return IsCut(block.number); }
    bool HasAny(const CBasicBlock& block) const { return first_.Get(block.number) != 0; }
    template <class Visit>
    void ForEach(const CBasicBlock& block, Visit visit) const
    {
        for (uint32_t entry = first_.Get(block.number); entry != 0; entry = entries_[entry].next)
            visit(*block.graph->Tables().code[entries_[entry].join]);
    }

private:
    struct Entry
    {
        uint32_t join = kNotNumbered;
        uint32_t next = 0;  // of the same block; 0: none
        uint32_t count = 0; // from here on
    };

    bool IsCut(uint32_t block) const { return entries_.Get(first_.Get(block)).count == cutAt_; }
    uint32_t SkipCut(uint32_t block);

    uint32_t cutAt_ = UINT32_MAX;
    Array<uint32_t> first_; // by block number
    Array<uint32_t> above_; // by the same, of those that are cut: one further up, all between are cut, too
    Array<Entry> entries_;
};

} // namespace OXA
