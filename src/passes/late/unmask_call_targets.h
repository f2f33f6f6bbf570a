// A call through a table reads the callee's address of every channel, enabled or not. The instructions that
// compute it must run on all of them.
#pragma once

#include "ir/values/definition_walks.h"
#include "passes/base/pass.h"

namespace OXA {

class CUnmaskCallTargetsPass : public CPass
{
public:
    using CPass::CPass;

private:
    bool Visit(CIRInstruction& ir) override
    {
        if (ir.opcode == IROpcode::InterfaceCall)
            Check(PropagateNoMask(ir, chains));
        return false;
    }
};

} // namespace OXA
