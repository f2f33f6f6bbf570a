// Takes out what computes values that nothing reads.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Whether an instruction does more than compute its results.
bool HasEffects(const CIRInstruction& ir);

// Removes payload registers that nothing reads, but for some of which the client wants to know anyway.
void RemoveUnusedDeclarations(CIRProgram& program);

// Asks the definition-use chains, which must be on, for values that nothing reads: all at first, and then
// those that lost readers or are new. Most instructions are never looked at. Counts no changes: what other
// passes found out stays as true as before.
class CRemoveDeadCodePass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;
    void RemoveUnread(uint32_t reg);
};

// The base of passes that leave dead code behind when they change something.
class CTidyPass : public CPass
{
public:
    using CPass::CPass;

protected:
    void VisitProgram() override
    {
        CPass::VisitProgram();
        if (Changes() != 0 && Ok(Status()))
            Check(RunPass<CRemoveDeadCodePass>(program));
    }
};

} // namespace OXA
