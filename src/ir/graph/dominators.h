// The order in which blocks are reached, and the trees of those that lead to all ways to or from a block.
#pragma once

#include "ir/graph/basic_block.h"
#include "ir/graph/flow_tables.h"

namespace OXA {

// Fills the tables but for the blocks themselves, puts these in reverse postorder, the entry first, and
// links them in both trees. Blocks that no path from the root of a tree reaches hang on it as if it led
// there.
ErrorCode FindDominators(SFlowTables& tables, const CBasicBlock& entry, const CBasicBlock& exit,
                         Array<CBasicBlock*>& order);

} // namespace OXA
