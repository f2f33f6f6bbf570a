#include "passes/analysis/dominance_frontiers.h"

#include "ir/graph/flow_graph.h"

namespace OXA {

ErrorCode CDominanceFrontiers::Find(const CFlowGraph& graph, const SFlowDirection& direction)
{
    first_.Clear();
    entries_.Clear();
    ErrorCode status = first_.Resize(graph.BlockNumberLimit());
    Merge(status, entries_.PushBack({}));
    for (CBasicBlock& join : graph.Blocks()) {
        const CBasicBlock* dominator = (join.*direction.tree).immediate;
        for (const CBasicBlock* at : join.*direction.back) {
            // Where another edge came by, everything above knows the join, too.
            while (Ok(status) && at != dominator && entries_[first_[at->number]].join != &join) {
                status = entries_.PushBack({&join, first_[at->number]});
                first_[at->number] = entries_.Size() - 1;
                at = (at->*direction.tree).immediate;
            }
        }
    }
    return status;
}

} // namespace OXA
