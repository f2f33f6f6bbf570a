// Lets runs of neighbouring messages leave as a batch.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CMarkBatchesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitBlock(CBasicBlock& block) override { Check(block.MarkBatches()); }
};

} // namespace OXA
