// The order that a block's instructions must keep: a node for each, and edges to those that wait for it.
#pragma once

#include "ir/program/ir_program.h"

namespace OXA {

struct SScheduleEdge
{
    uint32_t target;
    uint32_t next;     // edge of the same source
    bool carriesValue; // which the target reads
};

struct SScheduleNode
{
    CIRInstruction* ir = nullptr;
    uint32_t firstEdge = kNotNumbered;
    uint32_t waitsFor = 0; // instructions that have not been issued
    uint32_t needs = 0;    // those and the issued ones
    uint32_t neededBy = 0;
    uint32_t level = 1;   // instructions on the longest way to it
    uint32_t latency = 0; // until others can read its results, in instructions
    bool goesFirst = false;
    bool isAliveBehind = false; // others read a result behind the block

    // Filled while the block is scheduled.
    uint32_t readySince = 0;
    uint32_t hasOperandsAt = 0;
    bool isLate = false; // when it got ready, its operands were still to come
};

// Needs unique names, lifetimes and the numbers of accesses.
class CInstructionGraph
{
public:
    explicit CInstructionGraph(CIRProgram& program) : program_(program) {}

    ErrorCode Build(const CBasicBlock& block, bool isInLoop);

    Array<SScheduleNode> nodes;

    template <class Visit>
    void ForEachEdge(const SScheduleNode& node, Visit visit) const
    {
        for (uint32_t edge = node.firstEdge; edge != kNotNumbered; edge = edges_[edge].next)
            visit(edges_[edge]);
    }
    // Whether the last instruction that waits for this one, or all that do, wait for nothing else any more.
    bool CompletesReader(const SScheduleNode& node) const
    {
        return node.firstEdge != kNotNumbered && IsLastOf(edges_[node.firstEdge]);
    }
    bool CompletesAllReaders(const SScheduleNode& node) const;

    // How many sources still read the register in this block.
    uint32_t ReadersLeft(uint32_t reg) const { return readers_.Get(reg).count; }
    void EndReads(const CIRInstruction& ir);

private:
    // Whether this is the last instruction that the target waits for, but not the only one.
    bool IsLastOf(const SScheduleEdge& edge) const
    {
        const SScheduleNode& target = nodes[edge.target];
        return target.waitsFor == 1 && target.needs > 1;
    }

    struct Readers
    {
        uint32_t count = 0;
        uint32_t last = 0; // the position of the last one
    };

    void FindFixedPlaces();
    void CountReaders();
    void AddEdge(uint32_t from, uint32_t to, bool carriesValue);
    void ConnectValues(uint32_t index);
    void ConnectEffects(uint32_t index, const CAccessVersions* versions);
    void KeepInOrder(uint32_t& last, uint32_t index);
    uint32_t LatencyOf(const CIRInstruction& ir, bool isInLoop) const;

    CIRProgram& program_;
    const CBasicBlock* block_ = nullptr;
    Array<SScheduleEdge> edges_;
    Array<Readers> readers_; // by register
    Array<bool> isFixed_;
    Array<uint32_t> lastAccess_; // to each item in memory, since the last access by a pointer
    uint32_t lastPointer_ = 0;
    uint32_t lastFlags_ = 0;
    uint32_t lastEffect_ = 0;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
