#include "passes/analysis/block_worklist.h"

#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {

ErrorCode CBlockWorklist::Fill(const CIRProgram& program, bool fromEnd)
{
    blocks_.Clear();
    ErrorCode status = ErrorCode::Success;
    ForEachBlock(program, [&](CBasicBlock& block) { Merge(status, blocks_.PushBack(&block)); });
    if (fromEnd)
        std::ranges::reverse(blocks_);
    return Start(status);
}

ErrorCode CBlockWorklist::Fill(const CFlowGraph& graph)
{
    blocks_.Clear();
    ErrorCode status = ErrorCode::Success;
    for (CBasicBlock& block : graph.Blocks())
        Merge(status, blocks_.PushBack(&block));
    return Start(status);
}

// All of them wait.
ErrorCode CBlockWorklist::Start(ErrorCode status)
{
    Merge(status, waiting_.Resize(blocks_.Size()));
    if (!Ok(status))
        return status;
    for (uint32_t i = 0; i < blocks_.Size(); ++i)
        blocks_[i]->position = i;
    waiting_.SetAll();
    next_ = 0;
    return status;
}

CBasicBlock* CBlockWorklist::Take()
{
    next_ = waiting_.FindNext(next_);
    if (next_ == blocks_.Size())
        next_ = waiting_.FindNext(0);
    if (next_ == blocks_.Size())
        return nullptr;
    (void)waiting_.ClearBit(next_);
    return blocks_[next_++];
}

} // namespace OXA
