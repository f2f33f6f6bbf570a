// Label: a place in the program that jumps and calls refer to.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRLabel : public CIRInstruction
{
public:
    CIRLabel(const SIRHome& home, IROpcode opcode, uint32_t, const SIRArguments&)
        : CIRInstruction(home, IRKind::Label, opcode, 0)
    {
    }
    ErrorCode Initialize(const SIRArguments&) { return InitOperands({.sources = 1}); }

    uint32_t Identifier() const { return Source(0).Immediate(); }
    // Names the place for a function whose blocks are put in here; 0: none.
    uint32_t attribute = 0;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsFlowBoundary() const override { return true; }
    // Makes no code: branches find the place by the label.
    void Emit(EmitContext& code) override;
};

// Null for other instructions.
CIRLabel* AsLabel(CIRInstruction* instruction);

// Empty when there is no memory.
RefPtr<CIRInstruction> CreateLabel(const SIRHome& home, uint32_t identifier, uint32_t attribute = 0);

} // namespace OXA
