// Takes out what computes values that nothing reads.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Whether an instruction does more than compute its results.
bool HasEffects(const CIRInstruction& ir);

// Goes through a block from its end, so that whatever served dead instructions only goes with them. The
// chains must be on.
void RemoveDeadCode(CBasicBlock& block);

// Payload registers that nothing reads need no place. Of some the client wants to know in any case.
void RemoveUnusedDeclarations(CIRProgram& program);

// Both, for the whole program. Once it went through all code it only looks at values that lost readers or are
// new. Counts no changes: what other passes found out stays as true as before.
class CRemoveDeadCodePass : public CPass
{
public:
    using CPass::CPass;

private:
    BlockOrder Order() const override { return BlockOrder::Backward; }
    void VisitBlock(CBasicBlock& block) override { RemoveDeadCode(block); }
    void VisitProgram() override;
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
