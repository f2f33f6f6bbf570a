// 64-bit operations of the kind Vec4Alu. A vertex has two values: one in its components x and y, one in z and
// w. So write masks and swizzles name whole pairs of components. A 32-bit operand has the first value in x,
// the second one in y.
#pragma once

#include "ir/classes/alu/vec4_alu/vec4_alu.h"

namespace OXA {

// Never predicated: what a flag decides is a select.
class CIRVec4WideAlu : public CIRVec4Alu
{
public:
    using CIRVec4Alu::CIRVec4Alu;
    ErrorCode Initialize(const SIRArguments& arguments);

    bool IsScratchDestination(uint32_t destination) const override
    {
        return destination != 0 && destination < DestinationCount();
    }
    // The components of a value are written together.
    bool AllowsWriteMaskNarrowing(uint32_t, bool) const override { return false; }
    // Where a value or a vertex has an instruction of its own, it may overwrite what others read.
    bool RequiresDistinctDestination() const override;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;
};

} // namespace OXA
