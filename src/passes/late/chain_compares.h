// Conditions of several compares become a chain: each compare runs where those before it hold, and leaves the
// flag clear elsewhere. So no operations have to bring masks together.
//
//     compare r1 = a > 1; compare r2 = b > 1; or.equal f = r1, r2     any of them: f tells of none
//     compare f = a <= 1; (f) compare f = b <= 1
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
    void Chain(CIRInstruction& test, bool isNegated);
    RefPtr<CIRInstruction> CreateLink(const CIRInstruction& condition, uint32_t flag);

    Array<CIRInstruction*> conditions_; // in the order of the code
    Array<CIRInstruction*> logic_;      // that brings their masks together
};

} // namespace OXA
