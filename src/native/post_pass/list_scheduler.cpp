/*
 * Gives the nodes of a block their start times and links them into a new order. Run() sorts them
 * by their way to the end and places them one by one; Release() then tells those that wait for a
 * node when they can start. The schedule is kept as stretches without gaps, ordered by time, so
 * that a later node can still slip into a gap further ahead. The results stand in the graph's own
 * nodes, where ForEachInOrder() and Length() read them.
 */
#include "native/post_pass/list_scheduler.h"

namespace OXA {

// Whoever has the longest way to the end comes first. What it waits for has a longer one, so that it is
// placed already, and one sorting tells the order of all.
ErrorCode CListScheduler::Run()
{
    nodes_ = graph_.Nodes();
    stretches_.Clear();
    const auto count = static_cast<uint32_t>(nodes_.size());
    if (!Ok(order_.Resize(count)) || !Ok(sorted_.Resize(count)))
        return ErrorCode::OutOfMemory;
    uint32_t longest = 0;
    for (const SNode& node : nodes_)
        longest = std::max(longest, node.timeToEnd);
    // The sort goes upwards, so the way to the end is turned round: with a longest of 40, a node
    // with 40 to go gets 0 and one with 10 gets 30.
    for (uint32_t i = 0; i < count; ++i)
        order_[i] = {i, longest - nodes_[i].timeToEnd};
    SortByTime(longest);

    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < count;) {
        uint32_t end = i + 1;
        while (end < count && order_[end].time == order_[i].time)
            ++end;
        if (end - i > 1)
            OrderByStart(order_.begin() + i, order_.begin() + end);
        for (; i < end; ++i) {
            if (prefersNeighbours_)
                TakeNeighbour(order_.begin() + i, order_.begin() + end);
            Merge(status, Place(order_[i].node));
            Release(nodes_[order_[i].node]);
        }
    }
    return status;
}

// Digit by digit from the lowest, for blocks are short and comparisons hard to predict. Equals keep their
// order.
void CListScheduler::SortByTime(uint32_t longest)
{
    constexpr uint32_t kDigitBits = 6, kDigits = 1 << kDigitBits;
    // No time exceeds `longest`, so the passes end with its highest digit: 100 takes two, 0 none.
    // The shift is tested first, for shifting by 36 would be undefined.
    for (uint32_t shift = 0; shift < 32 && longest >> shift != 0; shift += kDigitBits) {
        const auto digitOf = [&](const Turn& turn) { return turn.time >> shift & (kDigits - 1); };
        std::array<uint32_t, kDigits + 1> places{};
        for (const Turn& turn : order_)
            ++places[digitOf(turn) + 1];
        // Counts stand one place above their digit, so that the sums become the index where a
        // digit begins.
        const uint32_t highest = std::min(longest >> shift, kDigits - 1);
        for (uint32_t digit = 0; digit < highest; ++digit)
            places[digit + 1] += places[digit];
        for (const Turn& turn : order_)
            sorted_[places[digitOf(turn)]++] = turn;
        order_.Swap(sorted_);
    }
}

// Among equals, whoever can start first, which is known by now.
void CListScheduler::OrderByStart(Turn* first, Turn* end)
{
    // The old time was the same throughout the group, whose end Run() has found already, so it can
    // be overwritten.
    for (Turn* turn = first; turn != end; ++turn)
        turn->time = nodes_[turn->node].earliest;
    std::sort(first, end);
}

// Among those that are equal in that, too, whoever goes on where the last one read.
void CListScheduler::TakeNeighbour(Turn* first, Turn* end)
{
    constexpr uint32_t kMostCompared = 33;
    if (stretches_.Empty())
        return;
    Turn* best = first;
    uint32_t mostNeighbours = CountNeighbours(best->node);
    end = std::min(end, first + kMostCompared);
    for (Turn* other = first + 1; other < end && other->time == first->time; ++other) {
        const uint32_t neighbours = CountNeighbours(other->node);
        if (neighbours > mostNeighbours) {
            mostNeighbours = neighbours;
            best = other;
        }
    }
    // The others move back by one and stay sorted for the next turn.
    std::rotate(first, best, best + 1);
}

