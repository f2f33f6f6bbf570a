// What the arithmetic of the vec4 path and of the scalar path has in common: it may run under a predicate.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRAlu : public CIRInstruction
{
public:
    bool IsEquivalentTo(const CIRInstruction& other) const override
    {
        return IsPredicated() == other.IsPredicated() &&
               GetPredicateInverse() == other.GetPredicateInverse() &&
               GetComparison() == other.GetComparison();
    }

    bool IsPredicated() const override { return predicated_; }
    void SetPredicated(bool predicated) override { predicated_ = predicated; }
    bool GetPredicateInverse() const override { return predicateInverse_; }
    void SetPredicateInverse(bool inverse, uint32_t) override { predicateInverse_ = inverse; }

protected:
    using CIRInstruction::CIRInstruction;

    // Some operations know no predicate, and in a select the flag chooses between values.
    ErrorCode LayOutAlu(std::span<const SIROperandLayout> layouts, const SIRArguments& arguments);
};

} // namespace OXA
