// Brings the parts of up to four samples together: then the samples leave one after the other, and their
// answers arrive while the others are still under way.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

class CClusterSamplesPass : public CPass
{
public:
    using CPass::CPass;

private:
    // What each block needs and leaves stays the same.
    SValidAnalyses Keeps() const override { return {.dominators = true, .regions = true, .liveness = true}; }
    void VisitBlock(CBasicBlock& block) override;
    bool IsMember(const CIRInstruction& ir) const;
    bool MoveWithSources(CIRInstruction& member, CIRInstruction& last);

    Array<CIRInstruction*> moved_;
    CDynamicBitSet ahead_;   // results that are computed in front of the cluster's end
    Array<uint32_t> behind_; // those that follow
};

} // namespace OXA
