// Tells new phis what they merge.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

// How many registers a merged value takes, and under which channels it is written, follows from the
// instructions that compute it. A value that is missing on some way gets a declaration there.
class CResolvePhisPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;

    // The one value that arrives, whatever way the program takes to get there.
    uint32_t FindOnlyValue(const CIRInstruction& phi) const;
    void ReplaceRedundantPhis();

    void LearnFromValues(CIRPhi& phi);
    bool Learn(CIRPhi& phi, const CIRInstruction& value, uint32_t reg);
    void Spread();
    void DeclareResult(CIRPhi& phi);
    void DeclareMissingValues(CIRPhi& phi);
    void LearnPacking(CIRPhi& phi);

    CDynamicBitSet merged_;     // results of merges that other merges read
    Array<uint32_t> changed_;   // results of merges that learned something
    Array<CIRPhi*> incomplete_; // lack values, or knew none that isn't a merge itself
    bool arePacked_ = false;    // some value is
};

} // namespace OXA
