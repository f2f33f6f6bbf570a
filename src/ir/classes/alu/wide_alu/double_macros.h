// Division and square root of 64-bit floats on FamC and FamD. The math unit gives a first approximation,
// which multiply-adds refine; they keep more of a value than its register holds.
#pragma once

#include "ir/classes/alu/wide_alu/emission.h"
#include "ir/classes/alu/wide_alu/scalar_wide_alu.h"
#include "ir/classes/alu/wide_alu/vec4_wide_alu.h"

namespace OXA {

std::span<const SIROperandLayout> DoubleMacroLayouts();
void EmitDoubleMacro(EmitContext& code, bool isReciprocal);

// Sources of a quotient: dividend, divisor, 0, 1; of a root: the value, 0, 1, 0.5. The steps take no
// modifiers. Destinations beside the result are for intermediate values, the last for the float modes.
template <class Base>
class CIRDoubleMacro : public Base
{
public:
    using Base::Base;
    ErrorCode Initialize(const SIRArguments& arguments)
    {
        // Wider ones would take too many registers.
        if (this->width > 16)
            return Refused();
        this->SetPredicated(false);
        isReciprocal = arguments.dividesOne;
        const bool isScalar = this->kind == IRKind::ScalarAlu;
        return this->LayOutOperands(DoubleMacroLayouts(),
                                    isScalar ? WideRegisters(this->width) : arguments.registers, false);
    }

    bool isReciprocal = false; // the dividend is 1, which takes fewer steps

    bool IsEquivalentTo(const CIRInstruction& other) const override
    {
        return isReciprocal == As<CIRDoubleMacro>(other).isReciprocal && Base::IsEquivalentTo(other);
    }
    // The approximation is written before the sources are read again.
    bool RequiresDistinctDestination() const override { return true; }
    bool HasRegisterAccessRecord() const override { return false; }

    RefPtr<CIRInstruction> Clone() const override { return Base::CloneAs(*this); }
    void Emit(EmitContext& code) override { EmitDoubleMacro(code, isReciprocal); }
};

using CIRVec4DoubleMacro = CIRDoubleMacro<CIRVec4WideAlu>;
using CIRScalarDoubleMacro = CIRDoubleMacro<CIRScalarWideAlu>;

} // namespace OXA
