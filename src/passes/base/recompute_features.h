// Finds anew what kinds of instruction the program holds.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Features only grow while passes edit the program, and an instruction that was changed in place adds
// none. This adds those that are missing; after Clear the features are exact.
class CRecomputeFeaturesPass : public CPass
{
public:
    using CPass::CPass;

    // Adds the features that the block itself tells, not its instructions.
    static void RecordBlock(CIRFeatures& features, const CBasicBlock& block)
    {
        if (block.graph->BlockCount() > 1)
            features.Set(IRFeature::SeveralBlocks);
        if (block.dominators.firstChild)
            features.Set(IRFeature::DominatorTree);
        if (block.isLoopHeader)
            features.Set(IRFeature::Loop);
    }

private:
    void VisitProgram() override
    {
        program.features.enabled = true;
        CPass::VisitProgram();
    }
    void VisitBlock(CBasicBlock& block) override
    {
        RecordBlock(program.features, block);
        for (const CIRInstruction& ir : block.Instructions())
            program.features.Record(ir);
    }
};

} // namespace OXA
