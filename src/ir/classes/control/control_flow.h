// ControlFlow: branches between places that the structure of the program gives: conditional
// blocks, loops, jumps out of them, and on FamC and FamD jumps to any label.
//
// The first sources are labels. Channels that take the branch go on at the last of them. The first
// says where execution goes when no channel is left here: the end of the innermost block.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class EmitContext;

class CIRControlFlow : public CIRInstruction
{
public:
    CIRControlFlow(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::ControlFlow, opcode, width)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    // In the vec4 path a flag register has a bit for each component of a value.
    bool isVec4 = false;
    // On a jump to any label: the label stands in front of it. Channels that pass the predicate go there
    // at once, and the others wait for the join behind the jump. A jump forwards works the other way
    // round: the channels that pass go on.
    bool jumpsBack = false;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool GetPredicateInverse() const override { return predicateInverse_; }
    void SetPredicateInverse(bool inverse, uint32_t) override { predicateInverse_ = inverse; }
    void Emit(EmitContext& code) override;

private:
    void EmitBranch(EmitContext& code) const;
    void EmitCall(EmitContext& code) const;
};

// Of a jump to any label.
bool JumpsBack(const CIRInstruction& jump);

} // namespace OXA
