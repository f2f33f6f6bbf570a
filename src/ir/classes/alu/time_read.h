// TimeRead: copies the time counter into a register.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRTimeRead : public CIRInstruction
{
public:
    CIRTimeRead(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::TimeRead, opcode, width)
    {
        noMask = true;
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;
};

} // namespace OXA
