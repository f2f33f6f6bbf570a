#include "native/post_pass/list_scheduler.h"

#include <tuple>

namespace OXA {

ErrorCode CListScheduler::Run()
{
    ComputePriorities();
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < nodes_.size() && Ok(status); ++i)
        if (nodes_[i].waitsFor == 0)
            status = PushReady(i);
    while (Ok(status) && !ready_.Empty()) {
        uint32_t best = 0;
        status = TakeBest(best);
        if (!Ok(status))
            break;
        Place(best);
        status = Release(nodes_[best]);
    }
    return status;
}

// The time from a node to the end of the block.
void CListScheduler::ComputePriorities()
{
    for (size_t i = nodes_.size(); i-- > 0;) {
        SNode& node = nodes_[i];
        node.priority = node.cycles;
        graph_.ForEachEdgeOf(node, [&](const SEdge& edge) {
            node.priority =
                std::max(node.priority, std::max(node.cycles, edge.latency) + nodes_[edge.to].priority);
        });
    }
}

bool CListScheduler::IsWorse(uint32_t a, uint32_t b) const
{
    const auto rank = [&](uint32_t index) {
        const SNode& node = nodes_[index];
        return std::tuple(~node.priority, node.earliest, index);
    };
    return rank(a) > rank(b);
}

ErrorCode CListScheduler::PushReady(uint32_t node)
{
    const ErrorCode status = ready_.PushBack(node);
    if (Ok(status))
        std::push_heap(ready_.begin(), ready_.end(), [&](uint32_t a, uint32_t b) { return IsWorse(a, b); });
    return status;
}

uint32_t CListScheduler::PopReady()
{
    std::pop_heap(ready_.begin(), ready_.end(), [&](uint32_t a, uint32_t b) { return IsWorse(a, b); });
    return ready_.PopBack();
}

ErrorCode CListScheduler::TakeBest(uint32_t& best)
{
    best = PopReady();
    if (!prefersNeighbours_ || last_ == kNoNode)
        return ErrorCode::Success;
    // Among equals, whoever goes on where the last one read.
    constexpr uint32_t kMostCompared = 32;
    uint32_t others[kMostCompared], count = 0, mostNeighbours = CountNeighbours(best);
    const auto isEqual = [&](uint32_t other) {
        return nodes_[other].priority == nodes_[best].priority &&
               nodes_[other].earliest == nodes_[best].earliest;
    };
    while (count < kMostCompared && !ready_.Empty() && isEqual(ready_[0])) {
        uint32_t other = PopReady();
        const uint32_t neighbours = CountNeighbours(other);
        if (neighbours > mostNeighbours) {
            mostNeighbours = neighbours;
            std::swap(best, other);
        }
        others[count++] = other;
    }
    ErrorCode status = ErrorCode::Success;
    while (count > 0)
        Merge(status, PushReady(others[--count]));
    return status;
}

uint32_t CListScheduler::CountNeighbours(uint32_t node) const
{
    const SNode& last = nodes_[last_];
    const InstructionFacts& earlier = graph_.Facts(last.first + last.count - 1);
    const InstructionFacts& later = graph_.Facts(nodes_[node].first);
    if (earlier.isSend || later.isSend || earlier.isIrregular || later.isIrregular)
        return 0;
    uint32_t neighbours = 0;
    for (uint32_t source = 0; source < 3; ++source) {
        const UnitRun before = earlier.reads[source], after = later.reads[source];
        const bool areGeneral = before.count != 0 && after.count != 0 && before.first < Unit::kArchitecture;
        neighbours += areGeneral && after.first == before.first + before.count - 1;
    }
    return neighbours;
}

void CListScheduler::Place(uint32_t index)
{
    SNode& node = nodes_[index];
    const uint32_t end = last_ != kNoNode ? nodes_[last_].issue + nodes_[last_].cycles : 0;
    const uint32_t cycle = std::max({cycle_, node.earliest, end});
    if (lastGapEnd_ <= node.earliest || cycle <= node.earliest || !FillGap(index)) {
        if (cycle > end)
            lastGapEnd_ = cycle;
        node.issue = cycle_ = cycle;
        InsertBehind(index, last_);
    }
    length_ = std::max(length_, node.issue);
}

// The schedule may have room for the node before its end.
bool CListScheduler::FillGap(uint32_t index)
{
    constexpr uint32_t kMostNodesBack = 256;
    SNode& node = nodes_[index];
    uint32_t place = kNoNode, start = 0, steps = 0;
    for (uint32_t later = last_; later != kNoNode && steps < kMostNodesBack; ++steps) {
        const uint32_t earlier = nodes_[later].previous;
        if (earlier == kNoNode || nodes_[later].issue <= node.earliest)
            break;
        const uint32_t end = nodes_[earlier].issue + nodes_[earlier].cycles;
        if (end + node.cycles <= nodes_[later].issue) {
            place = earlier;
            start = nodes_[earlier].issue >= node.earliest ? end : node.earliest;
        }
        later = earlier;
    }
    if (place == kNoNode || start >= cycle_)
        return false;
    node.issue = start;
    InsertBehind(index, place);
    return true;
}

void CListScheduler::InsertBehind(uint32_t index, uint32_t previous)
{
    uint32_t& fromPrevious = previous == kNoNode ? first_ : nodes_[previous].next;
    const uint32_t next = fromPrevious;
    nodes_[index].previous = previous;
    nodes_[index].next = next;
    fromPrevious = index;
    (next == kNoNode ? last_ : nodes_[next].previous) = index;
}

ErrorCode CListScheduler::Release(const SNode& node)
{
    ErrorCode status = ErrorCode::Success;
    graph_.ForEachEdgeOf(node, [&](const SEdge& edge) {
        SNode& successor = nodes_[edge.to];
        successor.earliest = std::max(successor.earliest, node.issue + std::max(node.cycles, edge.latency));
        if (--successor.waitsFor == 0)
            Merge(status, PushReady(edge.to));
    });
    return status;
}

} // namespace OXA
