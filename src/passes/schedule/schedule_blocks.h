// Reorders the instructions of long blocks, and of innermost loops: what takes long begins early, as long as
// there are registers for the values that wait meanwhile. When these run out, values are used up first.
#pragma once

#include "passes/analysis/register_pressure.h"
#include "passes/base/pass.h"
#include "passes/schedule/instruction_graph.h"
#include "support/bit_set.h"

namespace OXA {

// Needs the lifetimes of registers.
class CScheduleBlocksPass : public CPass
{
public:
    CScheduleBlocksPass(CIRProgram& program, uint32_t registers);

private:
    void VisitFunction(CIRFunction& function) override;
    void VisitBlock(CBasicBlock& block) override;
    void FindInnermostLoops(const CFlowGraph& graph);

    void Schedule();
    uint32_t ChooseNext() const;
    uint32_t FindCandidate(uint32_t otherThan) const;
    uint32_t FindFirst(uint32_t otherThan) const;
    bool IsBetter(uint32_t index, uint32_t other) const;
    void Issue(uint32_t index);

    // --- What the choice depends on.
    bool IsTight() const { return alive_ >= threshold_; }
    uint32_t ScoreOf(const SScheduleNode& node) const;
    uint32_t CountResults(const CIRInstruction& ir) const;
    int32_t GrowthThrough(const CIRInstruction& ir) const;

    const uint32_t budget_;
    const uint32_t threshold_;
    CInstructionGraph graph_;
    CPressureMeasure measure_;
    CDynamicBitSet inInnermostLoop_; // blocks, by number

    // The block that is scheduled, and how far it is.
    const CBasicBlock* block_ = nullptr;
    bool usesUpValues_ = false;
    uint32_t alive_ = 0;     // registers
    uint32_t issued_ = 0;    // instructions
    Array<uint32_t> ready_;  // in the order in which they became so
    uint32_t taken_ = 0;     // of the ready ones, into the window
    Array<uint32_t> window_; // those to choose from, the one that has waited longest first
    Array<uint32_t> order_;
};

} // namespace OXA
