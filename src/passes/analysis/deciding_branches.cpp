#include "passes/analysis/deciding_branches.h"

namespace OXA {

// The next block up the tree that isn't cut. Shortens the way for later searches.
uint32_t CDecidingBranches::SkipCut(uint32_t block)
{
    while (IsCut(block)) {
        const uint32_t above = above_[block];
        if (IsCut(above))
            above_[block] = above_[above];
        block = above;
    }
    return block;
}

ErrorCode CDecidingBranches::Find(const CFlowGraph& graph, uint32_t cutAt)
{
    const SFlowTables& tables = graph.Tables();
    const Array<uint32_t>& immediate = tables.postDominators;
    const auto isAbove = [&](uint32_t a, uint32_t b) {
        return CFlowGraph::PostDominates(*tables.code[a], *tables.code[b]);
    };
    cutAt_ = cutAt;
    first_.Clear();
    entries_.Clear();
    ErrorCode status = first_.Resize(graph.BlockCount());
    Merge(status, above_.Resize(graph.BlockCount()));
    Merge(status, entries_.PushBack({}));
    for (uint32_t branch = 0; branch < graph.BlockCount() && Ok(status); ++branch)
        for (uint32_t at : tables.successors.Of(branch))
            // Where another edge of the branch came by, all blocks above know the branch already.
            while (Ok(status) && at != immediate[branch] && entries_[first_[at]].branch != branch) {
                if (IsCut(at)) {
                    at = SkipCut(at);
                    if (isAbove(at, immediate[branch]))
                        break;
                    continue;
                }
                status = entries_.PushBack({branch, first_[at], entries_[first_[at]].count + 1});
                first_[at] = entries_.Size() - 1;
                above_[at] = immediate[at];
                at = immediate[at];
            }
    return status;
}

} // namespace OXA
