// ComputeSetup: small computations that compute programs need round their threads and messages.
// Each opcode has a row of operands and one with its emitter; the other files here are grouped by what they
// make.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRComputeSetup : public CIRInstruction
{
public:
    CIRComputeSetup(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&);
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction&) const override { return true; } // it has no fields

    // A header may take the place of the one that it is a copy of.
    bool NeedsTiedSources() const override;
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;
};

} // namespace OXA
