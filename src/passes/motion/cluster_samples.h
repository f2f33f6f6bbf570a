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
    // The registers that are alive where blocks begin and end stay the same.
    SValidAnalyses Keeps() const override
    {
        return {.dominators = true, .regions = true, .liveness = true, .accessVersions = true};
    }
    void VisitBlock(CBasicBlock& block) override;
    bool IsMember(const CIRInstruction& ir) const;
    bool FindsSameBehind(const CIRInstruction& ir, const CIRInstruction& last) const;
    bool MoveWithSources(CIRInstruction& member, CIRInstruction& last);

    Array<CIRInstruction*> moved_;
    CDynamicBitSet ahead_;   // results that are computed up to the last member
    Array<uint32_t> behind_; // results that are computed behind it
};

} // namespace OXA
