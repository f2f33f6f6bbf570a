// Completes new phis from the values that they merge.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

// How many registers a phi takes, and which channels write it, follows from the instructions that compute its
// values. A value that is missing on some way gets a declaration there.
class CResolvePhisPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;

    void ReplaceRedundantPhis();

    void LearnFromValues(CIRPhi& phi);
    bool Learn(CIRPhi& phi, const CIRInstruction& value, uint32_t reg);
    void Spread();
    void DeclareResult(CIRPhi& phi);
    void DeclareMissingValues(CIRPhi& phi);
    void LearnPacking(CIRPhi& phi);

    CDynamicBitSet merged_;     // results of phis that other phis read
    Array<uint32_t> changed_;   // results of phis that learned something
    Array<CIRPhi*> incomplete_; // lack values, or have only other phis as values
    uint32_t missing_ = 0;      // ways of all phis that bring no value
    // Of the phi that gets declarations: what arrives on each way, and the ways that bring nothing.
    Array<SIRSource> ways_;
    Array<uint32_t> missingWays_;
    bool arePacked_ = false; // some source reads packed elements
};

} // namespace OXA
