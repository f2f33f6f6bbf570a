// Orders the nodes of a block so that results are ready when they are needed.
#pragma once

#include "native/post_pass/dependency_graph.h"

namespace OXA {

class CListScheduler
{
public:
    // FamD reads a register sooner behind an instruction that read the one in front of it.
    CListScheduler(const CDependencyGraph& graph, bool prefersNeighbours)
        : graph_(graph), prefersNeighbours_(prefersNeighbours)
    {
    }
    // Of the block that the graph was built for last.
    ErrorCode Run();

    // When the last node starts.
    uint32_t Length() const { return stretches_.Empty() ? 0 : nodes_[stretches_.Back().last].issue; }
    template <class Visit>
    void ForEachInOrder(Visit visit) const
    {
        for (uint32_t node = stretches_.Empty() ? kNoNode : stretches_[0].first; node != kNoNode;
             node = nodes_[node].next)
            visit(nodes_[node]);
    }

private:
    // A node and what decides when its turn comes.
    struct Turn
    {
        uint32_t node;
        uint32_t time;
        bool operator<(const Turn& other) const { return Rank() < other.Rank(); }

    private:
        uint64_t Rank() const { return uint64_t{time} << 32 | node; }
    };

    // Nodes without a gap between them.
    struct Stretch
    {
        uint32_t first;
        uint32_t last;
        uint32_t count;
        uint32_t start; // when the first one starts
        uint32_t end;   // when the last one ends
    };

    void SortByTime(uint32_t longest);
    void OrderByStart(Turn* first, Turn* end);
    void TakeNeighbour(Turn* first, Turn* end);
    uint32_t CountNeighbours(uint32_t node) const;
    ErrorCode Place(uint32_t index);
    uint32_t FindGap(const SNode& node) const;
    ErrorCode FillGap(uint32_t stretch, uint32_t index);
    static uint32_t EndOf(const SNode& node) { return node.issue + node.cycles; }
    static Stretch StretchOf(const SNode& node, uint32_t index)
    {
        return {index, index, 1, node.issue, EndOf(node)};
    }
    void Release(const SNode& node);

    const CDependencyGraph& graph_;
    const bool prefersNeighbours_;
    std::span<SNode> nodes_;
    Array<Turn> order_;
    Array<Turn> sorted_;       // the next order while it is made
    Array<Stretch> stretches_; // the schedule, in its order
};

} // namespace OXA
