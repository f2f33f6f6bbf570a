#include "passes/base/recompute_features.h"

namespace OXA {

void CRecomputeFeaturesPass::VisitFunction(CIRFunction& function)
{
    if (function.flowGraph->BlockCount() > 1)
        program.features.Set(IRFeature::SeveralBlocks);
    CPass::VisitFunction(function);
}

void CRecomputeFeaturesPass::VisitBlock(CBasicBlock& block)
{
    if (block.dominators.firstChild)
        program.features.Set(IRFeature::DominatorTree);
    if (block.isLoopHeader)
        program.features.Set(IRFeature::Loop);
    for (const CIRInstruction& ir : block.Instructions())
        block.RecordFeatures(ir);
}

} // namespace OXA
