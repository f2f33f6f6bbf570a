// Tells new head merges what they merge.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// How many registers a merged value takes, and under which channels it is written, follows from the
// instructions that compute it. A value that is missing on some way gets a declaration there.
class CResolveHeadsPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;

    // The one value that arrives, whatever way the program takes to get there.
    uint32_t FindOnlyValue(const CIRInstruction& head) const;
    void ReplaceRedundantHeads();

    void LearnFromValues(CIRKind36Instruction& head);
    bool Learn(CIRKind36Instruction& head, const CIRInstruction& value, uint32_t reg);
    void Spread();
    void DeclareResult(CIRKind36Instruction& head);
    void DeclareMissingValues(CIRKind36Instruction& head);
    void LearnPacking(CIRKind36Instruction& head);

    Array<CIRKind36Instruction*> changed_; // that other merges may read
};

} // namespace OXA
