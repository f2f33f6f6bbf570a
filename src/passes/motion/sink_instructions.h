// Computes values where they are needed: an instruction whose results only one way through the program reads
// moves there. Other ways need no register for it.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Needs the versions of accesses to memory.
class CSinkInstructionsPass : public CPass
{
public:
    using CPass::CPass;

private:
    BlockOrder Order() const override { return BlockOrder::CodeFromEnd; }
    SValidAnalyses Keeps() const override
    {
        return {.dominators = true, .regions = true, .accessVersions = true};
    }
    void VisitBlock(CBasicBlock& block) override;

    bool RunsLess(const CBasicBlock& child, const CBasicBlock& block) const;
    CBasicBlock* FindTarget(const CIRInstruction& ir) const;
    CBasicBlock* FindTargetFor(const CIRInstruction& ir, const CBasicBlock& user) const;
};

} // namespace OXA
