// An instruction with whatever operands a test wants, for code that asks only the root's questions.
#pragma once

#include "ir/instruction.h"

namespace OXA::TestTools {

class PlainInstruction : public CIRInstruction
{
public:
    PlainInstruction(const SIRHome& home, IROpcode opcode, uint32_t width = 8)
        : CIRInstruction(home, TraitsOf(opcode).kind, opcode, width)
    {
    }

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool ForcesTiedSources() const override { return predicated; }
    bool IsWideData() const override { return wide; }
    bool IsScratchDestination(uint32_t index) const override { return index == scratchDestination; }
    IRDataType GetDestinationDataType(uint32_t) const override { return type; }

    bool predicated = false;
    bool wide = false;
    uint32_t scratchDestination = ~0u;
    IRDataType type = IRDataType::None;
};

} // namespace OXA::TestTools
