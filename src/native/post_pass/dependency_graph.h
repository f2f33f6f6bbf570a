// Which instructions of a block must stay together, and which must wait for which.
#pragma once

#include "native/post_pass/instruction_facts.h"
#include "support/arrays.h"

#include <span>

namespace OXA {

constexpr uint32_t kNoNode = UINT32_MAX;

// Instructions that stay side by side.
struct SNode
{
    uint32_t first = 0;
    uint32_t count = 1;
    uint32_t cycles = 0;
    bool isBarrier = false;

    uint32_t waitsFor = 0; // nodes that are not scheduled yet
    uint32_t firstEdge = kNoNode;
    uint32_t lastIncoming = kNoNode;

    // For the scheduler
    uint32_t priority = 0;
    uint32_t earliest = 0;
    uint32_t issue = 0;
    uint32_t previous = kNoNode;
    uint32_t next = kNoNode;
};

struct SEdge
{
    uint32_t from;
    uint32_t to;
    uint32_t latency;
    uint32_t nextOfFrom;
};

struct SBlockCode
{
    std::span<const SNativeInstruction> instructions;
    CNativeDecoder& decoder;
    const LatencyModel& model;
    bool hasConditionSequences; // Workaround::SendWithConditionSequence
};

class CDependencyGraph
{
public:
    // Nodes lie in the order of the code, and edges lead from earlier to later ones.
    ErrorCode Build(const SBlockCode& code);

    std::span<SNode> Nodes() const { return {nodes_.Data(), nodes_.Size()}; }
    const InstructionFacts& Facts(uint32_t instruction) const { return facts_[instruction]; }
    template <class Visit>
    void ForEachEdgeOf(const SNode& node, Visit visit) const
    {
        for (uint32_t edge = node.firstEdge; edge != kNoNode; edge = edges_[edge].nextOfFrom)
            visit(edges_[edge]);
    }

private:
    // Who uses a unit further down, up to its next write.
    struct UnitUse
    {
        uint32_t writer = kNoNode;
        uint32_t readers = kNoNode;
    };
    struct Reader
    {
        uint32_t node;
        uint32_t next;
    };

    ErrorCode FindNodes(const SBlockCode& code);
    void Forget();
    void AddEdge(uint32_t from, uint32_t to, uint32_t latency);
    void AddBarrierEdges(uint32_t barrier, uint32_t nextBarrier);
    void AddDependencies(uint32_t index, const LatencyModel& model);
    void RecordUses(uint32_t index);

    std::span<const InstructionFacts> FactsOf(const SNode& node) const
    {
        return {&facts_[node.first], node.count};
    }

    Array<InstructionFacts> facts_;
    Array<SNode> nodes_;
    Array<SEdge> edges_;
    Array<Reader> readers_;
    std::array<UnitUse, Unit::kCount> units_;
    ErrorCode status_ = ErrorCode::Success;
};

// The node that starts at an instruction.
SNode FindNode(const SBlockCode& code, std::span<const InstructionFacts> facts, uint32_t first);

} // namespace OXA
