#include "passes/late/join_loops.h"

#include "ir/classes/control/label.h"
#include "ir/graph/flow_roles.h"

namespace OXA {

using enum IROpcode;

// Moves between equal registers vanish.
bool HasCode(const CIRInstruction& ir)
{
    const bool isIdle = ir.IsMove() && ir.Source(0).reg == ir.Destination(0).reg;
    return !isIdle && ir.kind != IRKind::Declaration && !ir.IsPhi();
}

void CJoinLoopsPass::VisitFunction(CIRFunction& function)
{
    awaited_.ClearAll();
    bool hasLoops = false;
    for (const CBasicBlock& block : function.flowGraph->Blocks()) {
        const CIRInstruction* last = block.Instructions().Last();
        hasLoops |= ClosesLoop(last);
        for (uint32_t i = 0; last && i < JumpTargetCount(*last); ++i)
            Check(awaited_.Set(JumpTarget(*last, i)));
    }
    if (hasLoops)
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
    if (code == end || code->opcode == EndIf)
        return;
    if (isAwaited)
        InsertJoin(block, *first);
    else
        MoveLabels(block, *first);
}

void CJoinLoopsPass::InsertJoin(CBasicBlock& block, CIRInstruction& place)
{
    CIRInstruction* end = block.Instructions().Last();
    const uint32_t label = program.labels.TakeForCopy();
    RefPtr<CIRInstruction> join = CreateInstruction(end->home, EndIf, end->width, {});
    if (join)
        join->Source(0).MakeImmediate(label);
    if (Check(AcceptIf(label != CIRLabelNumbers::kNone)) &&
        Check(block.InsertInstructionBefore(&place, std::move(join))) &&
        Check(block.InsertInstructionBefore(end, CreateLabel(end->home, label))))
        CountChange();
}

// Labels in front of the code have no waiting channels: they only tell where execution goes on without any.
void CJoinLoopsPass::MoveLabels(CBasicBlock& block, const CIRInstruction& code)
{
    while (block.Instructions().First() != &code)
        block.MoveInstructionHere(*block.Instructions().First(), block.Instructions().Last());
    CountChange();
}

} // namespace OXA
