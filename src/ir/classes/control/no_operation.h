// NoOperation: one native no-operation.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRNoOperation : public CIRInstruction
{
public:
    // The width asked for is dropped: the instruction keeps 0, and Emit sets the native width
    // itself.
    CIRNoOperation(const SIRHome& home, IROpcode opcode, uint32_t, const SIRArguments&)
        : CIRInstruction(home, IRKind::NoOperation, opcode, 0)
    {
    }
    // No sources and no destinations, so it reads and defines no register.
    ErrorCode Initialize(const SIRArguments&) { return InitOperands({}); }

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;
};

} // namespace OXA
