// Orders the nodes of a block so that results are ready when they are needed.
#pragma once

#include "native/post_pass/dependency_graph.h"

namespace OXA {

class CListScheduler
{
public:
    // FamD reads a register sooner behind an instruction that read the one in front of it.
    CListScheduler(const CDependencyGraph& graph, bool prefersNeighbours)
        : graph_(graph), nodes_(graph.Nodes()), prefersNeighbours_(prefersNeighbours)
    {
    }
    ErrorCode Run();

    // When the last node starts.
    uint32_t Length() const { return length_; }
    template <class Visit>
    void ForEachInOrder(Visit visit) const
    {
        for (uint32_t node = first_; node != kNoNode; node = nodes_[node].next)
            visit(nodes_[node]);
    }

private:
    void ComputePriorities();
    bool IsWorse(uint32_t a, uint32_t b) const;
    ErrorCode PushReady(uint32_t node);
    uint32_t PopReady();
    ErrorCode TakeBest(uint32_t& best);
    uint32_t CountNeighbours(uint32_t node) const;
    void Place(uint32_t index);
    bool FillGap(uint32_t index);
    void InsertBehind(uint32_t index, uint32_t previous);
    ErrorCode Release(const SNode& node);

    const CDependencyGraph& graph_;
    const std::span<SNode> nodes_;
    const bool prefersNeighbours_;
    Array<uint32_t> ready_; // a heap, the best on top
    uint32_t first_ = kNoNode;
    uint32_t last_ = kNoNode;
    uint32_t cycle_ = 0;
    uint32_t lastGapEnd_ = 0; // behind it, each node starts when the one before it is done
    uint32_t length_ = 0;
};

} // namespace OXA
