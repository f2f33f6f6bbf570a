// 64-bit operations of kind 17: one value a channel, eight channels in two registers. 64-bit integers came
// with FamC.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRScalarWideAlu : public CIRInstruction
{
public:
    CIRScalarWideAlu(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::ScalarAlu, opcode, width)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override
    {
        return IsPredicated() == other.IsPredicated() && GetPredicateInverse() == other.GetPredicateInverse();
    }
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

    bool IsPredicated() const override { return predicated_; }
    void SetPredicated(bool predicated) override { predicated_ = predicated; }
    bool GetPredicateInverse() const override { return predicateInverse_; }
    void SetPredicateInverse(bool inverse, uint32_t) override { predicateInverse_ = inverse; }
    bool TracksPredicateInverse() const override { return true; }

    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;
    ErrorCode Fold(SIRFolding& folding) override;
    void Emit(EmitContext& code) override;

private:
    bool predicated_ = false;
    bool predicateInverse_ = false;
};

IRCreateFunction CreateScalarWideAlu;

} // namespace OXA
