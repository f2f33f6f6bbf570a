// Kind 6, EndOfThread: the message that ends a compute thread.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message_instruction.h"

namespace OXA {

class CIRKind6Instruction : public CIRInstructionEx
{
public:
    CIRKind6Instruction(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstructionEx(home, IRKind::EndOfThread, opcode, width)
    {
    }
    // Source 0 is what the message says.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEndOfThread() const override { return true; }
    bool IsScratchDestination(uint32_t) const override { return true; }
    uint32_t GetPayloadBlockRegister() const override { return Destination(0).reg; }
    ErrorCode EmitNativeCode(CNativeCodeEmitter& emitter) override;
};

} // namespace OXA
