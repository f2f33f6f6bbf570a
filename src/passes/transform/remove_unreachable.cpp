#include "passes/transform/remove_unreachable.h"

#include "ir/classes/control/control_flow.h"
#include "ir/classes/control/label.h"
#include "ir/constants.h"
#include "ir/graph/flow_roles.h"
#include "ir/type_codes.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

bool OpensBracket(IROpcode opcode)
{
    const FlowRole role = FlowRoleOf(opcode).role;
    return role == FlowRole::OpensBranch || role == FlowRole::OpensLoop;
}
bool ClosesBracket(IROpcode opcode)
{
    const FlowRole role = FlowRoleOf(opcode).role;
    return role == FlowRole::ClosesBranch || role == FlowRole::ClosesLoop;
}
bool SkipsCode(IROpcode opcode)
{
    const FlowRole role = FlowRoleOf(opcode).role;
    return role == FlowRole::StartsRound || role == FlowRole::LeavesLoop || role == FlowRole::Goto;
}

} // namespace

// The successor to which a jump on a known condition never leads; null where both are possible.
const CBasicBlock* CRemoveUnreachablePass::FindDeadSuccessor(const CBasicBlock& block) const
{
    if (block.successors.Size() != 2)
        return nullptr;
    const CIRInstruction* jump = block.Instructions().Last();
    // Channels come to the second arm of a branch from its If, not from the end of the first arm.
    if (jump && jump->opcode == Else)
        return block.next;
    const bool mayLeave = jump && (jump->opcode == If || jump->opcode == LoopContinueConditional ||
                                   jump->opcode == LoopBreakConditional || jump->opcode == GotoConditional);
    if (!mayLeave || jump->ExtraSourceCount() == 0)
        return nullptr;
    const uint32_t behind = block.successors[0] == block.next ? 0 : 1;
    const CIRInstruction* compare = DefinitionOf(jump->ExtraSource(0));
    if (block.successors[behind] != block.next || !compare || compare->kind != IRKind::ScalarCompare ||
        !compare->IsCompare() || compare->IsPredicated() || compare->IsWideData())
        return nullptr;
    const std::optional<uint32_t> a = GetConstantSourceValue(*compare, 0),
                                  b = GetConstantSourceValue(*compare, 1);
    const std::optional<bool> isTrue =
        a && b ? DecideComparison(compare->GetSourceDataType(0), *a, *b, compare->GetComparison())
               : std::nullopt;
    if (!isTrue)
        return nullptr;
    const bool holds = *isTrue != jump->GetPredicateInverse();
    // Where the condition of an If or of a jump forwards to any label holds, channels go on behind it. Where
    // that of a jump backwards or out of a loop holds, they jump.
    const bool jumps = jump->opcode != If && (jump->opcode != GotoConditional || JumpsBack(*jump));
    return block.successors[holds == jumps ? behind : 1 - behind];
}

ErrorCode CRemoveUnreachablePass::FindReachable(const CFlowGraph& graph)
{
    Array<const CBasicBlock*> waiting;
    reachable_.ClearAll();
    reached_ = 0;
    ErrorCode status = reachable_.Resize(graph.BlockNumberLimit());
    const auto visit = [&](const CBasicBlock& block) {
        if (!Ok(status) || reachable_.Test(block.number))
            return;
        Merge(status, reachable_.Set(block.number));
        ++reached_;
        Merge(status, waiting.PushBack(&block));
    };
    visit(*graph.entry);
    visit(*graph.exit); // which an endless loop doesn't reach, but the function must end
    if (graph.hasSubroutines)
        for (const CBasicBlock& block : graph.Blocks())
            if (block.isSubroutineEntry)
                visit(block);
    while (!waiting.Empty() && Ok(status)) {
        const CBasicBlock& block = *waiting.Back();
        waiting.PopBack();
        const CIRInstruction* const last = block.MayUseSubroutine() ? block.Instructions().Last() : nullptr;
        if (last && last->opcode == SubroutineReturn)
            continue; // it returns behind its calls, which lead there themselves
        if (last && last->opcode == SubroutineCall && block.next)
            visit(*block.next);
        const CBasicBlock* dead = FindDeadSuccessor(block);
        for (const CBasicBlock* successor : block.successors)
            if (successor != dead)
                visit(*successor);
    }
    return status;
}

bool CRemoveUnreachablePass::IsReadOutside(uint32_t reg, const CBasicBlock& block) const
{
    for (const CIRInstruction& user : chains.UsersOf(reg))
        if (user.block != &block)
            return true;
    return false;
}

