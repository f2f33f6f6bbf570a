// Functions that only this path has, and jumps between any two places of a program.
#include "translate/calls.h"
#include "ir/classes/control/control_flow.h"
#include "ir/program/scalar_contexts.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/handlers.h"

namespace OXA {

void TranslateSharedCall(ScalarOperation& op) { EmitSharedCall(op.context, op.stage, op.il, op.ir); }
void TranslateSharedFunctionEntry(ScalarOperation& op) { EmitSharedFunctionEntry(op.stage, op.il, op.ir); }
void TranslateSharedFunctionReturn(ScalarOperation& op)
{
    EmitSharedFunctionReturn(op.context, op.il, op.ir);
}

// --- Jumps. Channels that jump forwards wait at the label; those that jump back leave the others waiting.

namespace {

uint32_t TakeLabel(ScalarOperation& op)
{
    uint32_t label = 0;
    op.ir.Check(op.stage.labels.AllocateLabel(label));
    return label;
}

// What the program calls by the number of the instruction.
uint32_t FindLabel(ScalarOperation& op, bool define)
{
    uint32_t label = 0;
    if (CNamedLabels* labels = op.stage.GetProgramLabels())
        op.ir.Check(labels->GetLabel(op.stage.labels, op.il.GetLabel(), define, label));
    else
        op.Refuse();
    return label;
}

// Here waiting channels go on with those that arrive.
void Join(ScalarOperation& op)
{
    const uint32_t behind = TakeLabel(op);
    op.Branch(IROpcode::GotoJoin).Src(Target(behind));
    op.ir.Label(behind);
}

BranchCondition AlwaysMet(ScalarOperation& op)
{
    const IRValue number = IRValue(op.context.threadHeader()).Element(0);
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, number, number);
    return {op.Tested(kIdentitySwizzle)};
}

} // namespace

void TranslateJump(ScalarOperation& op)
{
    const uint32_t target = FindLabel(op, false), behind = TakeLabel(op);
    if (!op.ir)
        return;
    const bool isBackward = op.stage.GetProgramLabels()->IsDefined(op.il.GetLabel());
    const ILTest test = op.il.GetHeader().test;
    const auto jump = [&](IROpcode opcode) {
        CIRStep step = op.Branch(opcode);
        step.Src(Target(behind)).Src(Target(target)).Set(&CIRControlFlow::jumpsBack, isBackward);
        return step;
    };
    if (isBackward && test == ILTest::None) {
        jump(IROpcode::Goto);
    } else {
        // A flag lets channels jump back, or keeps them from a jump forwards.
        const BranchCondition condition = test == ILTest::None ? AlwaysMet(op) : LoadCondition(op, test);
        jump(IROpcode::GotoConditional).Predicate(condition.flag, condition.inverse == isBackward);
    }
    op.ir.Label(behind);
    if (isBackward)
        Join(op);
}

void TranslateJumpTarget(ScalarOperation& op)
{
    op.ir.Label(FindLabel(op, true));
    Join(op);
}

} // namespace OXA
