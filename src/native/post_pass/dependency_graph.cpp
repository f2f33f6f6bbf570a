#include "native/post_pass/dependency_graph.h"

namespace OXA {

ErrorCode CDependencyGraph::Build(const SBlockCode& code)
{
    status_ = FindNodes(code);
    edges_.Clear();
    Forget();
    // From the end, so that each node meets the next uses of its units.
    uint32_t nextBarrier = kNoNode;
    for (uint32_t i = nodes_.Size(); i-- > 0 && Ok(status_);) {
        nodes_[i].firstEdge = edges_.Size();
        if (nodes_[i].isBarrier) {
            AddBarrierEdges(i, nextBarrier);
            Forget();
            nextBarrier = i;
        } else if (nextBarrier != kNoNode) {
            AddEdge(i, nextBarrier, 0);
        }
        AddUses(i, code.model);
        nodes_[i].edgeEnd = edges_.Size();
        MeasureTimeToEnd(nodes_[i]);
    }
    return status_;
}

ErrorCode CDependencyGraph::FindNodes(const SBlockCode& code)
{
    const auto count = static_cast<uint32_t>(code.instructions.size());
    nodes_.Clear();
    if (!Ok(facts_.Resize(count)) || !Ok(nodes_.Resize(count)))
        return ErrorCode::OutOfMemory;
    for (uint32_t i = 0; i < count; ++i) {
        code.decoder.Decode(code.instructions[i]);
        ReadFacts(code.decoder, code.model, facts_[i]);
    }
    uint32_t nodes = 0;
    for (uint32_t i = 0; i < count; i += nodes_[nodes++].count)
        FindNode(code, {facts_.Data(), count}, i, nodes_[nodes]);
    return nodes_.Resize(nodes);
}

void CDependencyGraph::Forget()
{
    writers_.fill(kNoNode);
    firstReaders_.fill(kNoReader);
    readers_.Clear();
}

// All edges of a node are added together, so that the last one of a target tells whether there is one.
void CDependencyGraph::AddEdge(uint32_t from, uint32_t to, uint32_t latency)
{
    uint32_t& incomingEnd = nodes_[to].incomingEnd;
    if (incomingEnd > nodes_[from].firstEdge) {
        uint32_t& known = edges_[incomingEnd - 1].latency;
        known = std::max(known, latency);
        return;
    }
    Merge(status_, edges_.PushBack({to, latency}));
    incomingEnd = edges_.Size();
}

// What waits for others waits for the barrier through them.
void CDependencyGraph::AddBarrierEdges(uint32_t barrier, uint32_t nextBarrier)
{
    const uint32_t end = nextBarrier == kNoNode ? nodes_.Size() : nextBarrier + 1;
    for (uint32_t i = barrier + 1; i < end; ++i)
        if (nodes_[i].incomingEnd == 0)
            AddEdge(barrier, i, 0);
}

void CDependencyGraph::MeasureTimeToEnd(SNode& node)
{
    uint32_t time = node.cycles;
    for (const SEdge& edge : EdgesOf(node))
        time = std::max(time, std::max(node.cycles, edge.latency) + nodes_[edge.to].timeToEnd);
    node.timeToEnd = time;
}

// Who reads and writes a unit is known as its writer alone: what comes before waits for both alike.
void CDependencyGraph::AddUses(uint32_t index, const LatencyModel& model)
{
    const std::span<const InstructionFacts> members = FactsOf(nodes_[index]);
    for (const InstructionFacts& facts : members)
        ForEachUnit(facts.reads, [&](uint32_t unit) {
            if (writers_[unit] != kNoNode)
                AddEdge(index, writers_[unit], facts.LatencyOfRead(model, unit));
            AddReader(index, unit);
        });
    for (const InstructionFacts& facts : members)
        ForEachUnit(facts.writes, [&](uint32_t unit) {
            const uint32_t latency = facts.LatencyOfWrite(model, unit);
            for (uint32_t i = firstReaders_[unit]; i != kNoReader; i = readers_[i].next)
                if (readers_[i].node != index)
                    AddEdge(index, readers_[i].node, latency);
            if (writers_[unit] != kNoNode)
                AddEdge(index, writers_[unit], latency);
        });
    for (const InstructionFacts& facts : members)
        ForEachUnit(facts.writes, [&](uint32_t unit) {
            writers_[unit] = index;
            firstReaders_[unit] = kNoReader;
        });
}

void CDependencyGraph::AddReader(uint32_t index, uint32_t unit)
{
    const ErrorCode status = readers_.PushBack({index, firstReaders_[unit]});
    if (Ok(status))
        firstReaders_[unit] = readers_.Size() - 1;
    Merge(status_, status);
}

} // namespace OXA
