// Lets whoever computes a value and all who read it agree on how many bits it has.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

// Input programs ask for less than 32 bits operand by operand.
class CAgreeOnPrecisionPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;

    // True when the value has another packing now.
    bool Agree(CIRInstruction& ir, SIRDestination& result);
    void TellReaders(const SIRDestination& result, bool isFloat);

    CDynamicBitSet floats_; // registers
    Array<CIRInstruction*> waiting_;
};

} // namespace OXA
