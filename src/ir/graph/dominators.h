// Depth-first orders and dominator trees of a flow graph, along its edges or against them.
#pragma once

#include "ir/graph/basic_block.h"

namespace OXA {

// Which way to walk: from the entry along successors, or from the exit along predecessors.
struct SFlowDirection
{
    Array<CBasicBlock*> CBasicBlock::*ahead;
    Array<CBasicBlock*> CBasicBlock::*back;
    SDominance CBasicBlock::*tree;
};

constexpr SFlowDirection kForward = {&CBasicBlock::successors, &CBasicBlock::predecessors,
                                     &CBasicBlock::dominators};
constexpr SFlowDirection kBackward = {&CBasicBlock::predecessors, &CBasicBlock::successors,
                                      &CBasicBlock::postDominators};

// Orders all blocks in reverse postorder and numbers them so. The root comes first. Blocks that no
// path from the root reaches hang on it as if it led there.
ErrorCode OrderBlocks(const LinkedList<CBasicBlock>& blocks, uint32_t numberLimit, CBasicBlock& root,
                      const SFlowDirection& direction, Array<CBasicBlock*>& order);

// Fills the tree of that direction.
ErrorCode BuildDominatorTree(const LinkedList<CBasicBlock>& blocks, uint32_t numberLimit, CBasicBlock& root,
                             const SFlowDirection& direction);

} // namespace OXA
