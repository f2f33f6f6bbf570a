// By which way of a block's phis each of its predecessors leads there.
#pragma once

#include "ir/graph/flow_graph.h"

namespace OXA {

// Thousands of jumps may lead to one merge. With these edges, no block has to find itself among them.
class CMergeEdges
{
public:
    // Forgets all edges. The numbers of the blocks lie below the limit.
    ErrorCode Reset(uint32_t limit)
    {
        edges_.Clear();
        firstEdge_.Clear();
        const ErrorCode status = edges_.Resize(1);
        return Ok(status) ? firstEdge_.Resize(limit) : status;
    }
    // Those that lead to a block. Numbers of other functions may come before its own.
    ErrorCode Add(const CBasicBlock& block, uint32_t firstNumber = 0)
    {
        for (uint32_t i = 0; i < block.predecessors.Size() && block.Phis() != block.Phis().end(); ++i) {
            uint32_t& first = firstEdge_[firstNumber + block.predecessors[i]->number];
            const uint32_t added = edges_.Size();
            if (const ErrorCode status = edges_.PushBack({&block, i, first}); !Ok(status))
                return status; // those that are known stay whole
            first = added;
        }
        return ErrorCode::Success;
    }
    // By the phis to which a block leads, and by the number of the way.
    template <class Visit>
    void ForEachPhi(uint32_t from, Visit visit) const
    {
        ForEachMerge(from, [&visit](const CBasicBlock& to, uint32_t way) {
            for (CIRPhi& phi : to.Phis())
                visit(phi, way);
        });
    }
    // By the blocks with phis to which a block leads.
    template <class Visit>
    void ForEachMerge(uint32_t from, Visit visit) const
    {
        for (uint32_t edge = firstEdge_[from]; edge != 0; edge = edges_[edge].next)
            visit(*edges_[edge].to, edges_[edge].way);
    }

private:
    struct SEdge
    {
        const CBasicBlock* to = nullptr;
        uint32_t way = 0;
        uint32_t next = 0; // from the same block; 0 behind the last one
    };

    Array<SEdge> edges_;
    Array<uint32_t> firstEdge_; // by the number of the block that it leaves
};

} // namespace OXA
