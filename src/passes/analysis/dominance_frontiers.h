// Where the influence of each block ends: the joins that it reaches without dominating them.
#pragma once

#include "ir/graph/flow_graph.h"

namespace OXA {

// Which way to look: from the entry along successors, or from the exit along predecessors.
struct SFlowDirection
{
    CEdgeTable SFlowTables::*back;
    Array<uint32_t> SFlowTables::*immediate;
};

constexpr SFlowDirection kForward = {&SFlowTables::predecessors, &SFlowTables::dominators};
constexpr SFlowDirection kBackward = {&SFlowTables::successors, &SFlowTables::postDominators};

class CDominanceFrontiers
{
public:
    // Needs the trees. Against the edges, the frontier of a block are the branches that decide whether it
    // runs.
    ErrorCode Find(const CFlowGraph& graph, const SFlowDirection& direction);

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
        uint32_t next = 0; // of the same block; 0: none
    };

    Array<uint32_t> first_; // by block number
    Array<Entry> entries_;
};

} // namespace OXA
