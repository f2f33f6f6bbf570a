// Shortens the way of components through vec4 instructions that hand them on unchanged:
//
//     r3.x = ..., old r2.yzw
//
// so that registers die earlier.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Instructions that read only what a partial write handed on read the old register instead.
class CBypassPartialWritesPass : public CPass
{
public:
    using CPass::CPass;

private:
    bool Visit(CIRInstruction& ir) override;
    bool BypassOnce(CIRInstruction& ir);
    bool BypassSources(CIRInstruction& ir);
    bool BypassOldValue(CIRInstruction& ir);
};

// The other way round, late in the pipeline: behind a partial write the old register is read no more
// where the new one will do.
class CForwardPartialWritesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitBlock(CBasicBlock& block) override;
    bool Visit(CIRInstruction& ir) override;
    uint32_t ForwardTo(CIRInstruction& write, CIRInstruction& user);
    bool WidenBroadcast(CIRInstruction& read);
};

} // namespace OXA
