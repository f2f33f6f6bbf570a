// Finds out where channels of a thread may wait while others run a block. Code runs in its order: whoever
// jumps ahead waits there for the rest. What an instruction does to registers without regard for its channels
// must spare the values that the waiting ones still need.
#pragma once

#include "passes/base/pass.h"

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
    void FindEmptyRuns();
    void NoteJump(uint32_t from, const CBasicBlock& to, uint32_t firstOvertaken);
    void Link(CBasicBlock& block, CBasicBlock& other);
    void LinkSubroutines();
    void LinkCallees();
    bool AddWaiting(CBasicBlock& block, const Array<CBasicBlock*>& waiting);

    Array<CBasicBlock*> code_;
    Array<uint32_t> positions_; // in the code, by block number
    // Of each block in the code: the first one that somebody may still run while others wait here.
    Array<uint32_t> firstBehind_;
    Array<bool> runsEmpty_; // while all channels wait elsewhere
};

} // namespace OXA
