// 64-bit operations of the kind ScalarAlu: one value a channel, eight channels in two registers. 64-bit
// integers came with FamC.
#pragma once

#include "ir/classes/alu/alu.h"

namespace OXA {

class CIRScalarWideAlu : public CIRAlu
{
public:
    CIRScalarWideAlu(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRAlu(home, IRKind::ScalarAlu, opcode, width)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    IRDataType GetSourceDataType(uint32_t source) const override;
    bool IsScratchDestination(uint32_t destination) const override
    {
        return destination != 0 && destination < DestinationCount();
    }
    bool RequiresDistinctDestination() const override;
    // Before FamC, every channel has its own copy of a 64-bit value.
    bool IsUniformCandidate() const override
    {
        return home.generation >= Generation::FamC && CIRInstruction::IsUniformCandidate();
    }
    bool HasRegisterAccessRecord() const override { return true; }

    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;
    ErrorCode Fold(SIRFolding& folding) override;
    void Emit(EmitContext& code) override;
};

IRCreateFunction CreateScalarWideAlu;

} // namespace OXA
