// Tells where values from before may be used again.
#pragma once

#include "ir/graph/flow_graph.h"

namespace OXA {

// Some instructions change how all others compute, or are calls. Values from before are not used behind
// them. A block belongs to the section of its dominator, unless a path between the two meets such a barrier.
class CValueSections
{
public:
    ErrorCode Compute(const CFlowGraph& graph);
    // Whether values reach from a block to itself, or to one that it dominates.
    bool Reaches(const CBasicBlock& from, const CBasicBlock& to) const
    {
        return &from == &to || (!from.isMarked && At(from).section == At(to).section);
    }

private:
    struct State
    {
        uint32_t section = 0;
        bool startsSection = false;
    };
    State& At(const CBasicBlock& block) const { return blocks_[block.number]; }

    Array<State> blocks_;
};

} // namespace OXA
