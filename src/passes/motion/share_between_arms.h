// What several arms of branches compute is computed once in front of them, as long as there are registers for
// the results.
//
//     if; b = a + 1; ...; end-if; if; c = a + 1; ...; end-if
//     b = a + 1; if; ...; end-if; if; ...; end-if
#pragma once

#include "passes/analysis/value_sections.h"
#include "passes/base/pass.h"
#include "passes/transform/value_numbering.h"

namespace OXA {

class CShareBetweenArmsPass : public CPass
{
public:
    // The spare registers are those that the program leaves free anyway.
    CShareBetweenArmsPass(CIRProgram& program, uint32_t spareRegisters)
        : CPass(program), spareRegisters_(spareRegisters)
    {
        VisitOnly({IRKind::ScalarAlu, IRKind::Vec4Alu});
    }

    uint32_t SpareRegisters() const { return spareRegisters_; } // that are left

private:
    SValidAnalyses Keeps() const override
    {
        return {.dominators = true, .regions = true, .accessVersions = true, .allNeeded = true};
    }
    void VisitFunction(CIRFunction& function) override;
    bool Visit(CIRInstruction& ir) override;

    CBasicBlock* FindPlace(const CIRInstruction& earlier, const CIRInstruction& ir) const;
    bool FeedsPhi(const CIRInstruction& ir) const;
    bool IsInSameLoops(const CBasicBlock& place, const CBasicBlock& block) const;

    uint32_t spareRegisters_;
    CValueTable values_; // of all blocks so far
    CValueSections sections_;
};

} // namespace OXA
