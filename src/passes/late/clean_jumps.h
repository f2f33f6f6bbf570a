// Removes jumps that lead to the code behind them, and joins where no channel waits.
#pragma once

#include "passes/base/pass.h"
#include "support/hash_map.h"

namespace OXA {

// Runs when registers are allocated: the chains are off.
class CCleanJumpsPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitFunction(CIRFunction& function) override;
    ErrorCode IndexBlocks(const CFlowGraph& graph);
    void RemoveIdleJumps();
    ErrorCode RemoveIdleJoins();
    void RemoveRepeatedJoins();
    void Remove(CIRInstruction& ir);

    Array<CBasicBlock*> blocks_;         // in the order of the code
    HashMap<uint32_t, uint32_t> labels_; // the place of a label's block in blocks_
};

} // namespace OXA
