// Phi: the value of a register that enters a block from several predecessors, one
// source for each. Stands at the top of its block.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRPhi : public CIRInstruction
{
public:
    CIRPhi(const SIRHome& home, IROpcode opcode, uint32_t, const SIRArguments&)
        : CIRInstruction(home, IRKind::Phi, opcode, 0)
    {
    }
    // PhiFlag has its operands among the extra ones.
    ErrorCode Initialize(const SIRArguments& arguments);

    uint32_t mergedRegister = 0; // the register it stands for, before names became unique
    uint32_t value = 0;          // free for passes
    // Kept by the block: its phis, newest first.
    CIRPhi* previousPhi = nullptr;
    CIRPhi* nextPhi = nullptr;

    // Registers that each of its values takes.
    void SetSpan(uint8_t registers);

    RefPtr<CIRInstruction> Clone() const override;
    bool AcceptsElementSources() const override { return narrowingClass != 0; }
    bool HasPhiMark() const override { return mark_; }
    void SetPhiMark(bool marked) override { mark_ = marked; }
    // A constant that arrives from everywhere is the constant of the result.
    ErrorCode Fold(SIRFolding& propagation) override;
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;

private:
    bool mark_ = false;
};

// Empty when there is no memory.
RefPtr<CIRInstruction> CreatePhi(const SIRHome& home, IROpcode opcode, uint32_t sources,
                                 uint32_t mergedRegister);

} // namespace OXA