uint32_t CListScheduler::CountNeighbours(uint32_t node) const
{
    const SNode& last = nodes_[stretches_.Back().last];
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

ErrorCode CListScheduler::Place(uint32_t index)
{
    SNode& node = nodes_[index];
    const uint32_t end = stretches_.Empty() ? 0 : stretches_.Back().end;
    if (node.earliest < end)
        if (const uint32_t stretch = FindGap(node); stretch != 0)
            return FillGap(stretch, index);
    // With an end of 20 and an earliest start of 26, the node begins a new stretch at 26 and
    // leaves a gap of 6 for later ones.
    node.issue = std::max(node.earliest, end);
    if (!stretches_.Empty())
        nodes_[stretches_.Back().last].next = index;
    if (stretches_.Empty() || node.issue > end)
        return stretches_.PushBack(StretchOf(node, index));
    stretches_.Back().last = index;
    stretches_.Back().end = EndOf(node);
    ++stretches_.Back().count;
    return ErrorCode::Success;
}

// The stretch behind the first gap that has room for the node, 0 without one.
uint32_t CListScheduler::FindGap(const SNode& node) const
{
    constexpr uint32_t kMostNodesBack = 256;
    uint32_t found = 0, nodesBack = 0;
    // Walks from the end and overwrites `found`, so the earliest gap in reach wins. The limit of
    // nodes bounds the cost in long blocks. There must be a stretch already, or the size minus one
    // would wrap.
    for (uint32_t stretch = stretches_.Size() - 1; stretch > 0; --stretch) {
        const Stretch& behind = stretches_[stretch];
        nodesBack += behind.count;
        if (behind.start <= node.earliest || nodesBack > kMostNodesBack)
            break;
        if (stretches_[stretch - 1].end + node.cycles <= behind.start)
            found = stretch;
    }
    return found;
}

// The stretches on either side grow, or become one, where the node touches them.
ErrorCode CListScheduler::FillGap(uint32_t stretch, uint32_t index)
{
    Stretch& before = stretches_[stretch - 1];
    Stretch& behind = stretches_[stretch];
    SNode& node = nodes_[index];
    SNode& earlier = nodes_[before.last];
    node.issue = earlier.issue >= node.earliest ? before.end : node.earliest;
    // A gap has a stretch behind it, so the last node of the schedule and its Length() stay the
    // same.
    node.next = behind.first;
    earlier.next = index;

    const bool touchesEarlier = node.issue <= before.end;
    const bool touchesLater = EndOf(node) >= behind.start;
    if (touchesEarlier && touchesLater) {
        // Stretches from 0 to 10 and from 14 to 30 with a node from 10 to 14 become one from 0 to
        // 30. `behind` must be read before the copy, which moves the following stretches down over
        // it.
        before.last = behind.last;
        before.end = behind.end;
        before.count += 1 + behind.count;
        std::copy(&behind + 1, stretches_.end(), &behind);
        stretches_.PopBack();
    } else if (touchesEarlier) {
        before.last = index;
        before.end = EndOf(node);
        ++before.count;
    } else if (touchesLater) {
        behind.first = index;
        behind.start = node.issue;
        ++behind.count;
    } else {
        // Growing the array may move it, so `before` and `behind` must not be used from here on.
        const ErrorCode status = stretches_.PushBack(StretchOf(node, index));
        if (Ok(status))
            std::rotate(stretches_.begin() + stretch, stretches_.end() - 1, stretches_.end());
        return status;
    }
    return ErrorCode::Success;
}

void CListScheduler::Release(const SNode& node)
{
    for (const SEdge& edge : graph_.EdgesOf(node)) {
        uint32_t& earliest = nodes_[edge.to].earliest;
        // Needs the start that Place() has set. A node that starts at 10, takes 2 and has an edge
        // of 16 lets the other start at 26 at the earliest.
        earliest = std::max(earliest, node.issue + std::max(node.cycles, edge.latency));
    }
}

} // namespace OXA
