// Channels that skip the rest of a round wait for its end. Where that has code of its own, as copies for phis
// or values that were moved there, an instruction must stand in front of it at which channels can join the
// others. Where none wait, execution without channels passes by that code: some of it needs none to run.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

// Whether native code comes of an instruction other than a label, once registers have their places.
bool HasCode(const CIRInstruction& ir);

// Runs behind everything that adds code to blocks: the chains are off.
class CJoinLoopsPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitFunction(CIRFunction& function) override;
    void VisitBlock(CBasicBlock& block) override;
    void InsertJoin(CBasicBlock& block, CIRInstruction& place);
    void MoveLabels(CBasicBlock& block, const CIRInstruction& code);

    CDynamicBitSet awaited_; // labels to which jumps lead, so that their channels wait there
};

} // namespace OXA
