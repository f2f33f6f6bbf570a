// RegisterJoin: puts the registers of several values side by side.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRRegisterJoin : public CIRInstruction
{
public:
    CIRRegisterJoin(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::RegisterJoin, opcode, width)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsReorderable() const override { return !precise; }
    bool IsOrdinaryComputation() const override
    {
        return ExtraDestinationCount() != 0 && CIRInstruction::IsOrdinaryComputation();
    }
    bool IsEquivalentTo(const CIRInstruction&) const override { return true; }
    void Emit(EmitContext& code) override;

    bool IsMovableWhole(bool allowFlagDestination) const override;
    bool IsWidthLimited() const override;
    bool IsScratchDestination(uint32_t destination) const override;
    IRDataType GetSourceDataType(uint32_t source) const override;
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;

    bool NeedsTiedSources() const override;
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;
};

// For values of 32 bits. Two of sixteen channels look like the halves of a value with 64 bits, whose channels
// lie elsewhere.
constexpr IROpcode JoinOfDwords(uint32_t registers, uint32_t parts)
{
    return registers == 2 && parts == 2 ? IROpcode::RegisterJoinPacked : IROpcode::RegisterJoin;
}

} // namespace OXA
