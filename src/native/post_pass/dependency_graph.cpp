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
        if (nodes_[i].isBarrier) {
            AddBarrierEdges(i, nextBarrier);
            Forget();
            nextBarrier = i;
        } else if (nextBarrier != kNoNode) {
            AddEdge(i, nextBarrier, 0);
        }
        AddDependencies(i, code.model);
        RecordUses(i);
    }
    return status_;
}

ErrorCode CDependencyGraph::FindNodes(const SBlockCode& code)
{
    facts_.Clear();
    nodes_.Clear();
    ErrorCode status = facts_.Reserve(static_cast<uint32_t>(code.instructions.size()));
    for (const SNativeInstruction& instruction : code.instructions) {
        code.decoder.Decode(instruction);
        Merge(status, Ok(status) ? facts_.PushBack(ReadFacts(code.decoder, code.model)) : status);
    }
    for (uint32_t i = 0; i < facts_.Size() && Ok(status);) {
        const SNode node = FindNode(code, {facts_.Data(), facts_.Size()}, i);
        status = nodes_.PushBack(node);
        i += node.count;
    }
    return status;
}

void CDependencyGraph::Forget()
{
    units_.fill({});
    readers_.Clear();
}

// All edges of a node are added together, so that the last one of a target tells whether there is one.
void CDependencyGraph::AddEdge(uint32_t from, uint32_t to, uint32_t latency)
{
    const uint32_t last = nodes_[to].lastIncoming;
    if (last != kNoNode && edges_[last].from == from) {
        edges_[last].latency = std::max(edges_[last].latency, latency);
        return;
    }
    Merge(status_, edges_.PushBack({from, to, latency, nodes_[from].firstEdge}));
    if (!Ok(status_))
        return;
    nodes_[from].firstEdge = nodes_[to].lastIncoming = edges_.Size() - 1;
    ++nodes_[to].waitsFor;
}

// What waits for others waits for the barrier through them.
void CDependencyGraph::AddBarrierEdges(uint32_t barrier, uint32_t nextBarrier)
{
    const uint32_t end = nextBarrier == kNoNode ? nodes_.Size() : nextBarrier + 1;
    for (uint32_t i = barrier + 1; i < end; ++i)
        if (nodes_[i].waitsFor == 0)
            AddEdge(barrier, i, 0);
}

void CDependencyGraph::AddDependencies(uint32_t index, const LatencyModel& model)
{
    for (const InstructionFacts& facts : FactsOf(nodes_[index])) {
        ForEachUnit(facts.reads, [&](uint32_t unit) {
            if (units_[unit].writer != kNoNode)
                AddEdge(index, units_[unit].writer, facts.LatencyOfRead(model, unit));
        });
        ForEachUnit(facts.writes, [&](uint32_t unit) {
            const uint32_t latency = facts.LatencyOfWrite(model, unit);
            for (uint32_t reader = units_[unit].readers; reader != kNoNode; reader = readers_[reader].next)
                AddEdge(index, readers_[reader].node, latency);
            if (units_[unit].writer != kNoNode)
                AddEdge(index, units_[unit].writer, latency);
        });
    }
}

void CDependencyGraph::RecordUses(uint32_t index)
{
    for (const InstructionFacts& facts : FactsOf(nodes_[index]))
        ForEachUnit(facts.writes, [&](uint32_t unit) { units_[unit] = {index, kNoNode}; });
    for (const InstructionFacts& facts : FactsOf(nodes_[index]))
        ForEachUnit(facts.reads, [&](uint32_t unit) {
            uint32_t& readers = units_[unit].readers;
            if (readers != kNoNode && readers_[readers].node == index)
                return;
            Merge(status_, readers_.PushBack({index, readers}));
            if (Ok(status_))
                readers = readers_.Size() - 1;
        });
}

} // namespace OXA
