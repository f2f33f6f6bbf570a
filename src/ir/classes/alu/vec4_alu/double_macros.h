// Division and square root of 64-bit floats on FamC and FamD. The math unit gives a first approximation,
// which multiply-adds refine; they keep more of a value than its register holds.
#pragma once

#include "ir/classes/alu/vec4_alu/vec4_alu.h"

namespace OXA {

// Sources of a quotient: dividend, divisor, 0, 1; of a root: the value, 0, 1, 0.5. The steps take no
// modifiers. Destinations beside the result are for intermediate values, the last for the float modes.
class CIRDoubleMacroInstruction : public CIRVec4Alu
{
public:
    using CIRVec4Alu::CIRVec4Alu;
    ErrorCode Initialize(const SIRArguments& arguments);

    bool isReciprocal = false; // the dividend is 1, which takes fewer steps

    bool IsEquivalentTo(const CIRInstruction& other) const override
    {
        return isReciprocal == static_cast<const CIRDoubleMacroInstruction&>(other).isReciprocal &&
               CIRVec4Alu::IsEquivalentTo(other);
    }
    // The approximation is written before the sources are read again.
    bool RequiresDistinctDestination() const override { return true; }

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;
};

} // namespace OXA
