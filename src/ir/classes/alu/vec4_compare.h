// Vec4Compare: compares vectors component by component into a flag register, the extra
// destination. Its write mask says which components.
#pragma once

#include "ir/classes/alu/compare.h"

namespace OXA {

class CIRVec4Compare : public CIRCompare
{
public:
    CIRVec4Compare(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRCompare(home, IRKind::Vec4Compare, opcode, width)
    {
    }
    // With the argument `writesRegister` a destination receives the results as masks of 32 bits, too.
    ErrorCode Initialize(const SIRArguments& arguments);

    bool HasDestination() const { return DestinationCount() != 0; }

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    // The flags of other components come from a register that should be the same.
    bool NeedsTiedSources() const override
    {
        return TiedExtraSourceCount() != 0 || CIRInstruction::NeedsTiedSources();
    }
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;
    bool AllowsWriteMaskNarrowing(uint32_t destination, bool force) const override
    {
        return !HasDestination() && UsesWriteMask(destination, force);
    }
    void Emit(EmitContext& code) override;
    ErrorCode Fold(SIRFolding& propagation) override;
};

} // namespace OXA
