// PackWide and UnpackWide: two halves of 32 bits become a 64-bit value, and the other way round.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

// Source 0 is the lower half and source 1 the upper one; destination 0 is the value. Initialize
// must run before Emit, as it decides by generation whether there is a scratch destination.
// Folding turns two constant halves into one load where the generation has it.
class CIRPackWide : public CIRInstruction
{
public:
    CIRPackWide(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::PackWide, opcode, width)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    // The class has no fields of its own that could differ.
    bool IsEquivalentTo(const CIRInstruction&) const override { return true; }
    // Destination 1 exists only up to FamB, where the halves are put together before they are
    // copied to the result.
    bool IsScratchDestination(uint32_t destination) const override { return destination == 1; }
    bool HasRegisterAccessRecord() const override { return true; }
    ErrorCode Fold(SIRFolding& folding) override;
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;
    // Before FamC, every channel has its own copy of a 64-bit value.
    bool IsUniformCandidate() const override
    {
        return home.generation >= Generation::FamC && CIRInstruction::IsUniformCandidate();
    }
    void Emit(EmitContext& code) override;
};

// Destination 0 receives the lower half and destination 1 the upper one. No generation needs a
// scratch register for this, so the layout is the same for all of them.
class CIRUnpackWide : public CIRInstruction
{
public:
    CIRUnpackWide(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::UnpackWide, opcode, width)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction&) const override { return true; }
    bool HasRegisterAccessRecord() const override { return true; }
    ErrorCode Fold(SIRFolding& folding) override;
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;
    void Emit(EmitContext& code) override;
};

} // namespace OXA
