#include "passes/analysis/dominance_frontiers.h"

namespace OXA {

// The next one up the tree that isn't cut. Shortens the way for those who come later.
uint32_t CDominanceFrontiers::SkipCut(uint32_t block)
{
    while (IsCut(block)) {
        const uint32_t above = above_[block];
        if (IsCut(above))
            above_[block] = above_[above];
        block = above;
    }
    return block;
}

ErrorCode CDominanceFrontiers::Find(const CFlowGraph& graph, const SFlowDirection& direction, uint32_t cutAt)
{
    const SFlowTables& tables = graph.Tables();
    const CEdgeTable& back = tables.*direction.back;
    const Array<uint32_t>& immediate = tables.*direction.immediate;
    const auto isAbove = [&](uint32_t a, uint32_t b) {
        return (tables.code[a]->*direction.tree).Holds(tables.code[b]->*direction.tree);
    };
    cutAt_ = cutAt;
    first_.Clear();
    entries_.Clear();
    ErrorCode status = first_.Resize(graph.BlockCount());
    Merge(status, above_.Resize(graph.BlockCount()));
    Merge(status, entries_.PushBack({}));
    for (uint32_t join = 0; join < graph.BlockCount() && Ok(status); ++join)
        for (uint32_t at : back.Of(join))
            // Where another edge came by, everything above knows the join, too.
            while (Ok(status) && at != immediate[join] && entries_[first_[at]].join != join) {
                if (IsCut(at)) {
                    at = SkipCut(at);
                    if (isAbove(at, immediate[join]))
                        break;
                    continue;
                }
                status = entries_.PushBack({join, first_[at], entries_[first_[at]].count + 1});
                first_[at] = entries_.Size() - 1;
                above_[at] = immediate[at];
                at = immediate[at];
            }
    return status;
}

} // namespace OXA
