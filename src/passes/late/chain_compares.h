// Conditions of several compares become a chain: each compare runs where those before it leave the answer
// open, and the flag stays elsewhere. So no operations have to bring masks together.
//
//     compare r1 = a > 1; compare r2 = b > 1; or.not equal f = r1, r2     where any holds
//     compare f = a > 1; (not f) compare f = b > 1
//
// No comparison becomes its opposite: what is no number is neither smaller nor larger.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CChainComparesPass : public CPass
{
public:
    explicit CChainComparesPass(CIRProgram& program) : CPass(program) { VisitOnly({IRKind::ScalarCompare}); }

private:
    bool Visit(CIRInstruction& test) override;

    bool FindConditions(const SIRSource& tested, const CIRInstruction& test);
    bool IsCondition(const CIRInstruction& compare) const;
    bool StandClose(const CIRInstruction& test);
    void Chain(CIRInstruction& test, bool asksForAny);
    RefPtr<CIRInstruction> CreateLink(const CIRInstruction& condition, uint32_t flag, bool asksForAny);

    Array<CIRInstruction*> conditions_; // in the order of the code
    Array<CIRInstruction*> logic_;      // that brings their masks together
};

} // namespace OXA
