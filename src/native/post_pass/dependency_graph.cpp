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
        SNode& node = nodes_[i];
        node.firstEdge = edges_.Size();
        node.timeToEnd = node.cycles;
        if (node.isBarrier) {
            AddBarrierEdges(i, nextBarrier);
            Forget();
            nextBarrier = i;
        }
        AddUses(i, code.model);
        // Whoever others wait for lets the barrier wait through them.
        if (!node.isBarrier && nextBarrier != kNoNode && edges_.Size() == node.firstEdge)
            AddEdge(node, nextBarrier, 0);
        node.edgeEnd = edges_.Size();
    }
    return status_;
}

ErrorCode CDependencyGraph::FindNodes(const SBlockCode& code)
{
    const auto count = static_cast<uint32_t>(code.instructions.size());
    nodes_.Clear();
    if (!Ok(facts_.Resize(count)) || !Ok(nodes_.Resize(count)))
        return ErrorCode::OutOfMemory;
    for (uint32_t i = 0; i < count; ++i)
        factsReader_.Read(code.instructions[i], code.decoder, code.model, code.order, facts_[i]);
    uint32_t nodes = 0;
    for (uint32_t i = 0; i < count; i += nodes_[nodes++].count)
        FindNode(code, {facts_.Data(), count}, i, nodes_[nodes]);
    return nodes_.Resize(nodes);
}

void CDependencyGraph::Forget()
{
    uses_.fill({});
    readers_.Clear();
}

// All edges of a node are added together, so that the last one of a target tells whether there is one.
void CDependencyGraph::AddEdge(SNode& node, uint32_t to, uint32_t latency)
{
    node.timeToEnd = std::max(node.timeToEnd, std::max(node.cycles, latency) + nodes_[to].timeToEnd);
    uint32_t& incomingEnd = nodes_[to].incomingEnd;
    if (incomingEnd > node.firstEdge) {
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
            AddEdge(nodes_[barrier], i, 0);
}

// Who reads and writes a unit is known as its writer alone: what comes before waits for both alike.
void CDependencyGraph::AddUses(uint32_t index, const LatencyModel& model)
{
    const std::span<const InstructionFacts> members = FactsOf(nodes_[index]);
    for (const InstructionFacts& facts : members)
        for (const UnitRun run : facts.reads)
            if (run.count != 0)
                AddReads(index, run, facts.LatencyOfRead(model, run.first));
    for (const InstructionFacts& facts : members)
        for (const UnitRun run : facts.writes)
            AddWrites(index, run, facts.LatencyOfWrite(model, run.first));
    for (const InstructionFacts& facts : members)
        ForEachUnit(facts.writes, [&](uint32_t unit) { uses_[unit] = {index, kNoReader}; });
}

// Units that were used together so far, as the registers of one value are, stay together.
void CDependencyGraph::AddReads(uint32_t index, UnitRun run, uint32_t latency)
{
    Uses before, now; // of the last unit
    for (uint32_t unit = run.first, end = unit + run.count; unit < end; ++unit) {
        Uses& uses = uses_[unit];
        if (now.firstReader == kNoReader || uses != before) {
            before = now = uses;
            if (before.writer != kNoNode)
                AddEdge(nodes_[index], before.writer, latency);
            const ErrorCode status = readers_.PushBack({index, before.firstReader});
            if (Ok(status))
                now.firstReader = readers_.Size() - 1;
            Merge(status_, status);
        }
        uses = now;
    }
}

// Later writers wait for the readers between, which wait for this one.
void CDependencyGraph::AddWrites(uint32_t index, UnitRun run, uint32_t latency)
{
    for (uint32_t unit = run.first, end = unit + run.count; unit < end; ++unit) {
        const Uses& uses = uses_[unit];
        if (unit != run.first && uses == uses_[unit - 1])
            continue;
        bool isRead = false;
        for (uint32_t i = uses.firstReader; i != kNoReader; i = readers_[i].next)
            if (readers_[i].node != index) {
                AddEdge(nodes_[index], readers_[i].node, latency);
                isRead = true;
            }
        if (!isRead && uses.writer != kNoNode)
            AddEdge(nodes_[index], uses.writer, latency);
    }
}

} // namespace OXA
