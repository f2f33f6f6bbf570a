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

    // The edges that lead on from here, and the end of those that lead here so far
    uint32_t firstEdge = 0;
    uint32_t edgeEnd = 0;
    uint32_t incomingEnd = 0;

    uint32_t timeToEnd = 0; // of the block, from the start of this node

    // For the scheduler
    uint32_t earliest = 0;
    uint32_t issue = 0;
    uint32_t next = kNoNode;
};

struct SEdge
{
    uint32_t to;
    uint32_t latency;
};

struct SBlockCode
{
    std::span<const SNativeInstruction> instructions;
    CNativeDecoder& decoder;
    const LatencyModel& model;
    bool hasConditionSequences; // Workaround::SendWithConditionSequence
    MemoryOrder order = {};
};

class CDependencyGraph
{
public:
    // Nodes lie in the order of the code, and edges lead from earlier to later ones.
    ErrorCode Build(const SBlockCode& code);

    std::span<SNode> Nodes() const { return {nodes_.Data(), nodes_.Size()}; }
    const InstructionFacts& Facts(uint32_t instruction) const { return facts_[instruction]; }
    std::span<const SEdge> EdgesOf(const SNode& node) const
    {
        return {edges_.Data() + node.firstEdge, node.edgeEnd - node.firstEdge};
    }

private:
    static constexpr uint32_t kNoReader = UINT32_MAX;

    struct Reader
    {
        uint32_t node;
        uint32_t next;
    };
    // Who uses a unit further down, up to its next write.
    struct Uses
    {
        uint32_t writer = kNoNode;
        uint32_t firstReader = kNoReader;
        bool operator==(const Uses&) const = default;
    };

    ErrorCode FindNodes(const SBlockCode& code);
    void Forget();
    void AddEdge(SNode& node, uint32_t to, uint32_t latency);
    void AddBarrierEdges(uint32_t barrier, uint32_t nextBarrier);
    void AddUses(uint32_t index, const LatencyModel& model);
    void AddReads(uint32_t index, UnitRun run, uint32_t latency);
    void AddWrites(uint32_t index, UnitRun run, uint32_t latency);

    std::span<const InstructionFacts> FactsOf(const SNode& node) const
    {
        return {&facts_[node.first], node.count};
    }

    CFactsReader factsReader_;
    Array<InstructionFacts> facts_;
    Array<SNode> nodes_;
    Array<SEdge> edges_;
    std::array<Uses, Unit::kCount> uses_;
    Array<Reader> readers_;
    ErrorCode status_ = ErrorCode::Success;
};

// Fills in the node that starts at an instruction.
void FindNode(const SBlockCode& code, std::span<const InstructionFacts> facts, uint32_t first, SNode& node);

} // namespace OXA
