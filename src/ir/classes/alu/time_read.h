// Kind 51, TimeRead: copies the time counter into a register.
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

    uint8_t swizzle = kIdentitySwizzle; // which of the counter's four dwords each component gets

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;
};

// Empty when there is no memory.
RefPtr<CIRInstruction> CreateTimeRead(const SIRHome& home, uint32_t width, uint32_t registers,
                                      uint8_t swizzle);

} // namespace OXA
