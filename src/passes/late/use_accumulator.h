// Keeps sums and products in the accumulator where only additions read them, before another value takes its
// place. They need no register then.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CUseAccumulatorPass : public CPass
{
public:
    using CPass::CPass;

private:
    BlockOrder Order() const override { return BlockOrder::CodeFromEnd; }
    void VisitBlock(CBasicBlock& block) override;
    bool FindReaders(const CIRInstruction& producer, const CIRInstruction* taken);
    bool Keep(CIRInstruction& producer);

    Array<CIRInstruction*> readers_;
};

} // namespace OXA