// Removes an instruction, but declares those of its results that other blocks read.
void CRemoveUnreachablePass::RemoveButDeclare(CBasicBlock& block, CIRInstruction& ir)
{
    struct Declared
    {
        SIRDestination destination;
        IROpcode opcode;
    };
    Array<Declared> read;
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        const SIRDestination& destination = ir.Destination(i);
        const IROpcode opcode = i < ir.DestinationCount() ? DeclareRegister : DeclareFlag;
        if (destination.IsRegister() && IsReadOutside(destination.reg, block) &&
            !Check(read.PushBack({destination, opcode})))
            return;
    }
    Remove(ir);
    for (const auto& [destination, opcode] : read)
        Check(block.InsertDeclarationBefore(block.FindFirstNonLeadingInstruction(true), destination.reg,
                                            destination.span, opcode)
                  ? ErrorCode::Success
                  : ErrorCode::OutOfMemory);
}

void CRemoveUnreachablePass::RemoveLoop(CIRInstruction& start, CIRInstruction& end)
{
    CBasicBlock &before = *start.block, &last = *end.block;
    for (CBasicBlock* block = before.next; block != last.next; block = block->next)
        --block->depths.loop;
    before.isLoopHeader = false;
    for (CIRInstruction* branchEnd : branchEnds_)
        LeadOn(*branchEnd);
    Remove(start);
    Remove(end);
}

// Without channels, execution went on at the end of the loop around the branch.
void CRemoveUnreachablePass::LeadOn(CIRInstruction& branchEnd)
{
    const uint32_t next = program.labels.TakeForCopy();
    if (!Check(AcceptIf(next != CIRLabelNumbers::kNone)))
        return;
    branchEnd.Source(0).MakeImmediate(next);
    Check(branchEnd.block->InsertInstructionAfter(branchEnd, CreateLabel(branchEnd.home, next)));
}

// What stands for a switch is a loop of one round, which only its breaks need. Only the outermost goes:
// within another construct, ends of branches would have to name that one's end.
void CRemoveUnreachablePass::RemoveIdleLoops(const CFlowGraph& graph)
{
    CIRInstruction* outermost = nullptr; // start of a branch or loop
    uint32_t depth = 0;
    bool hasJumps = false; // within the outermost
    for (const CBasicBlock& block : graph.Blocks())
        for (CIRInstruction& ir : block.Instructions()) {
            hasJumps |= SkipsCode(ir.opcode);
            if (OpensBracket(ir.opcode) && depth++ == 0) {
                outermost = &ir;
                hasJumps = false;
                branchEnds_.Clear();
            }
            if (!ClosesBracket(ir.opcode) || depth == 0)
                continue;
            --depth;
            if (depth == 1 && ir.opcode == EndIf)
                Check(branchEnds_.PushBack(&ir));
            if (depth == 0 && ir.singlePass && !hasJumps)
                RemoveLoop(*outermost, ir);
        }
}

void CRemoveUnreachablePass::VisitFunction(CIRFunction& function)
{
    CFlowGraph& graph = *function.flowGraph;
    if (graph.BlockCount() < 2 || !Check(FindReachable(graph)) || reached_ == graph.BlockCount())
        return;
    // The end of a branch or loop stays where reachable code has opened it, and goes where other code has:
    // many branches may end in one block.
    Array<bool> open;
    for (CBasicBlock& block : graph.Blocks()) {
        const bool isReachable = reachable_.Test(block.number);
        for (CIRInstruction* ir = block.Instructions().First(); ir && Ok(Status());) {
            CIRInstruction& current = *ir;
            ir = ir->next;
            bool belongsToReachable = isReachable;
            if (OpensBracket(current.opcode) && !Check(open.PushBack(isReachable)))
                return;
            if ((current.opcode == Else || ClosesBracket(current.opcode)) && !open.Empty())
                belongsToReachable = open.Back();
            if (ClosesBracket(current.opcode) && !open.Empty())
                open.PopBack();
            // The phis at a function's start have a source for each call, and the tables of an interface that
            // is called have a place for each body.
            const bool mustStay = current.kind == IRKind::Label || current.kind == IRKind::Declaration ||
                                  current.IsCall() || current.Has(IRTrait::SubroutineFrame) ||
                                  current.IsIndirectJump() || current.IsLabelDefinition();
            if (belongsToReachable || mustStay)
                continue;
            if (current.opcode == LoopStart)
                block.isLoopHeader = false;
            RemoveButDeclare(block, current);
        }
    }
    if (!Ok(Status()))
        return;
    RemoveIdleLoops(graph);
    // Otherwise execution would go on at a removed join, and run copies for no channel up to the next one.
    if (graph.hasGotos)
        Check(graph.ResolveJoinTargets());
}

} // namespace OXA
