// Which branches decide whether a block runs: the frontiers in the tree of post-dominators.
#pragma once

#include "ir/graph/flow_graph.h"

namespace OXA {

class CDecidingBranches
{
public:
    // Needs the trees. Blocks for which that many branches decide are cut there: in a loop with many
    // continues, each decides about all blocks before it, which would take the square of their number.
    ErrorCode Find(const CFlowGraph& graph, uint32_t cutAt = UINT32_MAX);

    bool IsCut(const CBasicBlock& block) const { return IsCut(block.number); }
    template <class Visit>
    void ForEach(const CBasicBlock& block, Visit visit) const
    {
        for (uint32_t entry = first_.Get(block.number); entry != 0; entry = entries_[entry].next)
            visit(*block.graph->Tables().code[entries_[entry].branch]);
    }

private:
    struct Entry
    {
        uint32_t branch = kNotNumbered;
        uint32_t next = 0;  // entry of the same block; 0: none
        uint32_t count = 0; // of entries from here on
    };

    bool IsCut(uint32_t block) const { return entries_.Get(first_.Get(block)).count == cutAt_; }
    uint32_t SkipCut(uint32_t block);

    uint32_t cutAt_ = UINT32_MAX;
    Array<uint32_t> first_; // by block number
    Array<uint32_t> above_; // by the same, for cut blocks: one further up, with only cut ones in between
    Array<Entry> entries_;
};

} // namespace OXA
