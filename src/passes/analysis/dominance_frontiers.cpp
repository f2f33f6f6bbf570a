#include "passes/analysis/dominance_frontiers.h"

namespace OXA {

ErrorCode CDominanceFrontiers::Find(const CFlowGraph& graph, const SFlowDirection& direction)
{
    const CEdgeTable& back = graph.Tables().*direction.back;
    const Array<uint32_t>& immediate = graph.Tables().*direction.immediate;
    first_.Clear();
    entries_.Clear();
    ErrorCode status = first_.Resize(graph.BlockCount());
    Merge(status, entries_.PushBack({}));
    for (uint32_t join = 0; join < graph.BlockCount() && Ok(status); ++join)
        for (uint32_t at : back.Of(join))
            // Where another edge came by, everything above knows the join, too.
            while (Ok(status) && at != immediate[join] && entries_[first_[at]].join != join) {
                status = entries_.PushBack({join, first_[at]});
                first_[at] = entries_.Size() - 1;
                at = immediate[at];
            }
    return status;
}

} // namespace OXA
