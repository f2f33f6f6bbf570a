// The blocks of a function by number, and what connects them. The blocks themselves lie far apart: a walk
// along them waits for each, one along these tables for none.
#pragma once

#include "support/arrays.h"

#include <span>

namespace OXA {

class CBasicBlock;

class CEdgeTable
{
public:
    // The successors of the blocks.
    ErrorCode Fill(std::span<CBasicBlock* const> code);
    ErrorCode Reverse(const CEdgeTable& edges);
    void Clear();
    // The edges of another function, whose blocks are counted on from here.
    ErrorCode Append(const CEdgeTable& edges);
    std::span<const uint32_t> Of(uint32_t block) const
    {
        return {targets_.Data() + first_[block], first_[block + 1] - first_[block]};
    }

private:
    Array<uint32_t> first_; // by block, and one behind the last
    Array<uint32_t> targets_;
};

struct SFlowTables
{
    Array<CBasicBlock*> code; // blocks are numbered by their place in it
    CEdgeTable successors;
    CEdgeTable predecessors; // in the order of the code
    // The immediate one of each block. That of a tree's root is itself.
    Array<uint32_t> dominators;
    Array<uint32_t> postDominators;
};

} // namespace OXA
