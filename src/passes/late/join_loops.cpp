#include "passes/late/join_loops.h"

#include "ir/classes/control/label.h"
#include "ir/graph/flow_roles.h"

namespace OXA {
namespace {

using enum IROpcode;

// Moves between equal registers vanish.
bool HasCode(const CIRInstruction& ir)
{
    const bool isIdle = ir.IsMove() && ir.Source(0).reg == ir.Destination(0).reg;
    return !isIdle && ir.kind != IRKind::Declaration && !ir.IsPhi();
}

} // namespace

void CJoinLoopsPass::VisitFunction(CIRFunction& function)
{
    awaited_.ClearAll();
    for (const CBasicBlock& block : function.flowGraph->Blocks()) {
        const CIRInstruction* last = block.Instructions().Last();
        if (RoleOf(last) == FlowRole::StartsRound)
            Check(awaited_.Set(last->Source(1).Immediate()));
    }
    if (awaited_.FindNext(0) != awaited_.Size())
        CPass::VisitFunction(function);
}

void CJoinLoopsPass::VisitBlock(CBasicBlock& block)
{
    CIRInstruction* end = block.Instructions().Last();
    if (!ClosesLoop(end))
        return;
    bool isAwaited = false;
    CIRInstruction* first = block.Instructions().First();
    for (; first && first->kind == IRKind::Label; first = first->next)
        isAwaited |= awaited_.Test(AsLabel(first)->Identifier());
    const CIRInstruction* code = first;
    while (code != end && !HasCode(*code))
        code = code->next;
    if (!isAwaited || code == end || code->opcode == EndIf)
        return;

    // Without channels execution goes on at the loop's end.
    const uint32_t label = program.labels.TakeForCopy();
    RefPtr<CIRInstruction> join = CreateInstruction(end->home, EndIf, end->width, {});
    if (join)
        join->Source(0).MakeImmediate(label);
    if (Check(label != CIRLabelNumbers::kNone ? ErrorCode::Success : ErrorCode::Failure) &&
        Check(block.InsertInstructionBefore(first, std::move(join))) &&
        Check(block.InsertInstructionBefore(end, CreateLabel(end->home, label))))
        CountChange();
}

} // namespace OXA
