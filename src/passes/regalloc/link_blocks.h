// Finds out where channels of a thread may wait while others run a block. A thread runs its code in order:
// channels that jump ahead wait there for the rest. What an instruction does to registers without regard for
// its channels must spare the values that the waiting ones still need.
#pragma once

#include "passes/base/pass.h"
#include "support/hash_map.h"

namespace OXA {

// Fills CBasicBlock::elsewhere.
class CLinkBlocksPass : public CPass
{
public:
    using CPass::CPass;

private:
    SValidAnalyses Keeps() const override { return program.valid; }
    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
    void FindWaits();
    void FindEmptyRuns();
    void LinkCode();
    void LinkSubroutines();
    void LinkCallees();
    const SWaitingPlace* NewPlace(const CBasicBlock& block, const SWaitingPlace* others);
    const SWaitingPlace* Extend(const SWaitingPlace* places, const SWaitingPlace* more,
                                HashMap<uint64_t, const SWaitingPlace*>& known);
    bool AddWaiting(CBasicBlock& block, const SWaitingPlace* waiting);

    const SFlowTables* tables_ = nullptr; // of the function
    Array<const CIRInstruction*> jumps_;  // with two labels: where execution goes on, and where channels wait
    // By the number of a block.
    Array<bool> leavesOrder_;   // calls a subroutine or returns from it
    Array<uint32_t> waitsFrom_; // the first block that may still run while channels wait here
    Array<bool> runsEmpty_;     // may run while all channels wait elsewhere
};

} // namespace OXA
