// HalfRegisterMove: threads that work on two patches, with four channels each, share registers
// between them. A half holds what belongs to one patch.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRHalfRegisterMove : public CIRInstruction
{
public:
    CIRHalfRegisterMove(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::HalfRegisterMove, opcode, width)
    {
        noMask = opcode != IROpcode::HalfRegisterReplicate;
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction&) const override { return true; }
    void Emit(EmitContext& code) override;
};

} // namespace OXA
