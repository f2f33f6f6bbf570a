#include "passes/regalloc/scan/copy_room.h"

#include "ir/graph/flow_graph.h"

#include <algorithm>
#include <utility>

namespace OXA {

bool CCopyRoom::Take(const CBasicBlock& from, const CIRPhi& phi, uint32_t value)
{
    if (to_ != phi.block || !CFlowGraph::Dominates(*from_, from))
        GoTo(from, *phi.block);
    // The thread's header and messages need places that the measure doesn't tell of.
    constexpr uint32_t kOthers = 2;
    const uint32_t span = phi.Destination(0).span, others = kOthers * span;
    if (std::max(needed_, merged_) + others > registers_ || !Ok(Status()))
        return true;
    if (AddOnWays(phi, value, span) + others <= registers_ || phi.WayCount() > copiesLeft_)
        return true;
    AddOnWays(phi, value, -span);
    copiesLeft_ -= phi.WayCount();
    return false;
}

// Returns how many registers the copies' blocks need then.
uint32_t CCopyRoom::AddOnWays(const CIRPhi& phi, uint32_t value, uint32_t span)
{
    uint32_t highest = 0;
    const auto add = [span, &highest](SWay& way) {
        way.taken += span;
        highest = std::max(highest, way.needed + way.taken);
    };
    add(ways_[kManyWays]);
    SWay* const first = ways_.begin() + kFirstWay;
    for (uint32_t source = 0; source < phi.AllSourceCount(); ++source)
        if (phi.Source(source).IsRegister(value))
            std::for_each(first + phi.FirstWayOf(source), first + phi.PastWaysOf(source), add);
    return highest;
}

void CCopyRoom::GoTo(const CBasicBlock& from, const CBasicBlock& to)
{
    Leave();
    if (!from_ || from_->graph != from.graph) {
        blocks_.Clear();
        Merge(measure_.status, blocks_.Resize(from.graph->BlockNumberLimit()));
    }
    if (!Ok(Status()))
        return;
    if (to_ != &to) {
        measure_.Measure(to);
        merged_ = measure_.atStart;
    }
    from_ = &from;
    to_ = &to;
    needed_ = 0;
    // Where something goes through memory anyway, it doesn't matter how much.
    const CBasicBlock* last = &from;
    for (const CBasicBlock* block = from.next;
         block && block != &to && std::max(needed_, merged_) < registers_; block = block->next) {
        uint32_t& known = blocks_[block->number].pressure;
        if (known == 0)
            known = measure_.Measure(*block);
        needed_ = std::max(needed_, known);
        last = block;
    }
    if (std::max(needed_, merged_) < registers_)
        FindWays(*last);
}

// Adds the copies to what their blocks need, for others around them.
void CCopyRoom::Leave()
{
    if (ways_.Empty())
        return;
    for (const CBasicBlock* block = from_->next; block && block != to_; block = block->next) {
        SBlock& known = blocks_[block->number];
        known.pressure += ways_[std::exchange(known.leadsTo, kNoWay)].taken;
    }
    for (const CBasicBlock* block : to_->predecessors)
        blocks_[block->number].leadsTo = kNoWay;
    ways_.Clear();
}

void CCopyRoom::FindWays(const CBasicBlock& last)
{
    Merge(measure_.status, ways_.Resize(kFirstWay + to_->predecessors.Size()));
    if (!Ok(Status()))
        return;
    // Returns whether that is new.
    const auto leadTo = [this](const CBasicBlock& block, uint32_t way) {
        uint32_t& known = blocks_[block.number].leadsTo;
        if (way == kNoWay || way == known || known == kManyWays)
            return false;
        known = known == kNoWay ? way : kManyWays;
        return true;
    };
    for (uint32_t way = 0; way < to_->predecessors.Size(); ++way)
        leadTo(*to_->predecessors[way], kFirstWay + way);
    // The start of a loop tells its end where they lead to, one time later for each loop around it.
    constexpr uint32_t kMostTimes = 8;
    bool isNew = true;
    for (uint32_t time = 0; time < kMostTimes && std::exchange(isNew, false); ++time)
        for (const CBasicBlock* block = &last; block != from_; block = block->previous)
            for (const CBasicBlock* next : block->successors)
                isNew |= leadTo(*block, blocks_[next->number].leadsTo);
    for (const CBasicBlock* block = &last; block != from_; block = block->previous) {
        const SBlock& known = blocks_[block->number];
        uint32_t& needed = ways_[known.leadsTo].needed;
        needed = std::max(needed, known.pressure);
    }
}

} // namespace OXA
