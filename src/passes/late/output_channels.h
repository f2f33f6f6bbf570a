// Tells the compile driver which channels of its targets a pixel shader computes.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class COutputChannelsPass : public CPass
{
public:
    using CPass::CPass;

private:
    bool Visit(CIRInstruction& ir) override;
};

} // namespace OXA
