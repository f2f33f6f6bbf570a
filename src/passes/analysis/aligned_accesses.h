// Finds accesses of compute programs whose offset is a multiple of four: their dwords can be read or written
// all at once.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

class CAlignedAccessesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;

    void MarkReceivedValues();
    bool MarkComputedValues();

    CDynamicBitSet unaligned_; // registers whose value may be no multiple of four
};

} // namespace OXA
