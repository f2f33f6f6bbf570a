// Messages that take one number for all channels of a thread, where each channel may have its own.
#pragma once

#include "translate/common/flow_control.h"
#include "translate/scalar/operands.h"
#include "translate/scalar/translator.h"

namespace OXA {

// Calls the body for a loop that makes one round for each number in component x of the value. The body gets a
// register with the number in element 0. It serves the channels whose flags 0 are set; the others have their
// turn in another round, or had it.
template <class Body>
void ForEachNumber(ScalarOperation& op, uint32_t value, Body body)
{
    const uint32_t number = op.context.translated.Take(1);
    op.ir.Check(op.translator.constructs.Enter(ILOpcode::Loop));
    op.stage.counters.NoteLoopDepth(op.translator.constructs.LoopDepth());
    EmitLoopBegin(op, false);
    ReadFirstChannel(op, value, number);
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, value, IRValue(number).Element(0));
    body(number);
    const IRValue served = op.Tested(0); // which may take an instruction, in front of the jump
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(served);
    EmitLoopEnd(op);
    op.ir.Check(op.translator.constructs.Enter(ILOpcode::EndLoop));
}

} // namespace OXA
