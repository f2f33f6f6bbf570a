// ScalarCompare: compares one value a channel into a flag register, the extra destination.
#pragma once

#include "ir/classes/alu/compare.h"

namespace OXA {

// Two values a channel, of 32 bits or less.
inline bool IsPlainCompare(IROpcode opcode)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    return traits.Has(IRTrait::Compare) && !traits.Has(IRTrait::WideData) &&
           opcode != IROpcode::ScalarCompareF16Pair;
}

class CIRScalarCompare : public CIRCompare
{
public:
    CIRScalarCompare(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRCompare(home, IRKind::ScalarCompare, opcode, width)
    {
    }
    // With the argument `writesRegister` a destination receives the results as masks of 32 bits, too. A
    // predicated compare has a scratch register behind it. Where the predicate switches a channel off, the
    // flag is the predicate's, so that it tells whether both hold, or, with the inverse predicate, whether
    // any does; and the mask stays as it was.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    bool IsMovableWhole(bool allowFlagDestination) const override;
    bool IsScratchDestination(uint32_t destination) const override;
    bool IsWidthLimited() const override;
    // The scratch register has its value before the sources are read.
    bool RequiresDistinctDestination() const override
    {
        return predicated_ || CIRInstruction::RequiresDistinctDestination();
    }
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;

    bool IsPredicated() const override { return predicated_; }
    void SetPredicated(bool predicated) override { predicated_ = predicated; }
    bool GetPredicateInverse() const override { return predicateInverse_; }
    void SetPredicateInverse(bool inverse, uint32_t) override { predicateInverse_ = inverse; }

    void Emit(EmitContext& code) override;
    ErrorCode Fold(SIRFolding& folding) override;

protected:
    // Two values into a flag, and into a mask where that is wanted. Both values span as many registers.
    ErrorCode LayOutCompare(const SIRArguments& arguments, uint32_t valueRegisters, uint32_t maskRegisters);

private:
    void EmitCompare(EmitContext& code);
    void EmitHalfPairs(EmitContext& code);
};

} // namespace OXA
