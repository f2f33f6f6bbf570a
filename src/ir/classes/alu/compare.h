// What the compares of the vec4 path and of the scalar path have in common.
#pragma once

#include "ir/classes/factories.h"
#include "ir/type_codes.h"

namespace OXA {

class CIRCompare : public CIRInstruction
{
public:
    Comparison GetComparison() const override { return comparison_; }
    void SetComparison(Comparison comparison) override
    {
        if (comparison != Comparison::None)
            comparison_ = comparison;
    }
    bool MustKeep() const override { return false; }

protected:
    using CIRInstruction::CIRInstruction;

    // How the native compare works.
    struct Form
    {
        NativeType type;
        ConditionModifier condition;
    };
    Form GetForm() const;

    // The source holds this constant. It becomes the immediate of source 1: a first source changes places.
    void CompareWithImmediate(uint32_t source, uint32_t value, SIRFolding& folding);

private:
    Comparison comparison_ = Comparison::NotEqual;
};

} // namespace OXA
