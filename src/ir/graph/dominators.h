// The order in which blocks are reached, and the trees of those that lead to all ways to or from a block.
#pragma once

#include "ir/graph/basic_block.h"

#include <span>

namespace OXA {

// Of the blocks in the order of the code, which are numbered so. Puts them in reverse postorder, the entry
// first, and fills both trees. Blocks that no path from the root of a tree reaches hang on it as if it led
// there.
ErrorCode FindDominators(std::span<CBasicBlock* const> code, const CBasicBlock& entry,
                         const CBasicBlock& exit, Array<CBasicBlock*>& order);

} // namespace OXA
