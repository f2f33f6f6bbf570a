// Tells again what kinds of instruction the program holds.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Features only grow while passes edit the program, and an instruction that was changed in place adds
// none. This adds those that are missing; after Clear the features are exact.
class CRecomputeFeaturesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override
    {
        program.features.enabled = true;
        CPass::VisitProgram();
    }
    void VisitFunction(CIRFunction& function) override
    {
        if (function.flowGraph->BlockCount() > 1)
            program.features.Set(IRFeature::SeveralBlocks);
        CPass::VisitFunction(function);
    }
    void VisitBlock(CBasicBlock& block) override
    {
        if (block.dominators.firstChild)
            program.features.Set(IRFeature::DominatorTree);
        if (block.isLoopHeader)
            program.features.Set(IRFeature::Loop);
        for (const CIRInstruction& ir : block.Instructions())
            program.features.Record(ir);
    }
};

} // namespace OXA
