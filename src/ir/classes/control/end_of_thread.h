// EndOfThread: the message that ends a compute thread.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

class CIREndOfThread : public CIRMessage
{
public:
    CIREndOfThread(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRMessage(home, IRKind::EndOfThread, opcode, width)
    {
    }
    // Source 0 is what the message says.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEndOfThread() const override { return true; }
    bool IsScratchDestination(uint32_t) const override { return true; }
    void Emit(EmitContext& code) override;
};

} // namespace OXA
