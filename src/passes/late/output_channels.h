// Tells the compile driver which channels of its targets a pixel shader computes.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class COutputChannelsPass : public CPass
{
public:
    explicit COutputChannelsPass(CIRProgram& program) : CPass(program)
    {
        VisitOnly({IRKind::Sample, IRKind::RenderTargetWrite});
    }

private:
    bool Visit(CIRInstruction& ir) override;
};

} // namespace OXA
