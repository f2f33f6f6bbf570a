// Removes code that no channel reaches, because the condition in front of it compares two constants, and
// loops of switches that no break leaves any more.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

class CRemoveUnreachablePass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitFunction(CIRFunction& function) override;
    ErrorCode FindReachable(const CFlowGraph& graph);
    const CBasicBlock* FindDeadSuccessor(const CBasicBlock& block) const;
    bool IsReadOutside(uint32_t reg, const CBasicBlock& block) const;
    void RemoveButDeclare(CBasicBlock& block, CIRInstruction& ir);
    void RemoveIdleLoops(const CFlowGraph& graph);
    void RemoveLoop(CIRInstruction& start, CIRInstruction& end);
    void LeadOn(CIRInstruction& branchEnd);

    Array<CIRInstruction*> branchEnds_; // in the outermost bracket that is open
    CDynamicBitSet reachable_;          // by block number
    uint32_t reached_ = 0;              // number of reachable blocks
};

} // namespace OXA
